import type { MessageInfo, MessagePart, SessionInfo } from "@ostrel/protocol/engine";
import type { EngineInstance } from "../../runtime/store/engineStore";
import {
  isCompactionRequestMessage,
  isCompactionSummaryMessage,
  isStoppedReply,
  partsOf,
  saysSomething,
} from "../../thread/models/records";
import { getRevertMessageID, messagesThroughRevertPoint } from "../../thread/models/revertPoint";
import { findSession } from "../lists/metadataIndex";

/** What the last turn of a session says about its state. */

type RevertedSession = Pick<SessionInfo, "id" | "revert">;

/** The messages that count: nothing when the session is taken back to one that isn't here. */
function messagesThroughRevert(
  instance: EngineInstance | undefined,
  session: RevertedSession,
): readonly MessageInfo[] | undefined {
  const all = instance?.messages[session.id] ?? [];
  const revertID = getRevertMessageID(session);
  if (revertID && !all.some(({ id }) => id === revertID)) return undefined;
  return messagesThroughRevertPoint(all, revertID);
}

interface LatestUserMessages {
  readonly latest?: MessageInfo | undefined;
  /** The last one that the user wrote. */
  readonly intent?: MessageInfo | undefined;
}

const latestByList = new WeakMap<
  readonly MessageInfo[],
  { readonly stamp: string; readonly found: LatestUserMessages }
>();

export function latestUserMessages(instance: EngineInstance | undefined, sessionID: string): LatestUserMessages {
  const messages = instance?.messages[sessionID];
  if (!messages) return {};
  const stampOf = ({ latest, intent }: LatestUserMessages) =>
    JSON.stringify([
      messages.length,
      messages[0]?.id,
      messages.at(-1)?.id,
      ...[latest, intent].map((message) => message && messageStamp(message, partsOf(instance.parts, message.id))),
    ]);
  // The list is changed in place, so the same one may hold other messages by now.
  const known = latestByList.get(messages);
  if (known && stampOf(known.found) === known.stamp) return known.found;
  const found = {
    latest: messages.findLast(({ role }) => role === "user"),
    intent: messages.findLast(
      (message) =>
        message.role === "user" &&
        message.turn !== "continuation" &&
        !isAllSynthetic(partsOf(instance.parts, message.id)),
    ),
  };
  latestByList.set(messages, { stamp: stampOf(found), found });
  return found;
}

function messageStamp({ id, role, turn, time }: MessageInfo, parts: readonly MessagePart[]): unknown[] {
  return [
    id,
    role,
    turn,
    time.created,
    parts.map((part) => [part.type, part.type === "text" && part.synthetic === true]),
  ];
}

function isAllSynthetic(parts: readonly MessagePart[]): boolean {
  return parts.length > 0 && parts.every((part) => part.type === "text" && part.synthetic === true);
}

export function intentUserMessage(instance: EngineInstance | undefined, sessionID: string): MessageInfo | undefined {
  return latestUserMessages(instance, sessionID).intent;
}

/** When the user last wrote something: what ended before is history. */
export function lastUserInputTime(
  instance: EngineInstance | undefined,
  session: RevertedSession | undefined,
): number | undefined {
  if (instance?.hydration !== "ready" || !session) return undefined;
  const created = (messagesThroughRevert(instance, session) ?? []).findLast(
    (message) => message.role === "user" && partsOf(instance.parts, message.id).some(saysSomething),
  )?.time.created;
  return created !== undefined && Number.isFinite(created) && created >= 0 ? created : undefined;
}

/**
 * The last reply to the latest prompt. Asking for a summary is no prompt and a summary no reply: a conversation that was
 * summed up stands where it stood before. Of a long turn only the end may be loaded, without its prompt.
 */
function latestReply(
  instance: EngineInstance | undefined,
  session: RevertedSession | undefined,
): MessageInfo | undefined {
  const messages = (session && messagesThroughRevert(instance, session)) ?? [];
  const parts = instance?.parts ?? {};
  const prompt = messages.findLast((message) => message.role === "user" && !isCompactionRequestMessage(message, parts));
  return messages.findLast(
    (message) =>
      message.role === "assistant" &&
      !isCompactionSummaryMessage(message) &&
      (!prompt || message.parentID === prompt.id),
  );
}

/** The finished answer with which the latest turn ended. */
export function finalReplyOfLatestTurn(
  instance: EngineInstance | undefined,
  session: RevertedSession | undefined,
): MessageInfo | undefined {
  const reply = latestReply(instance, session);
  return reply && !reply.error && reply.finish === "stop" && Number.isFinite(reply.time.completed) ? reply : undefined;
}

/** The user stopped the latest turn, and nothing came after it. */
export function isLatestTurnCancelled(instance: EngineInstance | undefined, sessionID: string): boolean {
  const status = instance?.statuses[sessionID]?.type;
  const isIdle = status === "idle" || (status === undefined && instance?.hydration === "ready");
  return isIdle && isStoppedReply(latestReply(instance, findSession(instance, sessionID) ?? { id: sessionID }));
}

/** The latest user message only brings results of a workflow. */
export function isWorkflowDeliveryTurn(instance: EngineInstance | undefined, sessionID: string): boolean {
  const { latest } = latestUserMessages(instance, sessionID);
  return partsOf(instance?.parts, latest?.id ?? "").some(
    (part) =>
      part.type === "text" &&
      part.synthetic === true &&
      (part.text.startsWith("Workflow inbox has pending collaboration data.") ||
        part.text.startsWith("<!-- orvane-workflow-report:")),
  );
}

/** The session's messages haven't been loaded, so that failures can't be told from old ones. */
export function isHistoryUnknown(instance: EngineInstance | undefined, sessionID: string): boolean {
  if (!instance || instance.hydrated[sessionID]) return false;
  return intentUserMessage(instance, sessionID) === undefined;
}
