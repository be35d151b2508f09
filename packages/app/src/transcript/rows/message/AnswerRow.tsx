import { buildActivityItems, splitPublicNarration } from "../../../activity/model/items";
import { AssistantFinalAnswer } from "../../../activity/rows/AssistantFinalAnswer";
import { ContinuousTurnActivity } from "../../../activity/rows/ContinuousTurnActivity";
import { translate } from "../../../i18n/translate";
import { GoalCompletionStatus } from "../../../prompts/goal/GoalCompletionStatus";
import { HistoricalQuestionGate } from "../../../prompts/question-dock/HistoricalQuestions";
import { WorkflowRowCards } from "../../../prompts/workflow-cards/WorkflowRowCards";
import { TurnChangeSummary } from "../../../thread/changes/TurnChangeSummary";
import { TranscriptErrorList } from "../../../thread/errors/TranscriptErrorList";
import {
  groupPartsForDisplay,
  groupTerminalActivity,
  separateInBandReasoning,
  type TextItem,
  type ThreadPartItem,
} from "../../../thread/models/displayItems";
import { isStoppedReply } from "../../../thread/models/records";
import { lastMeaningfulLine } from "../../../util/text";
import { finiteTime } from "../../timeline/rows";
import {
  collectTurnArtifacts,
  partIDsOfItem,
  readToolImageArtifacts,
  withoutWorkflowCalls,
} from "../../timeline/turnProjections";
import { MessageArtifacts } from "../base/artifacts";
import { HistoryPartialNotice } from "../base/HistoryPartialNotice";
import { isStreamingPart, ProcessItems, type ProcessScope, ViewContent } from "../base/ProcessItems";
import { SpecCards } from "../base/SpecCards";
import { WorkflowCalls } from "../base/WorkflowCalls";
import { AnswerActions } from "./AnswerActions";
import type { MessageRowProps } from "./messageRowProps";

/** What an assistant message says, with what belongs under it. */
export function AnswerRow(props: MessageRowProps) {
  const { surroundings, rowID, message, parts, errors, historyPartial, continuation, status, activeTurnID } = props;
  const { directory, sessionID, mode, readOnly, waitingToolReferences, actions } = surroundings;
  const { id, parentID, finish } = message;
  const isActive = parentID !== undefined && parentID === activeTurnID;
  const items = withoutWorkflowCalls(
    separateInBandReasoning(parts.flatMap((part) => groupPartsForDisplay([part], directory))),
    props.workflowActivity,
  );
  const shownItems = mode === "code" ? items.flatMap((item) => groupTerminalActivity([item])) : items;
  const { work, answer } = separateWork(shownItems, finish === "tool-calls");
  const isContinued = continuation || rowID.includes(":after-");
  const { publicNarration, process } = splitPublicNarration(work, { workAlreadyStarted: isContinued });
  const liveView = isActive ? process.findLast((view) => isStreamingPart(view, status)) : undefined;
  const images = readToolImageArtifacts(process);
  const shownImages = new Set(images.map((image) => image.sourcePartID));
  const artifacts = collectTurnArtifacts(items, directory).filter((each) => !shownImages.has(each.sourcePartID));
  const scope: ProcessScope = {
    surroundings,
    turnID: parentID,
    active: isActive,
    status,
    liveView,
    thinkingLabel: liveView?.type === "reasoning" ? lastMeaningfulLine(liveView.part.text) : undefined,
    sourceMessageIDByPartID: new Map(shownItems.flatMap(partIDsOfItem).map((partID) => [partID, id])),
    fallbackSourceID: id,
    liveTodos: props.liveTodos,
    images,
  };
  const activityOptions = {
    waitingToolReferences,
    stableToolLayout: true,
    compactRoutineTools: mode === "code",
  };
  const showsDiffs = !readOnly && !isActive && props.turnDiffs.length > 0;
  const hasFooter = !historyPartial && (props.footer !== undefined || props.goalCompletions.length > 0);
  const hasWork = publicNarration.length > 0 || process.length > 0;
  const hasBlock =
    hasWork ||
    answer.length > 0 ||
    errors.length > 0 ||
    Boolean(props.workflowActivity?.groups.length || props.specCards);
  const isEmpty = !historyPartial && !hasBlock && !showsDiffs && !hasFooter;
  const classes = [
    "thread-message",
    "thread-message-assistant",
    continuation && "thread-message-continuation",
    isEmpty && "thread-message-plan-source-only",
  ];
  const isStopped = !isActive && isStoppedReply(message);

  return (
    <article
      className={classes.filter(Boolean).join(" ")}
      aria-label={translate("message.agent")}
      data-testid="thread-message"
      data-message-id={rowID}
      data-source-message-ids={id}
      data-result-turn-id={props.resultTurnID}
      data-result-continuation={props.resultContinuation || undefined}
      data-rendered-session-outcomes={props.outcomeKey && JSON.stringify([props.outcomeKey])}
    >
      <span hidden data-source-message-id={id} />
      {finish !== "tool-calls" && answer.length > 0 && <h1 className="sr" aria-label={translate("message.agent")} />}
      {historyPartial && <HistoryPartialNotice directory={directory} sessionID={sessionID} messageIDs={[id]} />}
      {hasBlock && (
        <div className="assistant-block" data-message-id={id}>
          {hasWork && (
            <ContinuousTurnActivity
              status={isStopped ? "killed" : !isActive && props.turnFailed ? "error" : undefined}
              completed={!isActive}
              answerStarted={finish === "stop" && answer.some(isFilledText)}
              start={finiteTime(message.time.created) ?? props.turnClock?.start}
              end={finiteTime(message.time.completed) ?? props.turnClock?.end}
              disclosurePolicy={props.disclosurePolicy}
              onDisclosurePolicyChange={(policy) => actions.setDisclosurePolicy(props.disclosurePolicyKey, policy)}
              progressModel={props.progressModel}
              progressScope={sessionID}
              showLiveFallback={false}
              thinkingLabel={scope.thinkingLabel}
              showLiveDuration={false}
              publicSummary={
                publicNarration.length > 0 &&
                publicNarration.map((view) => <ViewContent key={view.id} view={view} scope={scope} />)
              }
            >
              {process.length > 0 && (
                <ProcessItems items={buildActivityItems(process, activityOptions).items} scope={scope} />
              )}
            </ContinuousTurnActivity>
          )}
          {finish === "tool-calls" && !hasWork ? (
            <ProcessItems items={buildActivityItems(answer, activityOptions).items} scope={scope} />
          ) : (
            <FinalAnswer views={answer} scope={scope} row={props} />
          )}
          <TranscriptErrorList errors={errors} mode={mode} />
          <WorkflowCalls activity={props.workflowActivity} surroundings={surroundings} />
          <WorkflowRowCards rowID={rowID} />
          <SpecCards cards={props.specCards} surroundings={surroundings} />
          <MessageArtifacts
            artifacts={artifacts}
            directory={directory}
            onWorkspacePreview={(rawTarget) => actions.previewWorkspaceTarget({ rawTarget })}
          />
        </div>
      )}
      <HistoricalQuestionGate
        directory={directory}
        sessionID={sessionID}
        messageID={id}
        rowID={rowID}
        readOnly={readOnly}
      />
      {showsDiffs && parentID !== undefined && (
        <TurnChangeSummary diffs={props.turnDiffs} sessionID={sessionID} turnID={parentID} />
      )}
      {hasFooter && <AnswerFooter {...props} />}
    </article>
  );
}

