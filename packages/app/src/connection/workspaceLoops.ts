import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { SessionStatus } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../runtime/core/engineRuntime";
import { isGitWorkspace, refreshWorkspaceFileStatus, workspaceVcsFingerprint } from "../runtime/store/gitStatus";
import { createSessionStatusReconciler } from "../session/execution/statusReconciler";
import { hasSettledLastTurn } from "../session/turns/errors";
import type { PageAttention } from "../util/pageAttention";
import type { StartedRuntime } from "./startRuntime";

const STATUS_INTERVAL_MS = 5000;
const FILE_STATUS_INTERVAL_MS = 3000;

interface LoopParts {
  readonly directory: string;
  readonly page: PageAttention;
  readonly timers?: Timers;
}

/** Mends statuses of the workspace's sessions whose events were lost. */
export function startStatusReconciliation(parts: LoopParts & { readonly started: StartedRuntime }): () => void {
  const { started, directory, page, timers = systemTimers } = parts;
  const { runtime, registry, tasks } = started;
  const { store } = runtime;
  const instance = () => store.get().instances[directory];
  const trackStatuses = createStatusRevision();
  let isRunning = true;
  let stopTimer = () => {};

  const reconciler = createSessionStatusReconciler({
    getProjection() {
      const statuses = instance()?.statuses ?? {};
      return { statuses, revision: trackStatuses(statuses) };
    },
    idleStatus: { type: "idle" },
    fetchStatuses: () => runtime.api.sessionStatuses(directory),
    onSnapshot(statuses) {
      if (isRunning) tasks.reconcileExecutions(directory, statuses);
    },
    canRecoverMissing(sessionID) {
      if (!isRunning || !page.isVisible()) return false;
      const isChild = instance()?.sessions.some((session) => session.id === sessionID && session.parentID) ?? false;
      return isChild || registry.list(directory).some((task) => task.sessionId === sessionID);
    },
    recoverMissing: async (sessionID) => {
      if (isRunning) await runtime.actions.hydrateSession(directory, sessionID);
    },
    canClear(sessionID) {
      const current = instance();
      const hasError = current?.errors[sessionID] !== undefined;
      return isRunning && hasSettledLastTurn(current?.messages[sessionID], hasError);
    },
    applyStatuses(statuses) {
      if (isRunning) runtime.actions.applyStatuses(directory, statuses);
    },
    timers,
  });
  started.reconciler = reconciler;

  const reconcile = () => {
    // A failed round is repeated by the next one.
    if (page.isVisible() && runtime.sseState.get().state === "connected") reconciler.reconcile().catch(() => {});
  };
  const tick = () => {
    stopTimer = timers.after(STATUS_INTERVAL_MS, tick);
    reconcile();
  };
  const stopPage = page.onChange(() => {
    if (!page.isVisible()) return;
    reconciler.resetRecovery();
    tasks.resetExecutionRecovery(directory);
    reconcile();
  });
  tick();
  return () => {
    isRunning = false;
    stopTimer();
    stopPage();
    reconciler.dispose();
    if (started.reconciler === reconciler) started.reconciler = undefined;
  };
}

/** A number that moves when the statuses are others than at the call before. */
function createStatusRevision(): (statuses: Readonly<Record<string, SessionStatus | undefined>>) => number {
  let seen = new Map<string, SessionStatus | undefined>();
  let text = "";
  let revision = 0;
  return (statuses) => {
    const entries = Object.entries(statuses).sort(([a], [b]) => (a < b ? -1 : 1));
    const next = JSON.stringify(entries);
    const isSame =
      entries.length === seen.size && entries.every(([id, status]) => seen.get(id) === status) && next === text;
    if (!isSame) revision += 1;
    seen = new Map(entries);
    text = next;
    return revision;
  };
}

/** Keeps the list of changed files of a git workspace fresh while the window can be seen. */
export function startFileStatusRefresh(
  parts: LoopParts & { readonly runtime: EngineRuntime; readonly isCurrent: () => boolean },
): () => void {
  const { runtime, directory, page, timers = systemTimers } = parts;
  const { store, sseState } = runtime;
  let isRunning = true;
  let isRefreshing = false;
  let stopWait: (() => void) | undefined;
  let seenGitState = "";

  function check(passive = true): void {
    const canRefresh = page.isVisible() && sseState.get().state === "connected" && isGitWorkspace(runtime, directory);
    // A read that is under way may have begun before the user saved a file elsewhere.
    if (isRunning && canRefresh && !(passive && isRefreshing)) void refresh(passive);
  }

  async function refresh(passive: boolean): Promise<void> {
    isRefreshing = true;
    stopWait?.();
    stopWait = undefined;
    const current = () => isRunning && parts.isCurrent();
    await refreshWorkspaceFileStatus(runtime, directory, { passive, current, now: timers.now });
    isRefreshing = false;
    if (!isRunning) return;
    stopWait ??= timers.after(FILE_STATUS_INTERVAL_MS, () => {
      stopWait = undefined;
      check();
    });
  }

  const stops = [
    store.subscribe(() => {
      const gitState = workspaceVcsFingerprint(runtime, directory);
      if (gitState === seenGitState) return;
      seenGitState = gitState;
      if (gitState !== "") check();
    }),
    sseState.subscribe(() => check()),
    // Who comes back from an editor may commit at once: what was saved there must be listed.
    page.onChange(() => check(false)),
  ];
  check();
  return () => {
    isRunning = false;
    stopWait?.();
    for (const stop of stops) stop();
  };
}
