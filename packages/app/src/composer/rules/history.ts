import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { MessageInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { joinTextParts } from "../../thread/models/displayItems";
import { parseQuestionAnswerMessage } from "../../thread/models/questionAnswers";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { pageStorage } from "../../util/storage";

/** The prompts of a workspace, for recall with the arrow keys. All of its conversations and windows share them. */

const COMPOSER_HISTORY_MAX_ENTRIES = 100;
const COMPOSER_HISTORY_MAX_CHARS = 500_000;
export const COMPOSER_HISTORY_ENTRY_MAX_CHARS = 100_000;
/** Of all workspaces together: drafts, settings and the send queue need room beside them. */
const ALL_HISTORIES_MAX_CHARS = 2_000_000;
const KEY_PREFIX = "ostrel.composerHistory.v1.";
/** A prompt noted while sending and its message in the conversation are one, if they lie this close. */
const COMPOSER_HISTORY_MATCH_MS = 120_000;
const WRITE_DELAY_MS = 250;
const MAX_ID_CHARS = 180;

export interface ComposerHistoryEntry {
  /** "local:…" as noted while sending, "message:…" as found in a conversation. */
  readonly id: string;
  readonly text: string;
  readonly createdAt: number;
}

type HistoryList = readonly ComposerHistoryEntry[];

function validEntry(value: unknown): ComposerHistoryEntry | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { id, text, createdAt } = value;
  if (typeof id !== "string" || id === "" || id.length > MAX_ID_CHARS || typeof text !== "string") return undefined;
  if (typeof createdAt !== "number" || !Number.isFinite(createdAt) || createdAt < 0) return undefined;
  const trimmed = text.trim();
  return trimmed === "" || trimmed.length > COMPOSER_HISTORY_ENTRY_MAX_CHARS
    ? undefined
    : { id, text: trimmed, createdAt };
}

/** Oldest first; the newest ones that fit. */
export function capHistory(entries: HistoryList): HistoryList {
  const byID = new Map(entries.map((entry) => [entry.id, entry]));
  const ordered = [...byID.values()].sort((a, b) => a.createdAt - b.createdAt);
  let chars = 0;
  let first = ordered.length;
  while (first > 0 && ordered.length - first < COMPOSER_HISTORY_MAX_ENTRIES) {
    chars += ordered[first - 1]?.text.length ?? 0;
    if (chars > COMPOSER_HISTORY_MAX_CHARS && first < ordered.length) break;
    first -= 1;
  }
  return ordered.slice(first);
}

function mergeHistory(existing: HistoryList, incoming: HistoryList): HistoryList {
  const merged = [...existing];
  const known = new Set(existing.map(({ id }) => id));
  for (const value of incoming) {
    const entry = validEntry(value);
    if (!entry || known.has(entry.id)) continue;
    known.add(entry.id);
    const noted = merged.findIndex(
      ({ id, text, createdAt }) =>
        id.startsWith("local:") &&
        text === entry.text &&
        Math.abs(createdAt - entry.createdAt) <= COMPOSER_HISTORY_MATCH_MS,
    );
    // Two prompts noted here are two, even with the same text.
    if (noted >= 0 && !entry.id.startsWith("local:")) merged[noted] = entry;
    else merged.push(entry);
  }
  return capHistory(merged);
}

function historyKey(directory: string): string {
  return KEY_PREFIX + encodeURIComponent(JSON.stringify([directory]));
}

/** Removes the longest histories of other workspaces. Their conversations bring them back when they are shown. */
function makeRoom(ownKey: string): void {
  const keys = pageStorage.keys().filter((key) => key.startsWith(KEY_PREFIX) && key !== ownKey);
  const others = keys.map((key) => ({ key, length: pageStorage.read(key)?.length ?? 0 }));
  let chars = COMPOSER_HISTORY_MAX_CHARS;
  for (const { key, length } of others.sort((a, b) => a.length - b.length)) {
    chars += length;
    if (chars > ALL_HISTORIES_MAX_CHARS) pageStorage.remove(key);
  }
}

function readStoredHistory(directory: string): HistoryList {
  const stored = readStoredJson(historyKey(directory));
  return Array.isArray(stored) ? capHistory(stored.flatMap((value) => validEntry(value) ?? [])) : [];
}

export interface ComposerHistory {
  merge(entries: HistoryList): HistoryList;
  /** Writes what is pending; other windows' entries are kept. */
  flush(): HistoryList;
  read(): HistoryList;
  append(text: string, time?: number): HistoryList;
}

let localCounter = 0;

