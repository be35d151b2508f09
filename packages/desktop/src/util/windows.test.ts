import { spawn } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { writeFileAtomic } from "./files";
import { sendSignal, waitForExit } from "./process";

vi.mock("node:fs/promises", async (load) => {
  const real = await load<typeof import("node:fs/promises")>();
  return { ...real, rename: vi.fn(real.rename) };
});

it.each([
  ["win32", "EPERM", "new"],
  ["win32", "ENOSPC", "old"],
  ["linux", "EPERM", "old"],
] as const)("only Windows' files that another program reads are waited for: %s, %s", async (platform, code, text) => {
  vi.spyOn(process, "platform", "get").mockReturnValue(platform);
  using folder = freshFolder();
  const file = path.join(folder.path, "file");
  writeFileSync(file, "old");
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error(code), { code }));
  await writeFileAtomic(file, "new").catch(() => {});
  expect(readFileSync(file, "utf8")).toBe(text);
});

it("on Windows a program ends with all that it has started", async () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  using folder = freshFolder();
  const asked = path.join(folder.path, "asked");
  const taskkill = `#!/bin/sh\necho "$@" > "${asked}"\nkill -9 "$2"\n`;
  writeFileSync(path.join(folder.path, "taskkill"), taskkill, { mode: 0o755 });
  const start = () => spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
  const [first, second] = [start(), start()];
  vi.stubEnv("PATH", folder.path + path.delimiter + process.env["PATH"]);
  expect(sendSignal(first, "SIGTERM")).toBe(true);
  expect(readFileSync(asked, "utf8")).toBe(`/pid ${first.pid} /t /f\n`);
  vi.stubEnv("PATH", "");
  expect(sendSignal(second, "SIGTERM")).toBe(true);
  expect(await Promise.all([waitForExit(first, 30_000), waitForExit(second, 30_000)])).toEqual([true, true]);
});
