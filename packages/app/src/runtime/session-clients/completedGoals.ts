import { createEmitter, type Emitter } from "@ostrel/protocol/collections";
import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord, isCount, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { useCallback, useSyncExternalStore } from "react";
import { directorySessionKey } from "../../util/ids";
import { onStorageChange, type PageStorage, pageStorage } from "../../util/storage";

const STORAGE_PREFIX = "ostrel.completedGoals.v1.";
const MAX_GOALS = 50;
const OBJECTIVE_MAX_CHARS = 20_000;

export interface CompletedGoal {
  readonly sessionID: string;
  readonly objective: string;
  readonly status: "done";
  readonly turns: number;
  readonly maxTurns: number;
  readonly time: { readonly created: number; readonly updated: number; readonly completed: number };
  /** The answer that the engine judged last. */
  readonly lastJudgedMessageID?: string;
  readonly reason?: string;
}

const NO_GOALS: readonly CompletedGoal[] = Object.freeze([]);

export function completedGoalStorageKey(directory: string, sessionID: string): string {
  return STORAGE_PREFIX + encodeURIComponent(JSON.stringify([directory, sessionID]));
}

const isTime = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value) && value >= 0;

/** The goal as a record of its own, if it is done and sound. */
function validateCompletedGoal(goal: unknown): CompletedGoal | undefined {
  if (!isPlainRecord(goal) || goal["status"] !== "done") return undefined;
  const { sessionID, objective, turns, maxTurns, lastJudgedMessageID, reason } = goal;
  const { created, updated, completed } = asPlainRecord(goal["time"]) ?? {};
  if (typeof sessionID !== "string" || sessionID === "" || !isNonBlankText(objective)) return undefined;
  if (lastJudgedMessageID !== undefined && typeof lastJudgedMessageID !== "string") return undefined;
  if (!isTime(created) || !isTime(updated) || !isTime(completed)) return undefined;
  if (created > completed || completed > updated) return undefined;
  if (!isCount(turns) || !isCount(maxTurns) || maxTurns === 0) return undefined;
  return Object.freeze({
    sessionID,
    objective,
    status: "done",
    turns,
    maxTurns,
    time: Object.freeze({ created, updated, completed }),
    ...(isNonBlankText(lastJudgedMessageID) && { lastJudgedMessageID }),
    ...(isNonBlankText(reason) && { reason }),
  });
}

/** Each goal of the session once, the newest version of it, in the order in which they were done. */
function normalizeCompletedGoals(goals: readonly unknown[], sessionID: string): readonly CompletedGoal[] {
  const byTimes = new Map<string, CompletedGoal>();
  for (const each of goals) {
    const goal = validateCompletedGoal(each);
    if (goal?.sessionID !== sessionID || goal.objective.length > OBJECTIVE_MAX_CHARS) continue;
    const key = `${goal.time.created}:${goal.time.completed}`;
    const kept = byTimes.get(key);
    if (!kept || !isBetter(kept, goal)) byTimes.set(key, goal);
  }
  if (byTimes.size === 0) return NO_GOALS;
  const sorted = [...byTimes.values()].sort(
    (a, b) => a.time.completed - b.time.completed || a.time.created - b.time.created,
  );
  return Object.freeze(sorted.slice(-MAX_GOALS));
}

function isBetter(kept: CompletedGoal, next: CompletedGoal): boolean {
  if (kept.time.updated !== next.time.updated) return kept.time.updated > next.time.updated;
  return kept.lastJudgedMessageID !== undefined && next.lastJudgedMessageID === undefined;
}

// Which answer completed a goal

export interface CompletedGoalMarker {
  readonly key: string;
  readonly sessionID: string;
  readonly messageID: string;
  readonly parentID: string;
  readonly objective: string;
  readonly createdAt: number;
  readonly completedAt: number;
  readonly reason?: string;
}

/** Finds the one answer with which the goal was done; nothing when it can't be told for sure. */
export function findCompletedGoalForMessage(input: {
  readonly goal: unknown;
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: Readonly<Record<string, readonly MessagePart[] | undefined>>;
}): CompletedGoalMarker | undefined {
  const { messages, partsByMessageID } = input;
  const goal = validateCompletedGoal(input.goal);
  if (!goal) return undefined;
  const judgedID = goal.lastJudgedMessageID;
  const qualifying = messages.filter((message) => completesGoal(message, goal, partsByMessageID[message.id] ?? []));
  const byID = new Map(messages.map((message) => [message.id, message]));
  const candidates = judgedID
    ? qualifying.filter((message) => message.id === judgedID)
    : qualifying.filter((message) => {
        const parent = byID.get(message.parentID ?? "");
        const asked = parent?.time.created ?? Number.NaN;
        const isOfGoal = parent?.role === "user" && parent.sessionID === goal.sessionID;
        return isOfGoal && asked >= goal.time.created && asked <= message.time.created;
      });
  const [message] = candidates;
  if (!message?.parentID || candidates.length !== 1) return undefined;
  const { created, completed } = goal.time;
  return {
    key: JSON.stringify([goal.sessionID, created, completed, message.id]),
    sessionID: goal.sessionID,
    messageID: message.id,
    parentID: message.parentID,
    objective: goal.objective,
    createdAt: created,
    completedAt: completed,
    ...(goal.reason && { reason: goal.reason }),
  };
}

const CLEAN_FINISHES: ReadonlySet<unknown> = new Set(["stop", "end_turn"]);
const CUT_FINISHES: ReadonlySet<unknown> = new Set(["length", "content-filter", "other"]);

