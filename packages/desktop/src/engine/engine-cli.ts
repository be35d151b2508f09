import { rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { statOrNothing } from "../util/paths";
import { makeTemporaryFolder } from "../util/temporary-folders";
import type { EngineEnvironment } from "./engine-environment";
import { type EngineLaunch, isExecutableFileSync, programArguments } from "./engine-launch";

/** The `orvane` command of one engine: what the agent's shell commands reach first. */
export interface EngineCliEnvironment {
  readonly env: EngineEnvironment;
  readonly directory: string;
  /** Removes the folder. Synchronous, since it also runs while the host's process ends. */
  dispose(): void;
}

interface CliCommand {
  readonly elements: readonly string[];
  /** Entry module of an engine that runs from source. */
  readonly entry?: string;
}

/**
 * Runs in the source runtime, which has to start in the engine's own folder: puts the entry where a program expects
 * its own name, and goes to the folder from which the user called.
 */
const SOURCE_BOOTSTRAP = `import { pathToFileURL } from "node:url";
const [entry, directory] = process.argv.splice(1, 3, process.argv[2]).slice(1);
process.chdir(directory);
await import(pathToFileURL(entry).href);
`;

/** Makes a private folder with a launcher for exactly this engine, and an environment that finds it first. */
export function createEngineCliEnvironment(
  launch: EngineLaunch,
  base: EngineEnvironment,
  options: { readonly platform?: NodeJS.Platform; readonly tmpRoot?: string } = {},
): EngineCliEnvironment {
  const { platform = process.platform } = options;
  const windows = platform === "win32";
  const command = resolveCommand(launch, base, platform);
  const pathKey = searchPathKey(base, platform);
  const inherited = base[pathKey];

  const directory = makeTemporaryFolder("orvane-ostrel-cli-", options.tmpRoot);
  let removed = false;
  const dispose = () => {
    if (removed) return;
    rmSync(directory, { recursive: true, force: true });
    removed = true;
  };

  try {
    const separator = windows ? ";" : ":";
    if (requireText(directory, "CLI shim directory").includes(separator)) {
      throw new Error("The Ostrel CLI shim directory cannot be added to PATH");
    }
    const write = (name: string, text: string, mode: number) =>
      writeFileSync(path.join(directory, name), text, { mode, flag: "wx" });

    let { elements } = command;
    if (command.entry !== undefined) {
      write("source-bootstrap.mjs", SOURCE_BOOTSTRAP, 0o600);
      elements = [...elements, path.join(directory, "source-bootstrap.mjs"), command.entry];
    }
    const fromSource = command.entry !== undefined;
    write(
      "orvane",
      shellLauncher(windows ? elements.map((part) => part.replaceAll("\\", "/")) : elements, fromSource),
      0o700,
    );
    if (windows) write("orvane.cmd", batchLauncher(elements, fromSource), 0o700);

    const env = { ...base };
    if (windows) {
      for (const key of Object.keys(env)) if (key.toUpperCase() === "PATH") delete env[key];
    }
    env[pathKey] = inherited ? `${directory}${separator}${inherited}` : directory;
    return { env, directory, dispose };
  } catch (error) {
    try {
      dispose();
    } catch (cleanup) {
      throw new AggregateError([error, cleanup], "Ostrel CLI shim creation and cleanup failed");
    }
    throw error;
  }
}

function requireText(value: string, name: string): string {
  if (value === "" || /[\0\r\n]/.test(value)) throw new Error(`Invalid ${name} for the Ostrel Engine CLI`);
  return value;
}

/** The search path's name: of several spellings on Windows, `spawn` takes the first in alphabetical order. */
function searchPathKey(env: EngineEnvironment, platform: NodeJS.Platform): string {
  if (platform !== "win32") return "PATH";
  const spellings = Object.keys(env).filter((key) => key.toUpperCase() === "PATH");
  return spellings.sort()[0] ?? "Path";
}

function resolveCommand(launch: EngineLaunch, env: EngineEnvironment, platform: NodeJS.Platform): CliCommand {
  if (!["source", "bundled", "explicit", "installed"].includes(launch.kind)) {
    throw new Error("A Ostrel-owned Engine launch is required for its CLI");
  }
  const rules = platform === "win32" ? path.win32 : path.posix;
  const cwd = requireText(launch.cwd, "Engine working directory");
  if (!rules.isAbsolute(cwd)) throw new Error("The Ostrel Engine working directory must be absolute");
  const executable = resolveExecutable(requireText(launch.cmd, "executable"), cwd, env, platform);
  if (executable === null) throw new Error("The selected Ostrel Engine CLI executable is unavailable");
  if (launch.kind !== "source") return { elements: [executable, ...programArguments(launch)] };

  if (launch.args.slice(0, 4).join("\n") !== ["run", "--conditions=browser", "./src/index.ts", "serve"].join("\n")) {
    throw new Error("Unsupported source Engine CLI launch arguments");
  }
  const entry = path.join(cwd, "src", "index.ts");
  const config = path.join(cwd, "bunfig.toml");
  if (![entry, config, path.join(cwd, "tsconfig.json")].every(isRegularFile)) {
    throw new Error("The Ostrel Engine CLI source configuration is unavailable");
  }
  const runtime = [executable, "--cwd", cwd, `--config=${config}`, "--conditions=browser", "--no-env-file"];
  return { elements: runtime, entry };
}

function isRegularFile(file: string): boolean {
  return statOrNothing(file)?.isFile() ?? false;
}

function resolveExecutable(
  command: string,
  cwd: string,
  env: EngineEnvironment,
  platform: NodeJS.Platform,
): string | null {
  const windows = platform === "win32";
  const rules = windows ? path.win32 : path.posix;
  const usable = (file: string) => isExecutableFileSync(file, platform);
  if (rules.isAbsolute(command)) return usable(command) ? command : null;
  if (/[/\\]/.test(command)) {
    const resolved = rules.resolve(cwd, command);
    return usable(resolved) ? resolved : null;
  }
  const searchPath = env[searchPathKey(env, platform)] ?? (windows ? "" : "/usr/bin:/bin");
  const names = windows && rules.extname(command) === "" ? [`${command}.exe`, command] : [command];
  for (const folder of searchPath.split(windows ? ";" : ":")) {
    for (const name of names) {
      const candidate = rules.resolve(cwd, folder, name);
      if (usable(candidate)) return candidate;
    }
  }
  return null;
}

function shellLauncher(elements: readonly string[], fromSource: boolean): string {
  const quoted = elements.map((element) => `'${element.replaceAll("'", "'\\''")}'`);
  return `#!/bin/sh\nexec ${[...quoted, ...(fromSource ? ['"$PWD"'] : []), '"$@"'].join(" ")}\n`;
}

function batchLauncher(elements: readonly string[], fromSource: boolean): string {
  const quoted = elements.map((element) => {
    if (element.includes('"')) throw new Error("Unsupported quote in the Windows Engine CLI path");
    return `"${element.replaceAll("%", "%%")}"`;
  });
  const line = [...quoted, ...(fromSource ? ['"%CD%"'] : []), "%*"].join(" ");
  // Windows reads batch files in the system's old code page, which garbles paths with Chinese letters.
  const encoding = /[^\0-\x7f]/.test(line) ? ["chcp 65001 >nul"] : [];
  return ["@echo off", "setlocal DisableDelayedExpansion", ...encoding, line, "exit /b %errorlevel%", ""].join("\r\n");
}
