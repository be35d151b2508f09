import { type ChildProcess, spawn, spawnSync } from "node:child_process";

const TOOL_TIMEOUT_MS = 3_000;
const CHILD_PROCESS_KILL_GRACE_MS = 500;
const CHILD_PROCESS_OUTPUT_LIMIT = 1_048_576;

export interface ToolResult {
  /** The exit status; null when the tool didn't start, was ended or took too long. */
  readonly status: number | null;
  readonly stdout: string;
}

/** Runs a system tool directly, never through a shell. Never fails. */
export function runTool(
  command: string,
  args: readonly string[],
  options: { readonly timeoutMs?: number; readonly killGraceMs?: number; readonly captureOutput?: boolean } = {},
): Promise<ToolResult> {
  const { timeoutMs = TOOL_TIMEOUT_MS, killGraceMs = CHILD_PROCESS_KILL_GRACE_MS, captureOutput = true } = options;
  return new Promise((resolve) => {
    let stdout = "";
    let timedOut = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const finish = (status: number | null) => {
      clearTimeout(timer);
      resolve({ status: timedOut ? null : status, stdout });
    };
    let child: ChildProcess;
    try {
      child = spawn(command, args, {
        stdio: ["ignore", captureOutput ? "pipe" : "ignore", "ignore"],
        windowsHide: true,
      });
    } catch {
      finish(null);
      return;
    }
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      if (stdout.length < CHILD_PROCESS_OUTPUT_LIMIT) stdout = (stdout + text).slice(0, CHILD_PROCESS_OUTPUT_LIMIT);
    });
    child.once("error", () => finish(null));
    child.once("close", (code) => finish(code));
    timer = setTimeout(() => {
      timedOut = true;
      if (killGraceMs > 0 && !sendSignal(child, "SIGTERM")) {
        finish(null);
        return;
      }
      timer = setTimeout(() => {
        sendSignal(child, "SIGKILL");
        child.stdout?.destroy(); // a grandchild may hold the pipe open for good
        finish(null);
      }, killGraceMs);
    }, timeoutMs);
  });
}

/** A child is alive while it has an id and neither an exit code nor an ending signal. */
export function isAlive(child: Pick<ChildProcess, "pid" | "exitCode" | "signalCode">): boolean {
  return child.pid !== undefined && child.exitCode === null && child.signalCode === null;
}

/** False when the signal was refused. Windows has none: there the program ends at once, with all that it has started. */
export function sendSignal(child: Pick<ChildProcess, "kill" | "pid">, signal: NodeJS.Signals): boolean {
  try {
    if (process.platform === "win32") {
      const tree = ["/pid", String(child.pid), "/t", "/f"];
      if (spawnSync("taskkill", tree, { stdio: "ignore", windowsHide: true }).status === 0) return true;
    }
    return child.kill(signal);
  } catch {
    return false; // not permitted, or a signal that the platform doesn't know
  }
}

/** True once the child has ended, false when `timeoutMs` pass first. Listens before it returns. */
export function waitForExit(child: ChildProcess, timeoutMs: number): Promise<boolean> {
  if (!isAlive(child)) return Promise.resolve(true);
  return new Promise((resolve) => {
    const settle = (exited: boolean) => {
      clearTimeout(timer);
      child.off("exit", onExit);
      child.off("error", onError);
      resolve(exited);
    };
    const onExit = () => settle(true);
    const onError = () => settle(!isAlive(child));
    const timer = setTimeout(() => settle(false), timeoutMs);
    child.once("exit", onExit);
    child.once("error", onError);
    if (!isAlive(child)) settle(true);
  });
}

/** Starts another application and leaves it alone. `verbatim`: on Windows it gets its arguments without quotes. */
export function launchDetached(command: string, args: readonly string[], { verbatim = false } = {}): void {
  const report = (error: unknown) => console.error("detached application launch failed:", error);
  try {
    const child = spawn(command, args, {
      detached: true,
      stdio: "ignore",
      windowsHide: false,
      windowsVerbatimArguments: verbatim,
    });
    child.once("error", report);
    child.unref();
  } catch (error) {
    report(error);
  }
}

/** Resolves once the operation has ended, well or badly, and at the latest after `limitMs`. */
export function settledWithin(operation: PromiseLike<unknown>, limitMs: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, limitMs);
    const settle = () => {
      clearTimeout(timer);
      resolve();
    };
    operation.then(settle, settle);
  });
}
