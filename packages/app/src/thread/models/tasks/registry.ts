import { createEmitter, type Emitter } from "@ostrel/protocol/collections";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { compareText } from "../../../util/text";
import {
  type BackgroundTaskRecord,
  checkCompletionTime,
  isDifferentTaskRun,
  isTerminalTaskStatus,
  mergeBackgroundTaskEvent,
  mergeIntoTerminalTask,
  normalizeBackgroundTaskEvent,
  overlayTask,
} from "./taskRecord";

/** Cached lists that nobody subscribes to. */
const MAX_IDLE_PARENT_LISTS = 256;

/**
 * All that the page knows of background tasks, from tool calls, the engine's lists and its events. The end of a task is
 * final, and what an event says isn't undone by an older list.
 */
export interface BackgroundTaskRegistry {
  /** Number of changes so far. */
  readonly version: number;
  get(taskId: string, directory?: string): BackgroundTaskRecord | undefined;
  /** Newest first. */
  list(directory?: string, parentSessionId?: string): readonly BackgroundTaskRecord[];
  /** The tasks of one parent, newest first. The list stays the same object until a record in it changes. */
  getParentSnapshot(directory: string | undefined, parentSessionId: string): readonly BackgroundTaskRecord[];
  subscribe(listener: () => void): () => void;
  subscribeForParent(directory: string | undefined, parentSessionId: string, listener: () => void): () => void;
  registerLaunch(launch: BackgroundTaskRecord): void;
  /** The user moved a running task to the background. */
  confirmPromotion(taskId: string, directory: string | undefined, parentSessionId: string): void;
  /** Takes in single tasks. With the current version, live tasks that are missing become "unknown". */
  reconcileSnapshot(directory: string, records: readonly BackgroundTaskRecord[], version: number): void;
  dispatch(event: EngineEvent): void;
  /** The connection broke: all live tasks become "unknown". */
  reconnect(): void;
  /** Gives the ticket with which the list that is asked for now may be applied. */
  beginSnapshot(directory: string): number;
  applySnapshot(directory: string, ticket: number, records: readonly BackgroundTaskRecord[]): void;
  cancelSnapshot(directory: string, ticket: number): void;
  snapshotInFlight(directory: string): boolean;
}

const EMPTY_TASKS: readonly BackgroundTaskRecord[] = Object.freeze([]);

