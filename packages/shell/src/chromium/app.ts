import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { Server } from "node:net";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { appDataFolder } from "../data-folder.mjs";
import { claimFolder, tellOwner } from "../folder-claims";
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
      server = await claimFolder(dataFolder, onSecondLaunch);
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
      if (!(await tellOwner(dataFolder))) throw new Error("The application has no lock");
    },
    allClosed() {
      if (quitting) return;
      if (events.count("all-closed") === 0) void quit();
      else events.emit("all-closed");
    },
  };
}

/** The user's downloads folder as the desktop has set it, else the one with the usual name. */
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
