import { createEmitter } from "@ostrel/protocol/collections";
import { isPlainRecord } from "@ostrel/protocol/records";
import { isStoredSessionKey, storedSessionKey } from "../../util/ids";
import type { KeyValueStorage } from "../../util/storage";
import type { SessionOutcome } from "./outcome";

/** Which sessions have an outcome that the user hasn't looked at. All windows share what has been read. */

export const SESSION_ATTENTION_KEY = "ostrel.session-attention.v2";
const LEGACY_KEY = "ostrel.session-attention.v1";
const MAX_LEGACY = 500;
/** Old receipts say nothing new: an outcome met without one counts as read. Settings and drafts need the room too. */
const MAX_SESSIONS = 500;
const MAX_OUTCOMES = 4;

export const sessionAttentionKey = storedSessionKey;

export interface SessionAttentionStore {
  /** Keys of the sessions with an unread outcome. */
  getSnapshot(): ReadonlySet<string>;
  subscribe(listener: () => void): () => void;
  /** Takes over what other windows have read. */
  refresh(): void;
  consume(outcomes: readonly SessionOutcome[]): void;
  /** With an outcome only if that is still the current one. */
  markRead(directory: string, sessionID: string, outcomeID?: string): void;
  /** The session is gone. */
  forget(directory: string, sessionID: string): void;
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
    // Then it counts as a whole.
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
      if (typeof key !== "string" || !Array.isArray(outcomes)) continue;
      const valid = outcomes.filter(
        (pair): pair is [string, boolean] =>
          Array.isArray(pair) && typeof pair[0] === "string" && typeof pair[1] === "boolean",
      );
      receipts.set(key, new Map(valid));
    }
  } catch {
    // Then nothing counts as unread until something new happens.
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
  current?: string | undefined;
  /** Its state was known before: what comes now is new. */
  isSeen: boolean;
  wasRunning: boolean;
}

export function createSessionAttentionStore(storage: KeyValueStorage): SessionAttentionStore {
  const changes = createEmitter();
  let storedText = readText();
  const receipts = parseReceipts(storedText);
  const legacyUnread = readLegacyUnreadSessions(storage);
  const marks = new Map<string, SessionMarks>();
  let snapshot: ReadonlySet<string> = new Set();
  let isStored = true;

  for (const [key, outcomes] of receipts) {
    for (const [outcomeID, isRead] of outcomes) noteKeys(key, outcomeID, isRead);
  }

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

  function setReceipt(key: string, outcomeID: string, isRead: boolean): void {
    const outcomes = receipts.get(key) ?? new Map<string, boolean>();
    // The last changed are the last to go.
    receipts.delete(key);
    receipts.set(key, outcomes.set(outcomeID, isRead));
    noteKeys(key, outcomeID, isRead);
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
      for (const [outcomeID, isRead] of outcomes) {
        const own = receipts.get(key)?.get(outcomeID);
        if (own === undefined || (isRead && !own)) setReceipt(key, outcomeID, isRead);
      }
    }
  }

  function write(): void {
    const isRead = (outcomes: ReadonlyMap<string, boolean>) => ![...outcomes.values()].includes(false);
    for (const mayGo of [isRead, () => true]) {
      for (const [key, outcomes] of receipts) {
        if (receipts.size <= MAX_SESSIONS) break;
        if (mayGo(outcomes)) receipts.delete(key);
      }
    }
    for (const outcomes of receipts.values()) {
      for (const outcomeID of outcomes.keys()) {
        if (outcomes.size <= MAX_OUTCOMES) break;
        outcomes.delete(outcomeID);
      }
    }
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
    const unread = [...marks].flatMap(([key, { current }]) =>
      current !== undefined && receipts.get(key)?.get(current) === false && !areKeysRead(key, current) ? key : [],
    );
    if (unread.length === snapshot.size && unread.every((key) => snapshot.has(key))) return;
    snapshot = new Set(unread);
    changes.emit();
  }

  /** True when a receipt was written or changed. */
  function take(outcome: SessionOutcome): boolean {
    const { running, ready, historyPending, outcomeID, retiredOutcomeIDs } = outcome;
    const key = sessionAttentionKey(outcome.directory, outcome.sessionID);
    const session = marksOf(key);
    let hasChange = false;
    for (const retired of retiredOutcomeIDs) {
      if (receipts.get(key)?.get(retired) === true) continue;
      setReceipt(key, retired, true);
      hasChange = true;
    }
    if (running) session.wasRunning = true;
    session.current = outcomeID;
    if (outcomeID === undefined) {
      if (running || ready) session.isSeen = true;
      return hasChange;
    }
    const isWatched = session.wasRunning || session.isSeen || legacyUnread.has(key);
    const receipt = receipts.get(key)?.get(outcomeID);
    const isRead = areKeysRead(key, outcomeID);
    if (receipt === undefined) {
      const isKnownUnread = outcomeReceiptKeys(outcomeID).some((each) => session.keys.get(each) === false);
      setReceipt(key, outcomeID, isRead || (!isWatched && !isKnownUnread));
      hasChange = true;
    } else if (!receipt && isRead) {
      setReceipt(key, outcomeID, true);
      hasChange = true;
    }
    if (!historyPending || isWatched) session.isSeen = true;
    session.wasRunning = false;
    return hasChange;
  }

  return {
    getSnapshot: () => snapshot,
    subscribe: changes.on,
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
      marks.delete(key);
      if (receipts.delete(key)) write();
      publish();
    },
    markRead(directory, sessionID, outcomeID) {
      merge();
      const key = sessionAttentionKey(directory, sessionID);
      const current = marks.get(key)?.current;
      const isMeant = current !== undefined && (outcomeID === undefined || outcomeID === current);
      if (isMeant && receipts.get(key)?.get(current) === false) {
        setReceipt(key, current, true);
        write();
      }
      publish();
    },
  };
}
