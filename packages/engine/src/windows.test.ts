import { writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { expect, test, vi } from "vitest";
import { makeFolder } from "../test/workspace";
import type { EventHub } from "./hub";
import type { Store } from "./store";
import { untilUnlocked } from "./workspace";

test.each([
  ["win32", "EPERM: operation not permitted, rename 'a' -> 'b'", 2],
  ["win32", "ENOENT: no such file or directory, rename 'a' -> 'b'", 1],
  ["linux", "EPERM: operation not permitted, rename 'a' -> 'b'", 1],
  ["linux", "fatal: Unable to create '/a/.git/index.lock': File exists.", 2],
] as const)("only what another program holds is tried again: %s, %s", async (platform, message, times) => {
  vi.spyOn(process, "platform", "get").mockReturnValue(platform);
  const attempt = vi.fn().mockRejectedValueOnce(new Error(message));
  await untilUnlocked(attempt).catch(() => {});
  expect(attempt).toHaveBeenCalledTimes(times);
});

test("on Windows cmd.exe gets a command as it was typed, and a stop waits for nothing that the command left behind", async () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  const { createShells } = await import("./shells");
  const folder = makeFolder();
  const program = (name: string, script: string) => writeFileSync(join(folder, name), script, { mode: 0o755 });
  program("cmd.exe", `#!/bin/sh\necho "$@"\nwhile [ -e "${folder}" ]; do sleep 0.1; done &`);
  program("taskkill", "#!/bin/sh\nexit 128"); // as for a process that has ended
  vi.stubEnv("PATH", folder + delimiter + process.env.PATH);
  const stop = new AbortController();
  let output = "";
  const ended = createShells({} as Store, {} as EventHub).run('echo "a & b"', folder, stop.signal, (text) => {
    output += text;
  });
  await expect.poll(() => output).toBe('/d /s /c "chcp 65001 >nul & echo "a & b""\n');
  stop.abort();
  await ended;
});
