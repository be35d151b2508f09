import type { SessionStatus } from "@ostrel/protocol/engine";
import { reconcileSessionActivity, sessionActivityEventCount } from "../runtime/session-clients/activityTracker";
import type { EngineStore } from "../runtime/store/engineStore";
import type { EngineClient } from "../runtime/wire/engineClient";
import type { ExecutionTracker } from "../session/execution/executionTracker";

/** The engine's statuses, with all that events have changed since it was asked. */
export function createStatusRead(parts: {
  readonly readStatuses: EngineClient["sessionStatuses"];
  readonly engineStore: EngineStore;
  readonly executions: ExecutionTracker;
  readonly isDisposed: () => boolean;
  readonly now: () => number;
}): EngineClient["sessionStatuses"] {
  const { readStatuses, executions, isDisposed, now } = parts;
  const instanceOf = (directory: string) => parts.engineStore.store.get().instances[directory];

  return async (directory) => {
    if (isDisposed()) throw new DOMException("Runtime disposed", "AbortError");
    const instance = instanceOf(directory);
    const before = { ...instance?.statuses };
    const eventCount = sessionActivityEventCount(directory);
    const checkCurrent = () => {
      if (!isDisposed() && instanceOf(directory) === instance) return;
      throw new DOMException("Session status request superseded", "AbortError");
    };
    const answer = await readStatuses(directory);
    checkCurrent();
    const statuses: Record<string, SessionStatus> = Object.assign(
      Object.create(null),
      await executions.statuses(directory, answer, instance?.statuses ?? {}),
    );
    checkCurrent();
    if (instance) {
      for (const sessionID of Object.keys(before)) statuses[sessionID] ??= { type: "idle" };
      for (const sessionID of new Set([...Object.keys(before), ...Object.keys(instance.statuses)])) {
        const current = instance.statuses[sessionID];
        if (current === before[sessionID]) continue;
        if (current) statuses[sessionID] = current;
        else delete statuses[sessionID];
      }
    }
    reconcileSessionActivity(directory, statuses, now(), eventCount);
    return statuses;
  };
}
