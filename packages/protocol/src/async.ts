/** Time as a dependency: tests pass a clock of their own. */
export interface Timers {
  now(): number;
  /** Calls back once, after the delay; returns a function that prevents it. */
  after(delayMs: number, callback: () => void): () => void;
}

export const systemTimers: Timers = {
  now: () => Date.now(),
  after(delayMs, callback) {
    const timer = setTimeout(callback, delayMs);
    return () => clearTimeout(timer);
  },
};

/** Waits for the time to pass. Rejects with the signal's reason as soon as it aborts. */
export function abortableWait(delayMs: number, signal?: AbortSignal, timers: Timers = systemTimers): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(signal.reason);
      return;
    }
    const onAbort = () => {
      cancel();
      reject(signal?.reason);
    };
    const cancel = timers.after(delayMs, () => {
      signal?.removeEventListener("abort", onAbort);
      resolve();
    });
    signal?.addEventListener("abort", onAbort, { once: true });
  });
}

/**
 * The operation's result, unless the signal aborts first: then it rejects with the signal's reason, and the
 * operation's own end, good or bad, is ignored.
 */
export function waitWithAbort<T>(operation: PromiseLike<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return Promise.resolve(operation);
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(signal.reason);
    const settle = () => signal.removeEventListener("abort", onAbort);
    operation.then(
      (value) => {
        settle();
        resolve(value);
      },
      (error) => {
        settle();
        reject(error);
      },
    );
    if (signal.aborted) onAbort();
    else signal.addEventListener("abort", onAbort, { once: true });
  });
}

export interface TimeoutOptions {
  readonly timeoutMs: number;
  /** The caller's own abort. */
  readonly signal?: AbortSignal | undefined;
  readonly timers?: Timers;
  /** What the call rejects with; by default a `DOMException` named "TimeoutError". */
  readonly reason?: () => unknown;
}

/**
 * Runs an operation with a signal that aborts at the time limit or with the caller's signal, and rejects then, even
 * if the operation doesn't listen to its signal.
 */
export async function withTimeout<T>(
  operation: (signal: AbortSignal) => PromiseLike<T>,
  options: TimeoutOptions,
): Promise<T> {
  const { signal, timeoutMs, timers = systemTimers } = options;
  signal?.throwIfAborted();
  const controller = new AbortController();
  const onAbort = () => controller.abort(signal?.reason);
  signal?.addEventListener("abort", onAbort, { once: true });
  const cancel = timers.after(timeoutMs, () =>
    controller.abort(options.reason?.() ?? new DOMException(`Timed out after ${timeoutMs} ms`, "TimeoutError")),
  );
  try {
    return await waitWithAbort(operation(controller.signal), controller.signal);
  } finally {
    cancel();
    signal?.removeEventListener("abort", onAbort);
  }
}

/** One running call per key: until it has ended, further calls get its promise. */
export function singleFlight<K, T>(): (key: K, run: () => Promise<T>) => Promise<T> {
  const running = new Map<K, Promise<T>>();
  return (key, run) => {
    const joined = running.get(key);
    if (joined) return joined;
    const call = async () => run();
    const started = call().finally(() => running.delete(key));
    running.set(key, started);
    return started;
  };
}

/** One call after another, in the order asked. A failed call rejects for its own caller only. */
export function serialChain(): <T>(run: () => T | PromiseLike<T>) => Promise<T> {
  let tail: Promise<unknown> = Promise.resolve();
  return (run) => {
    const result = tail.then(run);
    // The failure belongs to the caller; the next call only waits for the end.
    tail = result.catch(() => {});
    return result;
  };
}

export interface OwnerGeneration {
  /** Called on every render or change; advances only when one of the values differs. */
  update(directory: string | undefined, sessionID?: string | undefined, open?: boolean): void;
  /** Makes every token taken so far stale. */
  invalidate(): void;
  capture(): OwnerToken;
  isCurrent(token: OwnerToken): boolean;
}

export type OwnerToken = number & { readonly ownerToken?: never };

/** Tells after an await whether the workspace, the session and the open view are still those of the question. */
export function createOwnerGeneration(): OwnerGeneration {
  let generation = 0;
  let owner: readonly [string | undefined, string | undefined, boolean] | undefined;
  return {
    update(directory, sessionID, open = true) {
      if (owner && owner[0] === directory && owner[1] === sessionID && owner[2] === open) return;
      owner = [directory, sessionID, open];
      generation += 1;
    },
    invalidate() {
      generation += 1;
    },
    capture: () => generation,
    isCurrent: (token) => token === generation,
  };
}
