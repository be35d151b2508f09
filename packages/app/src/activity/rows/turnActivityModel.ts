import type { MessageKey } from "../../i18n/catalogue";
import { translate, translateDynamic } from "../../i18n/translate";
import { maskShellCommandText } from "../../thread/models/toolFamilies";
import type { ActivityStatus } from "../model/status";
import type { ProgressModel } from "../model/wording";

/** What the line above, or in place of, a turn's steps says. */
export interface TurnActivityInput {
  readonly status?: ActivityStatus | undefined;
  readonly completed: boolean;
  readonly answerStarted: boolean;
  readonly hasHistory: boolean;
  readonly consolidated: boolean;
  readonly taskLabel?: string | undefined;
  readonly liveStatus?: string | undefined;
  readonly progressModel?: ProgressModel | undefined;
  readonly activeToolLabel?: string | undefined;
  readonly thinkingLabel?: string | undefined;
  readonly showLiveFallback: boolean;
  readonly currentStatusElsewhere: boolean;
  /** A notice in the same row says what went wrong. */
  readonly problemElsewhere: boolean;
}

export interface TurnActivityModel {
  readonly status: ActivityStatus;
  readonly hasProblem: boolean;
  readonly isSettled: boolean;
  /** The steps hide behind one line. */
  readonly isFoldable: boolean;
  readonly statusText: string;
  /** The folded steps are titled with the status, not with the time. */
  readonly titleIsStatus: boolean;
  readonly wait: TurnWaitLine;
  readonly isShown: boolean;
}

export type TurnWaitLine =
  | undefined
  | { readonly kind: "status" }
  | { readonly kind: "progress"; readonly model: ProgressModel }
  | { readonly kind: "text"; readonly text: string };

const PROBLEMS: ReadonlySet<ActivityStatus> = new Set(["error", "interrupted", "warning", "unknown", "killed"]);
const WAITING_STATUS = /^(?:等待|重试|正在连接|正在停止|停止|a?waiting|retry|connecting|stopping|stopped)/i;

const SETTLED_TEXTS: Partial<Record<ActivityStatus, MessageKey>> = {
  completed: "conversation.completed",
  error: "conversation.executionError",
  warning: "conversation.executionError",
  killed: "conversation.stoppedShort",
  interrupted: "conversation.stoppedShort",
};

export function turnActivityModel(input: TurnActivityInput): TurnActivityModel {
  const { completed, hasHistory, currentStatusElsewhere } = input;
  const status = input.status ?? (completed ? "completed" : "running");
  const hasProblem = PROBLEMS.has(status);
  const isSettled = status !== "waiting-approval" && (completed || hasProblem);
  return {
    status,
    hasProblem,
    isSettled,
    isFoldable: isSettled || input.answerStarted,
    statusText: isSettled ? settledText(input, status) : liveText(input, status),
    titleIsStatus: (hasProblem && !input.problemElsewhere) || (status === "pending" && !currentStatusElsewhere),
    wait: waitLine(input, status, isSettled),
    isShown: hasHistory || !isSilent(input, status, isSettled, hasProblem),
  };
}

function settledText({ taskLabel }: TurnActivityInput, status: ActivityStatus): string {
  return maskShellCommandText(taskLabel) || translateDynamic(SETTLED_TEXTS[status] ?? "conversation.ended");
}

function liveText(input: TurnActivityInput, status: ActivityStatus): string {
  const { progressModel, consolidated, thinkingLabel } = input;
  if (progressModel?.stopping) return translate("composer.stopping");
  if (status === "waiting-approval") return translate("shell.waitingConfirmation");
  if (progressModel?.retry) return translate("conversation.retrying");
  const task = maskShellCommandText(input.taskLabel);
  return (
    maskShellCommandText(input.activeToolLabel) ||
    (consolidated && task) ||
    thinkingLabel ||
    task ||
    translate("shell.processing")
  );
}

function waitLine(input: TurnActivityInput, status: ActivityStatus, isSettled: boolean): TurnWaitLine {
  const { consolidated, progressModel, activeToolLabel, liveStatus } = input;
  const isHeldUp = progressModel?.retry === true || progressModel?.stopping === true;
  if (input.currentStatusElsewhere) return undefined;
  if (consolidated) {
    const tellsItself = input.hasHistory && Boolean(activeToolLabel) && status === "running" && !isHeldUp;
    return !tellsItself && !isSettled && input.taskLabel ? { kind: "status" } : undefined;
  }
  if (isSettled || !input.showLiveFallback || (activeToolLabel && !isHeldUp)) return undefined;
  if (progressModel) return { kind: "progress", model: progressModel };
  const isWaiting = liveStatus !== undefined && WAITING_STATUS.test(liveStatus);
  return { kind: "text", text: isWaiting ? liveStatus : translate("shell.waitingModel") };
}

/** Whether a turn without steps gets no line at all. */
function isSilent(input: TurnActivityInput, status: ActivityStatus, isSettled: boolean, hasProblem: boolean): boolean {
  if (isSettled && (status === "completed" || input.problemElsewhere)) return true;
  if (input.currentStatusElsewhere && !hasProblem && status !== "waiting-approval") return true;
  const { progressModel, activeToolLabel, taskLabel } = input;
  const hasNews = activeToolLabel || taskLabel || progressModel?.retry || progressModel?.stopping;
  return !isSettled && !input.showLiveFallback && status === "running" && !hasNews;
}
