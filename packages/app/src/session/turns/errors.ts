import { createEmitter, type Emitter } from "@ostrel/protocol/collections";
import type { MessageInfo, PublicErrorMetadata } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import type { EngineState } from "../../runtime/store/engineStore";
import { readStoredJson } from "../../state/storedJson";
import { MISSING_ERROR_DETAIL, redactErrorText, validTraceId } from "../../thread/models/errorPresentation";
import type { SessionErrorEntry } from "../../thread/models/records";
import { isRecoveryContinuing, normalizeModelErrorMetadata, toErrorMessage } from "../../util/engineErrors";
import { directorySessionKey } from "../../util/ids";
import { type KeyValueStorage, localPageStorage } from "../../util/storage";

/**
 * The engine reports an error once, and the store forgets it when the session moves on. So each session's errors are
 * kept here, each with its turn as far as one can tell.
 */

const STORAGE_KEY = "ostrel.sessionErrorHistory.v1";
const MAX_ENTRIES = 24;
/** Over all sessions. */
const MAX_STORED_CHARS = 500_000;
const MESSAGE_MAX_CHARS = 4000;
const ID_MAX_CHARS = 512;
const REPEAT_MS = 1000;

/** Without secrets, of limited length, never empty. */
export function normalizeErrorText(message: string): string {
  const text = redactErrorText(message).slice(0, MESSAGE_MAX_CHARS);
  return text.trim() === "" ? MISSING_ERROR_DETAIL : text;
}

// The stored history

export function validateErrorHistoryEntry(value: unknown): SessionErrorEntry | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { message, time, turnID, messageID } = value;
  if (typeof message !== "string" || !isErrorTime(time)) return undefined;
  if (turnID !== undefined && !isReferenceID(turnID)) return undefined;
  if (messageID !== undefined && !isReferenceID(messageID)) return undefined;
  const publicError = normalizeModelErrorMetadata(value["publicError"]);
  const traceID = validTraceId(value["traceID"]);
  return {
    message: normalizeErrorText(message),
    time,
    ...(turnID !== undefined && { turnID }),
    ...(messageID !== undefined && { messageID }),
    ...(publicError && { publicError }),
    ...(traceID && { traceID }),
  };
}

function isErrorTime(value: unknown): value is number {
  return typeof value === "number" && value >= 0 && value <= Number.MAX_SAFE_INTEGER;
}

function isReferenceID(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value.length <= ID_MAX_CHARS && !/[\u0000-\u001f]/.test(value);
}

type ErrorHistoryStore = ReadonlyMap<string, readonly SessionErrorEntry[]>;

/** All sessions' errors, oldest first. What can't be read counts as none. */
function readErrorHistoryStore(storage: KeyValueStorage | undefined = localPageStorage()): ErrorHistoryStore {
  const store = new Map<string, readonly SessionErrorEntry[]>();
  for (const [key, list] of Object.entries(asPlainRecord(readStoredJson(STORAGE_KEY, storage)) ?? {})) {
    if (!Array.isArray(list)) continue;
    const entries = list.slice(-MAX_ENTRIES).flatMap((entry) => validateErrorHistoryEntry(entry) ?? []);
    if (entries.length > 0) store.set(key, entries);
  }
  return store;
}

/** The sessions that failed longest ago make room. */
function writeErrorHistoryStore(store: ErrorHistoryStore, storage: KeyValueStorage): boolean {
  const sessions = [...store].map(([key, list]) => `${JSON.stringify(key)}:${JSON.stringify(list)}`);
  let size = sessions.reduce((sum, text) => sum + text.length + 1, 0);
  while (size > MAX_STORED_CHARS && sessions.length > 1) size -= (sessions.shift()?.length ?? 0) + 1;
  try {
    storage.setItem(STORAGE_KEY, `{${sessions.join()}}`);
    return true;
  } catch {
    return false;
  }
}

export function forgetSessionErrorHistory(directory: string, sessionID: string, storage = localPageStorage()): void {
  const store = new Map(readErrorHistoryStore(storage));
  if (storage && store.delete(directorySessionKey(directory, sessionID))) writeErrorHistoryStore(store, storage);
}

const NO_ERRORS: readonly SessionErrorEntry[] = Object.freeze([]);

export function readSessionErrorHistory(
  directory: string,
  sessionID: string,
  storage?: KeyValueStorage,
): readonly SessionErrorEntry[] {
  return readErrorHistoryStore(storage).get(directorySessionKey(directory, sessionID)) ?? NO_ERRORS;
}

/** By session: how many errors this page has added, and the listeners for the next one. */
const additions = new Map<string, { count: number; readonly changes: Emitter<void> }>();

function additionsOf(directory: string, sessionID: string) {
  const key = directorySessionKey(directory, sessionID);
  const known = additions.get(key) ?? { count: 0, changes: createEmitter() };
  additions.set(key, known);
  return known;
}

/** Rises with each error that this page adds. */
export function errorHistoryVersion(directory: string, sessionID: string): number {
  return additions.get(directorySessionKey(directory, sessionID))?.count ?? 0;
}

export function subscribeSessionErrorHistory(directory: string, sessionID: string, listener: () => void): () => void {
  return additionsOf(directory, sessionID).changes.on(listener);
}

