/** Runs a task when it is its turn; the caller gets the task's own outcome. */
export type ConcurrencyLimiter = <T>(task: () => Promise<T>) => Promise<T>;

/** Runs at most so many tasks at once; the others wait in their order. */
export function createConcurrencyLimiter(limit: number): ConcurrencyLimiter {
  const slots = Math.max(1, Math.floor(limit));
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (task) => {
    // A waiting task takes over the slot of the one that wakes it, so `running` stays as it is.
    if (running >= slots) await new Promise<void>((resolve) => waiting.push(resolve));
    else running += 1;
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
