import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { TaskCompletionInput } from "@ostrel/protocol/bridge";
import { useContext, useEffect, useRef } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { BackgroundTaskRegistryContext, useRuntime } from "../../runtime/provider/hooks";
import { currentRuntimeEvent } from "../../runtime/revision/revisionTracker";
import { isStreamingDeltaEvent, livingSessionOfEvent } from "../../runtime/store/eventEffects";
import type { BackgroundTaskRegistry } from "../../thread/models/tasks/registry";
import { isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";
import { getDesktopBridge } from "../../util/bridge";
import { createFrameCoalescer } from "../../util/frames";
import { perOwner } from "../../util/store";
import { fetchSessionIfPresent } from "../actions/capabilityClient";
import { getSessionWorkSnapshot, subscribeSessionWork } from "../lifecycle/work";
import { markSessionActivity } from "../lists/activity";
import { findSession } from "../lists/metadataIndex";
import { loadNotificationPreferences } from "../notices/preferences";
import { type CompletionTarget, collectCompletionStates, lengthPrefixedPair } from "./completionStates";
import { createExecutionCompletionNotifier } from "./executionNotices";
import { getExecutionTracker } from "./executionTracker";
import { type CompletionNotice, type CompletionTracker, createCompletionTracker } from "./legacyCompletion";

const CONFIRM_MS = 100;
const MAX_WORKSPACES = 8;

const getCompletionTracker: (runtime: EngineRuntime) => CompletionTracker = perOwner(() => createCompletionTracker());

interface TaskNoticeParts {
  readonly registry: BackgroundTaskRegistry | null;
  readonly isEnabled: () => boolean;
  readonly notify: ((request: TaskCompletionInput) => Promise<unknown>) | undefined;
  readonly timers?: Timers;
}

/** Tells the desktop of each turn that has finished. Returns the function that ends it. */
export function startTaskCompletionNotices(runtime: EngineRuntime, parts: TaskNoticeParts): () => void {
  const { registry, isEnabled, notify, timers = systemTimers } = parts;
  const executions = getExecutionTracker(runtime);
  const confirmations = new Set<() => void>();
  const workflowChildren = createWorkflowChildKeys(registry);
  const preferences = () => ({ enabled: isEnabled(), taskCompletion: loadNotificationPreferences().taskCompletion });
  const areNoticesWanted = () => preferences().enabled && preferences().taskCompletion !== "never";

  /** A subagent's end is no news: the conversation that it works for goes on. */
  async function isSubagent({ directory, sessionID }: CompletionTarget): Promise<boolean> {
    // After a start, the end may be known before the list of sessions.
    const session =
      findSession(runtime.store.get().instances[directory], sessionID) ??
      (await fetchSessionIfPresent(runtime.transport, directory, sessionID));
    return Boolean(session?.parentID);
  }

  const notifier =
    executions &&
    createExecutionCompletionNotifier({
      ledger: executions.ledger,
      state: runtime.store.get,
      preferences,
      silent: ({ scope }) =>
        workflowChildren().has(lengthPrefixedPair(scope.directory, scope.sessionID)) || isSubagent(scope),
      notify,
      onHandled: ({ scope }) => markSessionActivity(scope.directory, scope.sessionID),
    });

  function collect(target: CompletionTarget | undefined, includeFinalReply: boolean) {
    return collectCompletionStates(runtime.store.get(), {
      sessionWork: (directory, sessionID) => getSessionWorkSnapshot(runtime, directory, sessionID),
      workflowChildSessionKeys: workflowChildren(),
      includeFinalReply,
      target,
      event: currentRuntimeEvent(runtime),
    });
  }

  /**
   * An event may end a turn that the next one continues: the notice comes only if the turn is still over after
   * `CONFIRM_MS`.
   */
  function confirm(notice: CompletionNotice): void {
    const stop = timers.after(CONFIRM_MS, () => {
      confirmations.delete(stop);
      const key = lengthPrefixedPair(notice.directory, notice.sessionID);
      const state = collect(notice, true).get(key)?.state;
      const isDone =
        state?.completionID === notice.completionID &&
        state.completionConfirmed &&
        !state.failed &&
        !state.workflowChild &&
        !state.running &&
        !state.blocked;
      if (!isDone || !areNoticesWanted()) return;
      const { directory, sessionID, title, completionID } = notice;
      const { finalReply } = state;
      const foreground = preferences().taskCompletion === "always";
      const request = { directory, sessionID, title, completionID, foreground, ...(finalReply && { finalReply }) };
      // If it fails, the notification centre shows the outcome all the same.
      notify?.(request).catch(() => {});
    });
    confirmations.add(stop);
  }

  function check(target: CompletionTarget | undefined): void {
    if (executions && executions.mode() !== "legacy") return;
    const states = [...collect(target, false).values()].map(({ state }) => state);
    const allowed = states.filter(
      ({ directory, sessionID }) => executions?.legacyAllowed(directory, sessionID) ?? true,
    );
    const notices = getCompletionTracker(runtime).consume(allowed, target !== undefined);
    for (const notice of notices) {
      markSessionActivity(notice.directory, notice.sessionID);
      executions?.completeRequest(notice.directory, notice.sessionID);
      if (notify && areNoticesWanted()) confirm(notice);
    }
  }

  /** Whether a run belongs to the turn can't be told before the runs are known. */
  function loadWorkflowActivity(target: CompletionTarget | undefined): void {
    const all = Object.keys(runtime.store.get().instances).slice(-MAX_WORKSPACES);
    for (const directory of target ? [target.directory] : all) {
      if (runtime.workflows.getWorkspaceSnapshot(directory).status !== "idle") continue;
      // The controller keeps the failure.
      runtime.workflows.refreshWorkspace(directory).catch(() => {});
    }
  }

  const frames = createFrameCoalescer(() => check(undefined));
  const stops = [
    runtime.store.subscribe(() => {
      const event = currentRuntimeEvent(runtime);
      if (isStreamingDeltaEvent(event)) return;
      const target = livingSessionOfEvent(event);
      loadWorkflowActivity(target);
      if (target) check(target);
      else frames.request();
    }),
    runtime.workflows.subscribeActivity(frames.request),
    subscribeSessionWork(runtime, frames.request),
  ];
  check(undefined);
  return () => {
    notifier?.dispose();
    frames.dispose();
    for (const stop of [...stops, ...confirmations]) stop();
  };
}

/** Sessions of workflow steps, read again only when a task has changed. */
function createWorkflowChildKeys(registry: BackgroundTaskRegistry | null): () => ReadonlySet<string> {
  let cached: { readonly version: number; readonly keys: ReadonlySet<string> } = { version: -1, keys: new Set() };
  return () => {
    if (!registry || registry.version === cached.version) return cached.keys;
    const keys = registry
      .list()
      .flatMap((task) =>
        isWorkflowBackgroundTask(task) && task.directory && task.sessionId
          ? lengthPrefixedPair(task.directory, task.sessionId)
          : [],
      );
    cached = { version: registry.version, keys: new Set(keys) };
    return cached.keys;
  };
}

/** Mounted once for each window, with the notification centre's switch. */
export function useTaskCompletionNotifications(enabled: boolean): void {
  const runtime = useRuntime();
  const registry = useContext(BackgroundTaskRegistryContext);
  const latest = useRef(enabled);
  useEffect(() => {
    latest.current = enabled;
  }, [enabled]);
  useEffect(() => {
    const notify = getDesktopBridge()?.notifyTaskComplete;
    return startTaskCompletionNotices(runtime, { registry, isEnabled: () => latest.current, notify });
  }, [runtime, registry]);
}
