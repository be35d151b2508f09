import type { EngineEvent, MessageInfo } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { ModelInventoryCoordinator } from "../runtime/account/modelInventory";
import type { WorkflowController } from "../runtime/core/workflowStates";
import { type DeferredHistoryHydrator, noteDeferredEvent } from "../runtime/history/deferredHistory";
import type { HistoryLoader } from "../runtime/history/historyLoader";
import { getHistoryWindowState } from "../runtime/history/historyWindows";
import type { MessageOwnershipIndex } from "../runtime/revision/messageOwnership";
import type { SessionRevisionTracker } from "../runtime/revision/revisionTracker";
import { trackSessionActivity } from "../runtime/session-clients/activityTracker";
import { rememberCompletedGoal } from "../runtime/session-clients/completedGoals";
import type { UltraModeStore } from "../runtime/session-clients/ultraStore";
import type { EngineStore } from "../runtime/store/engineStore";
import { sessionOfEvent } from "../runtime/store/eventEffects";
import { applyGoalEvent, bumpGoalMutation, readGoalEvent } from "../session/actions/goal";
import type { ExecutionTracker } from "../session/execution/executionTracker";
import type { SharedSessionLists } from "../session/lists/sharedLists";
import type { QuestionNoticeStore } from "../session/notices/questionNotices";
import type { QuestionOwnershipResolver } from "../session/questions/resolver";
import { appendSessionErrorHistory, bindErrorToTurn, errorTraceId } from "../session/turns/errors";
import { acknowledgeStopRequest } from "../state/stopRequests";
import { isQuestionWaiting } from "../thread/models/questions";
import { isMessageAbortedError } from "../thread/models/records";
import { readPublicErrorMetadata, toErrorMessage } from "../util/engineErrors";

export interface EventRouterParts {
  readonly engineStore: EngineStore;
  readonly history: HistoryLoader;
  readonly deferred: DeferredHistoryHydrator;
  readonly ultra: UltraModeStore;
  readonly workflows: WorkflowController;
  readonly inventory: ModelInventoryCoordinator;
  readonly revisions: SessionRevisionTracker;
  readonly owners: MessageOwnershipIndex;
  readonly executions: ExecutionTracker;
  readonly sessionLists: SharedSessionLists;
  readonly questions: QuestionOwnershipResolver;
  readonly notices: QuestionNoticeStore;
  readonly now: () => number;
  /** While false, only changes of the account pass. */
  readonly accepts: (event: EngineEvent) => boolean;
  /** False while events may only repeat what was missed. */
  readonly isLive: () => boolean;
  readonly onEvent: (event: EngineEvent) => void;
  /** Forgets all that the page keeps of a deleted session. */
  readonly forgetSession: (directory: string, sessionID: string) => void;
}

export interface EventRouter {
  /** Takes an event that came from the engine. */
  dispatch(event: EngineEvent): void;
  /** The same without the gate of the execution tracker, for events that are known to be true. */
  route(event: EngineEvent): void;
  noteMessageOwner(event: EngineEvent): void;
}

