import { waitWithAbort } from "@ostrel/protocol/async";
import type { EngineEvent, SessionInfo } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { utf8Length } from "@ostrel/protocol/wire";
import { eventTouches } from "../../runtime/store/eventEffects";
import type { EngineClient } from "../../runtime/wire/engineClient";
import type { EngineFetch, EngineTransport } from "../../runtime/wire/transport";
import { callEngine, EngineError } from "../../util/engineHttp";
import { isEquivalentPath } from "../../util/paths";

/**
 * Many views read the sessions of a workspace, often at the same moment. Here they share one request, and for a short
 * time its answer. Whatever can change a list drops it.
 */

const LIFETIME_MS = 60_000;
const MAX_LISTS = 16;
const MAX_BYTES = 16 * 1024 * 1024;
const MAX_LOADS = 16;

/** One read, past the cache. */
async function fetchDirectorySessions(
  transport: EngineTransport,
  directory: string,
  signal?: AbortSignal,
): Promise<SessionInfo[]> {
  signal?.throwIfAborted();
  const path = `/session?${new URLSearchParams({ directory })}`;
  const sessions = (await callEngine(transport, path, { directory, signal })) ?? [];
  if (!Array.isArray(sessions) || !sessions.every(isSessionRecord)) {
    throw new EngineError("unreadable", "Session metadata response was invalid");
  }
  return sessions.map((session) =>
    session.directory !== directory && isEquivalentPath(session.directory, directory)
      ? { ...session, directory }
      : session,
  );
}

function isSessionRecord(value: unknown): value is SessionInfo {
  if (!isPlainRecord(value)) return false;
  const texts = [value["id"], value["directory"], value["title"]];
  return texts.every((text) => typeof text === "string") && Number.isFinite(asPlainRecord(value["time"])?.["created"]);
}

interface CachedList {
  readonly sessions: readonly SessionInfo[];
  readonly expires: number;
  readonly bytes: number;
}

interface SharedLoad {
  readonly directory: string;
  readonly controller: AbortController;
  readonly result: Promise<SessionInfo[]>;
  /** False once the list may have changed since the engine was asked. */
  isShareable: boolean;
  consumers: number;
}

export interface SharedSessionLists {
  readonly load: EngineClient["listSessions"];
  /** Drops the lists of a folder, or all. */
  drop(directory?: string): void;
  /** Drops what the event can change. */
  noteEvent(event: EngineEvent): void;
  /** Drops all lists around each request that can change one. */
  readonly wrap: (next: EngineFetch) => EngineFetch;
  dispose(): void;
}

export function createSharedSessionLists(transport: EngineTransport, now: () => number = Date.now): SharedSessionLists {
  const cache = new Map<string, CachedList>();
  const loads = new Set<SharedLoad>();
  let bytes = 0;
  let isDisposed = false;

  function forget(directory: string): void {
    bytes -= cache.get(directory)?.bytes ?? 0;
    cache.delete(directory);
  }

  function keep(directory: string, sessions: readonly SessionInfo[]): void {
    const size = utf8Length(JSON.stringify(sessions));
    if (size > MAX_BYTES) return;
    forget(directory);
    for (const [known, { expires }] of cache) {
      if (expires <= now() || cache.size >= MAX_LISTS || bytes + size > MAX_BYTES) forget(known);
    }
    cache.set(directory, { sessions, expires: now() + LIFETIME_MS, bytes: size });
    bytes += size;
  }

  function startLoad(directory: string): SharedLoad {
    const controller = new AbortController();
    const load: SharedLoad = {
      directory,
      controller,
      isShareable: true,
      consumers: 0,
      result: fetchDirectorySessions(transport, directory, controller.signal).then(
        (sessions) => {
          loads.delete(load);
          if (load.isShareable && !isDisposed && !controller.signal.aborted) keep(directory, sessions);
          return sessions;
        },
        (error: unknown) => {
          loads.delete(load);
          throw error;
        },
      ),
    };
    // Those who await `result` get the failure; without them it would be an unhandled rejection.
    load.result.catch(() => {});
    loads.add(load);
    return load;
  }

  async function load(directory: string, signal?: AbortSignal): Promise<SessionInfo[]> {
    if (isDisposed) throw new DOMException("Session metadata owner disposed", "AbortError");
    signal?.throwIfAborted();
    const known = cache.get(directory);
    if (known && known.expires > now()) return structuredClone([...known.sessions]);
    if (known) forget(directory);
    const running = [...loads].find((each) => each.directory === directory && each.isShareable);
    if (!running && loads.size >= MAX_LOADS) return fetchDirectorySessions(transport, directory, signal);
    const shared = running ?? startLoad(directory);
    shared.consumers += 1;
    try {
      return structuredClone(await waitWithAbort(shared.result, signal));
    } finally {
      shared.consumers -= 1;
      if (shared.consumers === 0 && loads.delete(shared)) {
        shared.controller.abort(new DOMException("Session metadata has no consumers", "AbortError"));
      }
    }
  }

  function drop(directory?: string): void {
    const isMeant = (each: string) => directory === undefined || isEquivalentPath(each, directory);
    for (const known of cache.keys()) if (isMeant(known)) forget(known);
    for (const each of loads) if (isMeant(each.directory)) each.isShareable = false;
  }

  return {
    load,
    drop,
    noteEvent(event) {
      const { directory, payload } = event;
      if (payload.type === "provider.updated") drop();
      if (!eventTouches(event, "listing")) return;
      const moved = asPlainRecord(payload.properties?.["info"])?.["directory"];
      if (directory !== undefined) drop(directory);
      if (typeof moved === "string" && moved !== directory) drop(moved);
    },
    wrap: (next) => async (input, init) => {
      if (!changesSessionLists(input, init, transport.baseUrl)) return next(input, init);
      drop();
      try {
        return await next(input, init);
      } finally {
        drop();
      }
    },
    dispose() {
      isDisposed = true;
      cache.clear();
      bytes = 0;
      for (const each of loads)
        each.controller.abort(new DOMException("Session metadata owner disposed", "AbortError"));
      loads.clear();
    },
  };
}

const READING_METHODS: ReadonlySet<string> = new Set(["GET", "HEAD", "OPTIONS"]);

function changesSessionLists(input: string | URL, init: RequestInit | undefined, baseUrl: string): boolean {
  if (READING_METHODS.has((init?.method ?? "GET").toUpperCase())) return false;
  return /\/(?:session|auth|provider)(?:\/|$)/.test(new URL(input, baseUrl).pathname);
}
