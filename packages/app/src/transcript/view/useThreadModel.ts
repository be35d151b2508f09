import type { MessageInfo, TodoItem } from "@ostrel/protocol/engine";
import { useEffect, useReducer, useState, useSyncExternalStore } from "react";
import type { ProgressModel } from "../../activity/model/wording";
import { useRetractedMessageID } from "../../composer/drafts/retractRecord";
import {
  type BackgroundWork,
  type BackgroundWorkInput,
  useThreadBackgroundWork,
} from "../../prompts/background/useThreadBackgroundWork";
import { type HistoryWindowState, useHistoryWindowState } from "../../runtime/history/historyWindows";
import {
  EMPTY_LIST,
  EMPTY_RECORD,
  useRuntime,
  useRuntimeSelector,
  useSessionOutputsRevision,
  useSessionStructureRevision,
  useThreadShapeRevision,
} from "../../runtime/provider/hooks";
import { requireRevisionTracker } from "../../runtime/revision/revisionTracker";
import { useSessionActivity } from "../../runtime/session-clients/activityTracker";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { errorHistoryVersion, readSessionErrorHistory, subscribeSessionErrorHistory } from "../../session/turns/errors";
import { deriveTurnOutcome, type TurnOutcome } from "../../session/turns/outcome";
import { useSessionQueue } from "../../state/sendQueue";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { useStopRequestPending } from "../../state/stopRequests";
import { type CompactionTurnPhases, compactionTurnPhases } from "../../thread/models/compaction";
import { isDocumentArtifact } from "../../thread/models/deliverables";
import { projectSessionOutputs } from "../../thread/models/outputs/outputs";
import { latestUserMessageID, type PartsByMessage } from "../../thread/models/records";
import {
  getRevertMessageID,
  messagesThroughRevertPoint,
  visibleMessagesAtRevert,
} from "../../thread/models/revertPoint";
import { useKeyed, useSameWhileEqual } from "../../ui/useKeyed";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { directorySessionKey } from "../../util/ids";
import { useStickyTurnError } from "../timeline/errors";
import { compactConversationMessages } from "../timeline/messages";
import {
  findWorkingTurnID,
  PRESENTATION_GRACE_MS,
  type PresentationState,
  resolvePresentationRunning,
} from "../timeline/progress";
import { type LiveTodoProjection, projectLiveTodos } from "../timeline/turnProjections";
import { type ConversationFacts, createConversationFactsReader } from "./conversationFacts";
import { threadStateFingerprint } from "./threadFingerprint";
import { createThreadRowsBuilder, type ThreadRows } from "./threadRows";
import { useWaitingCalls, type WaitingCalls } from "./useWaitingCalls";

export interface ThreadModelInput {
  readonly directory: string;
  readonly sessionID: string;
  /** The window's main conversation: it alone has a composer, and may change things. */
  readonly isMain: boolean;
  readonly workflowReadOnly: boolean;
  readonly fallbackUserPrompt: string | undefined;
  readonly onWorkflowHistory: BackgroundWorkInput["onWorkflowHistory"];
}

export interface ThreadModel extends ThreadRows, WaitingCalls {
  readonly instance: EngineInstance | undefined;
  readonly hydrated: boolean;
  readonly historyWindow: HistoryWindowState;
  /** Changes with the messages, but not with streamed words. */
  readonly structureKey: string;
  /** When it changes, nothing that was read from the messages before holds any more. */
  readonly contentEpoch: string;
  /** Changes with the files and links that the conversation has produced. */
  readonly outputsRevision: string;
  messageRevision(messageID: string): string;
  readonly revertMessageID: string | undefined;
  readonly retractedMessageID: string | undefined;
  /** In their order, up to the revert point, with a prompt that went back into the composer. */
  readonly messagesThroughRevert: readonly MessageInfo[];
  readonly visibleMessages: readonly MessageInfo[];
  readonly viewMessages: readonly MessageInfo[];
  readonly viewParts: PartsByMessage;
  readonly facts: ConversationFacts;
  readonly latestTurnID: string | undefined;
  /** The turn that the agent is working on, else the latest one. */
  readonly currentTurnID: string | undefined;
  readonly status: "idle" | "busy" | "retry";
  readonly outcome: TurnOutcome;
  /** The latest turn is shown as running; the engine may have been idle for a moment. */
  readonly running: boolean;
  readonly rowStatus: "idle" | "busy" | "retry";
  readonly stopping: boolean;
  readonly activeTurnID: string | undefined;
  readonly progressModel: ProgressModel | undefined;
  readonly background: BackgroundWork;
  readonly compaction: CompactionTurnPhases;
  readonly queuedItems: readonly SendQueueEntry[];
  readonly liveTodos: LiveTodoProjection | undefined;
  readonly planTodos: readonly TodoItem[];
  readonly workspaceArtifacts: readonly string[];
}

/**
 * What the conversation consists of, from the records of the engine. What hasn't changed stays the same object.
 * Streamed words don't change the model: the rows, the status line and the scroller read them from the store.
 */
