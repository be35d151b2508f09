import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { getModelInventoryCoordinator } from "../../runtime/account/modelInventory";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { sessionsUnchanged } from "../../runtime/store/records";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { workObstacle } from "../../runtime/workspace/workObstacle";

const FIRST_PAUSE_MS = 1_000;
const LAST_PAUSE_MS = 30_000;

/**
 * A session without a status looks idle. So before anything is sent to a workspace, its statuses are read once: after a
 * reload a waiting prompt would otherwise go into the turn that still runs. A workspace that the window doesn't show has
 * its conversations, sign-in and models read, too.
 */
export interface StatusGate {
  /** False until the statuses are known. The first call begins to read them; `onKnown` tells when they are there. */
  isKnown(directory: string): boolean;
  dispose(): void;
}

export function createStatusGate(
  runtime: EngineRuntime,
  onKnown: () => void,
  timers: Timers = systemTimers,
): StatusGate {
  const { api, store, actions } = runtime;
  const reads = new Map<string, "reading" | "known">();
  const waits = new Set<() => void>();
  let isDisposed = false;

  /** For the workspace on show others do this. */
  const readHidden = async (directory: string): Promise<void> => {
    const models = getModelInventoryCoordinator(runtime);
    await Promise.all([actions.hydrateInstance(directory), models.refreshProviders(directory, { auth: true })]);
    if (workObstacle(runtime, directory) === "sign-in-unknown") throw new Error("The sign-in couldn't be read");
  };

  const read = async (directory: string, pauseMs = FIRST_PAUSE_MS): Promise<void> => {
    try {
      if (!isWindowAt(directory)) await readHidden(directory);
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
