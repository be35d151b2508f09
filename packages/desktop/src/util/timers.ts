import type { Timers } from "@ostrel/protocol/async";

/** Timers that don't keep a quitting host alive. */
export const quietTimers: Timers = {
  now: () => Date.now(),
  after(delayMs, callback) {
    const timer = setTimeout(callback, delayMs).unref();
    return () => clearTimeout(timer);
  },
};

/**
 * Aborts after `timeoutMs`, or earlier with `signal`. Not `AbortSignal.timeout`: inside `AbortSignal.any` Node.js 20
 * collects that as garbage, and the request then waits for good.
 */
export function deadlineSignal(timeoutMs: number, signal?: AbortSignal): AbortSignal {
  const deadline = new AbortController();
  quietTimers.after(timeoutMs, () =>
    deadline.abort(new DOMException(`Timed out after ${timeoutMs} ms`, "TimeoutError")),
  );
  return signal ? AbortSignal.any([signal, deadline.signal]) : deadline.signal;
}
