import { createEmitter } from "@ostrel/protocol/collections";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { isStoredSessionKey, storedSessionKey } from "../../util/ids";
import { type KeyValueStorage, localPageStorage } from "../../util/storage";
import { perOwner } from "../../util/store";
import type { SessionOutcome } from "./sessionOutcome";
import type { UnreadOutcome } from "./workPartition";

/**
 * Which sessions have an outcome that the user hasn't looked at. All windows share what has been read. The receipt that
 * stands last is the session's current outcome: it counts wherever the session's messages aren't loaded.
 */

export const SESSION_ATTENTION_KEY = "ostrel.session-attention.v2";
const LEGACY_KEY = "ostrel.session-attention.v1";
const MAX_LEGACY = 500;
/**
 * The oldest read receipts are dropped, since settings and drafts need the storage, too. An outcome without a receipt
 * counts as read anyway.
 */
const MAX_SESSIONS = 500;
const MAX_OUTCOMES = 4;

export const sessionAttentionKey = storedSessionKey;

export interface SessionAttentionStore {
  /** Keys of the sessions with an unread outcome. */
  getSnapshot(): ReadonlySet<string>;
  subscribe(listener: () => void): () => void;
  unreadOutcome(directory: string, sessionID: string): UnreadOutcome | undefined;
  unreadOutcomes(directory: string): readonly UnreadOutcome[];
  isRead(directory: string, sessionID: string, outcomeID: string): boolean;
  /** Takes over what other windows have read. */
  refresh(): void;
  consume(outcomes: readonly SessionOutcome[]): void;
  /** With an outcome only if that is still the current one. */
  markRead(directory: string, sessionID: string, outcomeID?: string): void;
  /** The session is gone. */
  forget(directory: string, sessionID: string): void;
}

function outcomeKind(outcomeID: string): unknown {
  try {
    return JSON.parse(outcomeID)[0];
  } catch {
    return undefined;
  }
}

/** A failure that was read once stays read when more come along. */
function outcomeReceiptKeys(outcomeID: string): readonly string[] {
  try {
    const [kind, failures]: unknown[] = JSON.parse(outcomeID);
    const isText = (id: unknown) => typeof id === "string" && id !== "";
    if (kind === "error" && Array.isArray(failures) && failures.length > 0 && failures.every(isText)) {
      return failures.map((id) => JSON.stringify(["failure", id]));
    }
  } catch {
    // An outcome that can't be parsed counts as a whole.
  }
  return [JSON.stringify(["outcome", outcomeID])];
}

type Receipts = Map<string, Map<string, boolean>>;

function parseReceipts(text: string): Receipts {
  const receipts: Receipts = new Map();
  try {
    const document: unknown = JSON.parse(text);
    const list = isPlainRecord(document) && document["version"] === 2 ? document["receipts"] : undefined;
    for (const [key, outcomes] of Array.isArray(list) ? list.filter(Array.isArray) : []) {
      if (!isStoredSessionKey(key) || !Array.isArray(outcomes)) continue;
      const valid = outcomes.filter(
        (pair): pair is [string, boolean] =>
          Array.isArray(pair) && typeof pair[0] === "string" && typeof pair[1] === "boolean",
      );
      receipts.set(key, new Map(valid));
    }
  } catch {
    // Receipts that can't be read count as none: nothing is unread until something new happens.
  }
  return receipts;
}

function readLegacyUnreadSessions(storage: KeyValueStorage): ReadonlySet<string> {
  try {
    const document: unknown = JSON.parse(storage.getItem(LEGACY_KEY) ?? "null");
    const unread = isPlainRecord(document) && document["version"] === 1 ? document["unread"] : undefined;
    return new Set((Array.isArray(unread) ? unread : []).filter(isStoredSessionKey).slice(-MAX_LEGACY));
  } catch {
    return new Set();
  }
}

