import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { sessionsUnchanged } from "../../runtime/store/records";

const FIRST_PAUSE_MS = 1_000;
const LAST_PAUSE_MS = 30_000;

/**
 * A session without a status looks idle. So before anything is sent to a workspace, its statuses are read once: after a
 * reload a waiting prompt would otherwise go into the turn that still runs.
 */
export interface StatusGate {
  /** False until the statuses are known. The first call begins to read them; `onKnown` tells when they are there. */
  isKnown(directory: string): boolean;
  dispose(): void;
}

export function createStatusGate(
  { api, store }: Pick<EngineRuntime, "api" | "store">,
  onKnown: () => void,
  timers: Timers = systemTimers,
): StatusGate {
  const reads = new Map<string, "reading" | "known">();
  const waits = new Set<() => void>();
  let isDisposed = false;

  const read = async (directory: string, pauseMs = FIRST_PAUSE_MS): Promise<void> => {
    try {
      const statuses = await api.sessionStatuses(directory);
      if (isDisposed) return;
      store.update(({ instances }) => {
        const instance = instances[directory];
        if (instance) Object.assign(instance.statuses, statuses);
      }, sessionsUnchanged(directory));
      reads.set(directory, "known");
      onKnown();
    } catch {
      if (isDisposed) return;
      const cancel = timers.after(pauseMs, () => {
        waits.delete(cancel);
        void read(directory, Math.min(LAST_PAUSE_MS, 2 * pauseMs));
      });
      waits.add(cancel);
    }
  };

  return {
    isKnown(directory) {
      const state = reads.get(directory);
      if (state === undefined) {
        reads.set(directory, "reading");
        void read(directory);
      }
      return state === "known";
    },
    dispose() {
      isDisposed = true;
      for (const cancel of waits) cancel();
    },
  };
}
