import type { Timers } from "@ostrel/protocol/async";
import type {
  EngineEvent,
  ExecutionReference,
  ProjectInfo,
  PublicErrorMetadata,
  QuestionRecord,
  SessionGoal,
  SessionInfo,
  SessionStatus,
} from "@ostrel/protocol/engine";
import type { BackgroundTaskRegistry } from "../../thread/models/tasks/registry";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import type { KeyValueStorage } from "../../util/storage";
import { perOwner } from "../../util/store";
import type { EngineInstance, EngineState } from "../store/engineStore";
import type { UpdateHint } from "../store/observableState";
import type { EngineClient } from "../wire/engineClient";
import type { EngineStreamState } from "../wire/eventStream";
import type { EngineTransport } from "../wire/transport";
import type { EngineRuntime } from "./engineRuntime";
import type { WorkflowController } from "./workflowController";

/**
 * What the runtime calls above itself. `session/` and `workflow/` implement it, `shell/services.ts` hands it in. The
 * functions bear the names of those that implement them, so that a member is made by naming them:
 * `revisions: { createSessionRevisionTracker }`.
 *
 * `register…` puts an object where the modules above find it by its runtime.
 */
export interface RuntimeServices {
  readonly revisions: { createSessionRevisionTracker(): SessionRevisionTracker };
  readonly messageOwners: { createMessageOwnershipIndex(): MessageOwnershipIndex };
  readonly metadata: {
    /** Called on every change of the store, with the event that is being applied, if any. */
    reconcileSessionMetadata(state: EngineState, event: EngineEvent | undefined, hint: UpdateHint | undefined): void;
  };
  readonly sessionLists: {
    /** Replaces `listSessions` of the client; returns the function that takes the cache away. */
    installSharedSessionListCache(
      transport: EngineTransport,
      api: EngineClient,
      options: { readonly completedTtlMs: number },
    ): () => void;
    /** Drops what the event can change; every list without one. */
    invalidateSessionListCache(transport: EngineTransport, event?: EngineEvent): void;
    dropCachedSessionLists(transport: EngineTransport, directory?: string): void;
  };
  readonly catalogue: {
    routeSessionCatalogEvent(runtime: EngineRuntime, event: EngineEvent): void;
    invalidateCatalogOnConnect(runtime: EngineRuntime, state: EngineStreamState): void;
    disposeSessionCatalogLoader(runtime: EngineRuntime): void;
  };
  readonly errors: {
    appendSessionErrorHistory(entry: SessionErrorReport): void;
    /** The turn that the error belongs to, as far as one can tell. */
    bindErrorToTurn(
      messages: EngineInstance["messages"][string],
      messageID: string | undefined,
      message: string,
      traceID: string | undefined,
    ): { turnID?: string; messageID?: string };
    errorTraceId(event: EngineEvent): string | undefined;
    /** True with the error flag, or when the last message is an answer that has ended. */
    hasSettledLastTurn(messages: EngineInstance["messages"][string], hasError: boolean): boolean;
  };
  readonly summaries: {
    createWorkspaceSessionSummaries(getState: () => EngineState): WorkspaceSessionSummaries;
    registerWorkspaceSessionSummaries(runtime: EngineRuntime, summaries: WorkspaceSessionSummaries): void;
    getWorkspaceSessionSummaries(runtime: EngineRuntime): WorkspaceSessionSummaries;
    /** Refreshes after the runtime's list reads and session actions; returns the function that ends it. */
    bindSummaryRefreshToRuntime(runtime: EngineRuntime, summaries: WorkspaceSessionSummaries): () => void;
  };
  readonly work: {
    /** Calls `onChange` at most once for each display frame; returns its dispose function. */
    installSessionWorkSnapshots(
      runtime: EngineRuntime,
      registry: BackgroundTaskRegistry,
      onChange: () => void,
    ): () => void;
  };
  readonly backgroundTasks: { createBackgroundTaskSync(options: BackgroundTaskSyncOptions): BackgroundTaskSync };
  readonly questions: {
    createQuestionOwnershipResolver(getState: () => EngineState, transport: EngineTransport): QuestionOwnershipResolver;
    registerQuestionOwnershipResolver(runtime: EngineRuntime, resolver: QuestionOwnershipResolver): void;
  };
  readonly questionNotices: {
    createQuestionNoticeStore(
      owner: QuestionOwnershipResolver["owner"],
      resolved: QuestionOwnershipResolver["resolved"],
    ): QuestionNoticeStore;
    registerQuestionNoticeStore(runtime: EngineRuntime, store: QuestionNoticeStore): void;
  };
  readonly executions: {
    createExecutionTracker(options: ExecutionTrackerOptions): ExecutionTracker;
    registerExecutionTracker(runtime: EngineRuntime, tracker: ExecutionTracker): void;
  };
  readonly statuses: { createSessionStatusReconciler(options: StatusReconcilerOptions): SessionStatusReconciler };
  readonly goals: {
    readGoalEvent(
      type: string,
      properties: object,
    ): { readonly sessionID: string; readonly goal: SessionGoal | null } | null;
    bumpGoalMutation(directory: string, sessionID: string): void;
    /** True when it stored the goal. */
    applyGoalEvent(
      goals: EngineInstance["goals"],
      event: { readonly sessionID: string; readonly goal: SessionGoal | null },
    ): boolean;
  };
  readonly workflows: {
    createWorkflowController(
      transport: EngineTransport,
      options: { readonly createCommandID: () => string },
    ): WorkflowController;
  };
}

