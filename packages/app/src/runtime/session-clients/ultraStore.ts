import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter, createLruCache } from "@ostrel/protocol/collections";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { createRetryTimer } from "../../util/retryTimer";
import type { EngineStreamState } from "../wire/eventStream";
import type { EngineTransport } from "../wire/transport";
import { createUltraExchange, type UltraReply, UltraUnsupportedError } from "./ultraRequests";

const REQUEST_TIMEOUT_MS = 15_000;
const MAX_INACTIVE_ENTRIES = 64;
const KNOWN_SESSIONS = 256;

interface UltraSnapshot {
  /** Missing while unknown. */
  readonly enabled?: boolean;
  readonly status: "idle" | "loading" | "ready" | "error" | "unsupported";
  /** A change is under way somewhere in this session's tree. */
  readonly pending: boolean;
  /** May be out of date. */
  readonly stale: boolean;
  /** The root of the tree, which holds the value. */
  readonly rootSessionID?: string;
  readonly error?: { readonly during: "read" | "change"; readonly cause: unknown };
}

export interface UltraModeStore {
  getSnapshot(directory: string, sessionID: string): UltraSnapshot;
  subscribe(listener: () => void): () => void;
  /** Keeps the session's value loaded until the returned function is called. */
  acquire(directory: string, sessionID: string): () => void;
  load(directory: string, sessionID: string): Promise<UltraSnapshot>;
  set(directory: string, sessionID: string, enabled: boolean): Promise<UltraReply>;
  onEvent(event: EngineEvent): void;
  onConnectionState(state: EngineStreamState): void;
  dispose(): void;
}

export interface UltraStoreOptions {
  readonly requestTimeoutMs?: number;
  /** How many values are kept of sessions that nobody has acquired. */
  readonly maxInactiveEntries?: number;
  readonly timers?: Timers;
}

const ultraCancelled = () => new DOMException("Ultra request cancelled", "AbortError");

const INITIAL: UltraSnapshot = Object.freeze({ status: "idle", pending: false, stale: true });

interface Entry {
  readonly directory: string;
  readonly sessionID: string;
  refs: number;
  queuedReads: number;
  /** Advances with each invalidation: a result of an earlier one is dropped. */
  epoch: number;
  readonly writes: Set<AbortController>;
  load?: { readonly controller: AbortController; readonly operation: Promise<UltraSnapshot> } | undefined;
  snapshot: UltraSnapshot;
}

type Changes = { readonly [K in keyof UltraSnapshot]?: UltraSnapshot[K] | undefined };

/**
 * Ultra mode belongs to a tree of sessions: the engine keeps it on the root and answers for any of them. Changes in one
 * workspace go out one after another.
 */
