import type { TurnFileDiff } from "@ostrel/protocol/engine";
import { Activity } from "react";
import { hasSettledClock } from "../../activity/model/items";
import type { DisclosurePolicy } from "../../activity/model/status";
import type { ProgressModel } from "../../activity/model/wording";
import { PendingUserMessage } from "../../prompts/queued/PendingUserMessage";
import type { PendingItem } from "../../prompts/queued/queuedMessages";
import { useMessageRevisions } from "../../runtime/provider/hooks";
import type { CompletedGoalMarker } from "../../runtime/session-clients/completedGoals";
import { renderedOutcomeMarker } from "../../session/lifecycle/readReceipt";
import type { PlacedError } from "../../session/turns/placement";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import type { RowWorkflowActivity } from "../../thread/models/outputs/workflowRows";
import { isCompactionSummaryWithoutError, isFinalAnswerMessage, partsOf } from "../../thread/models/records";
import { useKeyed } from "../../ui/useKeyed";
import { perOwner } from "../../util/store";
import { ActivityRow } from "../rows/activity/ActivityRow";
import type { RowSurroundings } from "../rows/base/surroundings";
import { MessageRow } from "../rows/message/MessageRow";
import type { DrawnRows } from "../scroll/drawnRows";
import { type ActivityTurnRow, hasCompactionPart, type MessageRowRecord } from "../timeline/rows";
import { RowBoundary } from "./RowBoundary";
import { sessionDiffFingerprint } from "./threadFingerprint";
import { disclosureKeyOfRow } from "./useReading";
import type { RowKnowledge } from "./useRowKnowledge";
import type { ThreadModel } from "./useThreadModel";

const NO_ERRORS: readonly PlacedError[] = [];
const NO_DIFFS: readonly TurnFileDiff[] = [];
const NO_GOALS: readonly CompletedGoalMarker[] = [];

export interface RowListProps {
  readonly model: ThreadModel;
  readonly surroundings: RowSurroundings;
  readonly isMain: boolean;
  readonly drawn: DrawnRows;
  /** The line below the last answer tells what goes on in the background. */
  readonly statusInFooter: boolean;
  /** The running turn's work that the reader is at. */
  readonly readRowID: string | undefined;
  /** The row whose actions stay in view. */
  readonly pinnedRowID: string | undefined;
  /** Sent prompts by message: they stand in its place until the engine shows it. */
  readonly pendingByMessageID: ReadonlyMap<string, PendingItem>;
  readonly onDismissPending: (item: SendQueueEntry) => void;
  readonly policies: ReadonlyMap<string, DisclosurePolicy>;
  readonly workflowActivity: ReadonlyMap<string, RowWorkflowActivity>;
  readonly knowledge: RowKnowledge;
  /** Messages of which something isn't loaded. */
  readonly isPartial: (messageID: string) => boolean;
  readonly lostReplies: ReadonlyMap<string, readonly string[]>;
  readonly goalsByFooter: ReadonlyMap<string, readonly CompletedGoalMarker[]>;
  readonly marks: {
    readonly copiedMessageID: string | undefined;
    readonly copyErrorMessageID: string | undefined;
  };
}

/** Gives each row in the window just what it shows. Streamed words reach only the row that they stand in. */
export function RowList(props: RowListProps) {
  const { model, drawn, pendingByMessageID, surroundings, onDismissPending } = props;
  const { window, kept } = drawn;
  return model.rows.flatMap((row, index) => {
    const isDrawn = index >= window.start && index < window.end;
    if (!isDrawn && !kept.has(row.id)) return [];
    const pending =
      row.kind === "message" && row.message.role === "user" ? pendingByMessageID.get(row.message.id) : undefined;
    return (
      <Activity key={pending ? pendingKey(surroundings, pending) : row.id} mode={isDrawn ? "visible" : "hidden"}>
        <RowBoundary row={row} surroundings={surroundings}>
          {pending ? (
            <PendingUserMessage pending={pending} rowID={row.id} onDismiss={onDismissPending} />
          ) : row.kind === "activity-turn" ? (
            <TurnRow {...props} row={row} />
          ) : (
            <SingleRow {...props} row={row} />
          )}
        </RowBoundary>
      </Activity>
    );
  });
}

/** React's key of a sent prompt: the same before and after the prompt has its place among the rows. */
export function pendingKey({ directory, sessionID }: RowSurroundings, { item }: PendingItem): string {
  return `${directory}:${sessionID}:${item.id}`;
}

