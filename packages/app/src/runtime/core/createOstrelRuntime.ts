import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { sendQueue } from "../../state/sendQueue";
import { clearStopRequests, failStopRequest, recordStopRequest } from "../../state/stopRequests";
import { reportClientError } from "../../util/diagnostics";
import { onPageEvent } from "../../util/pageEvents";
import { type KeyValueStorage, onStorageChange } from "../../util/storage";
import { createModelInventoryCoordinator, registerModelInventoryCoordinator } from "../account/modelInventory";
import { createDeferredHistoryHydrator } from "../history/deferredHistory";
import { createHistoryLoader } from "../history/historyLoader";
import { clearHistoryWindowState } from "../history/historyWindows";
import { resetSessionActivity } from "../session-clients/activityTracker";
import { clearCompletedGoals } from "../session-clients/completedGoals";
import { createPermissionModeClient } from "../session-clients/permissionModeClient";
import { createUltraModeStore } from "../session-clients/ultraStore";
import { createEngineStore } from "../store/createEngineStore";
import type { EngineStore } from "../store/engineStore";
import { createObservableState } from "../store/observableState";
import { createEngineClient, withContentViewParam } from "../wire/engineClient";
import { type EngineStreamState, openGlobalEventStream } from "../wire/eventStream";
import { createEngineTransport } from "../wire/transport";
import { installDiagnosticsFetch } from "../wrappers/diagnosticsFetch";
import { installMetadataRequestScheduler, registerRequestScheduler } from "../wrappers/metadataScheduler";
import { enableStartupPerformanceCounters } from "../wrappers/startupPerformance";
import { createFirstPageRead, trackSends } from "./clientOverrides";
import type { EngineActions, EngineRuntime } from "./engineRuntime";
import { acceptsRawEngineEvent, coalescePartDeltas, createEventBatcher } from "./eventPath";
import { createEventRouter } from "./eventRouter";
import { createResync, registerResync } from "./resync";
import { type RuntimeServices, registerRevisionTracker, type SessionRevisionTracker } from "./services";
import { createStatusRead } from "./statusReads";

const SESSION_LIST_LIFETIME_MS = 60_000;

export interface RuntimeParts {
  readonly baseUrl: string;
  readonly password?: string | undefined;
  /** The engine is the host's own. */
  readonly localEngine: boolean;
  /** While false, only changes of the account are taken in. */
  readonly workspaceEnabled: () => boolean;
  /** False stops the refresh of a workspace after a reconnect. */
  readonly isWorkspaceActive: (directory: string) => boolean;
  readonly onEvent: (event: EngineEvent) => void;
  readonly onState: (state: EngineStreamState) => void;
  readonly storage: KeyValueStorage | undefined;
  readonly timers?: Timers;
  readonly services: RuntimeServices;
  /** Ends what else hangs on the runtime, before it ends itself. */
  readonly onDispose?: (runtime: EngineRuntime) => void;
}