interface SessionMarks {
  /** From receipt key to whether it has been read. */
  readonly keys: Map<string, boolean>;
  /** The current outcome, as this window derives it. Nothing while the session rests and its messages aren't here. */
  live?: { readonly outcomeID: string | undefined } | undefined;
  /** The session's state was known before: an outcome that comes now is new. */
  isSeen: boolean;
  wasRunning: boolean;
}

export function createSessionAttentionStore(storage: KeyValueStorage): SessionAttentionStore {
  const changes = createEmitter();
  let storedText = readText();
  const receipts = parseReceipts(storedText);
  const legacyUnread = readLegacyUnreadSessions(storage);
  const marks = new Map<string, SessionMarks>();
  /** Sessions that are gone. A window that doesn't know it yet may store their receipts again. */
  const deleted = new Set<string>();
  let unread: ReadonlyMap<string, UnreadOutcome> = new Map();
  let snapshot: ReadonlySet<string> = new Set();
  let isStored = true;

  for (const [key, outcomes] of receipts) {
    for (const [outcomeID, isRead] of outcomes) noteKeys(key, outcomeID, isRead);
  }
  publish();

  function marksOf(key: string): SessionMarks {
    const known = marks.get(key) ?? { keys: new Map(), isSeen: false, wasRunning: false };
    marks.set(key, known);
    return known;
  }

  /** Read wins over unread. */
  function noteKeys(key: string, outcomeID: string, isRead: boolean): void {
    const { keys } = marksOf(key);
    for (const each of outcomeReceiptKeys(outcomeID)) keys.set(each, keys.get(each) === true || isRead);
  }

  function areKeysRead(key: string, outcomeID: string): boolean {
    return outcomeReceiptKeys(outcomeID).every((each) => marks.get(key)?.keys.get(each) === true);
  }

  function setReceipt(key: string, outcomeID: string, isRead: boolean, isCurrent = true): void {
    const others = [...(receipts.get(key) ?? [])].filter(([id]) => id !== outcomeID);
    // Deleted first, so that it becomes the newest entry of the map: the oldest ones are dropped first.
    receipts.delete(key);
    receipts.set(key, new Map(isCurrent ? [...others, [outcomeID, isRead]] : [[outcomeID, isRead], ...others]));
    noteKeys(key, outcomeID, isRead);
  }

  function lastOutcome(key: string): string | undefined {
    return [...(receipts.get(key)?.keys() ?? [])].at(-1);
  }

  function currentOutcome(key: string): string | undefined {
    const live = marks.get(key)?.live;
    return live ? live.outcomeID : lastOutcome(key);
  }

  function readText(): string {
    try {
      return storage.getItem(SESSION_ATTENTION_KEY) ?? "null";
    } catch {
      return "null";
    }
  }

  function merge(): void {
    const text = isStored ? readText() : storedText;
    if (text === storedText) return;
    storedText = text;
    for (const [key, outcomes] of parseReceipts(text)) {
      if (deleted.has(key)) continue;
      // In the stored order: the last outcome is the one that counts as current.
      for (const [outcomeID, isRead] of outcomes) {
        setReceipt(key, outcomeID, isRead || receipts.get(key)?.get(outcomeID) === true);
      }
    }
  }

  /**
   * Of too many sessions, the oldest ones whose current outcome was read are dropped. Of too many outcomes of a
   * session, past ones are dropped, the read ones before the unread.
   */
  function dropOldReceipts(): void {
    for (const [key, outcomes] of receipts) {
      const past = [...outcomes];
      const isRead = past.pop()?.[1] !== false;
      if (receipts.size > MAX_SESSIONS && isRead) receipts.delete(key);
      const spare = Math.max(0, outcomes.size - MAX_OUTCOMES);
      past.sort((a, b) => Number(b[1]) - Number(a[1]));
      for (const [outcomeID] of past.slice(0, spare)) outcomes.delete(outcomeID);
    }
  }

  function write(): void {
    dropOldReceipts();
    const list = [...receipts].map(([key, outcomes]) => [key, [...outcomes]]);
    const text = JSON.stringify({ version: 2, receipts: list });
    try {
      storage.setItem(SESSION_ATTENTION_KEY, text);
      storedText = text;
      isStored = true;
    } catch {
      isStored = false;
    }
  }

  function publish(): void {
    const next = new Map<string, UnreadOutcome>();
    for (const [key, outcomes] of receipts) {
      const current = currentOutcome(key);
      if (current === undefined || outcomes.get(current) !== false || areKeysRead(key, current)) continue;
      next.set(key, outcomeKind(current) === "error" ? "error" : "done");
    }
    if (next.size === unread.size && [...next].every(([key, outcome]) => unread.get(key) === outcome)) return;
    unread = next;
    snapshot = new Set(next.keys());
    changes.emit();
  }

  /** True when a receipt was written or changed. */
  function take({ directory, sessionID, running, ready, outcomeID, retiredOutcomeIDs }: SessionOutcome): boolean {
    const key = sessionAttentionKey(directory, sessionID);
    const session = marksOf(key);
    let hasChange = false;
    for (const retired of retiredOutcomeIDs) {
      if (receipts.get(key)?.get(retired) === true) continue;
      setReceipt(key, retired, true, false);
      hasChange = true;
    }
    if (running) session.wasRunning = true;
    const isWatched = session.wasRunning || session.isSeen || legacyUnread.has(key);
    const isNews = session.live?.outcomeID !== outcomeID;
    session.live = running || ready || outcomeID !== undefined ? { outcomeID } : undefined;
    if (session.live) session.isSeen = true;
    if (outcomeID === undefined) return hasChange;

    const receipt = receipts.get(key)?.get(outcomeID);
    const isKnownUnread = outcomeReceiptKeys(outcomeID).some((each) => session.keys.get(each) === false);
    const isFirstLook = receipt === undefined && !isWatched && !isKnownUnread;
    // A turn that the user has stopped counts as read.
    const isRead = receipt || isFirstLook || outcomeKind(outcomeID) === "cancelled" || areKeysRead(key, outcomeID);
    session.wasRunning = false;
    if (isRead === receipt && !(isNews && lastOutcome(key) !== outcomeID)) return hasChange;
    setReceipt(key, outcomeID, isRead);
    return true;
  }

  return {
    getSnapshot: () => snapshot,
    subscribe: changes.on,
    unreadOutcome: (directory, sessionID) =>
      unread.size === 0 ? undefined : unread.get(sessionAttentionKey(directory, sessionID)),
    unreadOutcomes: (directory) =>
      [...unread].flatMap(([key, outcome]) => (JSON.parse(key)[0] === directory ? outcome : [])),
    isRead: (directory, sessionID, outcomeID) => areKeysRead(sessionAttentionKey(directory, sessionID), outcomeID),
    refresh() {
      merge();
      publish();
    },
    consume(outcomes) {
      merge();
      if (outcomes.map(take).some(Boolean)) write();
      publish();
    },
    forget(directory, sessionID) {
      const key = sessionAttentionKey(directory, sessionID);
      merge();
      deleted.add(key);
      marks.delete(key);
      if (receipts.delete(key)) write();
      publish();
    },
    markRead(directory, sessionID, outcomeID) {
      merge();
      const key = sessionAttentionKey(directory, sessionID);
      const current = currentOutcome(key);
      const isMeant = current !== undefined && (outcomeID === undefined || outcomeID === current);
      if (isMeant && receipts.get(key)?.get(current) === false) {
        setReceipt(key, current, true);
        write();
      }
      publish();
    },
  };
}

/** One for each runtime. None where the page may not store anything. */
export const getAttentionStore: (runtime: EngineRuntime) => SessionAttentionStore | undefined = perOwner(() => {
  const storage = localPageStorage();
  return storage && createSessionAttentionStore(storage);
});
