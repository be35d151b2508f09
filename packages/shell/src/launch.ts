import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, resolve } from "node:path";
import { findBrowser } from "./chromium/find";

const NO_SHELL =
  "Ostrel needs Electron, Chromium, Google Chrome or Microsoft Edge. " +
  "Install one (Electron: npx install-electron), or set OSTREL_BROWSER to a browser's program.";

/** Electron's program, when it has been downloaded. Loading the package itself would start a download. */
function findElectron(entry: string): string | null {
  try {
    const folder = dirname(createRequire(entry).resolve("electron/package.json"));
    const program = join(folder, "dist", readFileSync(join(folder, "path.txt"), "utf8").trim());
    return existsSync(program) ? program : null;
  } catch {
    return null; // not installed, or without its binary
  }
}

/** The program that runs the host's entry file; null when this machine has no shell. */
function chooseRunner(entry: string, env: NodeJS.ProcessEnv = process.env): string | null {
  const electron = env["OSTREL_BROWSER"] ? null : findElectron(entry);
  return electron ?? (findBrowser(env) ? process.execPath : null);
}

/** Runs the host's built entry file in the shell that this machine has, and ends with its status. @public */
export function launch(file: string, args: readonly string[]): void {
  const entry = resolve(file);
  const runner = chooseRunner(entry);
  if (!runner) {
    console.error(NO_SHELL);
    process.exitCode = 1;
    return;
  }
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === "linux" && runner === process.execPath && !DISPLAY && !WAYLAND_DISPLAY) {
    console.log("There is no display: Ostrel runs headless.");
  }
  const host = spawn(runner, [entry, ...args], { stdio: "inherit" });
  // The host ends in its own order; this process waits for it. A terminal sends its Ctrl+C to both.
  process.on("SIGINT", () => {});
  for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, () => host.kill(signal));
  host.on("error", (error) => {
    console.error(error.message);
    process.exitCode = 1;
  });
  host.on("exit", (status) => {
    process.exitCode = status ?? 1;
  });
}
