import type { TurnFileDiff } from "@ostrel/protocol/engine";
import { memo } from "react";
import type { ActivityItem, TurnClock } from "../../../activity/model/items";
import type { DisclosurePolicy } from "../../../activity/model/status";
import { formatProgressStatus, latestActiveActionLabel, type ProgressModel } from "../../../activity/model/wording";
import { ContinuousTurnActivity } from "../../../activity/rows/ContinuousTurnActivity";
import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import type { SpecTranscriptCard } from "../../../knowledge/spec/transcriptCards";
import type { TurnBackgroundOutcome } from "../../../prompts/background/activity";
import { HistoricalQuestionGate } from "../../../prompts/question-dock/HistoricalQuestions";
import { WorkflowRowCards } from "../../../prompts/workflow-cards/WorkflowRowCards";
import type { PlacedError } from "../../../session/turns/placement";
import { TurnChangeSummary } from "../../../thread/changes/TurnChangeSummary";
import { TranscriptErrorList } from "../../../thread/errors/TranscriptErrorList";
import type { RowWorkflowActivity } from "../../../thread/models/outputs/workflowRows";
import type { PartsByMessage } from "../../../thread/models/records";
import { isGenericProgressText, looksLikeToolActivityText } from "../../../thread/models/toolFamilies";
import { lastMeaningfulLine } from "../../../util/text";
import type { ActivityTurnRow } from "../../timeline/rows";
import { type LiveTodoProjection, PUBLIC_PROGRESS_PREFIX } from "../../timeline/turnProjections";
import { MessageArtifacts } from "../base/artifacts";
import { changedProp } from "../base/changedProp";
import { HistoryPartialNotice } from "../base/HistoryPartialNotice";
import { isStreamingPart, ProcessItem, ProcessItems, type ProcessScope, ViewContent } from "../base/ProcessItems";
import { SpecCards } from "../base/SpecCards";
import { countRowRender, type RowSurroundings } from "../base/surroundings";
import { WorkflowCalls } from "../base/WorkflowCalls";
import { describeTurn, readTurnSteps } from "./activityRowModel";
import { DocItem } from "./DocItems";

export interface ActivityRowProps {
  readonly surroundings: RowSurroundings;
  readonly row: ActivityTurnRow;
  readonly partsByMessageID: PartsByMessage;
  /** Stands for the row, its messages and their parts. */
  readonly fingerprint: string;
  /** Of the session; only on the last row of a turn. */
  readonly status?: string | undefined;
  /** The running turn; only on the last row of a turn. */
  readonly activeTurnID?: string | undefined;
  readonly turnClock?: TurnClock | undefined;
  readonly showLiveDuration: boolean;
  readonly progressModel?: ProgressModel | undefined;
  readonly disclosurePolicy: DisclosurePolicy;
  readonly disclosurePolicyKey: string;
  readonly turnHasFinalAnswer: boolean;
  readonly answerStarted: boolean;
  readonly foregroundReplyEnded: boolean;
  readonly taskOutcome?: TurnBackgroundOutcome | undefined;
  readonly taskSummarizing: boolean;
  /** The line below the last answer already says what the agent is doing. */
  readonly currentStatusElsewhere: boolean;
  /** The row continues the turn of the row above. */
  readonly continuation: boolean;
  readonly consolidated: boolean;
  /** The reader is at this row: its steps don't fold when the turn ends. */
  readonly beingRead: boolean;
  /** Each message without words of its own gets a sentence that sums up its actions. */
  readonly compactPublicNarration: boolean;
  readonly historyPartial: boolean;
  readonly errors: readonly PlacedError[];
  readonly errorFingerprint: string;
  readonly sessionError: boolean;
  readonly liveTodos?: LiveTodoProjection | undefined;
  /** The user message that led to the changes: the turn may have gone on by itself. */
  readonly changedID: string | undefined;
  readonly turnDiffs: readonly TurnFileDiff[];
  readonly turnDiffFingerprint: string;
  readonly workflowActivity?: RowWorkflowActivity | undefined;
  readonly specCards?: readonly SpecTranscriptCard[] | undefined;
  /** JSON list; tells which outcomes the reader sees here. */
  readonly outcomeKeys?: string | undefined;
}

