import { abortableWait, systemTimers, type Timers } from "@ostrel/protocol/async";
import type { ModelInventoryCoordinator } from "../runtime/account/modelInventory";
import type { EngineActions, EngineRuntime } from "../runtime/core/engineRuntime";
import type { HistoryLoader } from "../runtime/history/historyLoader";
import type { MessageOwnershipIndex } from "../runtime/revision/messageOwnership";
import type { SessionRevisionTracker } from "../runtime/revision/revisionTracker";
import type { EngineStore } from "../runtime/store/engineStore";
import { READ_RETRY_DELAYS_MS } from "../runtime/store/loadActions";
import type { EngineClient } from "../runtime/wire/engineClient";
import type { ExecutionTracker } from "../session/execution/executionTracker";
import { isGone } from "../util/engineHttp";
import { perOwner } from "../util/store";

export interface ResyncParts {
  readonly api: EngineClient;
  readonly engineStore: EngineStore;
  readonly history: HistoryLoader;
  readonly inventory: ModelInventoryCoordinator;
  readonly executions: ExecutionTracker;
  readonly owners: MessageOwnershipIndex;
  readonly revisions: SessionRevisionTracker;
  readonly isDisposed: () => boolean;
  readonly isWorkspaceActive: (directory: string) => boolean;
  readonly dispatch: EngineActions["dispatch"];
  readonly timers?: Timers;
}

/** "inactive": the user has left the workspace meanwhile. */
type ResyncOutcome = "done" | "inactive" | "failed";

export interface Resync {
  /** Reads a workspace again; with `onlyActive` it stops when the user has left it. */
  resyncDirectory(directory: string, onlyActive?: boolean): Promise<ResyncOutcome>;
  resyncAll(): Promise<void>;
  /** From now on events may be missing. */
  connectionLost(): void;
  /** True from a loss of the connection until every workspace was read again after the last one. */
  isCatchingUp(): boolean;
  afterReconnect(): Promise<void>;
  /** Goes on with workspaces that weren't active when the connection came back, or couldn't be read. */
  resume(): Promise<void>;
  refreshSessionDiagnostic(directory: string, sessionID: string): Promise<void>;
  dispose(): void;
}

/**
 * Reads again what the page holds, after events may have been lost. What events change during a read is newer than its
 * answer and stays.
 */