export interface SessionErrorReport {
  readonly directory: string;
  readonly sessionID: string;
  readonly message: string;
  readonly time: number;
  readonly target: { readonly turnID?: string; readonly messageID?: string };
  readonly publicError?: PublicErrorMetadata | undefined;
  readonly lastUserTime?: number | undefined;
  readonly traceID?: string | undefined;
}

/** Keeps an error, unless it only repeats one of a moment ago. */
export function appendSessionErrorHistory(report: SessionErrorReport, storage = localPageStorage()): void {
  const { directory, sessionID, message, time, target, publicError, lastUserTime, traceID } = report;
  const entry = validateErrorHistoryEntry({ message, time, ...target, publicError, traceID });
  if (!storage || !directory || !sessionID || !entry) return;
  const store = readErrorHistoryStore(storage);
  const key = directorySessionKey(directory, sessionID);
  const list = store.get(key) ?? [];
  // The same words before and after a new prompt are two failures.
  const isBound = entry.turnID !== undefined || entry.messageID !== undefined;
  const divide = !isBound && isErrorTime(lastUserTime) ? lastUserTime : undefined;
  const isRepeated = list.some(
    (known) =>
      Math.abs(known.time - entry.time) < REPEAT_MS &&
      (divide === undefined || known.time >= divide === entry.time >= divide) &&
      JSON.stringify({ ...known, time: 0 }) === JSON.stringify({ ...entry, time: 0 }),
  );
  if (isRepeated) return;
  const next = new Map(store);
  next.delete(key); // deleted first, so that it becomes the last entry
  if (!writeErrorHistoryStore(next.set(key, [...list, entry].slice(-MAX_ENTRIES)), storage)) return;
  const added = additionsOf(directory, sessionID);
  added.count += 1;
  added.changes.emit();
}

/** Before a new prompt: inside an update of the store. */
export function clearSessionError(state: EngineState, directory: string, sessionID: string): void {
  delete state.instances[directory]?.errors[sessionID];
}

// Whose error is it?

/** Of an assistant message, or of what a `session.error` event carries. */
export function errorTraceId(record: { readonly diagnostic?: unknown; readonly error?: unknown }): string | undefined {
  const own = validTraceId(asPlainRecord(record.diagnostic)?.["traceID"]);
  const error = asPlainRecord(record.error);
  if (own || error?.["name"] !== "APIError") return own;
  return validTraceId(asPlainRecord(asPlainRecord(error["data"])?.["metadata"])?.["trace_id"]);
}

/** A user message is its own turn, a reply belongs to the message that it answers. */
export function turnOfMessage(message: MessageInfo | undefined): string | undefined {
  return message?.role === "user" ? message.id : message?.parentID;
}

export interface ErrorTarget {
  readonly turnID?: string;
  readonly messageID?: string;
}

/** The turn that the error belongs to, when only one comes into question. */
export function bindErrorToTurn(
  messages: readonly MessageInfo[] | undefined = [],
  messageID?: string,
  errorText?: string,
  traceID?: string,
): ErrorTarget {
  if (isReferenceID(messageID)) {
    const turnID = turnOfMessage(messages.find(({ id }) => id === messageID));
    return { messageID, ...(turnID !== undefined && { turnID }) };
  }
  const replies = messages.filter(({ role }) => role === "assistant");
  if (validTraceId(traceID)) return soleTarget(replies.filter((reply) => errorTraceId(reply) === traceID));
  const text = (errorText ?? "").trim();
  const failed = replies.filter(({ error }) => error && !isRecoveryContinuing(error));
  const literal = failed.filter(({ error }) => toErrorMessage(error).trim() === text);
  const matches =
    literal.length > 0
      ? literal
      : failed.filter(({ error }) => normalizeErrorText(toErrorMessage(error)) === normalizeErrorText(text));
  if (matches.length > 0 || text === "") return soleTarget(matches);
  const open = messages.filter((message) => message.role === "user" && isOpenTurn(message, replies));
  return open.length === 1 && open[0] ? { turnID: open[0].id } : {};
}

function soleTarget(matches: readonly MessageInfo[]): ErrorTarget {
  const [first] = matches;
  const turns = new Set(matches.map(({ id, parentID }) => parentID ?? id));
  if (!first || turns.size !== 1) return {};
  return {
    ...(first.parentID !== undefined && { turnID: first.parentID }),
    ...(matches.length === 1 && { messageID: first.id }),
  };
}

function isOpenTurn({ id }: MessageInfo, replies: readonly MessageInfo[]): boolean {
  const last = replies.findLast(({ parentID }) => parentID === id);
  if (!last || isRecoveryContinuing(last.error) || last.finish === "tool-calls") return true;
  return last.finish === undefined && last.time.completed === undefined;
}

/** True with the error flag, or when the last message is an answer that has ended. */
export function hasSettledLastTurn(messages: readonly MessageInfo[] | undefined, hasError: boolean): boolean {
  const last = messages?.at(-1);
  if (hasError) return true;
  if (last?.role !== "assistant" || !Number.isFinite(last.time.completed)) return false;
  return (
    Boolean(last.error) || (last.finish !== undefined && last.finish !== "tool-calls" && last.finish !== "unknown")
  );
}
