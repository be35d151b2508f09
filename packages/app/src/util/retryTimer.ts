import { systemTimers, type Timers } from "@ostrel/protocol/async";

const FIRST_DELAY_MS = 1000;
const MAX_DELAY_MS = 30_000;

/** Makes a failed read again after 1, 2, 4 … at most 30 s. */
export interface RetryTimer {
  /** Call it after each failure. A try that is planned already stays as it is. */
  plan(attempt: () => void): void;
  /** The cause may be over: what is planned happens now, and the pauses begin anew. */
  hurry(): void;
  /** Call it when the read has worked or isn't needed any more. */
  reset(): void;
}

export function createRetryTimer(timers: Timers = systemTimers): RetryTimer {
  let failures = 0;
  let planned: { readonly attempt: () => void; readonly cancel: () => void } | undefined;

  function run(): void {
    const due = planned;
    planned = undefined;
    due?.cancel();
    due?.attempt();
  }

  return {
    plan(attempt) {
      if (planned) return;
      const delayMs = Math.min(MAX_DELAY_MS, FIRST_DELAY_MS * 2 ** failures);
      failures += 1;
      planned = { attempt, cancel: timers.after(delayMs, run) };
    },
    hurry() {
      failures = 0;
      run();
    },
    reset() {
      failures = 0;
      planned?.cancel();
      planned = undefined;
    },
  };
}
