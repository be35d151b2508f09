import { runTool } from "../util/process";
import type { EngineEnvironment } from "./engine-environment";

/** What an application from the macOS Dock gets. */
const DOCK_PATH = "/usr/bin:/bin:/usr/sbin:/sbin";

/** `$0` is the user's shell. Through grep, since what its start files leave running may hold the output open for good. */
const QUESTION = `"$0" -ilc 'printf "\\n%s\\n" "search path:$PATH"' | grep -am1 "^search path:/"`;

/** The user's own variables replace the machine's. */
const WINDOWS_VARIABLES = [
  "HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment",
  "HKCU\\Environment",
];

/**
 * What the user's terminal has, and an installed application doesn't get: on macOS the search path, since nvm, rbenv, conda
 * and others write theirs into the shell's start files; on Windows NODE_OPTIONS, which Electron empties for itself and all
 * that it starts.
 */
export async function readUserEnvironment(
  { PATH, SHELL, NODE_OPTIONS }: EngineEnvironment,
  platform: NodeJS.Platform = process.platform,
  run: typeof runTool = runTool,
): Promise<EngineEnvironment> {
  if (PATH === DOCK_PATH && SHELL) {
    // Right after the login to the Mac, a shell with much to load takes many seconds.
    const { stdout } = await run("/bin/sh", ["-c", QUESTION, SHELL], { timeoutMs: 10_000 });
    const path = stdout.trim().slice("search path:".length);
    return path ? { PATH: path } : {};
  }
  if (platform !== "win32" || NODE_OPTIONS === undefined) return {};
  let options = NODE_OPTIONS;
  for (const key of WINDOWS_VARIABLES) {
    const { stdout } = await run("reg", ["query", key, "/v", "NODE_OPTIONS"]);
    // Not with Chinese, which `reg` garbles, or variables, which it doesn't fill in: nothing in Node.js would start.
    options = /\sREG_SZ\s+([!-~][ -~]*)$/m.exec(stdout)?.[1] ?? options;
  }
  return { NODE_OPTIONS: options };
}
