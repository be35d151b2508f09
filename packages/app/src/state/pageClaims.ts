import { abortableWait } from "@ostrel/protocol/async";

/** A page that reloads lets go of its names a moment after its successor has started. */
export const RELOAD_MS = 5_000;
/** How long a page that takes over an ended page's records waits for another one that is doing the same. */
const HEIRS_MS = 500;

/**
 * Names that one page at a time can hold. However a page ends, a crash included, the browser frees its names: so
 * another page can tell which records are left from pages that have ended.
 */
export interface PageClaims {
  /** A function that gives the name back; nothing when another page holds it, even after waiting for so long. */
  claim(name: string, waitMs?: number): Promise<(() => void) | undefined>;
  /**
   * Like `claim`, but waits until the holder has ended for good, not just reloaded. Nothing where locks are refused.
   */
  inherit(name: string): Promise<(() => void) | undefined>;
}

/** Nothing where the browser has no locks. */
export function createPageClaims(locks: LockManager | undefined = globalThis.navigator?.locks): PageClaims | undefined {
  if (!locks) return undefined;
  const request = (name: string, options: LockOptions) =>
    new Promise<(() => void) | undefined>((resolve) => {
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
    });
  return {
    claim: (name, waitMs) =>
      request(name, waitMs === undefined ? { ifAvailable: true } : { signal: AbortSignal.timeout(waitMs) }),
    async inherit(name) {
      for (;;) {
        const release = await request(name, {});
        if (!release) return undefined;
        release();
        await abortableWait(RELOAD_MS);
        const heritage = await request(name, { signal: AbortSignal.timeout(HEIRS_MS) });
        if (heritage) return heritage;
      }
    },
  };
}
