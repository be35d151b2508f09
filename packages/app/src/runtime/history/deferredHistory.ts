import { serialChain, systemTimers, type Timers, waitWithAbort } from "@ostrel/protocol/async";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { HistoryReads } from "../wire/historyReads";
import {
  HISTORY_RECORD_MAX_BYTES,
  HistoryBudgetError,
  type HistoryRecordValue,
  loadHistoryRecord,
} from "./historyRecords";
import {
  getHistoryWindowState,
  type NativeHistoryError,
  updateHistoryWindowState,
  type WindowDeferredRecord,
} from "./historyWindows";

const HISTORY_MEMORY_BUDGET_BYTES = 16 * 1024 * 1024;
const STEP_TIMEOUT_MS = 20_000;

export function deferredRecordKey(record: WindowDeferredRecord): string {
  return JSON.stringify([record.kind, record.messageID, record.partID ?? "", record.cursor ?? ""]);
}

/** Differs once the record has to be requested in another way, or again. */
function recordStateKey(record: WindowDeferredRecord): string {
  return JSON.stringify([deferredRecordKey(record), record.revision, record.invalidated ?? 0, record.stale === true]);
}

export interface DeferredHistoryOptions {
  readonly api: Pick<HistoryReads, "getHistoryParts" | "getHistoryContent">;
  /** A record that has changed is read again only while the session rests. */
  readonly canRefresh: (directory: string, sessionID: string) => boolean;
  /** Puts a value into the store; false when its place is gone. */
  readonly install: (
    directory: string,
    sessionID: string,
    record: WindowDeferredRecord,
    value: HistoryRecordValue,
  ) => boolean;
  /** Takes exactly this value out again; false when another one stands there by now. */
  readonly evict: DeferredHistoryOptions["install"];
  readonly timers?: Timers;
}

export interface DeferredHistoryHydrator {
  /**
   * Loads at most one held-back record of the visible messages, which are given with the nearest to the reader first.
   * Call it again whenever something has changed: what is being loaded goes on, or a reader who scrolls would get nothing.
   */
  hydrate(directory: string, sessionID: string, messageIDs: readonly string[]): Promise<void>;
  cancel(directory: string, sessionID: string): void;
  invalidate(event: EngineEvent): void;
  dispose(): void;
}

interface LoadedRecord {
  readonly directory: string;
  readonly sessionID: string;
  readonly record: WindowDeferredRecord;
  readonly value: HistoryRecordValue;
  readonly bytes: number;
}

