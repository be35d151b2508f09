import type { MessageInfo } from "@ostrel/protocol/engine";
import { type ActivityStatus, settleActivityStatus } from "../../../activity/model/items";
import type { MessageKey } from "../../../i18n/catalogue";
import { translate, translateDynamic } from "../../../i18n/translate";
import type { TurnBackgroundOutcome } from "../../../prompts/background/activity";
import { isMessageAbortedError } from "../../../thread/models/records";
import { finiteTime } from "../../timeline/rows";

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
  const last = row.messages.at(-1);
  const wasCancelled =
    !isLive &&
    !hasFinalAnswer &&
    last !== undefined &&
    finiteTime(last.time.completed) !== undefined &&
    isMessageAbortedError(last.error);
  const awaitsResult = taskOutcome?.state === "waiting-result" && !isLive && !taskSummarizing;
  const isSettled = wasCancelled || (!isLive && (taskOutcome?.pending !== true || awaitsResult));
  const isKilled = taskOutcome?.cancelled === true || wasCancelled;
  const isFailed = taskOutcome?.failed === true || (!isKilled && situation.sessionError);
  const isPaused = taskOutcome?.state === "paused" || taskOutcome?.state === "interrupted";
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
