// In plain JavaScript, since `npm start` needs it before anything is built.
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join } from "node:path";

const PROGRAMS = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];

/** Where macOS and Windows keep the same browsers. */
const FOLDERS = {
  darwin: [
    "/Applications/Chromium.app/Contents/MacOS/Chromium",
    "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  ],
  win32: [process.env["ProgramFiles"], process.env["ProgramFiles(x86)"], process.env["LocalAppData"]].flatMap(
    (folder) =>
      folder
        ? [join(folder, "Google/Chrome/Application/chrome.exe"), join(folder, "Microsoft/Edge/Application/msedge.exe")]
        : [],
  ),
};

/**
 * The browser to run in: `OSTREL_BROWSER`, else the first known one.
 * @param {NodeJS.ProcessEnv} env
 * @returns {string | null}
 */
export function findBrowser(env = process.env) {
  const chosen = env["OSTREL_BROWSER"];
  if (chosen) return isProgram(chosen) ? chosen : findOnPath(chosen, env);
  return (
    PROGRAMS.map((name) => findOnPath(name, env)).find(Boolean) ?? FOLDERS[process.platform]?.find(isProgram) ?? null
  );
}

/**
 * @param {string} name
 * @param {NodeJS.ProcessEnv} env
 * @returns {string | null}
 */
export function findOnPath(name, env = process.env) {
  const folders = (env["PATH"] ?? "").split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, name)).find(isProgram) ?? null;
}

function isProgram(file) {
  try {
    accessSync(file, constants.X_OK);
    return !isSnap(file);
  } catch {
    return false;
  }
}

/**
 * Ubuntu's own Chromium can't read `/tmp` and hidden folders, where Ostrel keeps its pages and profiles. It is a link to
 * `snap`, or a script that calls one.
 */
function isSnap(file) {
  if (basename(realpathSync(file)) === "snap") return true;
  return statSync(file).size < 10_000 && readFileSync(file, "latin1").includes("/snap/bin/");
}