/** Small counters for each session and message, which say what kind of thing has changed. Views key on them. */
export interface SessionRevisionTracker {
  readonly scope: number;
  withHistoryRead<T>(read: () => T): T;
  historyReadInProgress(): boolean;
  beginContentUpdate(storeVersion: number, event?: EngineEvent): void;
  endContentUpdate(storeVersion: number): void;
  currentEvent(): EngineEvent | undefined;
  contentCacheEpoch(storeVersion: number): string;
  contentVersionKnown(storeVersion: number): boolean;
  messageContentRevision(directory: string, sessionID: string, messageID: string): number;
  forgetMessageContent(directory: string, sessionID: string, messageID?: string): void;
  forgetSession(directory: string, sessionID: string): void;
  subscribe(listener: () => void): () => void;
  get(directory: string, sessionID: string): number;
  snapshot(directory: string, sessionID: string): string;
  threadSnapshot(directory: string, sessionID: string): string;
  workflowActivitySnapshot(directory: string, sessionID: string): string;
  questionSnapshot(directory: string, sessionID: string): string;
  structureSnapshot(directory: string, sessionID: string): string;
  bump(directory: string, sessionID: string): void;
  /** With `keep` only the revisions of these messages are made anew. */
  refreshSession(directory: string, sessionID: string, state: EngineState, keep?: ReadonlySet<string>): void;
  recordEvent(event: EngineEvent, state: EngineState): void;
  dispose(): void;
}

/** Which session of a workspace holds a message. */
export interface MessageOwnershipIndex {
  lookup(directory: string, messageID: string): string | undefined;
  recordMessage(directory: string, sessionID: string, messageID: string): void;
  replaceSession(directory: string, sessionID: string, messages: readonly { readonly id: string }[]): void;
  replaceDirectory(
    directory: string,
    messages: Readonly<Record<string, readonly { readonly id: string }[] | undefined>>,
  ): void;
  /** Drops messages that are no longer held; true when there were any. */
  reconcileBoundedSession(directory: string, sessionID: string, messages: readonly { readonly id: string }[]): boolean;
  removeMessage(directory: string, sessionID: string, messageID: string): void;
  removeSession(directory: string, sessionID: string): void;
  clearDirectory(directory: string): void;
  clear(): void;
}

export interface SessionErrorReport {
  readonly directory: string;
  readonly sessionID: string;
  readonly message: string;
  readonly time: number;
  readonly target: { readonly turnID?: string; readonly messageID?: string };
  readonly publicError?: PublicErrorMetadata | undefined;
  readonly lastUserTime?: number | undefined;
  readonly traceID?: string | undefined;
}

/** The sessions of each workspace as the lists show them. */
export interface WorkspaceSessionSummaries {
  refresh(directory: string): void;
  refreshAll(): void;
  recordEvent(event: EngineEvent): void;
  bindWork(runtime: EngineRuntime): void;
  dispose(): void;
}

export interface BackgroundTaskSyncOptions {
  readonly registry: BackgroundTaskRegistry;
  readonly canRecoverExecution: () => boolean;
  readonly fetchSnapshot: (directory: string, signal: AbortSignal) => Promise<readonly BackgroundTaskRecord[]>;
  readonly fetchTask: (
    directory: string,
    taskID: string,
    signal: AbortSignal,
  ) => Promise<BackgroundTaskRecord | undefined>;
}