export function createBackgroundTaskRegistry(): BackgroundTaskRegistry {
  type Records = Map<string, BackgroundTaskRecord>;

  let records: Records = new Map();
  let version = 0;
  let lastTicket = 0;
  const snapshots = new Map<string, { readonly ticket: number; readonly journal: BackgroundTaskRecord[] }>();
  /** Parent sessions that moved a task to the background, by task. */
  const promotions = new Map<string, string>();
  const parentLists = new Map<string, readonly BackgroundTaskRecord[]>();
  const changes = createEmitter();
  const parentChanges = new Map<string, Emitter<void>>();

  const taskKey = (taskId: string, directory = "") => JSON.stringify([directory, taskId]);
  const parentKey = (directory: string | undefined, parent: string) => JSON.stringify([directory ?? null, parent]);
  const keyOf = (record: BackgroundTaskRecord) => taskKey(record.taskId, record.directory);
  const isLive = (record: BackgroundTaskRecord) => !isTerminalTaskStatus(record.status);
  const isTracked = (record: BackgroundTaskRecord) => isLive(record) && record.status !== "unknown";

  function select(directory: string | undefined, parent: string | undefined): readonly BackgroundTaskRecord[] {
    return [...records.values()]
      .filter((record) => directory === undefined || record.directory === directory)
      .filter((record) => parent === undefined || record.parentSessionId === parent)
      .sort((a, b) => b.updatedAt - a.updatedAt || compareText(a.taskId, b.taskId));
  }

  /** Stores a record. A live task that the user has moved to the background stays there, whatever the record says. */
  function put(next: Records, record: BackgroundTaskRecord): void {
    const key = keyOf(record);
    const promotedBy = promotions.get(key);
    if (promotedBy !== undefined && !isLive(record)) promotions.delete(key);
    const isPromoted = promotedBy !== undefined && isLive(record) && record.parentSessionId === promotedBy;
    next.set(key, isPromoted && record.mode !== "background" ? { ...record, mode: "background" } : record);
  }

  function commit(next: Records): void {
    const changed = new Set<string>();
    const note = (record: BackgroundTaskRecord | undefined) => {
      if (!record?.parentSessionId) return;
      changed.add(parentKey(record.directory, record.parentSessionId));
      changed.add(parentKey(undefined, record.parentSessionId));
    };
    let hasChange = false;
    for (const key of new Set([...records.keys(), ...next.keys()])) {
      const [before, after] = [records.get(key), next.get(key)];
      if (before === after || JSON.stringify(before) === JSON.stringify(after)) continue;
      hasChange = true;
      note(before);
      note(after);
    }
    if (!hasChange) return;
    records = next;
    version += 1;
    for (const key of changed) parentLists.delete(key);
    changes.emit();
    for (const key of changed) parentChanges.get(key)?.emit();
  }

  function loseTrack(next: Records, isLost: (record: BackgroundTaskRecord) => boolean): void {
    for (const [key, record] of next) {
      if (isTracked(record) && isLost(record)) next.set(key, { ...record, status: "unknown" });
    }
  }

  function dropIdleParentLists(): void {
    const idle = [...parentLists.keys()].filter((key) => !parentChanges.has(key));
    for (const key of idle.slice(0, Math.max(0, idle.length - MAX_IDLE_PARENT_LISTS))) parentLists.delete(key);
  }

  return {
    get version() {
      return version;
    },
    get: (taskId, directory) => records.get(taskKey(taskId, directory)),
    list: select,
    getParentSnapshot(directory, parentSessionId) {
      const key = parentKey(directory, parentSessionId);
      const cached = parentLists.get(key);
      if (cached) return cached;
      const list = select(directory, parentSessionId);
      if (list.length === 0) return EMPTY_TASKS;
      parentLists.set(key, list);
      dropIdleParentLists();
      return list;
    },
    subscribe: changes.on,
    subscribeForParent(directory, parentSessionId, listener) {
      const key = parentKey(directory, parentSessionId);
      const emitter = parentChanges.get(key) ?? createEmitter();
      parentChanges.set(key, emitter);
      const stop = emitter.on(listener);
      return () => {
        stop();
        if (emitter.size > 0 || parentChanges.get(key) !== emitter) return;
        parentChanges.delete(key);
        parentLists.delete(key);
      };
    },

    registerLaunch(given) {
      const launch = checkCompletionTime(given);
      const next = new Map(records);
      const key = keyOf(launch);
      let stored = next.get(key);
      const unplaced = next.get(taskKey(launch.taskId));
      const isPlacedElsewhere = [...next.values()].some((each) => each.taskId === launch.taskId && each.directory);
      if (launch.directory && unplaced && !isPlacedElsewhere) {
        // Its event came before the tool call told where the task belongs.
        next.delete(taskKey(launch.taskId));
        if (unplaced.source !== "launch") stored = { ...unplaced, directory: launch.directory };
      }
      if (!stored) put(next, launch);
      else if (!isLive(stored)) put(next, mergeIntoTerminalTask(stored, launch));
      else put(next, { ...launch, ...stored });
      commit(next);
    },

    confirmPromotion(taskId, directory, parentSessionId) {
      const key = taskKey(taskId, directory);
      const stored = records.get(key);
      if (!stored || !isLive(stored) || stored.parentSessionId !== parentSessionId) return;
      if (stored.mode === "background") return;
      promotions.set(key, parentSessionId);
      commit(new Map(records).set(key, { ...stored, mode: "background" }));
    },

    reconcileSnapshot(directory, given, atVersion) {
      const updates = given.filter((record) => record.directory === directory);
      const next = new Map(records);
      if (atVersion === version) {
        const listed = new Set(updates.map((record) => record.taskId));
        loseTrack(next, (record) => record.directory === directory && !listed.has(record.taskId));
      }
      for (const update of updates) {
        const stored = next.get(keyOf(update));
        if (stored && isDifferentTaskRun(stored, update)) continue;
        if (stored && !isLive(stored)) {
          put(next, mergeIntoTerminalTask(stored, update));
          continue;
        }
        const isNewerEvent = stored?.source === "event" && stored.updatedAt > update.updatedAt;
        if (isNewerEvent && !(stored.status === "unknown" && isLive(update))) continue;
        put(next, overlayTask(stored, update, "snapshot"));
      }
      commit(next);
    },

    dispatch(event) {
      let update = normalizeBackgroundTaskEvent(event);
      if (!update) return;
      const { taskId } = update;
      if (!update.directory) {
        const [only, ...others] = [...records.values()].filter((each) => each.taskId === taskId && each.directory);
        if (only?.directory && others.length === 0) update = { ...update, directory: only.directory };
      }
      snapshots.get(update.directory ?? "")?.journal.push(update);
      const next = new Map(records);
      put(next, mergeBackgroundTaskEvent(next.get(keyOf(update)), update));
      commit(next);
    },

    reconnect() {
      const next = new Map(records);
      loseTrack(next, () => true);
      commit(next);
    },

    beginSnapshot(directory) {
      lastTicket += 1;
      snapshots.set(directory, { ticket: lastTicket, journal: [] });
      return lastTicket;
    },
    cancelSnapshot(directory, ticket) {
      if (snapshots.get(directory)?.ticket === ticket) snapshots.delete(directory);
    },
    snapshotInFlight: (directory) => snapshots.has(directory),

    applySnapshot(directory, ticket, given) {
      const snapshot = snapshots.get(directory);
      if (snapshot?.ticket !== ticket) return;
      snapshots.delete(directory);
      const { journal } = snapshot;
      const items = given.filter((record) => record.directory === undefined || record.directory === directory);
      const mentioned = new Set([...items, ...journal].map((record) => record.taskId));
      const next = new Map(records);
      loseTrack(next, (record) => record.directory === directory && !mentioned.has(record.taskId));
      for (const item of items) {
        const update = checkCompletionTime({ ...item, directory, source: "snapshot" });
        const stored = next.get(keyOf(update));
        if (stored && isDifferentTaskRun(stored, update)) continue;
        if (stored && !isLive(stored)) {
          put(next, mergeIntoTerminalTask(stored, update));
          continue;
        }
        const { completedAt } = update;
        const wasResumed =
          completedAt !== undefined &&
          journal.some((each) => each.taskId === update.taskId && isLive(each) && each.updatedAt > completedAt);
        const isOutdated =
          isLive(update) && stored && stored.updatedAt > update.updatedAt && stored.status !== "unknown";
        if (!wasResumed && !isOutdated) put(next, overlayTask(stored, update, "snapshot"));
      }
      for (const update of journal) put(next, mergeBackgroundTaskEvent(next.get(keyOf(update)), update));
      for (const key of promotions.keys()) {
        const [owner] = JSON.parse(key);
        if (owner === directory && !next.has(key)) promotions.delete(key);
      }
      commit(next);
    },
  };
}