const isFilledText = (view: ThreadPartItem): view is TextItem => view.type === "text" && view.part.text.trim() !== "";

/**
 * In a reply that ends with tool calls, texts, thoughts and tools count as work. What else it holds is shown as an
 * answer.
 */
function separateWork(
  views: readonly ThreadPartItem[],
  isToolStep: boolean,
): { readonly work: readonly ThreadPartItem[]; readonly answer: readonly ThreadPartItem[] } {
  const isThought = (view: ThreadPartItem) =>
    isFilledText(view) || view.type === "reasoning" || view.type === "terminal-activity";
  if (!isToolStep || !views.some(isThought)) return { work: [], answer: views };
  const isWork = (view: ThreadPartItem) => isThought(view) || view.type === "tool" || view.type === "explored";
  return { work: views.filter(isWork), answer: views.filter((view) => !isWork(view)) };
}

/** Puts all texts of the answer together, in the place of the first one. */
function FinalAnswer(props: {
  readonly views: readonly ThreadPartItem[];
  readonly scope: ProcessScope;
  readonly row: MessageRowProps;
}) {
  const { views, scope, row } = props;
  const texts = views.filter((view) => view.type === "text");
  const [first] = texts;
  const isAnswer = row.message.finish !== "tool-calls" && texts.some(isFilledText);
  return views.map((view) => {
    if (!isAnswer || view.type !== "text") return <ViewContent key={view.id} view={view} scope={scope} />;
    if (view !== first) return null;
    return (
      <AssistantFinalAnswer
        key="assistant-result"
        messageID={row.message.id}
        streaming={texts.some((each) => isStreamingPart(each, scope.status))}
      >
        {texts.map((each) => (
          <ViewContent key={each.id} view={each} scope={scope} />
        ))}
      </AssistantFinalAnswer>
    );
  });
}

function AnswerFooter({ surroundings, message, parts, ...row }: MessageRowProps) {
  const { actions } = surroundings;
  const { completed, created } = message.time;
  return (
    <div className="assistant-result-footer">
      <AnswerActions
        pinned={row.actionsPinned}
        messageID={message.id}
        messageParts={parts}
        copied={row.copied}
        copyError={row.copyError}
        onCopyAnswer={actions.copyAnswer}
        onForkAnswer={row.footer === "full" ? actions.forkAnswer : undefined}
        timestamp={finiteTime(completed) ?? finiteTime(created)}
        knowledgeOutcome={row.knowledgeOutcome}
        turnStart={row.tellsTurnTime ? row.turnClock?.start : undefined}
        turnEnd={row.tellsTurnTime ? row.turnClock?.end : undefined}
      />
      {row.goalCompletions.map((completion) => (
        <GoalCompletionStatus key={completion.key} completion={completion} />
      ))}
    </div>
  );
}
