// What the scripts need before any package is installed: it uses Node.js alone.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { findBrowser } from "./browser.mjs";

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
export const CACHE = join(ROOT, "node_modules", ".cache", "ostrel");

const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
if (major < 20 || (major === 20 && minor < 19) || major === 21 || (major === 22 && minor < 12)) {
  console.error(`Ostrel needs Node.js 20.19, 22.12 or newer; this is ${process.version}.`);
  process.exit(1);
}

// Vite takes what follows for a part of an address.
if (/[#?]/.test(ROOT)) {
  console.error(`Ostrel can't be built in a folder with "#" or "?" in its path. Move it: ${ROOT}`);
  process.exit(1);
}

const NO_SHELL =
  "Ostrel needs Electron, Chromium, Google Chrome or Microsoft Edge. " +
  "Install one (Electron: npx install-electron), or set OSTREL_BROWSER to a browser's program.";

const NO_BROWSER =
  "Tests and pictures need Chromium, Google Chrome or Microsoft Edge. " +
  "If there is one outside the PATH, set OSTREL_BROWSER to its program.";

/**
 * Runs a program with this terminal and resolves with its exit status, also after Ctrl+C: npm then takes back what it has
 * begun, which would break an installation that is started meanwhile.
 */
export function run(command, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: ROOT, stdio: "inherit", ...options });
    const wait = () => {};
    process.on("SIGINT", wait);
    child.on("error", reject);
    child.on("close", (code) => {
      process.off("SIGINT", wait);
      resolve(code ?? 1);
    });
  });
}

/**
 * Like `run`, for a script that runs until it is told to end: it gets each signal, and this process waits for its end.
 */
export function runUntilEnded(args) {
  const child = spawn(process.execPath, args, { cwd: ROOT, stdio: "inherit" });
  process.on("SIGINT", () => {}); // a terminal sends its Ctrl+C to both
  for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
  return once(child, "close").then(([code]) => code ?? 1);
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
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  // `ci` deletes what is there first: fine for a fresh clone, not beside a running application.
  const command = existsSync(join(ROOT, "node_modules")) ? "install" : "ci";
  const status = await run(npm, [command, "--no-audit", "--no-fund", "--loglevel=error"], {
    shell: process.platform === "win32",
  });
  if (status !== 0) throw new Error("The packages could not be installed.");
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
  const npx = process.platform === "win32" ? "npx.cmd" : "npx";
  // The installer's error output is hidden, since it is only a stack trace: the caller says what is missing.
  const stdio = ["ignore", "inherit", "ignore"];
  await run(npx, ["install-electron"], { shell: process.platform === "win32", stdio }).catch(() => 1);
  return hasElectron();
}

function isRootOnDebian() {
  return process.platform === "linux" && process.getuid?.() === 0 && existsSync("/usr/bin/apt-get");
}

function aptInstall(...packages) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const apt = (...args) => spawnSync("apt-get", ["-qq", ...args], { env, stdio: ["ignore", "ignore", "inherit"] });
  apt("update");
  return apt("install", "-y", "--no-install-recommends", ...packages).status === 0;
}

/** Makes sure that there is a program to show the windows in. `browser`: tests need a browser, not Electron. */
export async function ensureShell({ browser = false } = {}) {
  if (findBrowser() || (!browser && hasElectron())) return;
  console.log("Getting a browser to run in …");
  if (isRootOnDebian()) {
    if (aptInstall("chromium", "fonts-noto-cjk") && findBrowser()) return;
  } else if (!browser && (await ensureElectron())) return;
  console.error(browser ? NO_BROWSER : NO_SHELL);
  process.exit(1);
}