/** Holds large records only while they are on screen, within a fixed budget of memory. */
export function createDeferredHistoryHydrator(options: DeferredHistoryOptions): DeferredHistoryHydrator {
  const { api, canRefresh, install, evict, timers = systemTimers } = options;
  /** Those in view come last, the nearest to the reader at the end; before them the most recently seen. */
  const loaded = new Map<string, LoadedRecord>();
  const visible = new Map<string, readonly string[]>();
  const running = new Map<string, Set<AbortController>>();
  const queue = serialChain();
  let total = 0;
  let isDisposed = false;

  const sessionKey = (directory: string, sessionID: string) => JSON.stringify([directory, sessionID]);
  const entryKey = (directory: string, sessionID: string, record: WindowDeferredRecord) =>
    JSON.stringify([directory, sessionID, deferredRecordKey(record)]);
  /** Endless for what isn't on screen. */
  const distanceTo = (directory: string, sessionID: string, { messageID }: WindowDeferredRecord) => {
    const place = visible.get(sessionKey(directory, sessionID))?.indexOf(messageID) ?? -1;
    return place < 0 ? Number.POSITIVE_INFINITY : place;
  };
  const distanceOf = (entry: LoadedRecord) => distanceTo(entry.directory, entry.sessionID, entry.record);

  function forget(key: string): void {
    total -= loaded.get(key)?.bytes ?? 0;
    loaded.delete(key);
  }

  /**
   * Unloads records of sessions that aren't on show, and when memory runs short those that are further from the reader
   * than what needs the room.
   */
  function makeRoom(added: number, distance = Number.MAX_VALUE): void {
    for (const [key, entry] of [...loaded]) {
      const { directory, sessionID, record, value } = entry;
      const isOpen = visible.has(sessionKey(directory, sessionID));
      if (distanceOf(entry) <= distance || (isOpen && total + added <= HISTORY_MEMORY_BUDGET_BYTES)) continue;
      forget(key);
      const { bounded, deferred = [] } = getHistoryWindowState(directory, sessionID);
      if (!bounded || !evict(directory, sessionID, record, value)) continue;
      if (deferred.some((each) => deferredRecordKey(each) === deferredRecordKey(record))) continue;
      updateHistoryWindowState(directory, sessionID, { deferred: [...deferred, record] });
    }
  }

  function bytesBeyond(distance: number): number {
    return [...loaded.values()].reduce((sum, entry) => sum + (distanceOf(entry) > distance ? entry.bytes : 0), 0);
  }

  function pickRecord(directory: string, sessionID: string): WindowDeferredRecord | undefined {
    const { deferred = [], nativeErrors } = getHistoryWindowState(directory, sessionID);
    const distance = (record: WindowDeferredRecord) => distanceTo(directory, sessionID, record);
    const candidates = deferred.filter((record) => {
      if (!Number.isFinite(distance(record)) || (record.stale && !canRefresh(directory, sessionID))) return false;
      const error = nativeErrors?.get(deferredRecordKey(record));
      if (!error || error.revision !== record.revision || error.invalidated !== (record.invalidated ?? 0)) return true;
      const kept = total - bytesBeyond(distance(record));
      return error.reason === "memory" && kept + record.bytes <= HISTORY_MEMORY_BUDGET_BYTES;
    });
    const nearest = candidates.toSorted((a, b) => distance(a) - distance(b));
    return nearest.find((record) => record.kind === "message") ?? nearest[0];
  }

  const findSame = (directory: string, sessionID: string, record: WindowDeferredRecord) =>
    getHistoryWindowState(directory, sessionID).deferred?.find(
      (each) => recordStateKey(each) === recordStateKey(record),
    );

  function setError(
    directory: string,
    sessionID: string,
    record: WindowDeferredRecord,
    error: NativeHistoryError | undefined,
  ): ReadonlyMap<string, NativeHistoryError> {
    const errors = new Map(getHistoryWindowState(directory, sessionID).nativeErrors);
    if (error) errors.set(deferredRecordKey(record), error);
    else errors.delete(deferredRecordKey(record));
    return errors;
  }

  /** Replaces the mark for all parts of a message by marks for each of them. */
  async function listParts(
    directory: string,
    sessionID: string,
    record: WindowDeferredRecord,
    signal: AbortSignal,
  ): Promise<void> {
    const cursor = record.stale ? undefined : record.cursor;
    const page = await api.getHistoryParts(directory, sessionID, record.messageID, cursor, signal);
    const found = findSame(directory, sessionID, record);
    if (!found || signal.aborted) return;
    const { stale: _stale, cursor: _cursor, ...rest } = found;
    const next = page.nextCursor ? [{ ...rest, revision: page.revision, cursor: page.nextCursor }] : [];
    const { deferred = [] } = getHistoryWindowState(directory, sessionID);
    updateHistoryWindowState(directory, sessionID, {
      deferred: deferred.flatMap((each) => (each === found ? [...page.records, ...next] : [each])),
      nativeErrors: setError(directory, sessionID, record, undefined),
    });
  }

  async function loadRecord(
    directory: string,
    sessionID: string,
    record: WindowDeferredRecord,
    signal: AbortSignal,
  ): Promise<void> {
    if (record.bytes > HISTORY_RECORD_MAX_BYTES) throw new HistoryBudgetError("History record is too large", false);
    const key = entryKey(directory, sessionID, record);
    const reserve = (bytes: number) => {
      const added = bytes - (loaded.get(key)?.bytes ?? 0);
      makeRoom(added, distanceTo(directory, sessionID, record));
      if (total + added <= HISTORY_MEMORY_BUDGET_BYTES) return;
      throw new HistoryBudgetError("Visible history exceeds memory budget", true);
    };
    reserve(record.bytes);
    const { value, bytes, revision } = await loadHistoryRecord(api, directory, sessionID, record, signal);
    const found = findSame(directory, sessionID, record);
    if (!found || signal.aborted) return;
    reserve(bytes);
    if (!install(directory, sessionID, record, value)) return;
    forget(key);
    const { stale: _stale, ...current } = record;
    loaded.set(key, { directory, sessionID, record: { ...current, revision }, value, bytes });
    total += bytes;
    const { deferred = [] } = getHistoryWindowState(directory, sessionID);
    updateHistoryWindowState(directory, sessionID, {
      deferred: deferred.filter((each) => recordStateKey(each) !== recordStateKey(found)),
      nativeErrors: setError(directory, sessionID, record, undefined),
    });
  }

  async function step(directory: string, sessionID: string, controller: AbortController): Promise<void> {
    const { signal } = controller;
    if (signal.aborted) return;
    makeRoom(0);
    const record = pickRecord(directory, sessionID);
    if (!record) return;
    const timeout = new Error("History record timed out");
    const stopTimer = timers.after(STEP_TIMEOUT_MS, () => controller.abort(timeout));
    updateHistoryWindowState(directory, sessionID, { nativePending: record.messageID });
    try {
      const load = record.kind === "parts" ? listParts : loadRecord;
      await waitWithAbort(load(directory, sessionID, record, signal), signal);
    } catch (error) {
      const wasCancelled = signal.aborted && signal.reason !== timeout;
      if (wasCancelled || !findSame(directory, sessionID, record)) return;
      const reason = error instanceof HistoryBudgetError ? (error.temporary ? "memory" : "large") : "failed";
      const { messageID, revision, invalidated = 0 } = record;
      updateHistoryWindowState(directory, sessionID, {
        nativeErrors: setError(directory, sessionID, record, { messageID, revision, invalidated, reason }),
      });
    } finally {
      stopTimer();
      if (getHistoryWindowState(directory, sessionID).nativePending === record.messageID) {
        updateHistoryWindowState(directory, sessionID, { nativePending: undefined });
      }
    }
  }

  return {
    async hydrate(directory, sessionID, messageIDs) {
      if (isDisposed) return;
      const key = sessionKey(directory, sessionID);
      visible.set(key, messageIDs);
      const shown = [...loaded].filter(([, entry]) => Number.isFinite(distanceOf(entry)));
      for (const [each, entry] of shown.sort(([, a], [, b]) => distanceOf(b) - distanceOf(a))) {
        loaded.delete(each);
        loaded.set(each, entry);
      }
      makeRoom(0);
      const controller = new AbortController();
      const steps = running.get(key) ?? new Set();
      running.set(key, steps.add(controller));
      try {
        await queue(() => step(directory, sessionID, controller));
      } finally {
        steps.delete(controller);
        if (steps.size === 0 && running.get(key) === steps) running.delete(key);
      }
    },

    cancel(directory, sessionID) {
      const key = sessionKey(directory, sessionID);
      visible.delete(key);
      for (const controller of running.get(key) ?? []) controller.abort();
      makeRoom(0);
    },

    invalidate({ directory, payload }) {
      if (!payload.type.startsWith("message.") || loaded.size === 0) return;
      const properties = payload.properties ?? {};
      const messageID =
        asPlainRecord(properties["info"])?.["id"] ??
        asPlainRecord(properties["part"])?.["messageID"] ??
        properties["messageID"];
      for (const [key, entry] of [...loaded]) {
        if (entry.directory === directory && entry.record.messageID === messageID) forget(key);
      }
    },

    dispose() {
      isDisposed = true;
      for (const steps of running.values()) for (const controller of steps) controller.abort();
      loaded.clear();
      visible.clear();
      total = 0;
    },
  };
}

