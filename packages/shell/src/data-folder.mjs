// In plain JavaScript, since `npm start` needs it before anything is built.
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** Differs from the application's own name: profiles of earlier versions stay in use. */
export const DATA_FOLDER_NAME = "Orvane Ostrel";

/**
 * Where this system's applications keep their data, in Electron too.
 * @param {NodeJS.ProcessEnv} env
 * @returns {string}
 */
export function appDataFolder(env) {
  if (process.platform === "win32") return env["APPDATA"] ?? join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return env["XDG_CONFIG_HOME"] || join(homedir(), ".config");
}

/**
 * The shell whose profile holds the projects, settings and drafts: in the other one they would seem gone.
 * @param {NodeJS.ProcessEnv} env
 * @returns {"electron" | "browser" | null}
 */
export function findHome(env) {
  const data = join(appDataFolder(env), DATA_FOLDER_NAME);
  const [inElectron, inBrowser] = [data, join(data, "browser", "Default")].map((profile) =>
    existsSync(join(profile, "Local Storage")),
  );
  if (inElectron === inBrowser) return null;
  return inElectron ? "electron" : "browser";
}