export function createResync(parts: ResyncParts): Resync {
  const { api, engineStore, history, executions, revisions, isDisposed, timers = systemTimers } = parts;
  const { store } = engineStore;
  /** Workspaces of which not all was read since the connection came back. */
  const interrupted = new Set<string>();
  const disposal = new AbortController();
  let losses = 0;
  let isCatchingUp = false;

  const instanceOf = (directory: string) => store.get().instances[directory];

  function requestRevisions(directory: string): ReadonlyMap<string, number> {
    const scopes = [...executions.ledger.scopes].filter((scope) => scope.directory === directory);
    return new Map(
      scopes.flatMap((scope) => {
        const current = executions.ledger.current(scope);
        return current ? [[scope.sessionID, current.sessionRevision] as const] : [];
      }),
    );
  }

  /** False when some of the lists couldn't be read. */
  async function refreshDirectoryState(directory: string, isWanted: () => boolean): Promise<boolean> {
    if (isDisposed() || instanceOf(directory)?.hydration !== "ready") return true;
    // `keepWorkspaceReady` repeats it for the workspace on show.
    parts.inventory.refreshProviders(directory, { anew: true, auth: true }).catch(() => {});
    return engineStore.refreshLists(directory, { isWanted, requestRevisions: () => requestRevisions(directory) });
  }

  async function resyncDirectory(directory: string, onlyActive = false): Promise<ResyncOutcome> {
    const instance = instanceOf(directory);
    if (!instance) return "done";
    const isCurrent = () =>
      !isDisposed() && instanceOf(directory) === instance && (!onlyActive || parts.isWorkspaceActive(directory));
    let hasAll = await refreshDirectoryState(directory, isCurrent);
    if (!isCurrent()) return "inactive";
    const sessionIDs = history.openSessions(directory);
    for (const sessionID of sessionIDs) {
      try {
        await history.reload(directory, sessionID, isCurrent);
      } catch (error) {
        // The reason stands in the session's own history state. One that was deleted meanwhile won't come back.
        if (!isGone(error)) hasAll = false;
      }
      if (!isCurrent()) return "inactive";
    }
    parts.owners.replaceDirectory(directory, instance.messages);
    for (const sessionID of sessionIDs) {
      if (instance.hydrated[sessionID]) revisions.refreshSession(directory, sessionID, store.get());
    }
    revisions.endContentUpdate(store.version);
    return hasAll ? "done" : "failed";
  }

  async function catchUp(directory: string): Promise<ResyncOutcome> {
    const instance = instanceOf(directory);
    // The workspace's lists may have been read before the connection broke.
    if (instance?.hydration === "loading") await engineStore.hydrateInstance(directory).catch(() => {});
    const outcome = await resyncDirectory(directory, true);
    if (outcome === "done") interrupted.delete(directory);
    return outcome;
  }

  return {
    resyncDirectory,
    async resyncAll() {
      for (const directory of Object.keys(store.get().instances)) {
        if (isDisposed()) return;
        await resyncDirectory(directory);
      }
    },

    connectionLost() {
      losses += 1;
      isCatchingUp = true;
    },
    isCatchingUp: () => isCatchingUp,

    async afterReconnect() {
      const loss = losses;
      const isCurrent = () => !isDisposed() && losses === loss;
      const isLoading = (directory: string) => instanceOf(directory)?.hydration === "loading";
      const known = Object.keys(store.get().instances);
      for (const directory of known) interrupted.add(directory);
      let waiting = [...known.filter((each) => !isLoading(each)), ...known.filter(isLoading)];
      for (const delayMs of [0, ...READ_RETRY_DELAYS_MS]) {
        if (delayMs > 0) await abortableWait(delayMs, disposal.signal, timers);
        const failed: string[] = [];
        for (const directory of waiting) {
          if (!isCurrent()) return;
          if ((await catchUp(directory)) === "failed") failed.push(directory);
        }
        if (!isCurrent()) return;
        isCatchingUp = false;
        waiting = failed;
        if (waiting.length === 0) return;
      }
    },

    async resume() {
      for (const directory of [...interrupted]) {
        if (!parts.isWorkspaceActive(directory)) continue;
        // One more try only: an engine that lacks a route would be read whole at every focus of the window.
        if ((await catchUp(directory)) === "failed") interrupted.delete(directory);
      }
    },

    async refreshSessionDiagnostic(directory, sessionID) {
      const instance = instanceOf(directory);
      if (isDisposed() || !instance) return;
      const { version } = store;
      const statuses = await api.sessionStatuses(directory);
      if (isDisposed() || store.version !== version || instanceOf(directory) !== instance) return;
      if (executions.mode() === "v1") return;
      const status = statuses[sessionID] ?? { type: "idle" };
      if (status.type === instance.statuses[sessionID]?.type) return;
      parts.dispatch({ directory, payload: { type: "session.status", properties: { sessionID, status } } });
    },
    dispose: () => disposal.abort(new DOMException("Runtime disposed", "AbortError")),
  };
}

/** Asks whether a session still runs, when its events don't tell. @public */
export async function refreshSessionDiagnostic(
  runtime: { readonly actions: Partial<EngineActions> },
  directory: string,
  sessionID: string,
): Promise<void> {
  await runtime.actions.refreshSessionDiagnostic?.(directory, sessionID);
}

const resyncs = perOwner<EngineRuntime, { resync?: Resync }>(() => ({}));

export function registerResync(runtime: EngineRuntime, resync: Resync): void {
  resyncs(runtime).resync = resync;
}

/** Call it when a workspace becomes active: what was missed while it wasn't on show is read now. */
export async function resumeInterruptedResync(runtime: EngineRuntime): Promise<void> {
  await resyncs(runtime).resync?.resume();
}
