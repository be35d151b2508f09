/**
 * Names that one page at a time can hold. However a page ends, a crash included, the browser frees its names: so
 * another page can tell records of the dead from those of the living.
 */
export interface PageClaims {
  /** A function that gives the name back; nothing when another page holds it, even after waiting for so long. */
  claim(name: string, waitMs?: number): Promise<(() => void) | undefined>;
}

/** Nothing where the browser has no locks. */
export function createPageClaims(locks: LockManager | undefined = globalThis.navigator?.locks): PageClaims | undefined {
  if (!locks) return undefined;
  return {
    claim: (name, waitMs) =>
      new Promise((resolve) => {
        const options = waitMs === undefined ? { ifAvailable: true } : { signal: AbortSignal.timeout(waitMs) };
        const hold = (lock: Lock | null) =>
          new Promise<void>((release) => {
            if (lock) {
              resolve(release);
              return;
            }
            resolve(undefined);
            release();
          });
        // Rejects when the wait is over, or where locks are refused.
        locks.request(name, options, hold).catch(() => resolve(undefined));
      }),
  };
}
