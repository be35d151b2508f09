/** Hands out a few places at a time. Later callers wait in line, up to a limit. */
export interface Slots {
  readonly active: number;
  readonly queued: number;
  /** Resolves with the function that gives the place back. Leaves the line when the signal aborts. */
  acquire(signal?: AbortSignal): Promise<() => void>;
}

export function createSlots(places: number, maxWaiting: number, fullMessage: string): Slots {
  let active = 0;
  const waiting: (() => void)[] = [];

  /** The place goes on to the first in line without becoming free in between. */
  const release = () => {
    const next = waiting.shift();
    if (next) next();
    else active -= 1;
  };
  const releaseOnce = () => {
    let isHeld = true;
    return () => {
      if (isHeld) release();
      isHeld = false;
    };
  };

  return {
    get active() {
      return active;
    },
    get queued() {
      return waiting.length;
    },
    async acquire(signal) {
      signal?.throwIfAborted();
      if (active < places) {
        active += 1;
        return releaseOnce();
      }
      if (waiting.length >= maxWaiting) throw new Error(fullMessage);
      await new Promise<void>((resolve, reject) => {
        const onAbort = () => {
          waiting.splice(waiting.indexOf(take), 1);
          reject(signal?.reason);
        };
        const take = () => {
          signal?.removeEventListener("abort", onAbort);
          resolve();
        };
        waiting.push(take);
        signal?.addEventListener("abort", onAbort, { once: true });
      });
      return releaseOnce();
    },
  };
}
