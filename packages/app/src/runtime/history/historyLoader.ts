import { systemTimers, type Timers, waitWithAbort } from "@ostrel/protocol/async";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { EngineError } from "../../util/engineHttp";
import { directorySessionKey } from "../../util/ids";
import type { EngineStore } from "../store/engineStore";
import { idOf } from "../store/records";
import type { EngineClient } from "../wire/engineClient";
import type { EngineTransport } from "../wire/transport";
import { createHeldHistory, type HeldHistory, type HistoryObservers } from "./heldHistory";
import { type HistoryStrategy, type LoadedHistoryPage, loadSessionHistoryPage } from "./historyPages";
import {
  getHistoryWindowState,
  HISTORY_PAGE_SIZE,
  type HistoryWindowPatch,
  legacyHistoryLimit,
  updateHistoryWindowState,
} from "./historyWindows";
import { createLoadEventBuffer, type LoadEventBuffer, reconcileLoadedHistory } from "./loadBuffer";
import { createHistoryLoadQueue } from "./loadQueue";
import { boundedFields, composePage, isBounded, noteTouched, type TouchedRecords } from "./pageComposition";

const HISTORY_REQUEST_TIMEOUT_MS = 20_000;
const SETTLED: HistoryWindowPatch = { loading: false, error: undefined, failedRequest: undefined };

interface ActiveHistoryLoad extends TouchedRecords {
  readonly controller: AbortController;
  strategy: HistoryStrategy | undefined;
  /** Holds the events back while the session has no messages yet. */
  readonly pendingEvents: LoadEventBuffer;
  readonly isCurrent: () => boolean;
}

export interface HistoryLoaderOptions extends HistoryObservers {
  readonly api: EngineClient;
  readonly transport: EngineTransport;
  readonly engineStore: () => EngineStore;
  /** Applies an event that was held back, as if it came now. */
  readonly routeEvent: (event: EngineEvent) => void;
  readonly onCancel: (directory: string, sessionID: string) => void;
  readonly timers?: Timers;
}

export interface HistoryLoader {
  readonly held: HeldHistory;
  /** Loads the latest page, or the next older one. Calls during a load share it. */
  load(directory: string, sessionID: string, older: boolean, isWanted?: () => boolean): Promise<void>;
  /** Loads the latest page after events may have been lost: a load that runs already doesn't count. */
  reload(directory: string, sessionID: string, isWanted: () => boolean): Promise<void>;
  loadAll(directory: string, sessionID: string): Promise<void>;
  select(directory: string, sessionID: string): void;
  isSelected(directory: string, sessionID: string): boolean;
  cancel(directory: string, sessionID: string): void;
  /** Sessions of the workspace whose messages are held or being loaded. */
  openSessions(directory: string): string[];
  isOpen(directory: string, sessionID: string): boolean;
  /** True when the event waits for the page that is under way, or is of no use without it. */
  holdBack(event: EngineEvent, sessionID: string): boolean;
  /** Notes what an event does to a session while a page of it is under way. */
  observe(event: EngineEvent, sessionID: string): void;
  dispose(): void;
}