export function useThreadModel(input: ThreadModelInput): ThreadModel {
  const { directory, sessionID, isMain, workflowReadOnly, fallbackUserPrompt } = input;
  const runtime = useRuntime();
  const shapeRevision = useThreadShapeRevision(directory, sessionID);
  const structureRevision = useSessionStructureRevision(directory, sessionID);
  const outputsRevision = useSessionOutputsRevision(directory, sessionID);
  const tracker = requireRevisionTracker(runtime);
  const epoch = tracker.contentCacheEpoch(runtime.store.version);
  const state = useRuntimeSelector(
    (all) => threadStateFingerprint({ state: all, directory, sessionID }),
    [directory, sessionID],
  );
  const shapeKey = `${shapeRevision}:${state}`;
  const structureKey = `${structureRevision}:${epoch}`;

  const instance = runtime.store.get().instances[directory];
  const parts: PartsByMessage = instance?.parts ?? EMPTY_RECORD;
  const heldMessages: readonly MessageInfo[] = instance?.messages[sessionID] ?? EMPTY_LIST;
  const revertMessageID = getRevertMessageID(instance?.sessions.find((session) => session.id === sessionID));
  const retractedMessageID = useRetractedMessageID(directory, sessionID);
  const historyWindow = useHistoryWindowState(directory, sessionID);
  // All that is held comes later than a revert point that is yet to be loaded.
  const isBeforeHeld =
    revertMessageID !== undefined && historyWindow.hasOlder && !heldMessages.some(({ id }) => id === revertMessageID);
  const sessionMessages = isBeforeHeld ? EMPTY_LIST : heldMessages;
  const queuedItems = useSessionQueue(directory, sessionID);
  const stopping = useStopRequestPending(directory, sessionID);
  const activity = useSessionActivity(directory, sessionID);

  const changedMessages = (since: number | undefined) => tracker.changedMessages(directory, sessionID, since);
  const [readFacts] = useState(createConversationFactsReader);
  const messagesKey = [structureKey, sessionMessages, revertMessageID, retractedMessageID, fallbackUserPrompt];
  const conversation = useKeyed(messagesKey, () => {
    bumpPerformanceAuditCount("threadMetadataBuilds", sessionID);
    const visibleMessages = visibleMessagesAtRevert(sessionMessages, revertMessageID, retractedMessageID);
    const { messages, partsByMessageID } = compactConversationMessages({
      sessionID,
      messages: visibleMessages,
      partsByMessageID: parts,
      fallbackUserPrompt: isMain ? undefined : fallbackUserPrompt,
    });
    return {
      visibleMessages,
      messagesThroughRevert: messagesThroughRevertPoint(sessionMessages, revertMessageID),
      viewMessages: messages,
      viewParts: workflowPublicParts(partsByMessageID, messages, workflowReadOnly),
      facts: readFacts({ messages, parts: partsByMessageID, contentEpoch: epoch, changedMessages }),
      latestTurnID: latestUserMessageID(messages),
    };
  });
  const { viewMessages, viewParts, facts, latestTurnID } = conversation;
  const { ownership } = facts;

  const workingTurnID = useKeyed([conversation, structureKey], () => findWorkingTurnID(viewMessages));
  const knownStatus = instance?.statuses[sessionID]?.type ?? (instance?.statusesKnown ? "idle" : undefined);
  // Until the engine has reported a status, an answer without an end counts as being written.
  const status = knownStatus ?? (workingTurnID === undefined ? "idle" : "busy");
  const busy = status !== "idle";
  const currentTurnID = (busy ? workingTurnID : undefined) ?? latestTurnID;
  const historyVersion = useSyncExternalStore(
    (listener) => subscribeSessionErrorHistory(directory, sessionID, listener),
    () => errorHistoryVersion(directory, sessionID),
  );
  const errorHistory = useKeyed([historyVersion], () => readSessionErrorHistory(directory, sessionID));
  const derivedOutcome = useKeyed([shapeKey, structureKey, currentTurnID, status, errorHistory], () =>
    deriveTurnOutcome({
      turnID: currentTurnID,
      status,
      messages: viewMessages,
      parts: viewParts,
      history: errorHistory,
    }),
  );
  // Most changes lead to the same outcome: it stays the same object, so that the rows aren't made anew.
  const outcome = useSameWhileEqual(derivedOutcome);
  const isGuess = knownStatus === undefined;
  const running = usePresentationRunning({ directory, sessionID, turnID: currentTurnID, busy, isGuess, outcome });
  const activeTurnID = running ? currentTurnID : undefined;
  const recoveryInStatus = busy && activity.active && activity.retry?.recovery !== undefined;
  const liveError = useStickyTurnError(directorySessionKey(directory, sessionID), instance?.errors[sessionID]);
  const compaction = useKeyed([structureKey, status, stopping, outcome], () =>
    compactionTurnPhases({
      messages: viewMessages,
      parts: viewParts,
      compactions: facts.compactions,
      status,
      stopped: stopping,
      failed: outcome.outcome === "failed",
    }),
  );

  const waiting = useWaitingCalls(directory, sessionID, viewMessages, viewParts);

  const background = useThreadBackgroundWork({
    directory,
    sessionID,
    isMain,
    messages: viewMessages,
    launchingMessages: facts.launching,
    parts: viewParts,
    resultOwnership: ownership,
    structureRevision: structureKey,
    hydrated: instance?.hydrated[sessionID] === true,
    status,
    activeTurnID,
    latestTurnID,
    needsUserAction: waiting.hasPendingPermissions || waiting.hasPendingQuestions,
    onWorkflowHistory: input.onWorkflowHistory,
  });

  const storeTodos = instance?.todos[sessionID];
  const liveTodos = useKeyed([structureKey, JSON.stringify(storeTodos)], () =>
    projectLiveTodos({ sessionID, messages: viewMessages, parts: viewParts, liveTodos: storeTodos }),
  );

  const activityText = workflowReadOnly ? undefined : instance?.activity[sessionID];
  const showsProgress = running && (!recoveryInStatus || stopping);
  const progressModel = useKeyed([showsProgress, shapeKey, activityText, status, stopping], () =>
    showsProgress ? { signalAt: Date.now(), activity: activityText, retry: status === "retry", stopping } : undefined,
  );

  const [buildRows] = useState(createThreadRowsBuilder);
  const rows = useKeyed(
    [
      conversation,
      structureKey,
      activeTurnID,
      outcome,
      errorHistory,
      liveError,
      recoveryInStatus,
      busy,
      background.pendingResultTurns,
      background.verifiedFinalMessageIDs,
    ],
    () =>
      buildRows({
        directory,
        isMain,
        messages: viewMessages,
        parts: viewParts,
        ownership,
        activeTurnID,
        latestTurnID,
        busy,
        outcome,
        errorHistory,
        liveError,
        recoveryInStatus,
        pendingTurnIDs: background.pendingResultTurns,
        verifiedFinalMessageIDs: background.verifiedFinalMessageIDs,
        contentEpoch: epoch,
        changedMessages,
      }),
  );

  const workspaceArtifacts = useKeyed([outputsRevision, revertMessageID], () => {
    if (!instance) return EMPTY_LIST;
    const { summary } = projectSessionOutputs({
      directory,
      sessionID,
      messages: conversation.messagesThroughRevert,
      parts: instance.parts,
      sessionDiff: instance.sessionDiff[sessionID] ?? EMPTY_LIST,
      revertMessageID,
      shells: instance.shells,
      revision: outputsRevision,
    });
    return summary.artifacts
      .filter((artifact) => artifact.scope !== "external" && isDocumentArtifact(artifact))
      .map(({ path }) => path);
  });

  return {
    ...rows,
    ...conversation,
    instance,
    hydrated: instance?.hydrated[sessionID] === true,
    historyWindow,
    structureKey,
    contentEpoch: epoch,
    outputsRevision,
    currentTurnID,
    messageRevision: (id) => `${epoch}:${tracker.messageContentRevision(directory, sessionID, id)}`,
    revertMessageID,
    retractedMessageID,
    status,
    outcome,
    running,
    rowStatus: outcome.pausePresentation ? "idle" : running ? (status === "retry" ? "retry" : "busy") : status,
    stopping,
    activeTurnID,
    progressModel,
    background,
    compaction,
    queuedItems,
    ...waiting,
    liveTodos,
    planTodos: liveTodos?.todos ?? EMPTY_LIST,
    workspaceArtifacts: useSameWhileEqual(workspaceArtifacts),
  };
}

