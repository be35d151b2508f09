import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { isSignedOut } from "../account/signInStatuses";
import type { WorkspaceSwitchController } from "./switchController";

const AUTH_RECOVERY_DELAYS_MS: readonly number[] = [1000, 3000, 10_000];

export interface AuthRecoveryOptions {
  readonly controller: WorkspaceSwitchController;
  /** The workspace that the window shows. */
  readonly directory: () => string;
  readonly auth: (directory: string) => string | undefined;
  readonly subscribeAuth: (listener: () => void) => () => void;
  readonly visible?: () => boolean;
  readonly timers?: Timers;
}

/** Makes the current workspace ready again after its sign-in status or models couldn't be read. */
export function startWorkspaceAuthRecovery(options: AuthRecoveryOptions): { check(): void; dispose(): void } {
  const { controller, auth, visible = () => true, timers = systemTimers } = options;
  let directory = options.directory();
  let attempts = 0;
  let stopTimer: (() => void) | undefined;
  let isDisposed = false;

  function cancelTimer(): void {
    stopTimer?.();
    stopTimer = undefined;
  }

  function shouldRecover(): boolean {
    const { committing, phase, readiness } = controller.getSnapshot();
    const status = auth(directory);
    if (committing || phase !== "idle" || !visible() || isSignedOut(status)) return false;
    if (readiness?.directory === directory) {
      if (readiness.phase === "pending" || readiness.authentication) return false;
      if (readiness.phase === "failed") {
        return readiness.failure === "auth" || readiness.failure === "models" || readiness.failure === "timeout";
      }
    }
    return status === "network_error";
  }

  function check(): void {
    if (isDisposed) return;
    if (options.directory() !== directory) {
      cancelTimer();
      directory = options.directory();
      attempts = 0;
    }
    const isReady = controller.canDispatch(directory);
    if (isReady) attempts = 0;
    if (isReady || !shouldRecover()) {
      cancelTimer();
      return;
    }
    const delayMs = AUTH_RECOVERY_DELAYS_MS[attempts];
    if (stopTimer || delayMs === undefined) return;
    stopTimer = timers.after(delayMs, () => {
      stopTimer = undefined;
      if (isDisposed || options.directory() !== directory || !shouldRecover()) return;
      attempts += 1;
      // Changing to the current workspace only makes it ready again.
      void controller.change(directory, true).then(check);
    });
  }

  const stops = [controller.delegateAuthRecovery(), controller.subscribe(check), options.subscribeAuth(check)];
  check();
  return {
    check,
    dispose() {
      isDisposed = true;
      cancelTimer();
      for (const stop of stops) stop();
    },
  };
}
