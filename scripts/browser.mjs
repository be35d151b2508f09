import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join } from "node:path";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];

/**
 * Ubuntu's own Chromium can't read `/tmp` and hidden folders, where Ostrel keeps its pages and profiles. It is a link to
 * `snap`, or a script that calls one.
 */
function isSnap(file) {
  if (basename(realpathSync(file)) === "snap") return true;
  return statSync(file).size < 10_000 && readFileSync(file, "latin1").includes("/snap/bin/");
}

/** The browser that tests and pictures run in: `OSTREL_BROWSER`, else the first known one on PATH. */
export function findBrowser() {
  if (process.env.OSTREL_BROWSER) return process.env.OSTREL_BROWSER;
  for (const name of NAMES) {
    for (const folder of (process.env.PATH ?? "").split(delimiter)) {
      const file = join(folder, name);
      try {
        accessSync(file, constants.X_OK);
        if (!isSnap(file)) return file;
      } catch {
        // not here: look in the next folder
      }
    }
  }
  return undefined;
}