/** In the transcript of a workflow's step, rows get only the parts that the transcript shows. */
function workflowPublicParts(
  parts: PartsByMessage,
  messages: readonly MessageInfo[],
  restricted: boolean,
): PartsByMessage {
  return restricted ? Object.fromEntries(messages.map(({ id }) => [id, parts[id]])) : parts;
}

/** Whether the turn counts as running: the engine may report idle for a moment between two steps. */
function usePresentationRunning(input: {
  readonly directory: string;
  readonly sessionID: string;
  readonly turnID: string | undefined;
  readonly busy: boolean;
  /** The engine hasn't reported a status yet. */
  readonly isGuess: boolean;
  readonly outcome: TurnOutcome;
}): boolean {
  const { directory, sessionID, turnID, busy, isGuess, outcome } = input;
  const { hasLivePart, pausePresentation } = outcome;
  const [memory] = useState<{ state?: PresentationState }>(() => ({}));
  const [, renderAgain] = useReducer((count: number) => count + 1, 0);
  const { running, state } = resolvePresentationRunning(memory.state, {
    directory,
    sessionID,
    turnID,
    busy,
    hasLivePart,
    pausePresentation,
    error: outcome.outcome === "failed",
  });
  if (!isGuess) memory.state = state;
  const { idleSince } = state;
  useEffect(() => {
    if (busy || hasLivePart || pausePresentation || idleSince === undefined) return;
    const timer = setTimeout(renderAgain, Math.max(0, idleSince + PRESENTATION_GRACE_MS - Date.now()));
    return () => clearTimeout(timer);
  }, [busy, hasLivePart, pausePresentation, idleSince]);
  return running;
}
