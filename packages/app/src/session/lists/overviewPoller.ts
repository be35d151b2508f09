import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent, PermissionRequest, QuestionRecord, SessionStatus } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { useEffect, useMemo, useState } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { eventTouches, sessionOfEvent } from "../../runtime/store/eventEffects";
import { useSameWhileEqual } from "../../ui/useKeyed";
import { callEngine } from "../../util/engineHttp";
import {
  applyOverviewEvent,
  isAtWork,
  isRequest,
  isSessionStatus,
  type OverviewMetadata,
  onOverviewEvent,
} from "./overviewEvents";

const CYCLE_PAUSE_MS = 15_000;
const WORKERS = 2;
const REQUEST_TIMEOUT_MS = 15_000;
const EXPIRY_MS = 30_000;
const SETTLED_AGE_MS = 24 * 60 * 60 * 1000;
const MAX_SETTLED = 500;

export type OverviewSnapshots = ReadonlyMap<string, OverviewMetadata>;

/** The latest overview. The poller starts anew with each change of the projects, and goes on with this one. */
const lastKnown = new WeakMap<EngineRuntime, OverviewSnapshots>();

function knownOverview(runtime: EngineRuntime, directories: readonly string[], now: number): OverviewSnapshots {
  const known = lastKnown.get(runtime) ?? [];
  const isFresh = ({ observedAt }: OverviewMetadata) => now - observedAt < EXPIRY_MS;
  return new Map([...known].filter(([directory, metadata]) => directories.includes(directory) && isFresh(metadata)));
}

/** Keeps the overview of these projects fresh; returns the function that ends it. */
export function startOverviewPoller(
  runtime: EngineRuntime,
  directories: readonly string[],
  onChange: (snapshots: OverviewSnapshots) => void,
  timers: Timers = systemTimers,
): () => void {
  const polled = new Set(directories);
  const controller = new AbortController();
  const expiries = new Map<string, () => void>();
  /** Events of a project that is being read just now: its answer may be older. */
  const buffers = new Map<string, { readonly event: EngineEvent; readonly at: number }[]>();
  let snapshots = knownOverview(runtime, directories, timers.now());
  for (const [directory, { observedAt }] of snapshots) expireAt(directory, observedAt + EXPIRY_MS);
  let stopCycle = () => {};

  function expireAt(directory: string, time: number): void {
    expiries.get(directory)?.();
    expiries.set(
      directory,
      timers.after(time - timers.now(), () => commit(directory, undefined)),
    );
  }

  function commit(directory: string, next: OverviewMetadata | undefined, deleted: readonly string[] = []): void {
    const previous = snapshots.get(directory);
    if (!next && !previous) return;
    const changed = new Map(snapshots);
    if (next) changed.set(directory, { ...next, settledAt: mergeSettled(previous, next, deleted, timers.now()) });
    else changed.delete(directory);
    snapshots = changed;
    lastKnown.set(runtime, snapshots);
    onChange(snapshots);
  }

  async function readDirectory(directory: string): Promise<void> {
    const buffer: { event: EngineEvent; at: number }[] = [];
    buffers.set(directory, buffer);
    try {
      const options = { directory, signal: controller.signal, timeoutMs: REQUEST_TIMEOUT_MS };
      const read = (path: string) => callEngine(runtime.transport, path, options);
      const statuses = await read("/session/status");
      const permissions = await read("/permission");
      const questions = await read("/question");
      if (controller.signal.aborted) return;
      if (!isStatusList(statuses) || !isRequestList<PermissionRequest>(permissions)) throw invalidMetadata();
      if (!isRequestList<QuestionRecord>(questions)) throw invalidMetadata();
      let metadata: OverviewMetadata = { statuses, permissions, questions, observedAt: timers.now(), settledAt: {} };
      for (const { event, at } of buffer) metadata = applyOverviewEvent(metadata, event, at);
      const deleted = buffer.flatMap(({ event }) => deletedBy(event));
      commit(directory, metadata, deleted);
      expireAt(directory, metadata.observedAt + EXPIRY_MS);
    } catch {
      // An old overview may be wrong by now, so it is dropped. The next round tries again.
      if (!controller.signal.aborted) commit(directory, undefined);
    } finally {
      buffers.delete(directory);
    }
  }

  async function cycle(): Promise<void> {
    const waiting = [...polled];
    const work = async () => {
      for (let next = waiting.shift(); next !== undefined && !controller.signal.aborted; next = waiting.shift()) {
        await readDirectory(next);
      }
    };
    await Promise.all(Array.from({ length: WORKERS }, work));
    if (!controller.signal.aborted) stopCycle = timers.after(CYCLE_PAUSE_MS, () => void cycle());
  }

  const stopEvents = onOverviewEvent(runtime, (event) => {
    const { directory = "" } = event;
    if (!polled.has(directory) || !eventTouches(event, "overview")) return;
    const at = timers.now();
    buffers.get(directory)?.push({ event, at });
    const known = snapshots.get(directory);
    if (known) commit(directory, applyOverviewEvent(known, event, at), deletedBy(event));
  });
  void cycle();

  return () => {
    controller.abort(new DOMException("Overview poller stopped", "AbortError"));
    stopCycle();
    stopEvents();
    for (const stop of expiries.values()) stop();
    buffers.clear();
  };
}

