import { execFile } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildLauncher, LAUNCH_FILE } from "../scripts/build.mjs";
import { chooseShell } from "../src/launch";

const folder = mkdtempSync(join(tmpdir(), "ostrel-launch-"));
const entry = join(folder, "main.mjs");
const chromium = join(folder, "bin", "chromium");
/** As Ubuntu has it. */
const snap = join(folder, "snap");
beforeAll(async () => {
  mkdirSync(snap);
  writeFileSync(join(snap, "snap"), "", { mode: 0o755 });
  symlinkSync("snap", join(snap, "chromium"));
  writeFileSync(join(snap, "chromium-browser"), 'exec /snap/bin/chromium "$@"', { mode: 0o755 });
  mkdirSync(join(folder, "bin"));
  const environment = "Object.entries(process.env).flat().filter((text) => /^npm_|node-gyp/.test(text))";
  writeFileSync(entry, `console.log('host', ...process.argv.slice(2), ...${environment}); process.exitCode = 7;`);
  writeFileSync(chromium, "");
  chmodSync(chromium, 0o755);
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
  expect(await launch({ PATH: snap + delimiter + join(folder, "bin"), DISPLAY: ":0" })).toEqual(ran);
  const npm = { npm_config_save_exact: "true", PATH: ["node-gyp-bin", join(folder, "bin")].join(delimiter) };
  expect(await launch({ ...npm, DISPLAY: ":0" })).toEqual(ran); // npm's settings aren't the user's
  const notice = process.platform === "linux" ? "There is no display: Ostrel runs headless.\n" : "";
  expect(await launch({ OSTREL_BROWSER: chromium })).toEqual({ ...ran, output: notice + ran.output });
});

test.runIf(process.platform === "linux")("without a shell it says what to install", async () => {
  for (const env of [{ PATH: folder }, { PATH: snap }, { PATH: join(folder, "bin"), OSTREL_BROWSER: "/none" }]) {
    const { status, output } = await launch(env);
    expect(status).toBe(1);
    expect(output).toMatch(/^Ostrel needs Electron, Chromium, .* or set OSTREL_BROWSER to a browser's program\.\n$/);
  }
});

const none = {
  hasElectron: false,
  hasBrowser: false,
  hasDisplay: false,
  isRoot: false,
  hasSandbox: false,
  home: null,
};
const browser = { ...none, hasBrowser: true };
const electron = { ...none, hasElectron: true, hasDisplay: true, hasSandbox: true };
const both = { ...electron, hasBrowser: true };
test.each([
  [none, null],
  [browser, "browser"],
  [electron, "electron"],
  [{ ...electron, hasSandbox: false }, "electron without sandbox"],
  [{ ...electron, isRoot: true }, "electron without sandbox"],
  [{ ...electron, hasDisplay: false }, null],
  [both, "electron"],
  [{ ...both, hasSandbox: false }, "browser"],
  [{ ...both, isRoot: true }, "browser"],
  [{ ...both, hasDisplay: false }, "browser"],
  [{ ...both, hasSandbox: false, home: "electron" }, "electron without sandbox"],
  [{ ...both, hasDisplay: false, home: "electron" }, "browser"],
  [{ ...both, home: "browser" }, "browser"],
  [{ ...electron, home: "browser" }, "electron"],
] as const)("%o runs in: %s", (machine, shell) => {
  expect(chooseShell(machine)).toBe(shell);
});

test.runIf(process.platform === "linux")(
  "Electron starts as itself, and without its sandbox where it has none",
  async () => {
    const dist = join(folder, "node_modules", "electron", "dist");
    mkdirSync(dist, { recursive: true });
    writeFileSync(join(dist, "..", "package.json"), "{}");
    writeFileSync(join(dist, "..", "path.txt"), "electron");
    writeFileSync(join(dist, "electron"), '#!/bin/sh\necho "$ELECTRON_RUN_AS_NODE" "$@"', { mode: 0o755 });
    // No `unshare` on this path: as if no namespace could be made.
    const { status, output } = await launch({ PATH: folder, DISPLAY: ":0", ELECTRON_RUN_AS_NODE: "1" });
    expect([status, ...output.split("\n")]).toEqual([
      0,
      expect.stringContaining("without its sandbox"),
      ` --no-sandbox ${entry} --flag a b`,
      "",
    ]);
    expect((await launch({ PATH: folder })).output).toContain("There is no display");

    // A browser that comes later knows nothing of the projects in Electron's profile.
    const env = { PATH: join(folder, "bin"), DISPLAY: ":0", XDG_CONFIG_HOME: join(folder, "config") };
    const shellWith = async (storage: string) => {
      mkdirSync(join(folder, "config", "Orvane Ostrel", storage), { recursive: true });
      return (await launch(env)).output.includes("--no-sandbox") ? "electron" : "browser";
    };
    expect(await shellWith("Local Storage")).toBe("electron");
    expect(await shellWith("browser/Default/Local Storage")).toBe("browser");
  },
);
