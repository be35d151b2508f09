import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { EngineEvent, SessionInfo } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { type EventTouching, eventTouches, sessionOfEvent } from "../../runtime/store/eventEffects";
import type { EngineStreamState } from "../../runtime/wire/eventStream";
import { projectName } from "../../state/workspaces";
import { isEquivalentPath } from "../../util/paths";
import { sessionActivityTime, sessionsInDirectory } from "./activity";
import { notifyOverviewListeners } from "./overviewEvents";

export interface SessionFilter {
  readonly date: "all" | "today" | "7" | "30";
  readonly sort: "activity" | "created";
  readonly direction: "asc" | "desc";
}

export const DEFAULT_SESSION_FILTER: SessionFilter = Object.freeze({
  date: "all",
  sort: "activity",
  direction: "desc",
});

export interface CatalogRow {
  readonly directory: string;
  readonly projectName: string;
  readonly session: SessionInfo;
  readonly activity: number;
}

/** The sessions of many projects, as far as they are loaded. */
export interface SessionCatalogSnapshot {
  /** Sessions without a parent. */
  readonly rows: readonly CatalogRow[];
  /** All sessions, children too, by project. */
  readonly sources: readonly { readonly directory: string; readonly sessions: readonly SessionInfo[] }[];
  readonly directories: readonly string[];
  readonly loading: boolean;
  /** Number of projects whose list is here. */
  readonly loaded: number;
  /** Projects whose first list is being read. */
  readonly awaited: readonly string[];
  /** Projects whose list couldn't be read. */
  readonly errors: readonly string[];
  readonly revision: number;
}

const EMPTY_CATALOG: SessionCatalogSnapshot = Object.freeze({
  rows: [],
  sources: [],
  directories: [],
  loading: false,
  loaded: 0,
  awaited: [],
  errors: [],
  revision: 0,
});

const MAX_LOADS = 2;
const SESSION_LIST_LOAD_TIMEOUT_MS = 30_000;

type SessionEventType = EventTouching<"record">["type"];

export interface SessionCatalogLoader {
  getSnapshot(): SessionCatalogSnapshot;
  subscribe(listener: () => void): () => void;
  isLoaded(directory: string): boolean;
  /** The lists load only while a view is active. The returned function ends that. */
  activate(): () => void;
  pause(): void;
  /** What is here may be old: reads it all again. */
  invalidate(): void;
  setDirectories(directories: readonly string[]): void;
  /** Shows a list that other code has read, until the loader's own one comes. */
  seed(directory: string, sessions: readonly SessionInfo[]): void;
  /** A list that couldn't be read is only read again when forced. */
  ensureLoaded(directories?: readonly string[], force?: boolean): Promise<void>;
  applyEvent(directory: string, type: SessionEventType, info: unknown): void;
  refreshActivities(): void;
}

interface ProjectList {
  sessions: readonly SessionInfo[];
  isLoaded: boolean;
  hasError: boolean;
  flight: Flight | undefined;
  /** What events changed while the list is being read; null for a session that is gone. */
  patches: Map<string, SessionInfo | null>;
  /** Late and repeated events still tell of these. */
  readonly deleted: Set<string>;
}

interface Flight {
  readonly directory: string;
  readonly list: ProjectList;
  readonly controller: AbortController;
  readonly done: Promise<void>;
  readonly settle: () => void;
  isStarted: boolean;
  isSettled: boolean;
  stopTimer: () => void;
}

type ListSessions = (directory: string, signal: AbortSignal) => Promise<readonly SessionInfo[]>;