/** Passes each event to the trackers and into the store, in the order on which they rely. */
export function createEventRouter(parts: EventRouterParts): EventRouter {
  const { engineStore, history, revisions, owners, executions, questions, notices } = parts;
  const { store } = engineStore;
  const instanceOf = (directory: string) => store.get().instances[directory];

  function noteMessageOwner({ directory, payload }: EngineEvent): void {
    if (payload.type !== "message.updated" || !directory) return;
    const { id, sessionID } = asPlainRecord(payload.properties?.["info"]) ?? {};
    if (typeof id !== "string" || typeof sessionID !== "string" || !history.isOpen(directory, sessionID)) return;
    owners.recordMessage(directory, sessionID, id);
  }

  /** False when the error only says that the turn was stopped, here or in another window. */
  function takeError(directory: string, event: EngineEvent): boolean {
    const properties = event.payload.properties ?? {};
    const error = properties["error"];
    const sessionID = sessionOfEvent(event);
    if (sessionID === undefined) return true;
    const message = toErrorMessage(error);
    acknowledgeStopRequest(directory, sessionID);
    if (isMessageAbortedError(error)) {
      engineStore.cancelRequests(directory, sessionID);
      return false;
    }
    const messages = instanceOf(directory)?.messages[sessionID];
    const messageID = properties["messageID"] ?? asPlainRecord(asPlainRecord(error)?.["data"])?.["messageID"];
    const traceID = errorTraceId(properties);
    appendSessionErrorHistory({
      directory,
      sessionID,
      message,
      time: parts.now(),
      target: bindErrorToTurn(messages, typeof messageID === "string" ? messageID : undefined, message, traceID),
      publicError: readPublicErrorMetadata(error),
      lastUserTime: messages?.findLast((each) => each.role === "user")?.time.created,
      traceID,
    });
    return true;
  }

  /** What follows from an event once the store has it. */
  function settle(event: EngineEvent, directory: string): void {
    const { type, properties = {} } = event.payload;
    const info = asPlainRecord(properties["info"]);
    notices.schedule(store.get);
    if (type === "message.updated" && typeof info?.["sessionID"] === "string") {
      const sessionID = info["sessionID"];
      owners.reconcileBoundedSession(directory, sessionID, instanceOf(directory)?.messages[sessionID] ?? []);
    }
    // Views of files read them again when the version rises.
    if (type === "file.watcher.updated" || type === "file.edited") store.update(() => {});
    const goalEvent = readGoalEvent(event);
    const instance = instanceOf(directory);
    if (goalEvent && instance && instance.goals[goalEvent.sessionID] !== goalEvent.goal) {
      store.update(() => {
        applyGoalEvent(instance.goals, goalEvent);
      });
    }
    const { sessionID, messageID } = properties;
    if (type === "message.removed" && typeof sessionID === "string" && typeof messageID === "string") {
      owners.removeMessage(directory, sessionID, messageID);
      // Where the next older page begins has gone with all that was loaded.
      const isEmpty = instanceOf(directory)?.messages[sessionID]?.length === 0;
      if (isEmpty && getHistoryWindowState(directory, sessionID).hasOlder) {
        history.load(directory, sessionID, false).catch(() => {});
      }
    }
    if (type === "session.deleted") {
      const deleted = sessionOfEvent(event);
      if (deleted !== undefined) parts.forgetSession(directory, deleted);
    }
    revisions.recordEvent(event, store.get());
  }

  function route(event: EngineEvent): void {
    if (!parts.accepts(event)) return;
    const { directory = "", payload } = event;
    const properties = payload.properties ?? {};
    const findMessage = (sessionID: string, messageID: string): MessageInfo | undefined =>
      instanceOf(directory)?.messages[sessionID]?.findLast((message) => message.id === messageID);

    parts.ultra.onEvent(event);
    parts.workflows.onEvent(event);
    trackSessionActivity(event, parts.now(), findMessage);
    noteMessageOwner(event);
    parts.deferred.invalidate(event);

    const sessionID = sessionOfEvent(event, owners.lookup);
    if (sessionID !== undefined) {
      if (history.holdBack(event, sessionID)) return;
      noteDeferredEvent(directory, sessionID, event);
      history.observe(event, sessionID);
    }

    if (payload.type === "provider.updated") {
      parts.onEvent(event);
      // A failed load of the models shows in its own workspace.
      parts.inventory.onProviderEvent().catch(() => {});
      return;
    }

    const goalEvent = directory ? readGoalEvent(event) : null;
    if (goalEvent) {
      bumpGoalMutation(directory, goalEvent.sessionID);
      rememberCompletedGoal(directory, goalEvent.sessionID, goalEvent.goal);
    }
    if (payload.type === "session.status" && asPlainRecord(properties["status"])?.["type"] === "idle" && sessionID) {
      acknowledgeStopRequest(directory, sessionID);
      // The engine may have dropped the turn's question without an event; its card would keep the composer away.
      const isAsking = instanceOf(directory)?.questions[sessionID]?.some(isQuestionWaiting);
      if (isAsking) engineStore.refreshQuestions(directory).catch(() => {});
    }
    if (payload.type === "session.error" && directory && !takeError(directory, event)) return;

    questions.observe(event);
    notices.observe(event, store.get(), parts.isLive() && instanceOf(directory)?.hydration === "ready");
    parts.onEvent(event);
    revisions.beginContentUpdate(store.version, event);
    try {
      engineStore.dispatch(event);
      if (directory) settle(event, directory);
    } finally {
      revisions.endContentUpdate(store.version);
    }
  }

  return {
    dispatch(event) {
      if (!parts.accepts(event)) return;
      try {
        parts.sessionLists.noteEvent(event);
        if (executions.gate(event)) route(event);
      } catch (error) {
        // The events behind it in the same batch must still arrive.
        console.error(`dispatch failed for ${event.payload.type} (dir=${event.directory})`, error);
      }
    },
    route,
    noteMessageOwner,
  };
}
