import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { WorkspaceSessionSummaries } from "../../runtime/core/services";

const READS = ["listSessions", "sessionStatuses", "listPermissions", "listQuestions", "listShells"] as const;
const ACTIONS = [
  "hydrateInstance",
  "hydrate",
  "hydrateSession",
  "loadOlderSessionMessages",
  "loadAllSessionMessages",
  "revertToMessage",
  "unrevertSession",
  "upsertSession",
  "refreshSessions",
  "createSession",
  "deleteSession",
  "replyPermission",
  "replyQuestion",
  "rejectQuestion",
  "resync",
  "resyncAll",
  "stop",
] as const;

/** Lets the lists follow what the runtime reads and does; returns the function that ends it. */
export function bindSummaryRefreshToRuntime(
  { api, actions }: EngineRuntime,
  summaries: Pick<WorkspaceSessionSummaries, "refresh" | "refreshAll">,
  timers: Timers = systemTimers,
): () => void {
  const refresh = (directory: unknown) => {
    if (typeof directory === "string") summaries.refresh(directory);
    else summaries.refreshAll();
  };

  /** Several lists are read at once: their answers count as one change. */
  const batch = new Set<unknown>();
  let stopBatch: (() => void) | undefined;
  const refreshSoon = (directory: unknown) => {
    batch.add(directory);
    stopBatch ??= timers.after(0, () => {
      const directories = [...batch];
      batch.clear();
      stopBatch = undefined;
      for (const each of directories) refresh(each);
    });
  };

  const restores = [
    ...READS.map((name) =>
      wrapOperation(api, name, (call, directory) => {
        const result = call();
        whenSettled(result, () => refreshSoon(directory));
        return result;
      }),
    ),
    ...ACTIONS.map((name) =>
      wrapOperation(actions, name, (call, directory) => {
        try {
          const result = call();
          whenSettled(result, () => refresh(directory));
          return result;
        } finally {
          refresh(directory);
        }
      }),
    ),
  ];
  return () => {
    stopBatch?.();
    for (const restore of restores) restore();
  };
}

function whenSettled(result: unknown, then: () => void): void {
  // The failure itself belongs to the caller.
  if (result instanceof Promise) result.then(then, then);
}

/** Replaces an operation in place. The returned function puts the old one back, unless somebody else was there. */
function wrapOperation<T extends object>(
  target: T,
  name: keyof T & string,
  around: (call: () => unknown, firstArgument: unknown) => unknown,
): () => void {
  const original: unknown = Reflect.get(target, name);
  if (typeof original !== "function") return () => {};
  const wrapper = (...args: unknown[]) => around(() => Reflect.apply(original, target, args), args[0]);
  Reflect.set(target, name, wrapper);
  return () => {
    if (Reflect.get(target, name) === wrapper) Reflect.set(target, name, original);
  };
}
