import type { Shell } from "./port";

/** Gives the host its shell: Electron's when it runs in Electron, else an installed browser. */
export async function openShell(): Promise<Shell> {
  if (process.versions["electron"]) return (await import("./electron/adapter")).openElectronShell();
  return (await import("./chromium/adapter")).openChromiumShell();
}
