import { createEmitter, type Emitter } from "@ostrel/protocol/collections";
import type { DeferredHistoryRecord, MessageEntry, MessageInfo } from "@ostrel/protocol/engine";
import { useCallback, useSyncExternalStore } from "react";
import { sortMessages } from "../../thread/models/records";
import { directorySessionKey } from "../../util/ids";

/** Messages of one page. */
export const HISTORY_PAGE_SIZE = 100;

/** A record that was left out for its size. Live events may have touched it meanwhile. */
export type WindowDeferredRecord = DeferredHistoryRecord & {
  /** Changed since it was listed: the engine's current version has to be read. */
  readonly stale?: true;
  readonly invalidated?: number;
};

export interface NativeHistoryError {
  readonly messageID: string;
  readonly revision: string;
  readonly invalidated: number;
  readonly reason: "memory" | "large" | "failed";
}

/** How much of a conversation is loaded, and how to go on. */
export interface HistoryWindowState {
  readonly loadedCount: number;
  readonly hasOlder: boolean;
  readonly loading: boolean;
  /** Rises with each update. */
  readonly revision: number;
  /** Why the last load failed. */
  readonly error?: unknown;
  /** What to ask again after the error. */
  readonly failedRequest?: "latest" | "older";
  readonly strategy?: "cursor" | "legacy";
  readonly nextCursor?: string;
  readonly bounded?: true;
  readonly deferred?: readonly WindowDeferredRecord[];
  /** The engine couldn't list all of it. */
  readonly incomplete?: boolean;
  /** The message of which a record is being loaded. */
  readonly nativePending?: string;
  readonly nativeErrors?: ReadonlyMap<string, NativeHistoryError>;
}

/** Undefined takes a field away. */
export type HistoryWindowPatch = {
  readonly [K in keyof Omit<HistoryWindowState, "revision">]?: HistoryWindowState[K] | undefined;
};

const UNTOUCHED: HistoryWindowState = Object.freeze({ loadedCount: 0, hasOlder: false, loading: false, revision: 0 });

const states = new Map<string, HistoryWindowState>();
const changes = new Map<string, Emitter<void>>();

export function getHistoryWindowState(directory: string, sessionID: string): HistoryWindowState {
  return states.get(directorySessionKey(directory, sessionID)) ?? UNTOUCHED;
}

export function updateHistoryWindowState(
  directory: string,
  sessionID: string,
  patch: HistoryWindowPatch,
): HistoryWindowState {
  const key = directorySessionKey(directory, sessionID);
  const current = getHistoryWindowState(directory, sessionID);
  const fields = Object.entries({ ...current, ...patch }).filter(([, value]) => value !== undefined);
  const state: HistoryWindowState = { ...UNTOUCHED, ...Object.fromEntries(fields), revision: current.revision + 1 };
  states.set(key, Object.freeze(state));
  changes.get(key)?.emit();
  return state;
}

function subscribeHistoryWindow(directory: string, sessionID: string, listener: () => void): () => void {
  const key = directorySessionKey(directory, sessionID);
  const emitter = changes.get(key) ?? createEmitter();
  changes.set(key, emitter);
  const stop = emitter.on(listener);
  return () => {
    stop();
    if (emitter.size === 0 && changes.get(key) === emitter) changes.delete(key);
  };
}

export function useHistoryWindowState(directory: string, sessionID: string): HistoryWindowState {
  return useSyncExternalStore(
    useCallback(
      (listener: () => void) => subscribeHistoryWindow(directory, sessionID, listener),
      [directory, sessionID],
    ),
    () => getHistoryWindowState(directory, sessionID),
  );
}

/** Forgets one session's state, or all. */
export function clearHistoryWindowState(directory?: string, sessionID?: string): void {
  if (directory !== undefined && sessionID !== undefined) states.delete(directorySessionKey(directory, sessionID));
  else states.clear();
}