const invalidMetadata = () => new Error("Invalid overview metadata");

function isStatusList(value: unknown): value is Record<string, SessionStatus> {
  return isPlainRecord(value) && Object.values(value).every(isSessionStatus);
}

function isRequestList<T extends PermissionRequest | QuestionRecord>(value: unknown): value is T[] {
  return Array.isArray(value) && value.every((request) => isRequest<T>(request));
}

function deletedBy(event: EngineEvent): string[] {
  const id = event.payload.type === "session.deleted" ? sessionOfEvent(event) : undefined;
  return id === undefined ? [] : [id];
}

/** Notes sessions that are idle now and weren't before, unless an event has already said when that happened. */
function mergeSettled(
  previous: OverviewMetadata | undefined,
  next: OverviewMetadata,
  deleted: readonly string[],
  now: number,
): OverviewMetadata["settledAt"] {
  const settled = new Map<string, number>();
  for (const [id, at] of [...Object.entries(previous?.settledAt ?? {}), ...Object.entries(next.settledAt)]) {
    if (at !== undefined) settled.set(id, at);
  }
  for (const [id, status] of Object.entries(previous?.statuses ?? {})) {
    // The engine may leave idle sessions out.
    const isIdle = !isAtWork(next.statuses[id]);
    const isNoted = previous?.settledAt[id] !== undefined || next.settledAt[id] !== undefined;
    if (isAtWork(status) && isIdle && !isNoted) settled.set(id, now);
  }
  for (const id of deleted) settled.delete(id);
  const fresh = [...settled].filter(([, at]) => now - at < SETTLED_AGE_MS).sort((a, b) => b[1] - a[1]);
  return Object.fromEntries(fresh.slice(0, MAX_SETTLED));
}

const NO_SNAPSHOTS: OverviewSnapshots = new Map();

/** By project; a project without a fresh answer is missing. A new revision reads all again. */
export function useSessionOverviewSnapshots(
  runtime: EngineRuntime,
  directories: readonly string[],
  enabled: boolean,
  revision = 0,
): OverviewSnapshots {
  const wanted = useSameWhileEqual(directories);
  const subject = useMemo(() => ({ runtime, wanted, revision }), [runtime, wanted, revision]);
  const known = useMemo(() => knownOverview(subject.runtime, subject.wanted, Date.now()), [subject]);
  const [latest, setLatest] = useState<{ readonly subject: object; readonly snapshots: OverviewSnapshots }>();
  useEffect(() => {
    if (!enabled) return;
    return startOverviewPoller(subject.runtime, subject.wanted, (snapshots) => setLatest({ subject, snapshots }));
  }, [subject, enabled]);
  if (!enabled) return NO_SNAPSHOTS;
  return latest?.subject === subject ? latest.snapshots : known;
}
