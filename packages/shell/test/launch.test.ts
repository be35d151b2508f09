import { execFile } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildLauncher, LAUNCH_FILE } from "../scripts/build.mjs";

const folder = mkdtempSync(join(tmpdir(), "ostrel-launch-"));
const entry = join(folder, "main.mjs");
const browser = join(folder, "bin", "chromium");
beforeAll(async () => {
  mkdirSync(join(folder, "bin"));
  writeFileSync(entry, "console.log('host', ...process.argv.slice(2)); process.exitCode = 7;");
  writeFileSync(browser, "");
  chmodSync(browser, 0o755);
  await buildLauncher();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function launch(env: NodeJS.ProcessEnv): Promise<{ status: unknown; output: string }> {
  return new Promise((resolve) => {
    execFile(process.execPath, [LAUNCH_FILE, entry, "--flag", "a b"], { env }, (error, stdout, stderr) =>
      resolve({ status: error?.code ?? 0, output: stdout + stderr }),
    );
  });
}

test("the host runs with its arguments wherever there is a browser, and gives its status", async () => {
  const ran = { status: 7, output: "host --flag a b\n" };
  expect(await launch({ PATH: join(folder, "bin"), DISPLAY: ":0" })).toEqual(ran);
  const notice = process.platform === "linux" ? "There is no display: Ostrel runs headless.\n" : "";
  expect(await launch({ OSTREL_BROWSER: browser })).toEqual({ ...ran, output: notice + ran.output });
});

test.runIf(process.platform === "linux")("without a shell it says what to install", async () => {
  for (const env of [{ PATH: folder }, { PATH: join(folder, "bin"), OSTREL_BROWSER: "/none" }]) {
    const { status, output } = await launch(env);
    expect(status).toBe(1);
    expect(output).toMatch(/^Ostrel needs Electron, Chromium, .* or set OSTREL_BROWSER to a browser's program\.\n$/);
  }
});
