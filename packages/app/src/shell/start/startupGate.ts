import { createStore, type Store } from "../../util/store";

/** What the start-up screen shows. */
export interface StartupDescriptor {
  readonly failed: boolean;
  readonly reason?: string | undefined;
  readonly onRetry?: (() => void) | undefined;
}

/** One object for all holders that only wait, so that nothing is drawn anew when they come and go. */
export const STARTUP_CONNECTING: StartupDescriptor = Object.freeze({ failed: false });

export interface StartupGate extends Store<StartupDescriptor | undefined> {
  /** The screen was gone once. */
  hasCompleted(): boolean;
  /** Lets the screen go if nobody holds it. */
  finishInitialCommit(): void;
  /** Keeps the screen up until the returned function is called. */
  acquire(descriptor: StartupDescriptor, initialOnly?: boolean): () => void;
}

/** Collects the views that hold the start-up screen. It shows the failure of the first one that has failed. */
export function createStartupGate(): StartupGate {
  const holders = new Map<symbol, StartupDescriptor>();
  const shown = createStore<StartupDescriptor | undefined>(STARTUP_CONNECTING);
  let completed = false;
  let scheduled = false;

  const recompute = () => {
    const failed = [...holders.values()].find((holder) => holder.failed);
    const next = failed ?? (holders.size > 0 ? STARTUP_CONNECTING : undefined);
    if (!next) completed = true;
    shown.set(next);
  };

  // One holder may give way to the next within a commit: look only when that is over, and before anything is painted.
  const schedule = () => {
    if (scheduled) return;
    scheduled = true;
    queueMicrotask(() => {
      scheduled = false;
      recompute();
    });
  };

  return {
    getSnapshot: shown.getSnapshot,
    subscribe: shown.subscribe,
    hasCompleted: () => completed,
    finishInitialCommit: schedule,
    acquire(descriptor, initialOnly = false) {
      if (initialOnly && completed) return () => {};
      const token = Symbol();
      holders.set(token, descriptor);
      recompute();
      return () => {
        if (holders.delete(token)) schedule();
      };
    },
  };
}
