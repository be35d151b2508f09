import type { MessageInfo, SessionInfo } from "@ostrel/protocol/engine";
import type { EngineInstance } from "../../runtime/store/engineStore";
import type { SessionError } from "../../runtime/store/sessionNotes";
import {
  isCompactionSummaryMessage,
  isMessageAbortedError,
  isUserCancellationError,
} from "../../thread/models/records";
import { getRevertMessageID, messagesThroughRevertPoint } from "../../thread/models/revertPoint";
import { isRecoveryContinuing, readPublicErrorMetadata } from "../../util/engineErrors";
import { bindErrorToTurn } from "./errors";

/** The failure that the session stands at now, named so that a new one gets a new name. */
export function currentFailureID(
  instance: EngineInstance,
  sessionID: string,
  session: Pick<SessionInfo, "revert"> | undefined,
): string | undefined {
  const all = instance.messages[sessionID] ?? [];
  const messages = messagesThroughRevertPoint(all, getRevertMessageID(session));
  const promptAt = messages.findLastIndex(({ role }) => role === "user");
  const prompt = messages[promptAt];
  const turnID = prompt?.id ?? messages.findLast(({ role }) => role === "assistant")?.parentID;
  const live = readLiveError(instance.errors[sessionID], all, messages, turnID, prompt);

  let hasLaterSummary = false;
  for (let index = messages.length - 1; index > promptAt; index -= 1) {
    const reply = messages[index];
    if (reply?.role !== "assistant" || reply.parentID !== turnID) continue;
    const { completed } = reply.time;
    const isLiveNewer = live?.time === undefined || completed === undefined || live.time > completed;
    const isSummary = isCompactionSummaryMessage(reply);
    if (reply.error) {
      if (isSummary && hasLaterSummary) continue;
      const isFinal = !isRecoveryContinuing(reply.error) && !isMessageAbortedError(reply.error);
      if (!isFinal) return isLiveNewer ? live?.id : undefined;
      const isLaterRequest = live?.isUnplacedRequest && (live.time ?? 0) > (completed ?? Number.POSITIVE_INFINITY);
      return isLaterRequest ? live?.id : `message:${reply.id}`;
    }
    if (reply.finish !== "stop" || completed === undefined) continue;
    if (isSummary) {
      hasLaterSummary = true;
      continue;
    }
    if (live?.replyAt !== undefined && live.replyAt < index) return undefined;
    return live?.time === undefined || live.time >= completed ? live?.id : undefined;
  }
  return live?.id;
}

/** @public */
export function hasCurrentSessionFailure(
  instance: EngineInstance,
  sessionID: string,
  session: Pick<SessionInfo, "revert"> | undefined,
): boolean {
  return currentFailureID(instance, sessionID, session) !== undefined;
}

interface LiveFailure {
  readonly id: string;
  readonly time: number | undefined;
  /** Where the failed reply of the same request stands, when it is one of the latest turn. */
  readonly replyAt?: number | undefined;
  /** It has a request id, but no reply tells to which turn the request belongs. */
  readonly isUnplacedRequest: boolean;
}

/**
 * The session's current error. Nothing after a stop by the user, while the turn goes on in spite of it, or when it
 * belongs to an earlier turn.
 */
function readLiveError(
  error: SessionError | undefined,
  all: readonly MessageInfo[],
  messages: readonly MessageInfo[],
  turnID: string | undefined,
  prompt: MessageInfo | undefined,
): LiveFailure | undefined {
  if (!error || isUserCancellationError(error.message) || error.publicError?.recovery === "continuing")
    return undefined;
  const time = Number.isFinite(error.time) && error.time >= 0 ? error.time : undefined;
  if (prompt && time !== undefined && time < prompt.time.created) return undefined;
  const requestID = error.publicError?.requestID;
  const id = `receipt:${requestID ?? time ?? "legacy"}`;
  if (requestID === undefined) {
    const bound = bindErrorToTurn(all, undefined, error.message).turnID;
    return bound !== undefined && bound !== turnID ? undefined : { id, time, isUnplacedRequest: false };
  }
  const isSameRequest = (reply: MessageInfo) =>
    reply.role === "assistant" && readPublicErrorMetadata(reply.error)?.requestID === requestID;
  const turns = new Set(all.filter(isSameRequest).flatMap(({ parentID }) => parentID ?? []));
  if (turns.size > 0 && (turnID === undefined || !turns.has(turnID))) return undefined;
  const replyAt = turns.size === 1 ? messages.findLastIndex(isSameRequest) : -1;
  return replyAt === -1 ? { id, time, isUnplacedRequest: true } : { id, time, replyAt, isUnplacedRequest: false };
}