/** Keeps the registry of background tasks in step with the engine, for one workspace at a time. */
export interface BackgroundTaskSync {
  activate(directory: string): void;
  deactivate(directory: string): void;
  afterEvent(event: EngineEvent): void;
  connectionState(state: EngineStreamState, directory: string): void;
  reconcileExecutions(directory: string, statuses: Readonly<Record<string, SessionStatus | undefined>>): void;
  resetExecutionRecovery(directory: string): void;
  dispose(): void;
}

/** Which workspace a session's questions belong to, and which are settled. */
export interface QuestionOwnershipResolver {
  owner(state: EngineState, sessionID: string, sessions?: readonly SessionInfo[]): string | undefined;
  resolved(sessionID: string, questionID: string): boolean;
  refresh(): void;
  observeQuestions(questions: readonly QuestionRecord[]): void;
  observe(event: EngineEvent): void;
  subscribe(listener: () => void): () => void;
  dispose(): void;
}

export interface QuestionNoticeStore {
  /** `live` is false for what is only repeated after the connection came back. */
  observe(event: EngineEvent, state: EngineState, live: boolean): void;
  schedule(getState: () => EngineState): void;
  dispose(): void;
}

export interface ExecutionScope {
  readonly projectID: string;
  readonly directory: string;
  readonly sessionID: string;
}

export interface ExecutionTrackerOptions {
  readonly transport: EngineTransport;
  readonly getState: () => EngineState;
  readonly getProject: (directory: string) => Promise<ProjectInfo>;
  /** The engine is the host's own, so its port doesn't name it. */
  readonly localEngine: boolean;
  readonly storage: KeyValueStorage | undefined;
  readonly applyReference: (directory: string, reference: ExecutionReference) => void;
}

/** Decides from the engine's records of its executions when a turn has truly finished. */
export interface ExecutionTracker {
  readonly ledger: {
    readonly scopes: Iterable<ExecutionScope>;
    current(scope: ExecutionScope): ExecutionReference | undefined;
  };
  /** False: the event doesn't reach the store. It may replace the status of a status event. */
  gate(event: EngineEvent): boolean;
  scopeFor(directory: string, sessionID: string): ExecutionScope | undefined;
  mode(): "unknown" | "v1" | "legacy";
  statuses(
    directory: string,
    engineStatuses: Record<string, SessionStatus>,
    storeStatuses: Readonly<Record<string, SessionStatus | undefined>>,
  ): Promise<Record<string, SessionStatus>>;
  /** Notes that this window sends a prompt or command; the returned function takes it back. */
  beginRequest(directory: string, sessionID: string, messageID?: string): () => void;
  reconnect(): void;
  dispose(): void;
}

export interface StatusReconcilerOptions {
  readonly getProjection: () => {
    readonly statuses: Readonly<Record<string, SessionStatus | undefined>>;
    readonly revision: number;
  };
  readonly idleStatus: SessionStatus;
  readonly fetchStatuses: () => Promise<Record<string, SessionStatus>>;
  readonly onSnapshot: (statuses: Readonly<Record<string, SessionStatus | undefined>>) => void;
  readonly canRecoverMissing: (sessionID: string) => boolean;
  readonly recoverMissing: (sessionID: string) => Promise<void>;
  readonly canClear: (sessionID: string) => boolean;
  readonly applyStatuses: (statuses: Record<string, SessionStatus>) => void;
  readonly timers?: Timers;
}

/** Finds statuses that are wrong because an event was lost, and mends them. */
export interface SessionStatusReconciler {
  reconcile(): Promise<boolean>;
  invalidateSession(sessionID: string, settled?: boolean): void;
  resetRecovery(): void;
  dispose(): void;
}

const trackers = perOwner<EngineRuntime, { tracker?: SessionRevisionTracker }>(() => ({}));

export function registerRevisionTracker(runtime: EngineRuntime, tracker: SessionRevisionTracker): void {
  trackers(runtime).tracker = tracker;
}

export function findRevisionTracker(runtime: EngineRuntime): SessionRevisionTracker | undefined {
  return trackers(runtime).tracker;
}

export function requireRevisionTracker(runtime: EngineRuntime): SessionRevisionTracker {
  const tracker = findRevisionTracker(runtime);
  if (!tracker) throw new Error("missing output summary revision tracker");
  return tracker;
}
