import type { Cancellable } from "@ostrel/shell/port";

type Intent = "quit" | "install";

export interface ShutdownCoordinator {
  /** Takes the shell's notice of a quit, which it holds back until the clean-up is done. */
  handleBeforeQuit(event: Cancellable): Promise<void>;
  handleSignal(): Promise<void>;
  installUpdate(): Promise<void>;
  /** The installer refused after the hand-off: the application goes on. False when there was no such install. */
  resetFailedInstall(): boolean;
}

/**
 * Every quit, signal and update goes through here: one clean-up, then one end. Requests that come meanwhile join, and
 * an install wins over a quit.
 */
export function createShutdownCoordinator(parts: {
  readonly hasOwnedEngine: () => boolean;
  /** The clean-up. */
  readonly stopOwnedEngine: () => Promise<void>;
  /** True when something runs again that a finished clean-up had stopped, such as the engine after a failed install. */
  readonly isRunningAgain?: () => boolean;
  readonly quit: () => void;
  readonly quitAndInstall: (silent: boolean, runAfter: boolean) => void;
  readonly installSilently?: boolean;
  readonly onCleanupError?: (error: unknown) => void;
}): ShutdownCoordinator {
  const { hasOwnedEngine, installSilently = false, onCleanupError } = parts;
  let stopPromise: Promise<void> | null = null;
  let terminalIntent: Intent | null = null;
  let terminalPromise: Promise<void> | null = null;
  let terminalExecuted = false;

  const ensureStopped = async () => {
    if (!hasOwnedEngine()) return;
    if (parts.isRunningAgain?.()) stopPromise = null;
    // Kept once it is done: a repeated install stops nothing twice.
    stopPromise ??= Promise.resolve().then(parts.stopOwnedEngine);
    await stopPromise;
  };

  const attempt = async () => {
    try {
      await ensureStopped();
    } catch (error) {
      if (terminalIntent === "install") throw error;
      onCleanupError?.(error);
    }
    if (terminalExecuted) return;
    terminalExecuted = true;
    // The intent is read after the clean-up, since an install may have joined a quit meanwhile.
    if (terminalIntent === "install") parts.quitAndInstall(installSilently, true);
    else parts.quit();
  };

  const request = (intent: Intent): Promise<void> => {
    if (intent === "install") terminalIntent = "install";
    else terminalIntent ??= "quit";
    terminalPromise ??= attempt().catch((error: unknown) => {
      if (!terminalExecuted) {
        stopPromise = null;
        terminalPromise = null;
        terminalIntent = null;
      }
      throw error;
    });
    return terminalPromise;
  };

  return {
    handleBeforeQuit(event) {
      if (terminalExecuted) return Promise.resolve();
      if (!hasOwnedEngine() && terminalIntent !== "install") return Promise.resolve();
      event.cancel();
      return request("quit");
    },
    handleSignal: () => request("quit"),
    installUpdate: () => request("install"),
    resetFailedInstall() {
      if (!terminalExecuted || terminalIntent !== "install") return false;
      terminalExecuted = false;
      terminalPromise = null;
      terminalIntent = null;
      return true;
    },
  };
}