export function createUltraModeStore(transport: EngineTransport, options: UltraStoreOptions = {}): UltraModeStore {
  const {
    requestTimeoutMs = REQUEST_TIMEOUT_MS,
    maxInactiveEntries = MAX_INACTIVE_ENTRIES,
    timers = systemTimers,
  } = options;
  if (!(Number.isFinite(requestTimeoutMs) && requestTimeoutMs > 0)) {
    throw new RangeError("requestTimeoutMs must be positive");
  }
  if (!(Number.isInteger(maxInactiveEntries) && maxInactiveEntries >= 0)) {
    throw new RangeError("maxInactiveEntries must be nonnegative");
  }
  const exchange = createUltraExchange(transport, requestTimeoutMs);
  const rereads = createRetryTimer(timers);
  const entries = new Map<string, Entry>();
  const changes = createEmitter();
  /** The end of each workspace's writes. */
  const chains = new Map<string, Promise<void>>();
  const sessions = createLruCache<string, { parentID: string | undefined; enabled: boolean; updated: unknown }>({
    entries: KNOWN_SESSIONS,
  });
  let connection: EngineStreamState | undefined;
  let isDisposed = false;

  const keyOf = (directory: string, sessionID: string) => JSON.stringify([directory, sessionID]);
  const isLive = (entry: Entry) => !isDisposed && entries.get(keyOf(entry.directory, entry.sessionID)) === entry;
  const inDirectory = (directory: string) => [...entries.values()].filter((entry) => entry.directory === directory);
  const rootOf = (entry: Entry) => entry.snapshot.rootSessionID ?? entry.sessionID;
  const isRelated = (a: Entry, b: Entry) => a === b || (a.directory === b.directory && rootOf(a) === rootOf(b));
  const isUnread = ({ snapshot }: Entry) => snapshot.status === "error" && snapshot.error?.during === "read";
  const isFailed = ({ snapshot }: Entry) => snapshot.status === "error" || snapshot.status === "unsupported";
  const needsLoad = ({ snapshot }: Entry) => snapshot.stale || snapshot.status !== "ready";

  function change(entry: Entry, fields: Changes): void {
    if (!isLive(entry)) return;
    const merged = Object.entries({ ...entry.snapshot, ...fields }).filter(([, value]) => value !== undefined);
    const next: UltraSnapshot = { ...INITIAL, ...Object.fromEntries(merged) };
    const keys = new Set([...Object.keys(next), ...Object.keys(entry.snapshot)]);
    if ([...keys].every((key) => Reflect.get(next, key) === Reflect.get(entry.snapshot, key))) return;
    entry.snapshot = Object.freeze(next);
    changes.emit();
  }

  function entryOf(directory: string, sessionID: string): Entry {
    if (isDisposed) throw ultraCancelled();
    const key = keyOf(directory, sessionID);
    const known = entries.get(key);
    if (known) return known;
    const entry: Entry = {
      directory,
      sessionID,
      refs: 0,
      queuedReads: 0,
      epoch: 0,
      writes: new Set(),
      snapshot: INITIAL,
    };
    entries.set(key, entry);
    return entry;
  }

  function invalidate(entry: Entry): void {
    entry.epoch += 1;
    const { load: running } = entry;
    entry.load = undefined;
    running?.controller.abort();
    const { status, enabled } = entry.snapshot;
    change(entry, { stale: true, status: status === "loading" ? (enabled === undefined ? "idle" : "ready") : status });
  }

  function updatePending(directory: string): void {
    const all = inDirectory(directory);
    const writing = all.filter((entry) => [...entry.writes].some((write) => !write.signal.aborted));
    for (const entry of all) change(entry, { pending: writing.some((each) => isRelated(each, entry)) });
  }

  function prune(): void {
    const inactive = [...entries].filter(
      ([, { refs, queuedReads, load: running, writes }]) =>
        refs === 0 && queuedReads === 0 && !running && writes.size === 0,
    );
    for (const [key] of inactive.slice(0, Math.max(0, inactive.length - maxInactiveEntries))) entries.delete(key);
  }

  function apply(entry: Entry, reply: UltraReply): void {
    change(entry, { rootSessionID: reply.sessionID });
    const stale = connection !== undefined && connection !== "connected";
    for (const each of inDirectory(entry.directory)) {
      if (!isRelated(each, entry)) continue;
      if (each !== entry) invalidate(each);
      change(each, {
        rootSessionID: reply.sessionID,
        enabled: reply.enabled,
        status: "ready",
        error: undefined,
        stale,
      });
    }
    updatePending(entry.directory);
  }

  function fail(entry: Entry, during: "read" | "change", cause: unknown): void {
    const status = cause instanceof UltraUnsupportedError ? "unsupported" : "error";
    change(entry, { status, error: { during, cause }, stale: true });
    if (entry.refs > 0 && isUnread(entry)) rereads.plan(readFailedAgain);
  }

  function readFailedAgain(): void {
    for (const entry of entries.values()) if (entry.refs > 0 && isUnread(entry)) loadQuietly(entry);
  }

  const loadQuietly = (entry: Entry) => {
    // The failure stands in the snapshot.
    load(entry.directory, entry.sessionID).catch(() => {});
  };

  function reloadHeld(directory?: string, skipFailed = false): void {
    for (const entry of [...entries.values()]) {
      if (entry.refs === 0 || (directory !== undefined && entry.directory !== directory)) continue;
      if (needsLoad(entry) && !(skipFailed && isFailed(entry))) loadQuietly(entry);
    }
  }

  async function load(directory: string, sessionID: string): Promise<UltraSnapshot> {
    const entry = entryOf(directory, sessionID);
    const chain = chains.get(directory);
    if (chain) {
      const { epoch } = entry;
      entry.queuedReads += 1;
      try {
        await chain;
        if (isDisposed || entry.epoch !== epoch) throw ultraCancelled();
        return await load(directory, sessionID);
      } finally {
        entry.queuedReads -= 1;
        prune();
      }
    }
    if (entry.load) return entry.load.operation;
    const controller = new AbortController();
    const running = { controller, operation: read(entry, controller.signal, entry.epoch) };
    entry.load = running;
    try {
      return await running.operation;
    } finally {
      if (entry.load === running) entry.load = undefined;
      prune();
    }
  }

  async function read(entry: Entry, signal: AbortSignal, epoch: number): Promise<UltraSnapshot> {
    // A failure stays on show until the next outcome: with each new attempt the notice would flicker.
    if (!isUnread(entry)) change(entry, { status: "loading", error: undefined });
    try {
      const reply = await exchange(entry.directory, entry.sessionID, signal);
      if (isDisposed || signal.aborted) throw ultraCancelled();
      if (entry.epoch === epoch) apply(entry, reply);
      if (![...entries.values()].some((each) => each.refs > 0 && isUnread(each))) rereads.reset();
      return entry.snapshot;
    } catch (error) {
      const { status, stale } = entry.snapshot;
      // A fresher value came in the meantime.
      if (isLive(entry) && signal.aborted && status === "ready" && !stale) return entry.snapshot;
      if (isLive(entry) && entry.epoch === epoch && !signal.aborted) fail(entry, "read", error);
      throw error;
    }
  }

  async function set(directory: string, sessionID: string, enabled: boolean): Promise<UltraReply> {
    const entry = entryOf(directory, sessionID);
    if (typeof enabled !== "boolean") throw new TypeError("enabled must be boolean");
    const controller = new AbortController();
    const { signal } = controller;
    entry.writes.add(controller);
    for (const each of inDirectory(directory)) invalidate(each);
    change(entry, { error: undefined });
    updatePending(directory);

    const checkLive = () => {
      if (!isLive(entry) || signal.aborted) throw ultraCancelled();
    };
    const write = async () => {
      checkLive();
      const { epoch } = entry;
      try {
        const reply = await exchange(directory, sessionID, signal, enabled);
        checkLive();
        if (entry.epoch === epoch) apply(entry, reply);
        return reply;
      } catch (error) {
        if (isLive(entry) && !signal.aborted && entry.epoch === epoch) fail(entry, "change", error);
        throw error;
      }
    };
    const operation = (chains.get(directory) ?? Promise.resolve()).then(write);
    // The next write waits for the end of this one, whatever its outcome.
    const tail = operation.then(
      () => {},
      () => {},
    );
    chains.set(directory, tail);
    try {
      return await operation;
    } finally {
      entry.writes.delete(controller);
      if (chains.get(directory) === tail) chains.delete(directory);
      updatePending(directory);
      if (!isDisposed && !chains.has(directory)) reloadHeld(directory, true);
      if (isLive(entry) && entry.refs === 0 && entry.snapshot.stale && !isFailed(entry)) loadQuietly(entry);
      prune();
    }
  }

  return {
    getSnapshot: (directory, sessionID) => entries.get(keyOf(directory, sessionID))?.snapshot ?? INITIAL,
    subscribe: (listener) => (isDisposed ? () => {} : changes.on(listener)),
    load,
    set,

    acquire(directory, sessionID) {
      const entry = entryOf(directory, sessionID);
      entry.refs += 1;
      if (entry.snapshot.stale || entry.snapshot.status === "idle") loadQuietly(entry);
      let isHeld = true;
      return () => {
        if (!isHeld) return;
        isHeld = false;
        entry.refs -= 1;
        if (entry.refs > 0 || !isLive(entry)) return;
        invalidate(entry);
        if (entry.writes.size === 0 && entry.queuedReads === 0) entries.delete(keyOf(directory, sessionID));
        updatePending(directory);
        reloadHeld(directory);
        prune();
      };
    },

    onEvent({ directory = "", payload }) {
      if (isDisposed || (payload.type !== "session.updated" && payload.type !== "session.deleted")) return;
      const concerned = inDirectory(directory);
      const info = asPlainRecord(payload.properties?.["info"]);
      const id = info?.["id"];
      if (concerned.length === 0 || !info || typeof id !== "string") return;
      const known = sessions.get(keyOf(directory, id));
      const updated = asPlainRecord(info["time"])?.["updated"];
      if (typeof updated === "number" && typeof known?.updated === "number" && updated < known.updated) return;
      const parentID = typeof info["parentID"] === "string" ? info["parentID"] : undefined;
      const enabled = info["ultraMode"] === true;
      sessions.set(keyOf(directory, id), { parentID, enabled, updated });
      const isDeletion = payload.type === "session.deleted";
      const hasTreeChanged = isDeletion || (known !== undefined && known.parentID !== parentID);

      for (const entry of concerned) {
        const root = entry.snapshot.rootSessionID;
        const isRoot = root === id;
        const isOwn = entry.sessionID === id;
        const mayBelong = root === undefined && (entry.refs > 0 || entry.load !== undefined);
        const mayHaveMoved = (hasTreeChanged || !known) && root !== undefined && root !== entry.sessionID;
        if (!isRoot && !isOwn && !mayBelong && !mayHaveMoved) continue;
        const { pending, stale } = entry.snapshot;
        const confirmsRoot = isRoot && parentID === undefined && entry.snapshot.enabled === enabled;
        const isUnderRoot = parentID === root || (known !== undefined && known.parentID === parentID);
        const confirmsChild = isOwn && root !== undefined && root !== entry.sessionID && isUnderRoot;
        if (!hasTreeChanged && !pending && !stale && (confirmsRoot || confirmsChild)) continue;
        invalidate(entry);
        if (entry.refs > 0) loadQuietly(entry);
      }
    },

    onConnectionState(state) {
      if (isDisposed || state === connection) return;
      connection = state;
      for (const entry of entries.values()) invalidate(entry);
      rereads.reset();
      if (state === "connected") reloadHeld();
    },

    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      rereads.reset();
      changes.clear();
      sessions.clear();
      for (const entry of entries.values()) {
        entry.epoch += 1;
        entry.load?.controller.abort();
        for (const write of entry.writes) write.abort();
      }
    },
  };
}
