import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { readlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { createTargetBook, openBrowser } from "../src/chromium/targets";

vi.mock("node:fs/promises", async (load) => {
  const real = await load<typeof import("node:fs/promises")>();
  return { ...real, readlink: vi.fn(real.readlink) };
});

it("waits until the last run's browser has gone, which gives up its lock before its storage", async () => {
  const profile = mkdtempSync(join(tmpdir(), "ostrel-test-"));
  const last = spawn("cat"); // until its input ends
  try {
    const lock = join(profile, "SingletonLock");
    symlinkSync(`host-${last.pid}`, lock);
    const program = join(profile, "browser.sh");
    writeFileSync(program, `#!/bin/sh\nkill -0 ${last.pid} && touch "${profile}/early"\nexit 1\n`, { mode: 0o700 });
    const opening = openBrowser(program, [], profile, createTargetBook({ application: true }));
    opening.catch(() => {}); // heard below
    const looks = vi.mocked(readlink).mock.settledResults;
    await expect.poll(() => looks.some(({ type }) => type === "fulfilled")).toBe(true);
    rmSync(lock);
    await expect.poll(() => looks.filter(({ type }) => type === "rejected").length).toBeGreaterThan(1);
    last.stdin.end();
    await expect(opening).rejects.toThrow();
    expect(existsSync(join(profile, "early"))).toBe(false);
  } finally {
    last.kill();
    rmSync(profile, { recursive: true, force: true });
  }
});
