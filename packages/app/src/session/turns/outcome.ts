import type { MessageInfo } from "@ostrel/protocol/engine";
import type { TurnDisposition } from "../../thread/models/errorPresentation";
import {
  isCompactionSummaryMessage,
  isOwnPart,
  isStoppedReply,
  isVisibleTextPart,
  type PartsByMessage,
  partsOf,
  type SessionErrorEntry,
} from "../../thread/models/records";

export interface TurnOutcome {
  readonly outcome: "none" | "cancelled" | "failed" | TurnDisposition;
  /** A tool call is under way. */
  readonly hasLivePart: boolean;
  /** Nothing more is expected for now: the turn needn't look busy. */
  readonly pausePresentation: boolean;
  /** Names the failure that the outcome is about. */
  readonly key?: string | undefined;
}

export interface TurnOutcomeInput {
  /** The user message of the latest turn. */
  readonly turnID: string | undefined;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly history: readonly SessionErrorEntry[];
  /** The type of the session's status. */
  readonly status: string | undefined;
}

/** How the latest turn stands after an error, which need not be its end. */
export function deriveTurnOutcome({ turnID, messages, parts, history, status }: TurnOutcomeInput): TurnOutcome {
  if (turnID === undefined) return { outcome: "none", hasLivePart: false, pausePresentation: false };
  const promptAt = messages.findLastIndex(({ id }) => id === turnID);
  const sessionID = messages[promptAt]?.sessionID;
  const replies = messages.slice(promptAt + 1).filter((each) => each.role === "assistant" && each.parentID === turnID);
  const latest = replies.at(-1);
  const failed = replies.findLast(({ error }) => error);
  const entry = history.findLast((each) => each.turnID === turnID);

  const isRunning = status === "busy" || status === "retry";
  const isAnswered = !isRunning && latest?.sessionID === sessionID && isPlainAnswer(latest, parts);
  const hasLivePart = replies.some(
    (reply) =>
      reply.time.completed === undefined &&
      (!isAnswered || reply.sessionID !== sessionID) &&
      partsOf(parts, reply.id).some((part) => part.type === "tool" && /^(?:pending|running)$/.test(part.state.status)),
  );
  const none: TurnOutcome = { outcome: "none", hasLivePart, pausePresentation: isAnswered };
  if (!failed && !entry) return none;
  if (latest && isStoppedReply(latest)) {
    return { outcome: "cancelled", hasLivePart: false, pausePresentation: true, key: latest.id };
  }

  const completed = latest?.time.completed;
  const isEntryOfEarlierReply = replies.slice(0, -1).some(({ id }) => id === entry?.messageID);
  const hasEnded = latest?.finish === "stop" && !latest.error && completed !== undefined;
  if (hasEnded && (!entry || isEntryOfEarlierReply || entry.time < completed)) return none;

  const key = `${turnID}:${failed?.id ?? entry?.messageID ?? entry?.time}`;
  if (status === "retry") return { outcome: "retrying", hasLivePart, pausePresentation: false, key };
  const hasLaterReply =
    latest !== undefined &&
    !latest.error &&
    (isEntryOfEarlierReply || (failed ? latest !== failed : latest.time.created > (entry?.time ?? 0)));
  if (hasLivePart || (hasLaterReply && status === "busy")) {
    return { outcome: "continuing", hasLivePart, pausePresentation: false, key };
  }
  const outcome = status === "busy" ? "confirming" : "failed";
  return { outcome, hasLivePart, pausePresentation: true, key };
}

/** A finished answer without tool calls: those before it that are still marked as running were left behind. */
function isPlainAnswer(message: MessageInfo | undefined, parts: PartsByMessage): boolean {
  if (message?.finish !== "stop" || message.error || message.time.completed === undefined) return false;
  const own = partsOf(parts, message.id);
  return (
    !isCompactionSummaryMessage(message) &&
    own.every(({ type }) => type !== "tool" && type !== "compaction") &&
    own.some((part) => isVisibleTextPart(part) && isOwnPart(part, message) && part.text.trim() !== "")
  );
}
