import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";

const ROOT = join(import.meta.dirname, "..", "..", "..");
const FILES = ["scripts/setup.mjs", "packages/shell/src/chromium/find.mjs", "packages/shell/src/data-folder.mjs"];
const IN_ELECTRON = "Local Storage";
const IN_BROWSER = "browser/Default/Local Storage";

/** What `npm start` does on a Mac with Chrome, where Electron can't be fetched. */
function startOnMac(storages: readonly string[]): string[] {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-setup-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const file of FILES) cpSync(join(ROOT, file), join(folder, file));
  for (const storage of storages) {
    mkdirSync(join(folder, "Library/Application Support/Orvane Ostrel", storage), { recursive: true });
  }
  for (const [program, script] of [
    ["google-chrome", ""],
    ["npx", "#!/bin/sh\necho fetching; exit 1"],
  ] as const) {
    writeFileSync(join(folder, program), script, { mode: 0o755 });
  }
  const setup = JSON.stringify(pathToFileURL(join(folder, "scripts/setup.mjs")));
  const code = `Object.defineProperty(process, "platform", { value: "darwin" });
    const { ensureShell } = await import(${setup}); await ensureShell(); console.log("starts");`;
  const env = { HOME: folder, PATH: folder };
  const { stdout } = spawnSync(process.execPath, ["--input-type=module", "-e", code], { env, encoding: "utf8" });
  return stdout.match(/^(?:fetching|starts)$/gm) ?? [];
}

test.each([
  ["nobody has projects yet", [], ["fetching", "starts"]],
  ["Chrome has them", [IN_BROWSER], ["starts"]],
  ["Electron has them", [IN_ELECTRON], ["fetching"]],
  ["both have some", [IN_ELECTRON, IN_BROWSER], ["fetching", "starts"]],
] as const)("Chrome takes Electron's place unless projects would seem gone: %s", (_, storages, done) => {
  expect(startOnMac(storages)).toEqual(done);
});
