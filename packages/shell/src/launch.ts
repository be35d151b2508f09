import { spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, resolve } from "node:path";
import { findBrowser, findOnPath } from "./chromium/find.mjs";
import { findHome } from "./data-folder.mjs";

const NO_SHELL =
  "Ostrel needs Electron, Chromium, Google Chrome or Microsoft Edge; Ubuntu's Chromium snap can't run it. " +
  "Install one (Electron: npx install-electron), or set OSTREL_BROWSER to a browser's program.";
const NO_DISPLAY =
  "There is no display, which Electron needs. To run headless, Ostrel needs Chromium, Google Chrome or Microsoft Edge; " +
  "Ubuntu's Chromium snap can't run it.";

const SET_USER_ID = 0o4000;
const UBUNTU_RULE = "/proc/sys/kernel/apparmor_restrict_unprivileged_userns";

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

type Shell = "electron" | "electron without sandbox" | "browser";
interface Machine {
  readonly hasElectron: boolean;
  readonly hasBrowser: boolean;
  readonly hasDisplay: boolean;
  readonly isRoot: boolean;
  /** The system lets Electron run its pages in a sandbox. */
  readonly hasSandbox: boolean;
  readonly home: ReturnType<typeof findHome>;
}

/** Electron ends at once where it has no display, and where it has no sandbox unless it is told to do without. */
export function chooseShell({ hasElectron, hasBrowser, hasDisplay, isRoot, hasSandbox, home }: Machine): Shell | null {
  const shells: Shell[] = [];
  if (hasElectron && hasDisplay && hasSandbox && !isRoot) shells.push("electron");
  if (hasBrowser) shells.push("browser");
  if (hasElectron && hasDisplay) shells.push("electron without sandbox");
  return shells.find((shell) => home && shell.startsWith(home)) ?? shells[0] ?? null;
}

/** True if any program may make namespaces of its own, or if Electron's helper runs as root. */
function canSandbox(helper: string): boolean {
  const file = statSync(helper, { throwIfNoEntry: false });
  if (file?.uid === 0 && file.mode & SET_USER_ID) return true;
  // Ubuntu may allow namespaces to `unshare`, but not to programs that it doesn't know, such as Electron.
  if (existsSync(UBUNTU_RULE) && readFileSync(UBUNTU_RULE, "utf8").trim() === "1") return false;
  const unshare = findOnPath("unshare");
  return unshare !== null && spawnSync(unshare, ["-Ur", "true"], { stdio: "ignore" }).status === 0;
}

/** Runs the host's built entry file in the shell that this machine has, and ends with its status. @public */
export function launch(file: string, args: readonly string[]): void {
  const entry = resolve(file);
  const { env } = process;
  const isLinux = process.platform === "linux";
  const electron = env["OSTREL_BROWSER"] ? null : findElectron(entry);
  const helper = join(dirname(electron ?? ""), "chrome-sandbox");
  const isRoot = isLinux && process.getuid?.() === 0;
  const hasDisplay = !isLinux || Boolean(env["DISPLAY"] || env["WAYLAND_DISPLAY"]);
  const shell = chooseShell({
    hasElectron: electron !== null,
    hasBrowser: findBrowser(env) !== null,
    hasDisplay,
    isRoot,
    hasSandbox: !isLinux || (electron !== null && canSandbox(helper)),
    home: findHome(env),
  });
  if (shell === null) {
    console.error(electron ? NO_DISPLAY : NO_SHELL);
    process.exitCode = 1;
    return;
  }
  if (shell === "browser" && !hasDisplay) console.log("There is no display: Ostrel runs headless.");
  const options: string[] = [];
  if (shell === "electron without sandbox") {
    options.push("--no-sandbox");
    const remedy = isRoot
      ? "start Ostrel as another user"
      : `sudo chown root "${helper}" && sudo chmod 4755 "${helper}"`;
    console.log(`Electron runs without its sandbox, which this system refuses. To get it back: ${remedy}`);
  }
  // Some editors set it in their terminals; Electron would open no window.
  delete env["ELECTRON_RUN_AS_NODE"];
  // `npm start` adds this checkout's settings and tools. The agent would take them for the user's, and its `npm install`
  // would write a project's lock file anew. What the user has set in small letters can't be told from npm's.
  for (const name of Object.keys(env)) if (name.startsWith("npm_")) delete env[name];
  const [, ownPath] = /.*node-gyp-bin[:;](.+)/.exec(env["PATH"] ?? "") ?? [];
  if (ownPath) env["PATH"] = ownPath;
  // Chromium and Electron look for an X server unless the session calls itself Wayland's, which one started from a
  // console doesn't.
  if (env["WAYLAND_DISPLAY"] && !env["DISPLAY"]) env["XDG_SESSION_TYPE"] = "wayland";
  // On KDE and UOS fcitx, as it is set up there, reaches them under X11 only: on Wayland no Chinese could be typed.
  const isOnKWin = ["KDE", "Deepin"].includes(env["XDG_CURRENT_DESKTOP"] ?? "");
  if (isOnKWin && env["GTK_IM_MODULE"] === "fcitx" && env["DISPLAY"]) env["XDG_SESSION_TYPE"] = "x11";
  const program = shell === "browser" ? process.execPath : (electron ?? "");
  const host = spawn(program, [...options, entry, ...args], { stdio: "inherit" });
  // The host ends in its own order; this process waits for it. A terminal sends its Ctrl+C to both. Windows also tells
  // both when the terminal is closed; a signal from here would kill the host.
  process.on("SIGINT", () => {});
  for (const signal of ["SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => process.platform !== "win32" && host.kill(signal));
  }
  host.on("error", (error) => {
    console.error(error.message);
    process.exitCode = 1;
  });
  host.on("exit", (status) => {
    process.exitCode = status ?? 1;
  });
}
