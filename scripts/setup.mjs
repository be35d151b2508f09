// What the scripts need before any package is installed: it uses Node.js alone.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { findBrowser } from "../packages/shell/src/chromium/find.mjs";
import { findHome } from "../packages/shell/src/data-folder.mjs";

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
export const CACHE = join(ROOT, "node_modules", ".cache", "ostrel");

const SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"];

const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
if (major < 20 || (major === 20 && minor < 19) || major === 21 || (major === 22 && minor < 12)) {
  console.error(`Ostrel needs Node.js 20.19, 22.12 or newer; this is ${process.version}.`);
  process.exit(1);
}

// Some versions crash on Windows when they load or delete a file with such a path.
const firstSafe = { 22: 14, 23: Number.POSITIVE_INFINITY, 24: 14, 25: 6 }[major] ?? 0;
if (process.platform === "win32" && minor < firstSafe && /[^\0-\x7f]/.test(ROOT + homedir())) {
  console.warn(
    `On Windows, Node.js ${process.version} may crash on paths with Chinese letters. ` +
      "If Ostrel ends without a word, update Node.js.",
  );
}

// Vite takes what follows for a part of an address.
if (/[#?]/.test(ROOT)) {
  console.error(`Ostrel can't be built in a folder with "#" or "?" in its path. Move it: ${ROOT}`);
  process.exit(1);
}

const NO_SHELL =
  "Ostrel needs Electron, Chromium, Google Chrome or Microsoft Edge; Ubuntu's Chromium snap can't run it. " +
  "Install one (Electron: npx install-electron), or set OSTREL_BROWSER to a browser's program.";

const NO_ELECTRON =
  "Electron, which keeps your projects, can't be fetched now. Try again later. " +
  "To start without them, set OSTREL_BROWSER to a browser's program.";

const NO_BROWSER =
  "Tests and pictures need Chromium, Google Chrome or Microsoft Edge; Ubuntu's Chromium snap can't run them. " +
  "If there is one outside the PATH, set OSTREL_BROWSER to its program.";

/**
 * Runs a program with this terminal and resolves with its exit status. A signal ends both: this process waits until the
 * program has ended in its own order, or kills it with `killSignal`. `onOrderlyEnd` is called in either case, but not
 * when the program was killed in the middle of its work.
 */
export async function run(command, args, { killSignal, onOrderlyEnd, ...options } = {}) {
  const child = spawn(command, args, { cwd: ROOT, stdio: "inherit", ...options });
  let signals = 0;
  const end = (signal) => {
    signals += 1;
    // A terminal sends its Ctrl+C to both. Windows also tells both when it is closed; a signal from here would kill.
    const isTold = signal === "SIGINT" || process.platform === "win32";
    if (killSignal || !isTold) child.kill(killSignal ?? signal);
  };
  for (const signal of SIGNALS) process.on(signal, end);
  try {
    const [code, killedBy] = await once(child, "close");
    // A program that has work to take back survives the first Ctrl+C, but not the second.
    if (code !== null || (killedBy === "SIGINT" && signals === 1)) onOrderlyEnd?.();
    if (signals > 0) process.exit(code ?? 1);
    return code ?? 1;
  } finally {
    for (const signal of SIGNALS) process.off(signal, end);
  }
}

/** Runs npm or npx. On Windows they are batch files, which need a shell. */
function runTool(name, args, options) {
  if (process.platform !== "win32") return run(name, args, options);
  return run([name, ...args].join(" "), [], { ...options, shell: true });
}

/** Installs the packages when the lock file has changed since the last install. */
export async function ensureInstalled() {
  const stamp = join(CACHE, "installed");
  const wanted = createHash("sha256")
    .update(readFileSync(join(ROOT, "package-lock.json")))
    .digest("hex");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === wanted) return;
  console.log("Installing packages …");
  const hadElectron = hasElectron();
  // npm writes this file last. Where it is missing, packages may be half-written: `ci` deletes them first, so it may be
  // killed at any time. `install` is for an update beside a running application, and takes back what it has begun.
  const lastFile = join(ROOT, "node_modules", ".package-lock.json");
  const installed = existsSync(lastFile) ? readFileSync(lastFile) : undefined;
  rmSync(lastFile, { force: true });
  const status = await runTool("npm", [installed ? "install" : "ci", "--no-audit", "--no-fund", "--loglevel=error"], {
    killSignal: installed ? undefined : "SIGKILL",
    onOrderlyEnd: () => {
      if (installed && !existsSync(lastFile)) writeFileSync(lastFile, installed);
    },
  });
  if (status !== 0) {
    console.error("The packages could not be installed.");
    process.exit(1);
  }
  // A new version of the package comes without Electron's program. Without that the application would start in a
  // browser, whose profile lacks the projects that the user has in Electron.
  if (hadElectron) await ensureElectron();
  mkdirSync(CACHE, { recursive: true });
  writeFileSync(stamp, wanted);
}