/** Updates the marks of held-back records when events change their messages. */
export function noteDeferredEvent(directory: string, sessionID: string, { payload }: EngineEvent): void {
  if (!payload.type.startsWith("message.")) return;
  const { deferred } = getHistoryWindowState(directory, sessionID);
  if (!deferred?.length) return;
  const properties = payload.properties ?? {};
  const part = asPlainRecord(properties["part"]);
  const messageID = asPlainRecord(properties["info"])?.["id"] ?? part?.["messageID"] ?? properties["messageID"];
  const partID = part?.["id"] ?? properties["partID"];
  const isWhole = payload.type === "message.part.updated" && typeof properties["delta"] !== "string";

  const next = deferred.flatMap((record): WindowDeferredRecord[] => {
    if (record.messageID !== messageID) return [record];
    const isPart = record.kind === "part" && record.partID === partID;
    if (payload.type === "message.removed") return [];
    if (payload.type === "message.updated") return record.kind === "message" ? [] : [record];
    if (payload.type === "message.part.removed" || isWhole) return isPart ? [] : [record];
    if (record.kind !== "parts" && !isPart) return [record];
    return [{ ...record, stale: true, invalidated: (record.invalidated ?? 0) + 1 }];
  });
  const isChanged = next.length !== deferred.length || next.some((record, index) => record !== deferred[index]);
  if (isChanged) updateHistoryWindowState(directory, sessionID, { deferred: next });
}
