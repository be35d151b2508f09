import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { refreshAuthStatus } from "../runtime/account/authStatus";
import { createModelInventoryCoordinator, registerModelInventoryCoordinator } from "../runtime/account/modelInventory";
import type { EngineActions, EngineRuntime } from "../runtime/core/engineRuntime";
import { acceptsRawEngineEvent, coalescePartDeltas, createEventBatcher } from "../runtime/core/eventPath";
import { createDeferredHistoryHydrator } from "../runtime/history/deferredHistory";
import { createHistoryLoader } from "../runtime/history/historyLoader";
import { clearHistoryWindowState } from "../runtime/history/historyWindows";
import { createMessageOwnershipIndex } from "../runtime/revision/messageOwnership";
import {
  createSessionRevisionTracker,
  registerRevisionTracker,
  type SessionRevisionTracker,
} from "../runtime/revision/revisionTracker";
import { resetSessionActivity } from "../runtime/session-clients/activityTracker";
import { clearCompletedGoals } from "../runtime/session-clients/completedGoals";
import { createUltraModeStore } from "../runtime/session-clients/ultraStore";
import { createEngineStore } from "../runtime/store/createEngineStore";
import type { EngineStore } from "../runtime/store/engineStore";
import { createGitStatusRead } from "../runtime/store/gitStatus";
import { createObservableState } from "../runtime/store/observableState";
import { createEngineClient, type EngineClient, readContentForView } from "../runtime/wire/engineClient";
import { type EngineStreamState, openGlobalEventStream } from "../runtime/wire/eventStream";
import { createEngineTransport, wrapFetch } from "../runtime/wire/transport";
import { createRequestDiagnostics } from "../runtime/wrappers/diagnosticsFetch";
import { createFileReads } from "../runtime/wrappers/fileReads";
import { createMetadataRequestScheduler, registerRequestScheduler } from "../runtime/wrappers/metadataScheduler";
import { enableStartupPerformanceCounters } from "../runtime/wrappers/startupPerformance";
import { createExecutionTracker, registerExecutionTracker } from "../session/execution/executionTracker";
import { getNotificationCentre } from "../session/execution/useNotificationCenter";
import { getAttentionStore } from "../session/lifecycle/attentionStore";
import { createWorkspaceSessionSummaries, registerWorkspaceSessionSummaries } from "../session/lifecycle/summaries";
import { reconcileSessionMetadata } from "../session/lists/metadataIndex";
import { createSharedSessionLists } from "../session/lists/sharedLists";
import { createQuestionNoticeStore, registerQuestionNoticeStore } from "../session/notices/questionNotices";
import { registerQuestionOwnershipResolver } from "../session/questions/ownedQuestions";
import { createQuestionOwnershipResolver } from "../session/questions/resolver";
import { forgetSessionErrorHistory } from "../session/turns/errors";
import { sendQueue } from "../state/sendQueue";
import { acknowledgeStopRequest, clearStopRequests, recordStopRequest } from "../state/stopRequests";
import { readWorkspaceList } from "../state/workspaces";
import { reportClientError } from "../util/diagnostics";
import { spellFolder } from "../util/engineRecords";
import { directorySessionKey } from "../util/ids";
import { unlessLeavingPage } from "../util/leavingPage";
import { onPageEvent } from "../util/pageEvents";
import { findFolder, isEquivalentPath, isWindowsStylePath } from "../util/paths";
import { type KeyValueStorage, onStorageChange } from "../util/storage";
import { createWorkflowController } from "../workflow/client/controller";
import { createTrackedSends } from "./clientOverrides";
import { createEventRouter } from "./eventRouter";
import { createResync, registerResync } from "./resync";
import { createStatusRead } from "./statusReads";

export interface RuntimeParts {
  readonly baseUrl: string;
  readonly password?: string | undefined;
  /** The engine was started by the host. */
  readonly localEngine: boolean;
  /** While false, only changes of the account are taken in. */
  readonly workspaceEnabled: () => boolean;
  /** False stops the refresh of a workspace after a reconnect. */
  readonly isWorkspaceActive: (directory: string) => boolean;
  readonly onEvent: (event: EngineEvent) => void;
  readonly onState: (state: EngineStreamState) => void;
  readonly storage: KeyValueStorage | undefined;
  readonly timers?: Timers;
  /** Ends what else hangs on the runtime, before it ends itself. */
  readonly onDispose?: (runtime: EngineRuntime) => void;
}

