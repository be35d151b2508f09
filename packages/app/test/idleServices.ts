import type { RuntimeParts } from "../src/runtime/core/createOstrelRuntime";
import type { RuntimeServices, SessionRevisionTracker, WorkspaceSessionSummaries } from "../src/runtime/core/services";
import {
  EMPTY_RUN_STATE,
  EMPTY_SESSION_WORKFLOWS,
  type WorkflowController,
  type WorkspaceWorkflowActivity,
} from "../src/runtime/core/workflowController";

const nothing = () => {};
const stopNothing = () => nothing;

function createIdleRevisionTracker(): SessionRevisionTracker {
  const unchanged = () => "0";
  return {
    scope: 0,
    withHistoryRead: (read) => read(),
    historyReadInProgress: () => false,
    beginContentUpdate: nothing,
    endContentUpdate: nothing,
    currentEvent: () => undefined,
    contentCacheEpoch: String,
    contentVersionKnown: () => false,
    messageContentRevision: () => 0,
    forgetMessageContent: nothing,
    forgetSession: nothing,
    subscribe: stopNothing,
    get: () => 0,
    snapshot: unchanged,
    threadSnapshot: unchanged,
    workflowActivitySnapshot: unchanged,
    questionSnapshot: unchanged,
    structureSnapshot: unchanged,
    bump: nothing,
    refreshSession: nothing,
    recordEvent: nothing,
    dispose: nothing,
  };
}

const idleSummaries: WorkspaceSessionSummaries = {
  refresh: nothing,
  refreshAll: nothing,
  recordEvent: nothing,
  bindWork: nothing,
  dispose: nothing,
};

export const UNSUPPORTED_WORKSPACE_ACTIVITY: WorkspaceWorkflowActivity = Object.freeze({
  status: "unsupported",
  runs: Object.freeze([]),
  truncated: false,
});

/** It asks nothing. "idle" in place of "unsupported" would read as not known yet. */
export function createIdleWorkflowController(): WorkflowController {
  const unsupported = () => Promise.reject(new Error("Workflows are not supported"));
  return {
    getWorkspaceSnapshot: () => UNSUPPORTED_WORKSPACE_ACTIVITY,
    acquireWorkspace: () => nothing,
    refreshWorkspace: async () => {},
    subscribeActivity: () => nothing,
    getSessionSnapshot: () => EMPTY_SESSION_WORKFLOWS,
    getRunSnapshot: () => EMPTY_RUN_STATE,
    subscribe: () => nothing,
    acquireSession: () => nothing,
    acquireRun: () => nothing,
    refreshSession: async () => {},
    refreshRun: async () => {},
    loadHistory: unsupported,
    loadArtifact: unsupported,
    captureCommand() {
      throw new Error("Workflows are not supported");
    },
    executeCommand: unsupported,
    retryCommand: unsupported,
    onEvent: nothing,
    onConnectionState: nothing,
    dispose: nothing,
  };
}

/** Lets the runtime run by itself: sessions, messages and answers work, lists and notices stay empty. */
export const IDLE_SERVICES: RuntimeServices = {
  revisions: { createSessionRevisionTracker: createIdleRevisionTracker },
  messageOwners: {
    createMessageOwnershipIndex: () => ({
      lookup: () => undefined,
      recordMessage: nothing,
      replaceSession: nothing,
      replaceDirectory: nothing,
      reconcileBoundedSession: () => false,
      removeMessage: nothing,
      removeSession: nothing,
      clearDirectory: nothing,
      clear: nothing,
    }),
  },
  metadata: { reconcileSessionMetadata: nothing },
  sessionLists: {
    installSharedSessionListCache: stopNothing,
    invalidateSessionListCache: nothing,
    dropCachedSessionLists: nothing,
  },
  catalogue: {
    routeSessionCatalogEvent: nothing,
    invalidateCatalogOnConnect: nothing,
    disposeSessionCatalogLoader: nothing,
  },
  errors: {
    appendSessionErrorHistory: nothing,
    bindErrorToTurn: () => ({}),
    errorTraceId: () => undefined,
    hasSettledLastTurn: () => false,
  },
  summaries: {
    createWorkspaceSessionSummaries: () => idleSummaries,
    registerWorkspaceSessionSummaries: nothing,
    getWorkspaceSessionSummaries: () => idleSummaries,
    bindSummaryRefreshToRuntime: stopNothing,
  },
  work: { installSessionWorkSnapshots: stopNothing },
  backgroundTasks: {
    createBackgroundTaskSync: () => ({
      activate: nothing,
      deactivate: nothing,
      afterEvent: nothing,
      connectionState: nothing,
      reconcileExecutions: nothing,
      resetExecutionRecovery: nothing,
      dispose: nothing,
    }),
  },
  questions: {
    createQuestionOwnershipResolver: () => ({
      owner: () => undefined,
      resolved: () => false,
      refresh: nothing,
      observeQuestions: nothing,
      observe: nothing,
      subscribe: stopNothing,
      dispose: nothing,
    }),
    registerQuestionOwnershipResolver: nothing,
  },
  questionNotices: {
    createQuestionNoticeStore: () => ({ observe: nothing, schedule: nothing, dispose: nothing }),
    registerQuestionNoticeStore: nothing,
  },
  executions: {
    createExecutionTracker: () => ({
      ledger: { scopes: [], current: () => undefined },
      gate: () => true,
      scopeFor: () => undefined,
      mode: () => "legacy",
      statuses: async (_directory, engineStatuses) => engineStatuses,
      beginRequest: stopNothing,
      reconnect: nothing,
      dispose: nothing,
    }),
    registerExecutionTracker: nothing,
  },
  statuses: {
    createSessionStatusReconciler: () => ({
      reconcile: async () => false,
      invalidateSession: nothing,
      resetRecovery: nothing,
      dispose: nothing,
    }),
  },
  goals: { readGoalEvent: () => null, bumpGoalMutation: nothing, applyGoalEvent: () => false },
  workflows: { createWorkflowController: createIdleWorkflowController },
};

/** All that a runtime needs besides its engine's address, for a test in which nothing follows it. */
export const IDLE_RUNTIME_PARTS: Omit<RuntimeParts, "baseUrl"> = {
  localEngine: true,
  workspaceEnabled: () => true,
  isWorkspaceActive: () => true,
  onEvent: nothing,
  onState: nothing,
  storage: undefined,
  services: IDLE_SERVICES,
};