const errorsFingerprint = perOwner((errors: readonly PlacedError[]) => JSON.stringify(errors));
const diffsFingerprint = perOwner((diffs: readonly TurnFileDiff[]) => sessionDiffFingerprint(diffs));

/** Which parts the row shows; its words come in through the revisions of its messages. */
const shapeOfActivityRow = perOwner((row: ActivityTurnRow) =>
  JSON.stringify([row.id, row.status, row.start, row.end, row.nodes.map((node) => node.part.id)]),
);

function TurnRow({
  row,
  readRowID,
  model,
  surroundings,
  isMain,
  policies,
  isPartial,
  statusInFooter,
  workflowActivity,
  knowledge,
}: RowListProps & { row: ActivityTurnRow }) {
  const { turnID, sourceMessageIDs } = row;
  const { directory, sessionID } = surroundings;
  const revisions = useMessageRevisions(directory, sessionID, sourceMessageIDs);
  const { background, errors, running } = model;
  const { backgroundTurnContext: context, logicalActiveTurnID, taskOutcomes } = background;
  const isLast = model.lastActivityRowByTurn.get(turnID) === row.id;
  const isAfterBoundary = row.id.includes(":after-");
  const isProgressRow = model.progressRowID === row.id;
  const progressModel = useSignOfLife(isProgressRow ? model.progressModel : undefined, revisions.join("\n"));
  const isGrouped = model.groupedTurnIDs.has(turnID);
  const taskOutcome = isLast ? taskOutcomes.get(turnID) : undefined;
  const placedErrors = errors.byRow.get(row.id) ?? NO_ERRORS;
  const changes = isLast ? model.turnDiffsByTurn.get(turnID) : undefined;
  const turnDiffs = changes?.diffs ?? NO_DIFFS;
  const policyKey = disclosureKeyOfRow(sessionID, row);
  const { liveTodos } = model;
  const ownTodos = liveTodos && sourceMessageIDs.includes(liveTodos.messageID) ? liveTodos : undefined;
  const ownWorkflows = workflowActivity.get(row.id);
  const outcomes = row.messages.flatMap(
    (message) => renderedOutcomeMarker(message, revisions[sourceMessageIDs.indexOf(message.id)] ?? "") ?? [],
  );
  const continuesWork =
    isLast &&
    running &&
    context.continuationTurnID === turnID &&
    (context.workflowContinuation || context.taskContinuations.size > 0);
  return (
    <ActivityRow
      surroundings={surroundings}
      row={row}
      partsByMessageID={model.viewParts}
      fingerprint={[shapeOfActivityRow(row), ownTodos?.fingerprint, ownWorkflows?.fingerprint, ...revisions].join("\n")}
      workflowActivity={ownWorkflows}
      specCards={knowledge.specCardsByRow.get(row.id)}
      status={isLast ? model.rowStatus : undefined}
      activeTurnID={isLast ? logicalActiveTurnID : undefined}
      turnClock={!isLast || isAfterBoundary || isGrouped ? undefined : model.turnClocks.get(turnID)}
      showLiveDuration={taskOutcome?.pending === true && !running}
      progressModel={progressModel}
      disclosurePolicy={policies.get(policyKey) ?? "auto"}
      disclosurePolicyKey={policyKey}
      turnHasFinalAnswer={errors.successfulTurnIDs.has(turnID)}
      answerStarted={model.answerStartedTurnIDs.has(turnID) && !(turnID === logicalActiveTurnID && isProgressRow)}
      foregroundReplyEnded={
        background.backgroundActivity.state !== undefined && context.intentID === turnID && !taskOutcome?.pending
      }
      taskOutcome={taskOutcome}
      taskSummarizing={continuesWork}
      currentStatusElsewhere={statusInFooter || (running && turnID === logicalActiveTurnID)}
      continuation={isAfterBoundary || model.continuationTurnIDs.has(turnID)}
      consolidated={isGrouped}
      beingRead={row.id === readRowID}
      compactPublicNarration={!isMain}
      historyPartial={sourceMessageIDs.some(isPartial)}
      errors={placedErrors}
      errorFingerprint={errorsFingerprint(placedErrors)}
      sessionError={isLast && errors.failedTurnIDs.has(turnID)}
      liveTodos={ownTodos}
      changedID={changes?.userID}
      turnDiffs={turnDiffs}
      turnDiffFingerprint={diffsFingerprint(turnDiffs)}
      outcomeKeys={outcomes.length > 0 ? JSON.stringify(outcomes) : undefined}
    />
  );
}

