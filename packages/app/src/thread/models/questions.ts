import type { MessageInfo, QuestionRecord, SessionInfo, SessionStatus } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import { parsePlanExitQuestion } from "./planQuestion";
import { hasFinalError, isCompactionSummaryMessage, type PartsByMessage, partsOf, saysSomething } from "./records";
import { getRevertMessageID, messagesThroughRevertPoint } from "./revertPoint";

/** Whether a question of the engine still needs the user. */

export function isQuestionWaiting({ status }: QuestionRecord): boolean {
  return status === undefined || status === "waiting";
}

/** The engine goes on with its defaults when the time is up. */
export function hasAnswerDeadline({ kind, autoReply, deadline }: QuestionRecord): boolean {
  return kind === "ordinary" && autoReply !== "never" && Number.isFinite(deadline);
}

/** The agent can't go on without the answer. */
export function isBlockingQuestion(question: QuestionRecord): boolean {
  return isQuestionWaiting(question) && !hasAnswerDeadline(question);
}

export interface QuestionResolutionState {
  readonly pending: boolean;
  /** An answer would come late. */
  readonly supplemental: boolean;
  readonly responseWindowEnded: boolean;
  /** Each of its questions got a default. */
  readonly defaultResolved: boolean;
  readonly unresolved: boolean;
}

export function questionResolutionState(question: QuestionRecord): QuestionResolutionState {
  const { kind, status, autoReply, recovery, questions, answers = [] } = question;
  const pending = isQuestionWaiting(question);
  const supplemental = status === "timed-out";
  const isAnswered = (answer: readonly string[]) => answer.length > 0 && answer.every((each) => each.trim() !== "");
  const defaultResolved =
    supplemental &&
    kind === "ordinary" &&
    autoReply !== "never" &&
    recovery !== "interrupted" &&
    questions.length > 0 &&
    answers.length === questions.length &&
    answers.every(isAnswered);
  return {
    pending,
    supplemental,
    responseWindowEnded: supplemental && kind === "ordinary",
    defaultResolved,
    unresolved: pending || (supplemental && !defaultResolved),
  };
}

export function isQuestionUnresolved(question: QuestionRecord): boolean {
  return questionResolutionState(question).unresolved;
}

/** What a workspace holds, as far as it tells whether a question was passed over. */
export interface QuestionContext {
  readonly sessions: readonly Pick<SessionInfo, "id" | "revert">[];
  readonly messages: Readonly<Record<string, readonly MessageInfo[] | undefined>>;
  readonly parts: PartsByMessage;
  readonly statuses: Readonly<Record<string, SessionStatus | undefined>>;
}

/** The user has gone on, or the turn has ended, without an answer. */
export function isQuestionSuperseded(question: QuestionRecord, context: QuestionContext | undefined): boolean {
  const { sessionID, tool, status } = question;
  if (question.kind !== "ordinary" || question.autoReply === "never") return false;
  if (status === "timed-out") return true;
  if (!hasAnswerDeadline(question) || !isQuestionWaiting(question) || !tool || !context) return false;
  const all = context.messages[sessionID] ?? [];
  const revertID = getRevertMessageID(context.sessions.find(({ id }) => id === sessionID));
  if (revertID && !all.some(({ id }) => id === revertID)) return false;
  const messages = messagesThroughRevertPoint(all, revertID);
  const asking = messages.find(({ id }) => id === tool.messageID);
  if (asking?.role !== "assistant" || !asking.parentID) return false;
  const askedAt = asking.time.created;
  const isNewRequest = (message: MessageInfo) =>
    message.role === "user" && message.time.created > askedAt && partsOf(context.parts, message.id).some(saysSomething);
  if (messages.some(isNewRequest)) return true;
  return (
    context.statuses[sessionID]?.type === "idle" &&
    messages.some((message) => message.parentID === asking.parentID && endsTurn(message, askedAt))
  );
}

function endsTurn(message: MessageInfo, since: number): boolean {
  const { role, time, finish, error } = message;
  const isFinished = role === "assistant" && time.created >= since && Number.isFinite(time.completed);
  const isFinal = error ? hasFinalError(message) : finish === "stop";
  return isFinished && isFinal && !isCompactionSummaryMessage(message);
}

/** `context` is the workspace that holds the question. */
export function isQuestionOpen(question: QuestionRecord, context: QuestionContext | undefined): boolean {
  return isQuestionUnresolved(question) && !isQuestionSuperseded(question, context);
}

/** Whether an ordinary card can take the answer. */
export function isInlineAnswerableQuestion(question: QuestionRecord, parts: PartsByMessage): boolean {
  return (
    question.kind !== "control" &&
    question.questions.length > 0 &&
    (isQuestionWaiting(question) || question.status === "timed-out") &&
    parsePlanExitQuestion(question, question.sessionID, parts) === undefined
  );
}

export function hasPlanExitQuestion(
  questions: readonly QuestionRecord[],
  sessionID: string,
  parts: PartsByMessage,
): boolean {
  return questions.some((question) => parsePlanExitQuestion(question, sessionID, parts) !== undefined);
}

/** The run mode that an answer to a plan brings with it. */
export function planExitModeForLabel(label: string): "manual" | "auto" | undefined {
  if (label === "Manual") return "manual";
  return label === "Auto" ? "auto" : undefined;
}

/** The line under a question; empty without a deadline. */
export function questionStatusText(question: QuestionRecord, now: number): string {
  const { kind, status, recovery, autoReply, deadline = 0, answers = [] } = question;
  if (status === "timed-out") {
    if (recovery === "interrupted") return translate("conversation.questionInterrupted");
    if (questionResolutionState(question).defaultResolved) return translate("conversation.questionDefault");
    const hasDefaults = kind === "ordinary" && autoReply !== "never" && answers.some((answer) => answer.length > 0);
    return translate(hasDefaults ? "conversation.questionPartialDefault" : "conversation.questionUnanswered");
  }
  if (!hasAnswerDeadline(question)) return "";
  const n = Math.max(0, Math.ceil((deadline - now) / 1000));
  return n > 0 ? translate("conversation.questionCountdown", { n }) : translate("conversation.questionWaiting");
}