function hasElectron() {
  const folder = join(ROOT, "node_modules", "electron");
  const path = join(folder, "path.txt");
  return existsSync(path) && existsSync(join(folder, "dist", readFileSync(path, "utf8").trim()));
}

/** Fetches Electron's program where it is missing. False when it can't be had. */
export async function ensureElectron() {
  if (hasElectron()) return true;
  console.log("Fetching Electron, some 120 MB. Where GitHub is slow, name a mirror in ELECTRON_MIRROR.");
  // The installer's error output is hidden, since it is only a stack trace: the caller says what is missing.
  const stdio = ["ignore", "inherit", "ignore"];
  const env = { ...process.env, ELECTRON_GET_USE_PROXY: "1" }; // else it passes by the proxy that npm has just used
  await runTool("npx", ["install-electron"], { stdio, env }).catch(() => 1);
  return hasElectron();
}

function isRootOnDebian() {
  return process.platform === "linux" && process.getuid?.() === 0 && existsSync("/usr/bin/apt-get");
}

/**
 * Waits for other programs that install packages, such as the updates of a new machine. apt's own option to do so covers
 * the lock of dpkg, but not that of the package lists.
 */
function aptInstall(...packages) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive", LC_ALL: "C" };
  let isWaiting = false;
  const apt = (...args) => {
    for (;;) {
      const stdio = ["ignore", "ignore", "pipe"];
      const { status, stderr } = spawnSync("apt-get", ["-qq", ...args], { env, stdio, encoding: "utf8" });
      const [lock] = /Could not get lock.*/.exec(stderr) ?? [];
      if (!lock) {
        process.stderr.write(stderr);
        return status === 0;
      }
      if (!isWaiting) console.log(`Waiting for another program to install its packages. ${lock}`);
      isWaiting = true;
      spawnSync("sleep", ["2"]);
    }
  };
  apt("update");
  return apt("install", "-y", "--no-install-recommends", ...packages);
}

/** Makes sure that there is a program to show the windows in. `browser`: tests need a browser, not Electron. */
export async function ensureShell({ browser = false } = {}) {
  if (process.env.OSTREL_BROWSER || (!browser && hasElectron())) return;
  const home = findHome(process.env);
  // macOS and Windows show their dialogs and notices only for Electron: there a browser is the second choice.
  const takesBrowser = browser || process.platform === "linux" || home === "browser";
  if (takesBrowser && findBrowser()) return;
  console.log("Getting a browser to run in …");
  if (isRootOnDebian()) {
    if (aptInstall("chromium", "fonts-noto-cjk") && findBrowser()) return;
  } else if (!browser && (await ensureElectron())) return;
  const hasBrowser = findBrowser() !== null;
  if (hasBrowser && home !== "electron") return;
  console.error(browser ? NO_BROWSER : hasBrowser ? NO_ELECTRON : NO_SHELL);
  process.exit(1);
}
