import type { MessageInfo } from "@ostrel/protocol/engine";
import { buildActivityItems, routineScopeByMessage, splitPublicNarration } from "../../../activity/model/items";
import { type ActivityStatus, settleActivityStatus } from "../../../activity/model/status";
import { summarizeTurnActions } from "../../../activity/model/wording";
import type { MessageKey } from "../../../i18n/catalogue";
import { translate, translateDynamic } from "../../../i18n/translate";
import type { TurnBackgroundOutcome } from "../../../prompts/background/activity";
import { groupTerminalActivity, separateInBandReasoning } from "../../../thread/models/displayItems";
import { messagePartKey } from "../../../thread/models/outputs/workflowCalls";
import type { RowWorkflowActivity } from "../../../thread/models/outputs/workflowRows";
import { isStoppedReply, type PartsByMessage, partsOf } from "../../../thread/models/records";
import type { ActivityTurnRow } from "../../timeline/rows";
import {
  buildActivityViews,
  collectTurnArtifacts,
  type LiveTodoProjection,
  readToolImageArtifacts,
  withoutLivePlan,
  withoutWorkflowCalls,
} from "../../timeline/turnProjections";

/** What is known of a turn beside its messages. */
export interface TurnSituation {
  /** The turn is the one that runs. */
  readonly isLive: boolean;
  readonly hasFinalAnswer: boolean;
  readonly sessionError: boolean;
  readonly taskOutcome?: TurnBackgroundOutcome | undefined;
  /** The agent works on what its background tasks have brought. */
  readonly taskSummarizing: boolean;
  readonly foregroundReplyEnded: boolean;
  readonly sessionStatus: string | undefined;
}

export interface TurnPresentation {
  readonly isSettled: boolean;
  readonly isFailed: boolean;
  readonly status: ActivityStatus;
  /** What the line of the turn says, unless a tool call says more. */
  readonly taskLabel: string;
  /** Something went wrong or waits: the line is shown even without any work. */
  readonly needsAttention: boolean;
}

export function describeTurn(
  row: { readonly messages: readonly MessageInfo[]; readonly status: ActivityStatus },
  situation: TurnSituation,
  activeLabel: string | undefined,
): TurnPresentation {
  const { isLive, taskOutcome, taskSummarizing, hasFinalAnswer, sessionStatus } = situation;
  const wasCancelled = !isLive && !hasFinalAnswer && isStoppedReply(row.messages.at(-1));
  const awaitsResult = taskOutcome?.state === "waiting-result" && !isLive && !taskSummarizing;
  const isSettled = wasCancelled || (!isLive && (taskOutcome?.pending !== true || awaitsResult));
  // While the agent itself still works, its steps stay on show, whatever became of one in the background.
  const ended = isLive ? undefined : taskOutcome;
  const isKilled = ended?.cancelled === true || wasCancelled;
  const isFailed = ended?.failed === true || (!isKilled && situation.sessionError);
  const isPaused = ended?.state === "paused" || ended?.state === "interrupted";
  const stateText = taskOutcome && translateDynamic(`backgroundActivity.state.${taskOutcome.state}`);

  function status(): ActivityStatus {
    if (isFailed) return "error";
    if (isKilled) return "killed";
    if (isPaused) return "interrupted";
    if (taskOutcome?.state === "unknown") return "unknown";
    if (awaitsResult) return "pending";
    if (!isSettled) return settleActivityStatus(row.status, true);
    if (hasFinalAnswer) return "completed";
    return settleActivityStatus(row.status === "error" ? "warning" : row.status, false);
  }

  function taskLabel(): string {
    const text = (key: MessageKey) => translate(key);
    if (isFailed) return text("conversation.executionError");
    if (isKilled) return text("conversation.stoppedShort");
    if ((isPaused || awaitsResult) && stateText) return stateText;
    if (taskSummarizing) return text("backgroundActivity.state.processing-result");
    if (isSettled) {
      if (situation.foregroundReplyEnded) return text("conversation.replyEnded");
      return text(hasFinalAnswer ? "conversation.completed" : "conversation.ended");
    }
    if (activeLabel) return activeLabel;
    return stateText ?? text(sessionStatus === "retry" ? "conversation.retrying" : "conversation.processing");
  }

  return {
    isSettled,
    isFailed,
    status: status(),
    taskLabel: taskLabel(),
    needsAttention: isFailed || isKilled || isPaused || awaitsResult,
  };
}

export interface TurnStepsOptions {
  readonly directory: string;
  /** The conversation is shown to somebody who writes code. */
  readonly isCode: boolean;
  /** The row continues the turn of the row above. */
  readonly continuation: boolean;
  /** Each message without words of its own gets a sentence that sums up its actions. */
  readonly compactNarration: boolean;
  readonly liveTodos: LiveTodoProjection | undefined;
  readonly workflowActivity: RowWorkflowActivity | undefined;
  readonly waitingToolReferences: ReadonlySet<string>;
}

/** What the row shows of a turn's work: what the agent says about it, its steps, and what came out of them. */
export function readTurnSteps(row: ActivityTurnRow, partsByMessageID: PartsByMessage, options: TurnStepsOptions) {
  const { directory, isCode, waitingToolReferences } = options;
  const shown = new Set(row.nodes.map(({ part }) => messagePartKey(part)));
  const parts: PartsByMessage = Object.fromEntries(
    row.messages.map(({ id }) => [id, partsOf(partsByMessageID, id).filter((part) => shown.has(messagePartKey(part)))]),
  );
  const { views: rawViews, sourceMessageIDByPartID } = buildActivityViews(row.messages, parts, directory, {
    stableToolLayout: true,
    publicNarration: options.compactNarration ? summarizeTurnActions : undefined,
  });
  const allViews = separateInBandReasoning(rawViews);
  const grouped = isCode ? allViews.flatMap((view) => groupTerminalActivity([view])) : groupTerminalActivity(allViews);
  const { publicNarration, process } = splitPublicNarration(
    withoutWorkflowCalls(withoutLivePlan(grouped, options.liveTodos), options.workflowActivity),
    { workAlreadyStarted: options.continuation || row.id.includes(":after-") },
  );
  const images = readToolImageArtifacts(process);
  const shownImages = new Set(images.map((image) => image.sourcePartID));
  const { items } = buildActivityItems(process, {
    waitingToolReferences,
    stableToolLayout: true,
    compactRoutineTools: isCode,
    routineScopeByMessageID: routineScopeByMessage(row.messages),
  });
  return {
    publicNarration,
    process,
    items,
    images,
    artifacts: collectTurnArtifacts(allViews, directory).filter((each) => !shownImages.has(each.sourcePartID)),
    sourceMessageIDByPartID,
  };
}