/** Part of the message isn't here, or may not be. */
export function isHistoryIncompleteForMessage(directory: string, sessionID: string, messageID: string): boolean {
  const { incomplete, deferred = [] } = getHistoryWindowState(directory, sessionID);
  return Boolean(incomplete) || deferred.some((each) => each.kind === "message" || each.messageID === messageID);
}

/** The plain list always gives the newest messages, so an older page of it is a longer list. */
export function legacyHistoryLimit(loadedCount: number, older: boolean): number {
  if (!older) return HISTORY_PAGE_SIZE;
  return Math.max(HISTORY_PAGE_SIZE, Math.floor(Math.max(0, loadedCount)) + HISTORY_PAGE_SIZE);
}

export function legacyPageHasMore(count: number, limit: number): boolean {
  return count >= limit;
}

export interface MergeOptions {
  /** The page takes the place of the newest end of the list. */
  readonly replaceLatest: boolean;
  readonly limit: number;
  /** The page reaches back to the beginning. By default a page below its limit does. */
  readonly completeLatest?: boolean | undefined;
  /** The messages that were held when the page was asked for; others arrived since. */
  readonly baselineIDs?: ReadonlySet<string> | undefined;
  /** The page as it came, if the entries aren't all of it. */
  readonly fetchedPage?: readonly MessageEntry[] | undefined;
  /** All that the page covers, what was left out too. */
  readonly window?: readonly { readonly id: string; readonly created: number }[] | undefined;
}

/** The session's messages with a page in them, in their order. */
export function mergeHistoryPage(
  messages: readonly MessageInfo[],
  entries: readonly MessageEntry[],
  options: MergeOptions,
): MessageInfo[] {
  const kept = options.replaceLatest ? keepAroundPage(messages, entries, options) : messages;
  const page = sortMessages(entries.map((entry) => entry.info));
  const [first, newest] = [kept[0], page.at(-1)];
  // An older page goes before all that is held, however long that has become.
  if (first && newest && newest.time.created < first.time.created) return [...page, ...kept];
  const byID = new Map(kept.map((message) => [message.id, message]));
  for (const message of page) byID.set(message.id, message);
  return sortMessages([...byID.values()]);
}

function keepAroundPage(
  messages: readonly MessageInfo[],
  entries: readonly MessageEntry[],
  options: MergeOptions,
): readonly MessageInfo[] {
  const { limit, baselineIDs, fetchedPage = entries, window } = options;
  const pageIDs = new Set(entries.map((entry) => entry.info.id));
  const leftOut = new Set(window?.map(({ id }) => id));
  // An empty page gives infinity, a missing time NaN: then none of the held messages counts as newer.
  const oldest = Math.min(...(window ?? fetchedPage.map(({ info }) => info.time)).map(({ created }) => created));
  const isComplete = options.completeLatest ?? (Number.isFinite(limit) && fetchedPage.length < limit);
  return messages.filter(({ id, time }) => {
    if (pageIDs.has(id)) return true;
    if (baselineIDs && !baselineIDs.has(id)) return true;
    return !isComplete && !leftOut.has(id) && !(time.created > oldest);
  });
}

/**
 * The messages whose held-back records the visible rows need, with those that can't be shown before their records are
 * here.
 */
export function visibleHistoryMessageIds(
  rows: readonly { readonly messages: readonly { readonly id: string; readonly created: number }[] }[],
  deferred: readonly DeferredHistoryRecord[],
  atStart: boolean,
  atEnd: boolean,
): string[] {
  const messages = rows.flatMap((row) => row.messages);
  const times = messages.map((message) => message.created).filter(Number.isFinite);
  const earliest = atStart ? Number.NEGATIVE_INFINITY : Math.min(...times);
  const latest = atEnd ? Number.POSITIVE_INFINITY : Math.max(...times);
  const hidden = deferred.filter(({ created }) => created >= earliest && created <= latest);
  return [...new Set([...messages.map((message) => message.id), ...hidden.map((record) => record.messageID)])];
}