export function createHistoryLoader(options: HistoryLoaderOptions): HistoryLoader {
  const { api, transport, engineStore, routeEvent, revisions, owners, timers = systemTimers } = options;
  const queue = createHistoryLoadQueue();
  const generations = new Map<string, number>();
  const joined = new Map<string, { readonly generation: number; readonly load: Promise<void> }>();
  const active = new Map<string, { readonly directory: string; readonly sessionID: string; load: ActiveHistoryLoad }>();
  let selected: { readonly directory: string; readonly sessionID: string } | undefined;
  let isDisposed = false;
  let heldHistory: HeldHistory | undefined;

  /** Made at the first use: the store is created after this loader, since it calls the loader itself. */
  function held(): HeldHistory {
    heldHistory ??= createHeldHistory(engineStore(), { revisions, owners });
    return heldHistory;
  }

  const keyOf = directorySessionKey;
  const latestKey = (key: string) => `${key}\0latest`;
  const generationOf = (key: string) => generations.get(key) ?? 0;
  const instanceOf = (directory: string) => engineStore().store.get().instances[directory];
  const isSelected = (directory: string, sessionID: string) =>
    selected?.directory === directory && selected.sessionID === sessionID;

  function load(directory: string, sessionID: string, older: boolean, isWanted = () => true): Promise<void> {
    if (isDisposed) return Promise.reject(abortError("Session history request cancelled"));
    const key = keyOf(directory, sessionID);
    const generation = generationOf(key);
    const requestKey = older ? `${key}\0older` : latestKey(key);
    const running = joined.get(requestKey);
    if (running?.generation === generation) return running.load;
    const isCurrent = () => !isDisposed && generationOf(key) === generation && isWanted();
    const promise = queue
      .enqueue(directory, key, () => run(directory, sessionID, older, isCurrent, () => !isWanted()))
      .finally(() => {
        if (joined.get(requestKey)?.load === promise) joined.delete(requestKey);
      });
    joined.set(requestKey, { generation, load: promise });
    return promise;
  }

  async function run(
    directory: string,
    sessionID: string,
    older: boolean,
    isCurrent: () => boolean,
    isUnwanted: () => boolean,
  ): Promise<void> {
    if (!isCurrent()) return;
    const key = keyOf(directory, sessionID);
    const generation = generationOf(key);
    const before = getHistoryWindowState(directory, sessionID);
    if (older && (!before.hasOlder || before.loading)) return;
    const record: ActiveHistoryLoad = {
      controller: new AbortController(),
      strategy: undefined,
      messages: new Set(),
      removedMessages: new Set(),
      parts: new Map(),
      completedParts: new Map(),
      pendingEvents: createLoadEventBuffer(directory, sessionID),
      isCurrent,
    };
    const { controller } = record;
    const { signal } = controller;
    const entry = { directory, sessionID, load: record };
    active.set(key, entry);
    updateHistoryWindowState(directory, sessionID, { ...SETTLED, loading: true });
    const stopTimer = timers.after(HISTORY_REQUEST_TIMEOUT_MS, () =>
      controller.abort(new EngineError("timeout", "Session history request timed out")),
    );
    try {
      await loadPage(directory, sessionID, older, record);
    } catch (failure) {
      const error = signal.aborted ? signal.reason : failure;
      if (!signal.aborted && !(failure instanceof SupersededError)) controller.abort(failure);
      if (isDisposed) throw error;
      if (error instanceof SupersededError || !isCurrent()) {
        const isOnlyUnwanted = isUnwanted() && generationOf(key) === generation;
        if (isOnlyUnwanted) updateHistoryWindowState(directory, sessionID, SETTLED);
        return;
      }
      noteFailure(directory, sessionID, older, error);
      throw error;
    } finally {
      stopTimer();
      record.pendingEvents.clear();
      if (!instanceOf(directory)?.hydrated[sessionID] && !isDisposed) held().reindex(directory, sessionID);
      if (active.get(key) === entry) active.delete(key);
    }
  }

  async function loadPage(
    directory: string,
    sessionID: string,
    older: boolean,
    record: ActiveHistoryLoad,
  ): Promise<void> {
    const { signal } = record.controller;
    const { strategy = "legacy", nextCursor, loadedCount, bounded } = getHistoryWindowState(directory, sessionID);
    const isOlderCursor = older && strategy === "cursor";
    const limit = older && strategy === "legacy" ? legacyHistoryLimit(loadedCount, true) : HISTORY_PAGE_SIZE;
    if (isOlderCursor && !nextCursor) {
      throw new Error("Session history cursor is unavailable; refresh the latest page");
    }
    const baselineIDs = older ? undefined : new Set(instanceOf(directory)?.messages[sessionID]?.map(idOf));
    // A failure of the workspace is kept in its `hydrationError`.
    engineStore()
      .hydrateInstance(directory)
      .catch(() => {});
    const page = await waitWithAbort(
      loadSessionHistoryPage(
        api,
        transport,
        directory,
        sessionID,
        {
          limit,
          strategy: older ? strategy : undefined,
          cursor: isOlderCursor ? nextCursor : undefined,
          bounded: isOlderCursor ? bounded === true : undefined,
          onStrategy: (found) => {
            record.strategy = found;
          },
        },
        signal,
      ),
      signal,
    );
    if (!record.isCurrent()) throw new SupersededError();
    signal.throwIfAborted();
    takePage(directory, sessionID, older, record, page, { limit, baselineIDs });
    if (!older) await refreshTodos(directory, sessionID, record);
  }

  function takePage(
    directory: string,
    sessionID: string,
    older: boolean,
    record: ActiveHistoryLoad,
    page: LoadedHistoryPage,
    { limit, baselineIDs }: { readonly limit: number; readonly baselineIDs: ReadonlySet<string> | undefined },
  ): void {
    const { store, ensureInstance } = engineStore();
    const entries = composePage(page, record, ensureInstance(directory), sessionID);
    const events = reconcileLoadedHistory(record.pendingEvents.drain(), entries);
    if (older) revisions.beginContentUpdate(store.version);
    const count = held().applyPage(directory, sessionID, entries, {
      replaceLatest: !older,
      limit,
      completeLatest: page.strategy === "cursor" ? !page.hasMore : page.messages.length < limit,
      baselineIDs,
      fetchedPage: page.messages,
      window: isBounded(page) ? page.window : undefined,
    });
    for (const event of events) routeEvent(event);
    updateHistoryWindowState(directory, sessionID, {
      ...SETTLED,
      ...boundedFields(directory, sessionID, older, record, page),
      loadedCount: events.length > 0 ? (instanceOf(directory)?.messages[sessionID]?.length ?? 0) : count,
      hasOlder: page.hasMore,
      strategy: page.strategy,
      nextCursor: page.strategy === "cursor" ? (page.nextCursor ?? undefined) : undefined,
    });
    if (older) for (const { info } of entries) owners.recordMessage(directory, sessionID, info.id);
    else held().reindex(directory, sessionID);
    const changed = older ? new Set(entries.map((each) => each.info.id)) : undefined;
    revisions.refreshSession(directory, sessionID, store.get(), changed);
    revisions.endContentUpdate(store.version);
  }

  async function refreshTodos(directory: string, sessionID: string, record: ActiveHistoryLoad): Promise<void> {
    const before = instanceOf(directory)?.todos[sessionID];
    try {
      const todos = await waitWithAbort(
        api.getTodos(directory, sessionID, record.controller.signal),
        record.controller.signal,
      );
      const instance = instanceOf(directory);
      // A list that an event brought meanwhile is newer.
      if (!instance || !record.isCurrent() || instance.todos[sessionID] !== before) return;
      engineStore().store.update(() => {
        instance.todos[sessionID] = todos;
      });
    } catch {
      // The list that is known stays.
    }
  }

  function noteFailure(directory: string, sessionID: string, older: boolean, error: unknown): void {
    updateHistoryWindowState(directory, sessionID, {
      loading: false,
      error,
      failedRequest: older ? "older" : "latest",
    });
    const instance = instanceOf(directory);
    if (!instance || instance.hydrated[sessionID] || engineStore().isDeleted(directory, sessionID)) return;
    engineStore().store.update(() => {
      instance.hydrationErrors[sessionID] = { message: failureText(error), time: timers.now(), cause: error };
    });
  }

  function cancel(directory: string, sessionID: string): void {
    options.onCancel(directory, sessionID);
    const key = keyOf(directory, sessionID);
    generations.set(key, generationOf(key) + 1);
    joined.delete(latestKey(key));
    joined.delete(`${key}\0older`);
    queue.cancel(key);
    if (isSelected(directory, sessionID)) {
      selected = undefined;
      queue.select(undefined);
    }
    const load = active.get(key)?.load;
    load?.pendingEvents.clear();
    // A plain list isn't aborted: the engine would make all of it anyway. The next load waits for its end, and its
    // result is dropped.
    if (load && load.strategy !== "legacy") load.controller.abort(new SupersededError());
    if (getHistoryWindowState(directory, sessionID).loading) updateHistoryWindowState(directory, sessionID, SETTLED);
  }

  const liveLoad = (directory: string, sessionID: string) => {
    const load = active.get(keyOf(directory, sessionID))?.load;
    return load?.isCurrent() && !load.controller.signal.aborted ? load : undefined;
  };

  return {
    get held() {
      return held();
    },
    load,
    async reload(directory, sessionID, isWanted) {
      // Waits for a load that runs already. Its failure goes to the caller that began it.
      await joined.get(latestKey(keyOf(directory, sessionID)))?.load.catch(() => {});
      await load(directory, sessionID, false, isWanted);
    },

    async loadAll(directory, sessionID) {
      const key = keyOf(directory, sessionID);
      const generation = generationOf(key);
      await load(directory, sessionID, false);
      while (generationOf(key) === generation) {
        const before = getHistoryWindowState(directory, sessionID);
        if (!before.hasOlder) return;
        await load(directory, sessionID, true);
        if (generationOf(key) !== generation) return;
        const after = getHistoryWindowState(directory, sessionID);
        const isStuck =
          after.strategy === "cursor"
            ? after.hasOlder && after.nextCursor === before.nextCursor
            : after.loadedCount <= before.loadedCount;
        if (isStuck) return;
      }
    },

    select(directory, sessionID) {
      if (isSelected(directory, sessionID)) return;
      const previous = selected;
      selected = { directory, sessionID };
      queue.select(keyOf(directory, sessionID));
      if (previous) cancel(previous.directory, previous.sessionID);
    },
    isSelected,
    cancel,

    openSessions(directory) {
      const loading = [...active.values()].filter((entry) => entry.directory === directory);
      const hydrated = Object.keys(instanceOf(directory)?.hydrated ?? {});
      return [...new Set([...hydrated, ...loading.map((entry) => entry.sessionID)])];
    },
    isOpen: (directory, sessionID) =>
      Boolean(instanceOf(directory)?.hydrated[sessionID]) || liveLoad(directory, sessionID) !== undefined,

    holdBack(event, sessionID) {
      if (active.size === 0) return false;
      const directory = event.directory ?? "";
      const load = active.get(keyOf(directory, sessionID))?.load;
      if (!load || instanceOf(directory)?.hydrated[sessionID] || !event.payload.type.startsWith("message.")) {
        return false;
      }
      try {
        if (load.isCurrent() && !load.controller.signal.aborted) load.pendingEvents.push(event);
      } catch (error) {
        load.controller.abort(error);
      }
      return true;
    },

    observe({ directory = "", payload }, sessionID) {
      if (active.size === 0) return;
      const load = active.get(keyOf(directory, sessionID))?.load;
      if (load) noteTouched(load, payload.type, payload.properties ?? {});
    },

    dispose() {
      isDisposed = true;
      for (const { load: each } of active.values()) {
        each.controller.abort(abortError("Session history request cancelled"));
      }
      active.clear();
      joined.clear();
      generations.clear();
      queue.dispose();
      selected = undefined;
    },
  };
}

/** The reason of an aborted load: its page isn't needed any more. */
class SupersededError extends Error {
  override readonly name = "AbortError";
  override readonly message = "Session history request superseded";
}

const abortError = (message: string) => new DOMException(message, "AbortError");

function failureText(error: unknown): string {
  if (error instanceof Error && error.message.trim() !== "") return error.message;
  return error ? String(error) : "Failed to load session messages";
}