/** Connects a window to its engine and follows it until `dispose`. */
export function createOstrelRuntime(parts: RuntimeParts): EngineRuntime {
  const { services, timers = systemTimers } = parts;
  let isDisposed = false;

  // From the inside out: login, diagnostics, scheduler; the client comes on top of them.
  const transport = createEngineTransport(parts.baseUrl, parts.password);
  const removeDiagnostics = installDiagnosticsFetch(transport, undefined, timers);
  enableStartupPerformanceCounters();
  const scheduler = installMetadataRequestScheduler(transport, undefined, timers);
  const api = createEngineClient(withContentViewParam(transport));
  const removeSessionLists = services.sessionLists.installSharedSessionListCache(transport, api, {
    completedTtlMs: SESSION_LIST_LIFETIME_MS,
  });
  const permissionModes = createPermissionModeClient(transport, timers);
  Object.assign(api, permissionModes.methods, { getMessages: createFirstPageRead(api, transport) });
  const ultra = createUltraModeStore(transport, { timers });
  const workflows = services.workflows.createWorkflowController(transport, {
    createCommandID: () => `ostrel_${crypto.randomUUID()}`,
  });

  const revisions = services.revisions.createSessionRevisionTracker();
  const owners = services.messageOwners.createMessageOwnershipIndex();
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
    now: timers.now,
  });
  const { store } = engineStore;
  const stopMetadata = store.subscribe(() => {
    services.metadata.reconcileSessionMetadata(store.get(), revisions.currentEvent(), store.updateHint);
    noteQuietUpdate(revisions, store);
  });

  const summaries = services.summaries.createWorkspaceSessionSummaries(store.get);
  const questions = services.questions.createQuestionOwnershipResolver(store.get, transport);
  const listQuestions = api.listQuestions;
  api.listQuestions = async (directory) => {
    const listed = await listQuestions(directory);
    questions.observeQuestions(listed);
    return listed;
  };
  const notices = services.questionNotices.createQuestionNoticeStore(questions.owner, questions.resolved);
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

  const inventory = createModelInventoryCoordinator({ api, store, actions: engineStore }, api.getProviders, timers);
  api.getProviders = (directory) => inventory.refreshProviders(directory);

  const sseState = createObservableState<{ state: EngineStreamState }>({ state: "connecting" });
  const executions = services.executions.createExecutionTracker({
    transport,
    getState: store.get,
    getProject: (directory) => api.getProject(directory),
    localEngine: parts.localEngine,
    storage: parts.storage,
    applyReference(directory, { status, ...fields }) {
      if (isDisposed) return;
      const properties = { ...fields, status: { ...status, ...fields } };
      router.route({ directory, payload: { type: "session.status", properties } });
    },
  });

  trackSends(api, executions, inventory);
  api.sessionStatuses = createStatusRead({
    readStatuses: api.sessionStatuses,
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

  function forgetSession(directory: string, sessionID: string): void {
    history.cancel(directory, sessionID);
    owners.removeSession(directory, sessionID);
    clearHistoryWindowState(directory, sessionID);
    clearCompletedGoals(directory, sessionID);
    revisions.forgetSession(directory, sessionID);
    sendQueue.removeSession(directory, sessionID);
    questions.observe({ directory, payload: { type: "session.deleted", properties: { sessionID } } });
  }

  const router = createEventRouter({
    services,
    transport,
    engineStore,
    history,
    deferred,
    ultra,
    workflows,
    inventory,
    revisions,
    owners,
    executions,
    summaries,
    questions,
    notices,
    now: timers.now,
    accepts: ({ payload }) => !isDisposed && (parts.workspaceEnabled() || payload.type === "provider.updated"),
    isLive: () => !resync.isCatchingUp(),
    onEvent: parts.onEvent,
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
  const dropSessionLists = (directory?: string) => services.sessionLists.dropCachedSessionLists(transport, directory);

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
    if (resync.isCatchingUp()) dropSessionLists();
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
    // Only the end of the runtime ends it early.
    resync.afterReconnect().catch(() => {});
  }

  const actions: EngineActions = {
    ...engineStore,
    dispatch: router.dispatch,
    applyEvents: (events) => events.forEach(router.dispatch),
    refreshSessions(directory) {
      dropSessionLists(directory);
      return engineStore.refreshSessions(directory);
    },
    hydrateVisibleHistory: deferred.hydrate,
    selectSessionHistory: history.select,
    cancelSessionHistory: history.cancel,
    loadOlderSessionMessages: (directory, sessionID) => history.load(directory, sessionID, true),
    loadAllSessionMessages: history.loadAll,
    refreshSessionDiagnostic: resync.refreshSessionDiagnostic,
    async resync(directory) {
      dropSessionLists(directory);
      await resync.resyncDirectory(directory);
    },
    async resyncAll() {
      dropSessionLists();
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
      try {
        await engineStore.deleteSession(directory, sessionID);
      } catch (error) {
        resumeQueue();
        throw error;
      }
      forgetSession(directory, sessionID);
    },
    async stop(directory, sessionID) {
      recordStopRequest(directory, sessionID);
      try {
        await engineStore.stop(directory, sessionID);
      } catch (error) {
        failStopRequest(directory, sessionID);
        throw error;
      }
    },
  };

  const runtime: EngineRuntime = { transport, api, ultra, workflows, store, sseState, actions, dispose };
  registerRequestScheduler(runtime, scheduler);
  registerModelInventoryCoordinator(runtime, inventory);
  registerRevisionTracker(runtime, revisions);
  registerResync(runtime, resync);
  services.summaries.registerWorkspaceSessionSummaries(runtime, summaries);
  services.executions.registerExecutionTracker(runtime, executions);
  services.questions.registerQuestionOwnershipResolver(runtime, questions);
  services.questionNotices.registerQuestionNoticeStore(runtime, notices);
  const unbindSummaries = services.summaries.bindSummaryRefreshToRuntime(runtime, summaries);

  const stream = openGlobalEventStream(transport, {
    acceptsRawEvent: (data) => acceptsRawEngineEvent(data, history.isOpen),
    onEvent(event) {
      services.sessionLists.invalidateSessionListCache(transport, event);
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
    removeSessionLists();
    engineStore.dispose();
    stopMetadata();
    for (const stop of stopNotices) stop();
    notices.dispose();
    questions.dispose();
    unbindSummaries();
    summaries.dispose();
    inventory.dispose();
    permissionModes.dispose();
    ultra.dispose();
    workflows.dispose();
    history.dispose();
    stream.close();
    batcher.dispose();
    scheduler.dispose();
    removeDiagnostics();
    api.invalidateCapabilities();
    owners.clear();
    resetSessionActivity();
    clearHistoryWindowState();
    clearStopRequests();
  }

  return runtime;
}

/**
 * Changes of files and models redraw nothing of the conversation: the tracker learns that the new version says nothing
 * new about messages.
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
