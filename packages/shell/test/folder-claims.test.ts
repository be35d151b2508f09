import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { claimFolder } from "../src/folder-claims";

it("gives a killed run's folder to one of several launches at the same moment", async () => {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-test-"));
  writeFileSync(join(folder, "instance.sock"), ""); // left behind: no process answers there
  const claims = await Promise.all(Array.from({ length: 4 }, () => claimFolder(folder)));
  const owners = claims.filter((claim) => claim !== null);
  for (const owner of owners) owner.close();
  rmSync(folder, { recursive: true, force: true });
  expect(owners).toHaveLength(1);
});

it("waits for a folder whose owner is about to leave it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-test-"));
  let isAsked = false;
  const hear = () => {
    isAsked = true;
  };
  const last = await claimFolder(folder, hear, () => true);
  const next = claimFolder(folder);
  await expect.poll(() => isAsked).toBe(true);
  last?.close();
  const owner = await next;
  owner?.close();
  rmSync(folder, { recursive: true, force: true });
  expect(owner).not.toBeNull();
});
