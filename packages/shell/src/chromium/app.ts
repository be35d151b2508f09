import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import { connect, createServer, type Server } from "node:net";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { App, AppEvents } from "../port";
import type { Browser } from "./browser";
import { createEmitter } from "./emitter";

export interface AppParts {
  /** The host's main file */
  entry: string;
  env: NodeJS.ProcessEnv;
  /** Resolves once there is a browser to run in */
  prepare(): Promise<void>;
  closeWindows(): Promise<void>;
  browsers(): Promise<readonly Browser[]>;
  errorBox(title: string, text: string): void;
  /** Starts the application again in another way than from its own command line */
  relaunch?: () => void;
}
export interface DrivenApp extends App {
  readonly dataFolder: string;
  readonly name: string;
  allClosed(): void;
  /** Does what a second launch of the application does to this one */
  launchAgain(): Promise<void>;
}

const SOCKET_PATH_LIMIT = 100;
const ANSWER_WAIT_MS = 3000;

export function createApp({ entry, env, ...parts }: AppParts): DrivenApp {
  const events = createEmitter<AppEvents>();
  const beside = dirname(entry);
  const appData = appDataFolder(env);
  let name = "Ostrel";
  let dataFolder = join(appData, name);
  let quitting = false;
  let server: Server | null = null;
  let again = false;

  process.on("exit", () => {
    server?.close();
    if (!again) return;
    const [program, ...args] = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
    spawn(program, args, { env, detached: true, stdio: "ignore" }).unref();
  });

  async function quit(): Promise<void> {
    if (quitting) return;
    let refused = false;
    const before = {
      cancel() {
        refused = true;
      },
    };
    events.emit("before-quit", before);
    if (refused) return;
    quitting = true;
    await parts.closeWindows();
    events.emit("will-quit");
    process.exit();
  }

  return {
    ...events,
    packaged: existsSync(join(beside, "renderer")),
    folders: { appData, downloads: downloadsFolder(env), resources: join(beside, "resources") },
    get dataFolder() {
      return dataFolder;
    },
    get name() {
      return name;
    },
    setDataFolder(path) {
      dataFolder = path;
    },
    setName(next) {
      name = next;
    },
    async lock(onSecondLaunch) {
      await mkdir(dataFolder, { recursive: true, mode: 0o700 });
      server = await listenAlone(socketPath(dataFolder), onSecondLaunch);
      return server !== null;
    },
    async ready() {
      await parts.prepare();
      // The application runs until it is told to quit, also without a window.
      setInterval(() => {}, 2 ** 30);
    },
    quit: () => void quit(),
    exit: (status) => process.exit(status),
    relaunch() {
      if (parts.relaunch) parts.relaunch();
      else again = true;
    },
    errorBox: parts.errorBox,
    async processes() {
      const browsers = await parts.browsers();
      const lists = await Promise.all(browsers.map((browser) => browser.send("SystemInfo.getProcessInfo")));
      const all = [{ type: "host", id: process.pid }, ...lists.flatMap(({ processInfo }) => processInfo)];
      const sizes = await Promise.all(all.map(({ id }) => workingSetKiB(id)));
      return all.flatMap(({ type }, index) => {
        const size = sizes[index] ?? null;
        return size === null ? [] : [{ type: type === "renderer" ? "Renderer" : type, workingSetKiB: size }];
      });
    },
    async launchAgain() {
      if (!(await tellRunning(socketPath(dataFolder)))) throw new Error("The application has no lock");
    },
    allClosed() {
      if (quitting) return;
      if (events.count("all-closed") === 0) void quit();
      else events.emit("all-closed");
    },
  };
}

/** Null: another instance runs there, and has been told. */
async function listenAlone(path: string, onSecondLaunch: () => void): Promise<Server | null> {
  for (;;) {
    const server = createServer((socket) => {
      socket.on("error", () => {}); // the other instance may be gone before it has read this
      socket.end("told");
      onSecondLaunch();
    });
    const free = await new Promise<boolean>((resolve, reject) => {
      server.once("error", (error: NodeJS.ErrnoException) =>
        error.code === "EADDRINUSE" ? resolve(false) : reject(error),
      );
      server.listen(path, () => resolve(true));
    });
    if (free) return server;
    if (await tellRunning(path)) return null;
    rmSync(path, { force: true }); // left behind by an instance that was killed
  }
}

function tellRunning(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path);
    socket.once("data", () => {
      socket.destroy();
      resolve(true);
    });
    socket.once("error", () => resolve(false));
    // It took the call but is too busy to answer: it runs all the same.
    socket.setTimeout(ANSWER_WAIT_MS, () => {
      socket.destroy();
      resolve(true);
    });
    socket.once("close", () => resolve(false));
  });
}

function socketPath(dataFolder: string): string {
  const id = createHash("sha256").update(dataFolder).digest("hex").slice(0, 24);
  if (process.platform === "win32") return `\\\\.\\pipe\\ostrel-${id}`;
  const path = join(dataFolder, "instance.sock");
  return Buffer.byteLength(path) < SOCKET_PATH_LIMIT ? path : join(tmpdir(), `ostrel-${id}.sock`);
}

function appDataFolder(env: NodeJS.ProcessEnv): string {
  if (process.platform === "win32") return env["APPDATA"] ?? join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return env["XDG_CONFIG_HOME"] || join(homedir(), ".config");
}

/** As the desktop has set it for this user, else the usual name. */
export function downloadsFolder(env: NodeJS.ProcessEnv): string {
  const fallback = join(homedir(), "Downloads");
  if (process.platform !== "linux") return fallback;
  try {
    const settings = readFileSync(join(env["XDG_CONFIG_HOME"] || join(homedir(), ".config"), "user-dirs.dirs"), "utf8");
    const folder = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(settings)?.[1];
    return folder?.replace(/^\$HOME/, homedir()) ?? fallback;
  } catch {
    return fallback; // no desktop has written its settings here
  }
}

async function workingSetKiB(pid: number): Promise<number | null> {
  try {
    const size = /^VmRSS:\s+(\d+) kB$/m.exec(await readFile(`/proc/${pid}/status`, "utf8"))?.[1];
    return size === undefined ? null : Number(size);
  } catch {
    return null; // it has ended meanwhile, or the system has no such list
  }
}