/** Reads the session lists of all projects, a few at a time, and keeps them in step with the engine's events. */
export function createSessionCatalogLoader(
  listSessions: ListSessions,
  timers: Timers = systemTimers,
): SessionCatalogLoader {
  const changes = createEmitter();
  let lists = new Map<string, ProjectList>();
  let waiting: Flight[] = [];
  let running = 0;
  let consumers = 0;
  let isActive = false;
  let snapshot = EMPTY_CATALOG;

  function publish(): void {
    if (!isActive) return;
    const sources = [...lists].map(([directory, { sessions }]) => ({ directory, sessions }));
    snapshot = Object.freeze({
      rows: sources.flatMap(({ directory, sessions }) => {
        const name = projectName(directory);
        return sessions
          .filter(({ parentID }) => !parentID)
          .map((session) => ({
            directory,
            projectName: name,
            session,
            activity: sessionActivityTime(directory, session),
          }));
      }),
      sources,
      directories: [...lists.keys()],
      loading: [...lists.values()].some(({ flight }) => flight),
      loaded: [...lists.values()].filter(({ isLoaded }) => isLoaded).length,
      awaited: [...lists].filter(([, { flight, isLoaded }]) => flight && !isLoaded).map(([directory]) => directory),
      errors: [...lists].filter(([, { hasError }]) => hasError).map(([directory]) => directory),
      revision: snapshot.revision + 1,
    });
    changes.emit();
  }

  function finish(flight: Flight, result: readonly SessionInfo[] | "error" | "cancelled"): void {
    if (flight.isSettled) return;
    const { directory, list } = flight;
    flight.isSettled = true;
    flight.stopTimer();
    if (flight.isStarted) running -= 1;
    if (lists.get(directory) === list && list.flight === flight) {
      if (typeof result !== "string") {
        const byID = new Map(sessionsInDirectory(result, directory).map((session) => [session.id, copyOf(session)]));
        for (const [id, patch] of list.patches) {
          if (patch) byID.set(id, patch);
          else byID.delete(id);
        }
        list.sessions = [...byID.values()];
        list.isLoaded = true;
      }
      list.hasError = result === "error";
      list.flight = undefined;
      list.patches = new Map();
    }
    flight.settle();
    publish();
    pump();
  }

  function cancel(flight: Flight, isTimeout = false): void {
    if (flight.isSettled) return;
    flight.controller.abort(
      isTimeout
        ? new DOMException("Session metadata request timed out", "TimeoutError")
        : new DOMException("Session metadata request superseded", "AbortError"),
    );
    finish(flight, isTimeout ? "error" : "cancelled");
  }

  function cancelAll(): void {
    const flights = [...lists.values()].flatMap(({ flight }) => flight ?? []);
    waiting = [];
    for (const flight of flights) cancel(flight);
  }

  function pump(): void {
    while (isActive && running < MAX_LOADS) {
      const flight = waiting.shift();
      if (!flight) return;
      if (flight.isSettled) continue;
      if (lists.get(flight.directory) !== flight.list) {
        cancel(flight);
        continue;
      }
      running += 1;
      flight.isStarted = true;
      flight.list.patches = new Map();
      flight.stopTimer = timers.after(SESSION_LIST_LOAD_TIMEOUT_MS, () => cancel(flight, true));
      Promise.resolve()
        .then(() => listSessions(flight.directory, flight.controller.signal))
        .then(
          // What came over the wire may be anything.
          (sessions) => finish(flight, Array.isArray(sessions) ? sessions : "error"),
          () => finish(flight, "error"),
        );
    }
  }

  function load(directory: string, force: boolean): Promise<void> | undefined {
    const list = lists.get(directory);
    if (!list) return undefined;
    if (list.flight) return list.flight.done;
    if (!force && (list.isLoaded || list.hasError)) return undefined;
    let settle = () => {};
    const done = new Promise<void>((resolve) => {
      settle = resolve;
    });
    const controller = new AbortController();
    const flight = { directory, list, controller, done, settle, isStarted: false, isSettled: false, stopTimer() {} };
    list.flight = flight;
    list.hasError = false;
    list.patches = new Map();
    waiting.push(flight);
    return done;
  }

  async function ensureLoaded(directories: readonly string[] = [...lists.keys()], force = false): Promise<void> {
    if (!isActive) return;
    const loads = directories.map((directory) => load(directory, force));
    if (loads.some((each) => each)) publish();
    pump();
    await Promise.all(loads);
  }

  function pause(): void {
    isActive = false;
    cancelAll();
  }

  return {
    getSnapshot: () => snapshot,
    subscribe: changes.on,
    isLoaded: (directory) => lists.get(directory)?.isLoaded ?? false,
    activate() {
      consumers += 1;
      isActive = true;
      publish();
      let isReleased = false;
      return () => {
        if (isReleased) return;
        isReleased = true;
        consumers -= 1;
        if (consumers === 0) pause();
      };
    },
    pause,
    invalidate() {
      cancelAll();
      for (const list of lists.values()) list.isLoaded = false;
      void ensureLoaded(undefined, true);
    },
    setDirectories(directories) {
      const wanted = [...new Set(directories.filter((directory) => directory !== ""))];
      if (JSON.stringify(wanted) === JSON.stringify([...lists.keys()])) return;
      const previous = lists;
      lists = new Map(wanted.map((directory) => [directory, previous.get(directory) ?? createProjectList()]));
      for (const [directory, { flight }] of previous) if (flight && !lists.has(directory)) cancel(flight);
      publish();
    },
    seed(directory, sessions) {
      const list = lists.get(directory);
      if (!list || list.isLoaded || list.flight) return;
      list.sessions = sessionsInDirectory(sessions, directory).map(copyOf);
      list.hasError = false;
      publish();
    },
    ensureLoaded,
    applyEvent(directory, type, info) {
      const list = lists.get(directory);
      if (!list) return;
      const record = type === "session.deleted" ? undefined : readRecord(info);
      const id = type === "session.deleted" ? info : record?.id;
      if (typeof id !== "string") return;
      if (type === "session.deleted") list.deleted.add(id);
      else if (list.deleted.has(id)) return;
      // A session that moved away is gone from this project.
      const next = record && isEquivalentPath(record.directory, directory) ? copyOf({ ...record, directory }) : null;
      // The answer of a running read may be older than this event.
      if (list.flight) list.patches.set(id, next);
      const isKnown = list.sessions.some((session) => session.id === id);
      if (isKnown) list.sessions = list.sessions.flatMap((session) => (session.id === id ? (next ?? []) : session));
      else if (next) list.sessions = [...list.sessions, next];
      publish();
    },
    refreshActivities: publish,
  };
}

