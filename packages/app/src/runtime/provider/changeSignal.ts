import { beatScheduler, createFrameCoalescer } from "../../util/frames";
import { perOwner } from "../../util/store";
import type { EngineRuntime } from "../core/engineRuntime";
import { requireRevisionTracker } from "../revision/revisionTracker";

/** Advances at most once for each beat of the display, when the store or the revision counters have changed. */
export interface RuntimeChangeSignal {
  getSnapshot(): number;
  subscribe(listener: () => void): () => void;
}

export const getRuntimeChangeSignal: (runtime: EngineRuntime) => RuntimeChangeSignal =
  perOwner(createRuntimeChangeSignal);

function createRuntimeChangeSignal(runtime: EngineRuntime): RuntimeChangeSignal {
  const listeners = new Set<{ readonly call: () => void }>();
  let count = 0;
  let seenVersion = runtime.store.version;
  let hasNewRevisions = false;
  let stop: (() => void) | undefined;

  function flush(): void {
    if (runtime.store.version === seenVersion && !hasNewRevisions) return;
    seenVersion = runtime.store.version;
    hasNewRevisions = false;
    count += 1;
    // React renders all that listen in one go.
    for (const listener of [...listeners]) listener.call();
  }

  function start(): () => void {
    const frames = createFrameCoalescer(flush, beatScheduler);
    const stopStore = runtime.store.subscribe(frames.request);
    const stopRevisions = requireRevisionTracker(runtime).subscribe(() => {
      hasNewRevisions = true;
      frames.request();
    });
    if (runtime.store.version !== seenVersion) frames.request();
    return () => {
      stopStore();
      stopRevisions();
      frames.dispose();
    };
  }

  return {
    getSnapshot: () => count,
    subscribe(call) {
      const listener = { call };
      listeners.add(listener);
      stop ??= start();
      return () => {
        if (!listeners.delete(listener) || listeners.size > 0) return;
        stop?.();
        stop = undefined;
      };
    },
  };
}
