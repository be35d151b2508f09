import { accessSync, constants, existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** Ubuntu's own Chromium can't read `/tmp` and hidden folders, where Ostrel keeps its pages and profiles. */
const IS_CONFINED = existsSync("/snap/bin/chromium");

const NAMES = [
  ...(IS_CONFINED ? [] : ["chromium", "chromium-browser"]),
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];

/** The browser that tests and pictures run in: `OSTREL_BROWSER`, else the first known one on PATH. */
export function findBrowser() {
  if (process.env.OSTREL_BROWSER) return process.env.OSTREL_BROWSER;
  for (const name of NAMES) {
    for (const folder of (process.env.PATH ?? "").split(delimiter)) {
      const file = join(folder, name);
      try {
        accessSync(file, constants.X_OK);
        return file;
      } catch {
        // not here: look in the next folder
      }
    }
  }
  return undefined;
}