function createProjectList(): ProjectList {
  return { sessions: [], isLoaded: false, hasError: false, flight: undefined, patches: new Map(), deleted: new Set() };
}

function copyOf(session: SessionInfo): SessionInfo {
  return { ...session, time: { ...session.time } };
}

function readRecord(info: unknown): SessionInfo | undefined {
  const isRecord = (value: object): value is SessionInfo => "id" in value && "directory" in value;
  const record = asPlainRecord(info);
  return record && typeof record["directory"] === "string" && isRecord(record) ? record : undefined;
}

// One for each runtime

const loaders = new WeakMap<EngineRuntime, SessionCatalogLoader>();

export function getSessionCatalogLoader(runtime: EngineRuntime): SessionCatalogLoader {
  const known = loaders.get(runtime);
  if (known) return known;
  const loader = createSessionCatalogLoader(runtime.api.listSessions);
  loaders.set(runtime, loader);
  return loader;
}

/** Reads the lists ahead of the view that shows them first. */
export async function preloadSessionCatalog(runtime: EngineRuntime, directories: readonly string[]): Promise<void> {
  const loader = getSessionCatalogLoader(runtime);
  const release = loader.activate();
  loader.setDirectories(directories);
  await loader.ensureLoaded();
  release();
}

/** Events may be missing from before the connection. */
export function invalidateCatalogOnConnect(runtime: EngineRuntime, state: EngineStreamState): void {
  if (state === "connected") loaders.get(runtime)?.invalidate();
}

export function disposeSessionCatalogLoader(runtime: EngineRuntime): void {
  loaders.get(runtime)?.pause();
  loaders.delete(runtime);
}

/** Passes an event on to the lists that cover several projects. */
export function routeSessionCatalogEvent(runtime: EngineRuntime, event: EngineEvent): void {
  notifyOverviewListeners(runtime, event);
  const loader = loaders.get(runtime);
  if (!loader) return;
  if (eventTouches(event, "record")) {
    const { type, properties } = event.payload;
    const subject = type === "session.deleted" ? sessionOfEvent(event) : properties?.["info"];
    loader.applyEvent(event.directory ?? "", type, subject);
  }
  const { type } = event.payload;
  // After the other listeners of this event: one of them notes the session's activity.
  if (type === "session.status" || type === "session.idle") queueMicrotask(loader.refreshActivities);
}