export function createComposerHistory(directory: string, timers: Timers = systemTimers): ComposerHistory {
  makeRoom(historyKey(directory));
  let cached = readStoredHistory(directory);
  let pending: HistoryList = [];
  let cancelWrite = () => {};

  const history: ComposerHistory = {
    merge(entries) {
      if (entries.length === 0) return cached;
      pending = mergeHistory(pending, entries);
      cached = mergeHistory(cached, entries);
      cancelWrite();
      cancelWrite = timers.after(WRITE_DELAY_MS, history.flush);
      return cached;
    },
    flush() {
      cancelWrite();
      if (pending.length === 0) return cached;
      cached = mergeHistory(readStoredHistory(directory), pending);
      pending = [];
      writeStoredJson(historyKey(directory), cached);
      return cached;
    },
    read() {
      cached = mergeHistory(readStoredHistory(directory), pending);
      return cached;
    },
    append(text, time = timers.now()) {
      const trimmed = text.trim();
      if (trimmed === "" || trimmed.length > COMPOSER_HISTORY_ENTRY_MAX_CHARS) return cached;
      localCounter += 1;
      return history.merge([
        { id: `local:${time.toString(36)}:${localCounter.toString(36)}`, text: trimmed, createdAt: time },
      ]);
    },
  };
  return history;
}

/** What the user wrote in a conversation; answers to questions don't count. */
export function historyEntriesFromMessages(messages: readonly MessageInfo[], parts: PartsByMessage): HistoryList {
  const entries: ComposerHistoryEntry[] = [];
  // More than that would be dropped again.
  for (let index = messages.length - 1; index >= 0 && entries.length < COMPOSER_HISTORY_MAX_ENTRIES; index -= 1) {
    const message = messages[index];
    const own = message?.role === "user" ? partsOf(parts, message.id) : [];
    if (!message || own.length === 0 || parseQuestionAnswerMessage(own)) continue;
    const text = joinTextParts(own);
    const entry = validEntry({ id: `message:${message.id}`, text, createdAt: message.time.created });
    if (entry) entries.push(entry);
  }
  return capHistory(entries);
}

/** The previous list as long as nothing in it has changed, so that an unchanged conversation merges nothing. */
export function createHistoryEntriesMemo(): typeof historyEntriesFromMessages {
  let last: HistoryList = [];
  return (messages, parts) => {
    const next = historyEntriesFromMessages(messages, parts);
    const isSame =
      next.length === last.length &&
      next.every(({ id, text, createdAt }, index) => {
        const old = last[index];
        return old?.id === id && old.text === text && old.createdAt === createdAt;
      });
    if (!isSame) last = next;
    return last;
  };
}

// Going through it

export type HistoryDirection = "previous" | "next";

export interface HistoryNavigation {
  /** Of the entry that stands in the field; none while the user writes. */
  readonly index: number | undefined;
  /** What stood in the field before. */
  readonly draft: string;
}

export const IDLE_HISTORY_NAVIGATION: HistoryNavigation = Object.freeze({ index: undefined, draft: "" });

export interface HistoryRecallInput {
  /** The caret stands in the first line that the user sees: above it there is nowhere to go. */
  readonly isOnFirstLine: boolean;
  readonly isSelecting: boolean;
  readonly direction: HistoryDirection;
  /** An entry stands in the field. */
  readonly active: boolean;
  readonly menuOpen: boolean;
  readonly composing: boolean;
  /** Alt, Control, Meta or Shift is held. */
  readonly modified: boolean;
}

/** Whether an arrow key recalls a prompt, or just moves the caret. */
export function shouldRecallHistory(input: HistoryRecallInput): boolean {
  if (input.menuOpen || input.composing || input.modified || input.isSelecting) return false;
  return input.active || (input.direction === "previous" && input.isOnFirstLine);
}

export interface HistoryStep {
  readonly handled: boolean;
  readonly value: string;
  readonly navigation: HistoryNavigation;
}

export function navigateComposerHistory(
  entries: HistoryList,
  value: string,
  navigation: HistoryNavigation,
  direction: HistoryDirection,
): HistoryStep {
  const { index, draft } = navigation;
  const to = (next: number, nextDraft: string): HistoryStep => ({
    handled: true,
    value: entries[next]?.text ?? value,
    navigation: { index: next, draft: nextDraft },
  });
  const last = entries.length - 1;
  const isStart = index === undefined;
  if (last < 0 || (isStart && direction === "next")) return { handled: false, value, navigation };
  if (isStart) return to(last, value);
  if (direction === "previous") return to(Math.max(0, index - 1), draft);
  if (index < last) return to(index + 1, draft);
  return { handled: true, value: draft, navigation: IDLE_HISTORY_NAVIGATION };
}
