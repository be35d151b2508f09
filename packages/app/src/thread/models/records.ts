import type { MessageInfo, MessagePart, PublicErrorMetadata, TextPart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { isRecoveryContinuing, toErrorMessage } from "../../util/engineErrors";
import { compareText } from "../../util/text";
import { stripReasoningMarkers } from "./reasoningText";

/** Tests on one message or part that all of the conversation agrees on. */

/** The parts of each message, as the store keeps them. */
export type PartsByMessage = Readonly<Record<string, readonly MessagePart[] | undefined>>;

/** An error of a session, as the page remembers it. */
export interface SessionErrorEntry {
  /** Without secrets, and never empty. */
  readonly message: string;
  readonly time: number;
  readonly turnID?: string;
  readonly messageID?: string;
  readonly publicError?: PublicErrorMetadata;
  readonly traceID?: string;
}

const NO_PARTS: readonly MessagePart[] = Object.freeze([]);

export function partsOf(parts: PartsByMessage | undefined, messageID: string): readonly MessagePart[] {
  return parts && Object.hasOwn(parts, messageID) ? (parts[messageID] ?? NO_PARTS) : NO_PARTS;
}

/** A part counts for a message only when it names that message and its session. */
export function isOwnPart(part: MessagePart, message: Pick<MessageInfo, "id" | "sessionID">): boolean {
  return part.messageID === message.id && part.sessionID === message.sessionID;
}

// Compaction

/** The answer with which the engine sums up a conversation that grew too long. */
export function isCompactionSummaryMessage(message: MessageInfo | undefined): boolean {
  if (message?.role !== "assistant") return false;
  return message.summary === true || message.mode === "compaction" || message.agent === "compaction";
}

export function isCompactionSummaryWithoutError(message: MessageInfo | undefined): boolean {
  return isCompactionSummaryMessage(message) && !message?.error;
}

/** The user's or the engine's request to sum up the conversation. */
export function isCompactionRequestMessage(message: MessageInfo, parts: PartsByMessage): boolean {
  return message.role === "user" && partsOf(parts, message.id).some((part) => part.type === "compaction");
}

// Content

/** A text that counts as answer or prompt: neither written by the system nor set aside. */
export function isVisibleTextPart(part: MessagePart): part is TextPart {
  return part.type === "text" && !part.synthetic && !part.ignored;
}

export function isVisibleContentPart(part: MessagePart): boolean {
  return part.type === "text" ? isVisibleTextPart(part) : part.type !== "reasoning";
}

/** A file, or a visible text that isn't blank. */
export function saysSomething(part: MessagePart): boolean {
  return part.type === "file" || (isVisibleTextPart(part) && part.text.trim() !== "");
}

/** An answer that is finished, called no tool and says something. */
export function isFinalAnswerMessage(message: MessageInfo, parts: readonly MessagePart[]): boolean {
  if (message.role !== "assistant" || message.finish !== "stop" || message.error) return false;
  if (isCompactionSummaryMessage(message)) return false;
  if (!parts.every((part) => isOwnPart(part, message) && part.type !== "tool")) return false;
  const texts = parts.filter(isVisibleTextPart);
  const isComplete = (message.time.completed ?? 0) > 0 || texts.every((part) => (part.time?.end ?? 0) > 0);
  return isComplete && texts.some((part) => stripReasoningMarkers(part.text).trim() !== "");
}

/** The messages must be in order, as the store keeps them. */
export function latestUserMessageID(messages: readonly MessageInfo[]): string | undefined {
  return messages.findLast(({ role }) => role === "user")?.id;
}

export interface OrderedMessage {
  readonly id: string;
  readonly role?: MessageInfo["role"];
  readonly parentID?: string;
  readonly time?: { readonly created?: number };
}

function creationTime({ time }: OrderedMessage): number {
  const { created = Number.NaN } = time ?? {};
  return Number.isFinite(created) ? created : Number.NEGATIVE_INFINITY;
}

/** Comes after every message's id. */
const UNANSWERED = "~";

/**
 * Sorts messages as they are shown: by time, and those of the same moment by the ids of the engine's replies. The ids of
 * prompts, which the page makes, have another form and don't sort among these: a prompt stands before its first reply.
 */
export function sortMessages<T extends OrderedMessage>(messages: T[]): T[] {
  const firstReplies = new Map<string, string>();
  for (const { id, parentID = "" } of messages) {
    if (id < (firstReplies.get(parentID) ?? UNANSWERED)) firstReplies.set(parentID, id);
  }
  const placeOf = ({ id, role }: T) => (role === "user" ? (firstReplies.get(id) ?? UNANSWERED) : id);
  return messages.sort((a, b) => {
    const [timeA, timeB] = [creationTime(a), creationTime(b)];
    if (timeA !== timeB) return timeA < timeB ? -1 : 1;
    const byPlace = compareText(placeOf(a), placeOf(b)) || Number(b.role === "user") - Number(a.role === "user");
    return byPlace || compareText(a.id, b.id);
  });
}

// Errors

const CANCELLATION_PATTERN =
  /\b(?:(?:session\s+)?prompt\s+was\s+cancell?ed|messageabortederror|aborted\s+by\s+(?:the\s+)?user)\b/i;

/** The user stopped the reply: a text or error that says so. */
export function isUserCancellationError(error: unknown): boolean {
  const message = typeof error === "string" ? error : asPlainRecord(error)?.["message"];
  return typeof message === "string" && CANCELLATION_PATTERN.test(message);
}

export function isMessageAbortedError(error: unknown): boolean {
  if (error === undefined || error === null) return false;
  return asPlainRecord(error)?.["name"] === "MessageAbortedError" || isUserCancellationError(toErrorMessage(error));
}

/** The user stopped the reply, which is no failure. */
export function isStoppedReply(message: MessageInfo | undefined): boolean {
  return isMessageAbortedError(message?.error);
}

/** The reply failed for good: the engine isn't recovering by itself. */
export function hasFinalError(message: MessageInfo): boolean {
  return message.error !== undefined && !isRecoveryContinuing(message.error);
}

// Tool calls

/** The state of a tool call as it arrived, each field only when it has its type. */
export interface ToolFields {
  readonly status: string;
  readonly input: PlainRecord;
  readonly metadata: PlainRecord;
  readonly title: string | undefined;
  /** Only of a completed call. */
  readonly output: unknown;
  /** Only of a failed call. */
  readonly error: string | undefined;
  readonly start: number | undefined;
  readonly end: number | undefined;
  /** In milliseconds, once the call has ended. */
  readonly durationMs: number | undefined;
}

const EMPTY_FIELDS: PlainRecord = Object.freeze({});
const MAX_OUTPUT_RECORD_CHARS = 524_288;

export function toolFields(part: ToolPart): ToolFields {
  const state = asPlainRecord(part.state) ?? EMPTY_FIELDS;
  const time = asPlainRecord(state["time"]);
  const status = textField(state, "status") ?? "";
  const start = numberField(time, "start");
  const end = numberField(time, "end");
  return {
    status,
    input: asPlainRecord(state["input"]) ?? EMPTY_FIELDS,
    metadata: asPlainRecord(state["metadata"]) ?? EMPTY_FIELDS,
    title: textField(state, "title"),
    output: status === "completed" ? state["output"] : undefined,
    error: status === "error" ? textField(state, "error") : undefined,
    start,
    end,
    durationMs: start !== undefined && end !== undefined ? end - start : undefined,
  };
}

export function textField(record: PlainRecord | undefined, key: string): string | undefined {
  const value = record?.[key];
  return typeof value === "string" ? value : undefined;
}

export function numberField(record: PlainRecord | undefined, key: string): number | undefined {
  const value = record?.[key];
  return typeof value === "number" ? value : undefined;
}

/** A tool's output where it is an object, or JSON text of one. */
export function toolOutputRecord(output: unknown): PlainRecord {
  if (typeof output !== "string") return asPlainRecord(output) ?? EMPTY_FIELDS;
  const isObjectText = output.length <= MAX_OUTPUT_RECORD_CHARS && /^\s*\{/.test(output);
  if (!isObjectText) return EMPTY_FIELDS;
  try {
    return asPlainRecord(JSON.parse(output)) ?? EMPTY_FIELDS;
  } catch {
    return EMPTY_FIELDS;
  }
}

/** The first of these fields that holds more than blanks, trimmed. */
export function firstFilledText(...values: readonly unknown[]): string | undefined {
  for (const value of values) {
    const text = typeof value === "string" ? value.trim() : "";
    if (text !== "") return text;
  }
  return undefined;
}