/** Connects a window to its engine and follows it until `dispose`. */
export function createOstrelRuntime(parts: RuntimeParts): EngineRuntime {
  const { timers = systemTimers } = parts;
  let isDisposed = false;

  // From the inside out: login, diagnostics, scheduler; the client comes on top of them.
  const login = createEngineTransport(parts.baseUrl, parts.password, timers);
  const { baseUrl } = login;
  const diagnostics = createRequestDiagnostics(baseUrl, undefined, timers);
  enableStartupPerformanceCounters();
  const scheduler = createMetadataRequestScheduler(baseUrl, undefined, timers);
  const scheduled = wrapFetch(login, diagnostics.wrap, scheduler.wrap, createFileReads());
  const sessionLists = createSharedSessionLists(scheduled, timers.now);
  const transport = wrapFetch(scheduled, sessionLists.wrap);
  const engine = createEngineClient(wrapFetch(transport, readContentForView(baseUrl)));
  // The engine's routes with what the window adds to them. Some need the store, which is filled through this client.
  const api: EngineClient = {
    ...engine,
    listSessions: sessionLists.load,
    fileStatus: createGitStatusRead(transport, () => store.get()),
    sessionStatuses: (directory) => readStatuses(directory),
    getProviders: (directory) => inventory.refreshProviders(directory),
    async listQuestions(directory) {
      const listed = await engine.listQuestions(directory);
      questions.observeQuestions(listed);
      return listed;
    },
    promptAsync: (...request) => sends.promptAsync(...request),
    sessionCommand: (...request) => sends.sessionCommand(...request),
  };
  const ultra = createUltraModeStore(transport, { timers });
  const workflows = createWorkflowController(transport, {
    createCommandID: () => `ostrel_${crypto.randomUUID()}`,
  });

  const revisions = createSessionRevisionTracker();
  const owners = createMessageOwnershipIndex();
  const history = createHistoryLoader({
    api,
    transport,
    engineStore: () => engineStore,
    revisions,
    owners,
    routeEvent: (event) => router.route(event),
    onCancel: (directory, sessionID) => deferred.cancel(directory, sessionID),
    timers,
  });
  const engineStore: EngineStore = createEngineStore(api, {
    loadSession: (directory, sessionID) => history.load(directory, sessionID, false),
    isSelected: history.isSelected,
    timers,
  });
  const { store } = engineStore;
  const stopMetadata = store.subscribe(() => {
    reconcileSessionMetadata(store.get(), revisions.currentEvent(), store.updateHint);
    noteQuietUpdate(revisions, store);
  });

  const summaries = createWorkspaceSessionSummaries(store, revisions.currentEvent);
  const questions = createQuestionOwnershipResolver(store.get, transport, timers, (directory, session) => {
    if (isEquivalentPath(directory, session.directory)) engineStore.upsertSession(directory, session);
  });
  const notices = createQuestionNoticeStore(questions.owner, questions.resolved);
  const scheduleNotices = () => notices.schedule(store.get);
  const stopNotices = [
    store.subscribe(() => {
      questions.refresh();
      scheduleNotices();
    }),
    questions.subscribe(scheduleNotices),
    onPageEvent("ostrel:settings-changed", scheduleNotices),
    onStorageChange(scheduleNotices),
  ];

  const inventory = createModelInventoryCoordinator({ api, store, actions: engineStore }, engine.getProviders, timers);

  const sseState = createObservableState<{ state: EngineStreamState }>({ state: "connecting" });
  const executions = createExecutionTracker({
    transport,
    getState: store.get,
    getProject: api.getProject,
    localEngine: parts.localEngine,
    storage: parts.storage,
    applyReference(directory, { status, ...fields }) {
      if (isDisposed) return;
      const properties = { ...fields, status: { ...status, ...fields } };
      router.route({ directory, payload: { type: "session.status", properties } });
    },
  });

  const sends = createTrackedSends(engine, executions, inventory);
  const readStatuses = createStatusRead({
    readStatuses: engine.sessionStatuses,
    engineStore,
    executions,
    isDisposed: () => isDisposed,
    now: timers.now,
  });

  const deferred = createDeferredHistoryHydrator({
    api,
    canRefresh(directory, sessionID) {
      const type = store.get().instances[directory]?.statuses[sessionID]?.type;
      return type !== "busy" && type !== "retry";
    },
    install: (...record) => history.held.installRecord(...record),
    evict: (...record) => history.held.evictRecord(...record),
    timers,
  });

  /** Sessions that are being deleted from here; their event may come before the answer. */
  const deleting = new Set<string>();

  function forgetSession(directory: string, sessionID: string): void {
    history.cancel(directory, sessionID);
    owners.removeSession(directory, sessionID);
    clearHistoryWindowState(directory, sessionID);
    clearCompletedGoals(directory, sessionID);
    revisions.forgetSession(directory, sessionID);
    const isForeign = !deleting.has(directorySessionKey(directory, sessionID));
    sendQueue.removeSession(directory, sessionID, { isForeign });
    forgetSessionErrorHistory(directory, sessionID);
    getAttentionStore(runtime)?.forget(directory, sessionID);
    getNotificationCentre(runtime).forget(directory, sessionID);
    questions.observe({ directory, payload: { type: "session.deleted", properties: { sessionID } } });
  }

  const router = createEventRouter({
    engineStore,
    history,
    deferred,
    ultra,
    workflows,
    inventory,
    revisions,
    owners,
    executions,
    sessionLists,
    questions,
    notices,
    now: timers.now,
    accepts: ({ payload }) => !isDisposed && (parts.workspaceEnabled() || payload.type === "provider.updated"),
    isLive: () => !resync.isCatchingUp(),
    onEvent(event) {
      // The sign-in may have run out, and the engine needn't say so by itself.
      if (event.payload.type === "session.error" && event.directory) void refreshAuthStatus(api, event.directory);
      parts.onEvent(event);
    },
    forgetSession,
  });
  const resync = createResync({
    api,
    engineStore,
    history,
    inventory,
    executions,
    owners,
    revisions,
    isDisposed: () => isDisposed,
    isWorkspaceActive: parts.isWorkspaceActive,
    dispatch: router.dispatch,
    timers,
  });

  const batcher = createEventBatcher((events) => {
    for (const event of events) router.noteMessageOwner(event);
    for (const event of coalescePartDeltas(events, history.isOpen, owners.lookup)) router.dispatch(event);
  }, timers);

  const reportDrop = createDropReport();
  let hasReported = false;
  function handleStreamState(state: EngineStreamState): void {
    if (isDisposed) return;
    const previous = sseState.get().state;
    // Lists may be read while a first connection fails, and then miss events just the same.
    if (state !== "connected" && hasReported) resync.connectionLost();
    hasReported = true;
    // Also at the end of the gap: what was read during it is as old as what was read before.
    if (resync.isCatchingUp()) sessionLists.drop();
    ultra.onConnectionState(state);
    workflows.onConnectionState(state);
    parts.onState(state);
    reportDrop(state);
    if (state !== previous) api.invalidateCapabilities();
    sseState.update((box) => {
      box.state = state;
    });
    if (state !== "connected" || !resync.isCatchingUp() || !parts.workspaceEnabled()) return;
    executions.reconnect();
    // It rejects only when the runtime is disposed.
    resync.afterReconnect().catch(() => {});
  }

  const actions: EngineActions = {
    ...engineStore,
    dispatch: router.dispatch,
    applyEvents: (events) => events.forEach(router.dispatch),
    refreshSessions(directory) {
      sessionLists.drop(directory);
      return engineStore.refreshSessions(directory);
    },
    hydrateVisibleHistory: deferred.hydrate,
    selectSessionHistory: history.select,
    cancelSessionHistory: history.cancel,
    loadOlderSessionMessages: (directory, sessionID) => history.load(directory, sessionID, true),
    loadAllSessionMessages: history.loadAll,
    refreshSessionDiagnostic: resync.refreshSessionDiagnostic,
    async resync(directory) {
      sessionLists.drop(directory);
      await resync.resyncDirectory(directory);
    },
    async resyncAll() {
      sessionLists.drop();
      await resync.resyncAll();
    },
    async createSession(directory, title) {
      const session = await engineStore.createSession(directory, title);
      const isKnown = store.get().instances[directory]?.sessions.some((each) => each.id === session.id);
      if (!isDisposed && !isKnown) engineStore.upsertSession(directory, session);
      return session;
    },
    async deleteSession(directory, sessionID) {
      const resumeQueue = sendQueue.pauseForOperation(directory, sessionID);
      const key = directorySessionKey(directory, sessionID);
      deleting.add(key);
      try {
        await engineStore.deleteSession(directory, sessionID);
        forgetSession(directory, sessionID);
      } catch (error) {
        await unlessLeavingPage();
        resumeQueue();
        throw error;
      } finally {
        deleting.delete(key);
      }
    },
    async stop(directory, sessionID) {
      recordStopRequest(directory, sessionID);
      try {
        await engineStore.stop(directory, sessionID);
      } catch (error) {
        await unlessLeavingPage();
        acknowledgeStopRequest(directory, sessionID);
        throw error;
      }
    },
  };

  const runtime: EngineRuntime = { transport, api, ultra, workflows, store, sseState, actions, dispose };
  registerRequestScheduler(runtime, scheduler);
  registerModelInventoryCoordinator(runtime, inventory);
  registerRevisionTracker(runtime, revisions);
  registerResync(runtime, resync);
  registerWorkspaceSessionSummaries(runtime, summaries);
  registerExecutionTracker(runtime, executions);
  registerQuestionOwnershipResolver(runtime, questions);
  registerQuestionNoticeStore(runtime, notices);

  /** The page's text for a folder (see `spellFolder`): that of an opened project, or else of a listed one. */
  function ownSpelling(directory: string): string {
    if (!isWindowsStylePath(directory)) return directory;
    const { instances } = store.get();
    // An event may have made the others, in the engine's text.
    const opened = Object.keys(instances).filter((each) => instances[each]?.hydration !== "none");
    const listed = () => (parts.storage ? readWorkspaceList(parts.storage) : []);
    return findFolder(opened, directory) ?? findFolder(listed(), directory) ?? directory;
  }

  const stream = openGlobalEventStream(transport, {
    acceptsRawEvent: (data) =>
      acceptsRawEngineEvent(data, (directory, sessionID) => history.isOpen(ownSpelling(directory), sessionID)),
    onEvent(event) {
      if (event.directory) spellFolder(event, ownSpelling(event.directory));
      sessionLists.noteEvent(event);
      batcher.push(event);
    },
    onState: handleStreamState,
    timers,
  });

  function dispose(): void {
    if (isDisposed) return;
    isDisposed = true;
    parts.onDispose?.(runtime);
    deferred.dispose();
    resync.dispose();
    executions.dispose();
    revisions.dispose();
    sessionLists.dispose();
    engineStore.dispose();
    stopMetadata();
    for (const stop of stopNotices) stop();
    notices.dispose();
    questions.dispose();
    summaries.dispose();
    inventory.dispose();
    ultra.dispose();
    workflows.dispose();
    history.dispose();
    stream.close();
    batcher.dispose();
    scheduler.dispose();
    diagnostics.dispose();
    api.invalidateCapabilities();
    owners.clear();
    resetSessionActivity();
    clearHistoryWindowState();
    clearStopRequests();
  }

  return runtime;
}

/**
 * Changes of files and models needn't redraw the conversation: the tracker learns that this version of the store
 * changed no messages.
 */
function noteQuietUpdate(revisions: SessionRevisionTracker, store: EngineStore["store"]): void {
  if (store.updateHint?.conversation !== "unchanged" || revisions.currentEvent()) return;
  if (revisions.contentVersionKnown(store.version - 1)) revisions.endContentUpdate(store.version);
}

/** One report for each loss of the connection, and for a first one that doesn't come about. */
function createDropReport(): (state: EngineStreamState) => void {
  let phase: "none" | "armed" | "reported" = "none";
  return (state) => {
    if (state === "connected" || phase === "none") {
      phase = "armed";
      return;
    }
    if (phase === "armed") reportClientError("workspace.initialize", "SSE_DISCONNECTED");
    phase = "reported";
  };
}
