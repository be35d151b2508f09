import type { PromptRequest } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { KeyValueStorage } from "../util/storage";
import { isValidKnowledgeSelection, type KnowledgeSelection } from "./knowledgeSelection";
import type { DatabaseTable } from "./pageDatabase";
import { readStoredJson } from "./storedJson";

export const RESTART_UNCONFIRMED_ERROR = "Ostrel 重启后未确认上次发送，请检查会话后重试";
const FILES_LOST_ERROR = "Ostrel 重启后找不到这条消息的附件，请重新添加后发送";

/** An ordinary screenshot takes all the room that the key-value storage has, drafts and settings included. */
const HEAVY_REQUEST_CHARS = 50_000;
const LIGHT_TEXT_CHARS = 10_000;

type SendQueueState = "queued" | "sending" | "failed";

export interface SendQueueEntry {
  readonly id: string;
  readonly directory: string;
  readonly sessionID: string;
  /** What the user wrote. */
  readonly text: string;
  /** What is posted. It carries a message id only while it is being sent. */
  readonly request: PromptRequest;
  readonly knowledge?: KnowledgeSelection | undefined;
  readonly createdAt: number;
  readonly state: SendQueueState;
  /** Of the current or last attempt. */
  readonly messageID?: string | undefined;
  readonly sentAt?: number | undefined;
  /** Of the engine that was to get it. */
  readonly engineUrl?: string | undefined;
  /** How often the entry was queued again after a failure. */
  readonly retryGeneration?: number | undefined;
  /** Armed: waits for the reply to the parent that completes at or after this time, or for the session to stay idle. */
  readonly releaseAfter?: number | undefined;
  readonly releaseAfterParentID?: string | undefined;
  readonly error?: string | undefined;
  /** It was being sent when the page ended; its delivery is being confirmed. */
  readonly recoveredAfterRestart?: boolean | undefined;
  /** Nobody knows whether it arrived: it can be neither removed nor retried until that is checked. */
  readonly deliveryUnknown?: boolean | undefined;
  /** Its text and request are too large for the document and stand in the table of heavy requests. */
  readonly isHeavy?: boolean | undefined;
}

export interface SendQueueDocument {
  readonly entries: readonly SendQueueEntry[];
  /** Keys of the sessions whose queue waits for the user. */
  readonly paused: readonly string[];
}

function isOptionalText(value: unknown): boolean {
  return value === undefined || typeof value === "string";
}

function isOptionalTime(value: unknown): boolean {
  return value === undefined || Number.isFinite(value);
}

function isOptionalFlag(value: unknown): boolean {
  return value === undefined || typeof value === "boolean";
}

function isValidSendQueueEntry(value: unknown): value is SendQueueEntry {
  if (!isPlainRecord(value)) return false;
  const { request, state, messageID, sentAt, retryGeneration, knowledge } = value;
  return (
    isPlainRecord(request) &&
    Array.isArray(request["parts"]) &&
    [value["id"], value["directory"], value["sessionID"], value["text"]].every((text) => typeof text === "string") &&
    Number.isFinite(value["createdAt"]) &&
    (state === "queued" ||
      state === "failed" ||
      (state === "sending" && messageID !== undefined && sentAt !== undefined)) &&
    [messageID, value["releaseAfterParentID"], value["error"]].every(isOptionalText) &&
    [sentAt, value["releaseAfter"]].every(isOptionalTime) &&
    (retryGeneration === undefined || (Number.isSafeInteger(retryGeneration) && Number(retryGeneration) >= 0)) &&
    [value["recoveredAfterRestart"], value["deliveryUnknown"], value["isHeavy"]].every(isOptionalFlag) &&
    (knowledge === undefined || isValidKnowledgeSelection(knowledge))
  );
}

/** The page can't prove whether an interrupted send arrived. */
export function recoverSendingEntries(entries: readonly SendQueueEntry[]): readonly SendQueueEntry[] {
  if (!entries.some((entry) => entry.state === "sending")) return entries;
  return entries.map((entry) =>
    entry.state === "sending"
      ? { ...entry, state: "failed", recoveredAfterRestart: true, error: entry.error ?? RESTART_UNCONFIRMED_ERROR }
      : entry,
  );
}

/** A damaged entry costs that entry alone. */
export function readSendQueue(storage: KeyValueStorage, key: string): SendQueueDocument {
  const document = readStoredJson(key, storage);
  const { version, items, paused } = isPlainRecord(document) ? document : {};
  if (version !== 1 || !Array.isArray(items)) return { entries: [], paused: [] };
  return {
    entries: items.filter(isValidSendQueueEntry),
    paused: Array.isArray(paused) ? paused.filter((session) => typeof session === "string") : [],
  };
}

function heaviestEntry(entries: readonly SendQueueEntry[]): SendQueueEntry | undefined {
  const weights = entries.map((entry) => JSON.stringify(entry).length);
  return entries[weights.indexOf(Math.max(...weights))];
}

/** What the document holds of an entry: of a heavy one only the beginning of its text. */
function toStored(entry: SendQueueEntry): SendQueueEntry {
  if (!entry.isHeavy) return entry;
  const text = entry.text.slice(0, LIGHT_TEXT_CHARS);
  return { ...entry, text, request: { ...entry.request, parts: text === "" ? [] : [{ type: "text", text }] } };
}

/**
 * Replaces the stored queue. When the storage is full, the heaviest entries stay in memory only: an outdated document
 * would send again, after a restart, what has long arrived.
 */
export function writeSendQueue(storage: KeyValueStorage, key: string, { entries, paused }: SendQueueDocument): void {
  let items = entries.map(toStored);
  while (items.length > 0) {
    try {
      storage.setItem(key, JSON.stringify({ version: 1, items, ...(paused.length > 0 && { paused }) }));
      return;
    } catch {
      const heaviest = heaviestEntry(items);
      items = items.filter((entry) => entry !== heaviest);
    }
  }
  try {
    storage.removeItem(key);
  } catch {
    // Without storage the queue lives as long as the page.
  }
}

// Heavy requests

export function isHeavyRequest(text: string, request: PromptRequest): boolean {
  // A picture is heavy by itself: its megabytes needn't become JSON to be counted.
  const hasPicture = request.parts.some((part) => part.type === "file" && part.url.length > HEAVY_REQUEST_CHARS);
  return hasPicture || text.length + JSON.stringify(request).length > HEAVY_REQUEST_CHARS;
}

/** Gives an entry its text and request back. What the table has lost, the user has to add again. */
export async function completeHeavyEntry(table: DatabaseTable, entry: SendQueueEntry): Promise<SendQueueEntry> {
  if (!entry.isHeavy) return entry;
  const stored = await table.read(entry.id).catch(() => undefined);
  const { text, request } = isPlainRecord(stored) ? stored : {};
  const whole = { ...entry, text, request };
  if (isValidSendQueueEntry(whole)) return whole;
  const { isHeavy: _, ...light } = entry;
  return { ...light, error: FILES_LOST_ERROR, state: entry.state === "queued" ? "failed" : entry.state };
}