function completesGoal(message: MessageInfo, goal: CompletedGoal, parts: readonly MessagePart[]): boolean {
  const { created, completed } = message.time;
  const isJudged = message.id === goal.lastJudgedMessageID;
  return (
    message.sessionID === goal.sessionID &&
    message.role === "assistant" &&
    Boolean(message.parentID) &&
    !message.error &&
    !message.summary &&
    (CLEAN_FINISHES.has(message.finish) || (isJudged && CUT_FINISHES.has(message.finish))) &&
    isTime(created) &&
    isTime(completed) &&
    goal.time.created <= created &&
    created <= completed &&
    completed <= goal.time.completed &&
    parts.some(isVisibleAnswer)
  );
}

function isVisibleAnswer(part: MessagePart): boolean {
  if (part.type === "text") return !part.ignored && !part.synthetic && isNonBlankText(part.text);
  return part.type === "file" && isNonBlankText(part.url);
}

// The memory

export interface CompletedGoalMemory {
  read(directory: string, sessionID: string): readonly CompletedGoal[];
  remember(directory: string, sessionID: string, goal: unknown): void;
  clear(directory: string, sessionID: string): void;
  subscribe(directory: string, sessionID: string, listener: () => void): () => void;
}

interface GoalRecord {
  readonly sessionID: string;
  readonly storageKey: string;
  goals: readonly CompletedGoal[];
  /** Those that couldn't be written. */
  unsaved: readonly CompletedGoal[];
  /** Couldn't be removed from storage: what stands there doesn't count. */
  pendingClear: boolean;
  readonly changes: Emitter<void>;
}

/**
 * The engine tells only a session's current goal. This keeps the ones that are done, for all windows and later starts.
 */
export function createCompletedGoalMemory(options: {
  readonly storage: PageStorage;
  /** Hears of changes by other windows; the key is null when all was cleared. */
  readonly onChange: (listener: (key: string | null) => void) => () => void;
}): CompletedGoalMemory {
  const { storage, onChange } = options;
  const records = new Map<string, GoalRecord>();
  let subscribers = 0;
  let stopListening = () => {};

  function recordOf(directory: string, sessionID: string): GoalRecord {
    const key = directorySessionKey(directory, sessionID);
    const known = records.get(key);
    if (known) return known;
    const storageKey = completedGoalStorageKey(directory, sessionID);
    const record: GoalRecord = {
      sessionID,
      storageKey,
      goals: NO_GOALS,
      unsaved: NO_GOALS,
      pendingClear: false,
      changes: createEmitter(),
    };
    record.goals = merged(record);
    records.set(key, record);
    return record;
  }

  function merged(record: GoalRecord, added: readonly CompletedGoal[] = []): readonly CompletedGoal[] {
    const stored = record.pendingClear ? [] : readStored(storage.read(record.storageKey));
    return normalizeCompletedGoals([...stored, ...record.unsaved, ...added], record.sessionID);
  }

  function show(record: GoalRecord, goals: readonly CompletedGoal[]): boolean {
    if (JSON.stringify(goals) === JSON.stringify(record.goals)) return false;
    record.goals = goals;
    record.changes.emit();
    return true;
  }

  function readAgain(key: string | null): void {
    for (const record of records.values()) {
      if (key === null || key === record.storageKey) show(record, merged(record));
    }
  }

  return {
    read: (directory, sessionID) => recordOf(directory, sessionID).goals,

    remember(directory, sessionID, given) {
      const [goal] = normalizeCompletedGoals([given], sessionID);
      if (!goal) return;
      const record = recordOf(directory, sessionID);
      const goals = merged(record, [goal]);
      if (JSON.stringify(goals) === JSON.stringify(record.goals)) return;
      if (storage.write(record.storageKey, JSON.stringify({ version: 1, goals }))) {
        record.unsaved = NO_GOALS;
        record.pendingClear = false;
      } else {
        record.unsaved = normalizeCompletedGoals([...record.unsaved, goal], sessionID);
      }
      show(record, goals);
    },

    clear(directory, sessionID) {
      const record = recordOf(directory, sessionID);
      record.unsaved = NO_GOALS;
      record.pendingClear = !storage.remove(record.storageKey);
      show(record, NO_GOALS);
    },

    subscribe(directory, sessionID, listener) {
      const stop = recordOf(directory, sessionID).changes.on(listener);
      subscribers += 1;
      if (subscribers === 1) {
        stopListening = onChange(readAgain);
        readAgain(null);
      }
      let isActive = true;
      return () => {
        if (!isActive) return;
        isActive = false;
        stop();
        subscribers -= 1;
        if (subscribers === 0) stopListening();
      };
    },
  };
}

function readStored(text: string | undefined): readonly unknown[] {
  if (text === undefined) return [];
  try {
    const document = asPlainRecord(JSON.parse(text));
    const goals = document?.["version"] === 1 ? document["goals"] : undefined;
    return Array.isArray(goals) ? goals : [];
  } catch {
    return [];
  }
}

const memory = createCompletedGoalMemory({ storage: pageStorage, onChange: onStorageChange });

export const { remember: rememberCompletedGoal, clear: clearCompletedGoals } = memory;

export function useCompletedGoals(directory: string, sessionID: string): readonly CompletedGoal[] {
  return useSyncExternalStore(
    useCallback((listener: () => void) => memory.subscribe(directory, sessionID, listener), [directory, sessionID]),
    () => memory.read(directory, sessionID),
  );
}
