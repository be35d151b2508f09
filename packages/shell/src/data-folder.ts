import { homedir } from "node:os";
import { join } from "node:path";

/** Differs from the application's own name: profiles of earlier versions stay in use. */
export const DATA_FOLDER_NAME = "Orvane Ostrel";

/** Where this system's applications keep their data, in Electron too. */
export function appDataFolder(env: NodeJS.ProcessEnv): string {
  if (process.platform === "win32") return env["APPDATA"] ?? join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return env["XDG_CONFIG_HOME"] || join(homedir(), ".config");
}