/**
 * Each change of the row counts as a sign of life. Without one for a while, the status says that the agent is waiting.
 */
function useSignOfLife(progress: ProgressModel | undefined, revision: string): ProgressModel | undefined {
  return useKeyed([progress, revision], () => progress && { ...progress, signalAt: Date.now() });
}

function SingleRow(props: RowListProps & { row: MessageRowRecord }) {
  const { row, model, surroundings, policies, marks, goalsByFooter } = props;
  const { id: rowID, message } = row;
  const { id } = message;
  const { errors, activeTurnID, liveTodos, turnClocks } = model;
  const { directory, sessionID } = surroundings;
  const isUser = message.role === "user";
  const turnID = isUser ? id : (message.parentID ?? id);
  const isActive = !isUser && message.parentID !== undefined && message.parentID === activeTurnID;
  const shownIDs = new Set(row.parts.map((part) => part.id));
  const parts = partsOf(model.viewParts, id).filter((part) => shownIDs.has(part.id));
  const isCompaction = hasCompactionPart(row.parts) || isCompactionSummaryWithoutError(message);
  const phase = isCompaction ? (model.compaction.phases.get(id) ?? "pending") : undefined;
  const ownTodos = liveTodos?.messageID === id ? liveTodos : undefined;
  const placedErrors = errors.byRow.get(rowID) ?? NO_ERRORS;
  const turnDiffs = model.turnDiffsByMessage.get(id) ?? NO_DIFFS;
  const policyKey = disclosureKeyOfRow(sessionID, row);
  const [revision = ""] = useMessageRevisions(directory, sessionID, [id]);
  const ownWorkflows = props.workflowActivity.get(rowID);
  const progressModel = useSignOfLife(model.progressRowID === rowID ? model.progressModel : undefined, revision);
  const { specCardsByRow, published } = props.knowledge;
  const hasFullFooter = model.messageIDsByFooter.has(id);
  return (
    <MessageRow
      surroundings={surroundings}
      rowID={rowID}
      message={message}
      parts={parts}
      fingerprint={[revision, parts.length, ownTodos?.fingerprint, ownWorkflows?.fingerprint].join("\n")}
      workflowActivity={ownWorkflows}
      specCards={specCardsByRow.get(rowID)}
      knowledgeOutcome={hasFullFooter && published?.turnID === turnID ? published.outcome : undefined}
      status={isActive ? model.rowStatus : undefined}
      errors={placedErrors}
      errorFingerprint={errorsFingerprint(placedErrors)}
      turnFailed={errors.failedTurnIDs.has(turnID)}
      historyPartial={props.isPartial(id)}
      lostReplies={props.lostReplies.get(id)}
      continuation={model.continuationTurnIDs.has(turnID)}
      editableLast={isUser && id === model.latestTurnID}
      tellsTurnTime={
        hasFullFooter &&
        hasSettledClock({
          active: turnID === activeTurnID,
          hasActivity: model.activityTurnIDs.has(turnID),
          clock: turnClocks.get(turnID),
        })
      }
      turnClock={turnClocks.get(turnID)}
      compactionPhase={phase}
      compactionNotice={model.notices.get(id)}
      activeTurnID={isActive ? activeTurnID : undefined}
      progressModel={progressModel}
      footer={hasFullFooter ? "full" : isFinalAnswerMessage(message, parts) ? "copy" : undefined}
      resultContinuation={model.continuationMessageIDs.has(id)}
      resultTurnID={model.turnIDByMessageID.get(id)}
      actionsPinned={rowID === props.pinnedRowID}
      goalCompletions={goalsByFooter.get(id) ?? NO_GOALS}
      outcomeKey={renderedOutcomeMarker(message, revision)}
      liveTodos={ownTodos}
      turnDiffs={turnDiffs}
      turnDiffFingerprint={diffsFingerprint(turnDiffs)}
      disclosurePolicy={policies.get(policyKey) ?? "auto"}
      disclosurePolicyKey={policyKey}
      copied={marks.copiedMessageID === id}
      copyError={marks.copyErrorMessageID === id}
    />
  );
}
