import type { PromptRequest } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { KeyValueStorage } from "../util/storage";
import { isValidKnowledgeSelection, type KnowledgeSelection } from "./knowledgeLink";

export const RESTART_UNCONFIRMED_ERROR = "Ostrel 重启后未确认上次发送，请检查会话后重试";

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
    [value["recoveredAfterRestart"], value["deliveryUnknown"]].every(isOptionalFlag) &&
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

/** The entries of a stored queue. One invalid entry spoils the document, which is then removed. */
export function readSendQueue(storage: KeyValueStorage, key: string): readonly SendQueueEntry[] {
  try {
    const text = storage.getItem(key);
    if (!text) return [];
    const document: unknown = JSON.parse(text);
    const items = isPlainRecord(document) && document["version"] === 1 ? document["items"] : undefined;
    if (Array.isArray(items) && items.every(isValidSendQueueEntry)) return items;
    storage.removeItem(key);
  } catch {
    // Text that is no JSON stays until the next change replaces it.
  }
  return [];
}

function heaviestEntry(entries: readonly SendQueueEntry[]): SendQueueEntry | undefined {
  const weights = entries.map((entry) => JSON.stringify(entry).length);
  return entries[weights.indexOf(Math.max(...weights))];
}

/**
 * Replaces the stored queue. When the storage is full, the heaviest entries stay in memory only: an outdated document
 * would send again, after a restart, what has long arrived.
 */
export function writeSendQueue(storage: KeyValueStorage, key: string, entries: readonly SendQueueEntry[]): void {
  let items = entries;
  while (items.length > 0) {
    try {
      storage.setItem(key, JSON.stringify({ version: 1, items }));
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