const CARRIED: ReadonlySet<keyof ActivityRowProps> = new Set([
  "row",
  "partsByMessageID",
  "errors",
  "liveTodos",
  "turnDiffs",
  "workflowActivity",
] as const);

/** The work of one turn: a live line with its steps, folded once the turn is over. */
export const ActivityRow = memo(ActivityTurn, (previous, next) => changedProp(previous, next, CARRIED) === undefined);

function ActivityTurn(props: ActivityRowProps) {
  const { surroundings, row, status, activeTurnID, liveTodos, errors, historyPartial, continuation } = props;
  const { directory, sessionID, mode, readOnly, waitingToolReferences, actions } = surroundings;
  useLocale();
  countRowRender(sessionID, row.id);

  const steps = readTurnSteps(row, props.partsByMessageID, {
    directory,
    isCode: mode === "code",
    continuation,
    compactNarration: props.compactPublicNarration,
    liveTodos,
    workflowActivity: props.workflowActivity,
    waitingToolReferences,
  });
  const { publicNarration, process, items, images, artifacts, sourceMessageIDByPartID } = steps;
  const activeLabel = latestActiveActionLabel(process);
  const turn = describeTurn(
    row,
    {
      isLive: activeTurnID !== undefined && row.turnID === activeTurnID,
      hasFinalAnswer: props.turnHasFinalAnswer,
      sessionError: props.sessionError,
      taskOutcome: props.taskOutcome,
      taskSummarizing: props.taskSummarizing,
      foregroundReplyEnded: props.foregroundReplyEnded,
      sessionStatus: status,
    },
    activeLabel,
  );
  const { isSettled } = turn;
  const openMessages = new Set(row.messages.filter(({ time }) => time.completed === undefined).map(({ id }) => id));
  const liveView = isSettled
    ? undefined
    : process.findLast(
        (view) => "part" in view && openMessages.has(view.part.messageID) && isStreamingPart(view, status),
      );
  const thinkingLabel = liveView?.type === "reasoning" ? lastMeaningfulLine(liveView.part.text) : undefined;
  const progressModel = isSettled ? undefined : props.progressModel;
  const scope: ProcessScope = {
    surroundings,
    turnID: row.messages[0]?.parentID ?? row.turnID,
    active: !isSettled,
    status,
    liveView,
    thinkingLabel,
    sourceMessageIDByPartID,
    fallbackSourceID: row.sourceMessageIDs[0],
    liveTodos,
    images,
  };

  const isPlainlyRunning =
    mode !== "doc" && props.currentStatusElsewhere && !turn.needsAttention && turn.status !== "waiting-approval";
  // The error is shown in this row or under the answer.
  const isErrorShown = errors.length > 0 || props.sessionError;
  const showsActivity =
    publicNarration.length > 0 ||
    items.length > 0 ||
    (!isSettled && !isPlainlyRunning) ||
    (turn.needsAttention && !isErrorShown);
  const showsDiffs = !readOnly && isSettled && props.turnDiffs.length > 0;
  const isEmpty =
    !historyPartial &&
    !showsActivity &&
    !props.workflowActivity?.groups.length &&
    !props.specCards &&
    errors.length === 0 &&
    artifacts.length === 0 &&
    !showsDiffs;
  const classes = [
    "thread-message",
    "thread-message-activity",
    continuation && "thread-message-continuation",
    isEmpty && "thread-message-plan-source-only",
  ];
  const [onlySource] = row.sourceMessageIDs.length === 1 ? row.sourceMessageIDs : [];
  const clock = props.turnClock ?? row;

  const activity = (
    <ContinuousTurnActivity
      status={turn.status}
      completed={isSettled}
      answerStarted={props.answerStarted}
      consolidated={props.consolidated}
      keepsOpen={props.beingRead}
      taskLabel={turn.taskLabel}
      start={clock.start}
      end={clock.end}
      disclosurePolicy={props.disclosurePolicy}
      onDisclosurePolicyChange={(policy) => actions.setDisclosurePolicy(props.disclosurePolicyKey, policy)}
      liveStatus={mode === "doc" ? undefined : liveStatusText(progressModel)}
      progressModel={progressModel}
      progressScope={sessionID}
      showLiveFallback={false}
      currentStatusElsewhere={props.currentStatusElsewhere}
      problemElsewhere={isErrorShown}
      activeToolLabel={isSettled ? undefined : activeLabel}
      thinkingLabel={thinkingLabel}
      showLiveDuration={props.showLiveDuration}
      publicSummary={
        publicNarration.length > 0 &&
        publicNarration.map((view) => {
          const isSummary = view.id.startsWith(PUBLIC_PROGRESS_PREFIX);
          return (
            <div
              key={`public:${view.id}`}
              className={isSummary ? "turn-activity-synthetic-narration" : undefined}
              data-testid={isSummary ? "subagent-public-progress" : undefined}
              data-source-message-id={"part" in view ? view.part.messageID : undefined}
            >
              <ViewContent view={view} scope={scope} />
            </div>
          );
        })
      }
    >
      {items.length > 0 && (
        <ProcessItems items={items} scope={scope} renderItem={mode === "doc" ? renderDocItem(scope) : undefined} />
      )}
    </ContinuousTurnActivity>
  );

  return (
    <article
      className={classes.filter(Boolean).join(" ")}
      aria-label={translate("message.agent")}
      data-testid="thread-message"
      data-live-activity-row={isSettled ? undefined : "true"}
      data-message-id={onlySource ?? row.id}
      data-presentation-row-id={row.id}
      data-rendered-session-outcomes={props.outcomeKeys}
      data-source-message-ids={row.sourceMessageIDs.join(" ")}
    >
      {historyPartial && (
        <HistoryPartialNotice directory={directory} sessionID={sessionID} messageIDs={row.sourceMessageIDs} />
      )}
      {row.sourceMessageIDs.map((id) => (
        <span key={id} hidden data-source-message-id={id} />
      ))}
      <div className="assistant-block" data-message-id={row.id}>
        {showsActivity &&
          (mode === "doc" ? (
            <div
              className={isSettled ? "doc-activity-summary-disclosure" : "doc-activity-live"}
              data-testid={isSettled ? "doc-activity-summary" : "doc-activity-live"}
            >
              {activity}
            </div>
          ) : (
            activity
          ))}
        <TranscriptErrorList errors={errors} mode={mode} />
        <WorkflowCalls activity={props.workflowActivity} surroundings={surroundings} />
        <WorkflowRowCards rowID={row.id} />
        <SpecCards cards={props.specCards} surroundings={surroundings} />
        <MessageArtifacts
          artifacts={artifacts}
          directory={directory}
          onWorkspacePreview={(rawTarget) => actions.previewWorkspaceTarget({ rawTarget })}
        />
      </div>
      {row.sourceMessageIDs.map((id) => (
        <HistoricalQuestionGate
          key={id}
          directory={directory}
          sessionID={sessionID}
          messageID={id}
          rowID={row.id}
          readOnly={readOnly}
        />
      ))}
      {showsDiffs && (
        <TurnChangeSummary diffs={props.turnDiffs} sessionID={sessionID} turnID={props.changedID ?? row.turnID} />
      )}
    </article>
  );
}

const renderDocItem = (scope: ProcessScope) => (item: ActivityItem) =>
  item.kind === "internal-process" || item.kind === "background-output" || item.kind === "question" ? (
    <ProcessItem key={item.id} item={item} scope={scope} />
  ) : (
    <DocItem key={item.id} item={item} scope={scope} />
  );

/** The engine's status text, but not a generic one such as "Processing…". */
function liveStatusText(progress: ProgressModel | undefined): string | undefined {
  if (!progress) return undefined;
  const text = formatProgressStatus(progress, progress.signalAt);
  return isGenericProgressText(text) && !looksLikeToolActivityText(text) ? undefined : text;
}
