import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import { asPlainRecord } from "@ostrel/protocol/records";
import {
  type WorkflowArtifact,
  WorkflowClientError,
  type WorkflowRun,
  type WorkflowSnapshotEvent,
} from "@ostrel/protocol/workflow";
import { EMPTY_RUN_STATE, EMPTY_SESSION_WORKFLOWS, type WorkflowController } from "../../runtime/core/workflowStates";
import type { EngineStreamState } from "../../runtime/wire/eventStream";
import type { EngineTransport } from "../../runtime/wire/transport";
import { createWorkflowCommands } from "./commands";
import { createWorkflowHttpClient, invalidWorkflowResponse } from "./http";
import { createRunEntries, isWantedRun, type RunEntry } from "./runEntries";
import { createRunWatcher } from "./runWatcher";
import { createSessionEntries } from "./sessionEntries";
import { createWorkflowActivityStore } from "./workspaceActivity";

export interface WorkflowControllerOptions {
  readonly createCommandID?: () => string;
  readonly requestTimeoutMs?: number;
  readonly silenceMs?: number;
  readonly stableMs?: number;
  readonly reconnectLimit?: number;
  readonly retryMs?: number;
  readonly maxCachedRuns?: number;
  readonly maxCachedSessions?: number;
  readonly maxHistoryEvents?: number;
  readonly timers?: Timers;
}

const disposedError = () =>
  new WorkflowClientError({ kind: "disposed", message: "Workflow controller has been disposed." });

/** The page's one source of workflow state: which runs there are, and each run that somebody looks at, live. */
export function createWorkflowController(
  transport: EngineTransport,
  options: WorkflowControllerOptions = {},
): WorkflowController {
  const { timers = systemTimers, silenceMs = 15_000, stableMs = 30_000, retryMs = 1000 } = options;
  const { createCommandID = () => crypto.randomUUID(), requestTimeoutMs } = options;
  const atLeastOne = (value: number | undefined, fallback: number) => Math.max(1, value ?? fallback);
  const reconnectLimit = atLeastOne(options.reconnectLimit, 5);
  const maxCachedRuns = atLeastOne(options.maxCachedRuns, 64);
  const maxCachedSessions = atLeastOne(options.maxCachedSessions, 16);
  const maxHistoryEvents = atLeastOne(options.maxHistoryEvents, 1000);

  const http = createWorkflowHttpClient(transport, {
    timers,
    ...(requestTimeoutMs !== undefined && { requestTimeoutMs }),
  });
  const activity = createWorkflowActivityStore(http, timers);
  const changes = createEmitter();
  const runs = createRunEntries({
    http,
    maxCachedRuns,
    onPublish(entry) {
      sessions.takeRun(entry);
      changes.emit();
    },
  });
  const startWatcher = createRunWatcher({ http, runs, timers, silenceMs, stableMs, reconnectLimit, retryMs });
  const watch = (entry: RunEntry) => {
    if (!isDisposed) startWatcher(entry);
  };
  const sessions = createSessionEntries({
    http,
    runs,
    watch,
    notify: changes.emit,
    maxCachedSessions,
    maxCachedRuns,
  });
  const commands = createWorkflowCommands({ http, runs, refreshRun, createCommandID });
  let connection: EngineStreamState | undefined;
  let isDisposed = false;

  function checkAlive(): void {
    if (isDisposed) throw disposedError();
  }

  function refreshRun(entry: RunEntry): Promise<void> {
    if (entry.state.status === "incompatible") return Promise.resolve();
    if (entry.load) return entry.load.promise;
    const controller = new AbortController();
    const signal = AbortSignal.any([controller.signal, entry.controller.signal]);
    const load = { controller, promise: Promise.resolve() };
    const run = async () => {
      let isLoaded = false;
      try {
        const snapshot = await http.get(entry.directory, entry.runID, signal);
        if (signal.aborted || !runs.isCurrent(entry)) return;
        runs.applySnapshot(entry, snapshot);
        isLoaded = true;
      } catch (error) {
        if (!signal.aborted && runs.isCurrent(entry)) runs.recordError(entry, error);
      } finally {
        if (entry.load === load) entry.load = undefined;
        if (isLoaded) watch(entry);
        runs.evict();
      }
    };
    entry.load = load;
    runs.publish(entry, { status: "loading", error: undefined });
    load.promise = run();
    return load.promise;
  }

  /** Reads something of a run without changing its state; the entry stays as long as that takes. */
  async function readOfRun<T>(
    ids: readonly [directory: string, sessionID: string, runID: string],
    callerSignal: AbortSignal | undefined,
    read: (entry: RunEntry, signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    checkAlive();
    const entry = runs.open(...ids);
    const signal = callerSignal ? AbortSignal.any([callerSignal, entry.controller.signal]) : entry.controller.signal;
    entry.readers += 1;
    try {
      return await read(entry, signal);
    } catch (error) {
      const isIncompatible = error instanceof WorkflowClientError && error.detail.kind === "incompatible";
      if (isIncompatible && !signal.aborted) runs.recordError(entry, error);
      throw error;
    } finally {
      entry.readers -= 1;
      runs.evict();
    }
  }

  async function readHistory(entry: RunEntry, after: number, signal: AbortSignal) {
    const events: WorkflowSnapshotEvent[] = [];
    for (let cursor = after; ; ) {
      const page = await http.history(entry.directory, entry.runID, cursor, signal);
      signal.throwIfAborted();
      const before = events.length;
      for (const event of [...page].sort((a, b) => a.revision - b.revision)) {
        runs.checkOwner(entry, event.snapshot);
        if (event.revision <= cursor || events.length >= maxHistoryEvents) continue;
        events.push(event);
        cursor = event.revision;
      }
      const { headRevision } = entry.state;
      const isAtHead = headRevision > 0 && cursor >= headRevision;
      if (events.length === before || events.length >= maxHistoryEvents || isAtHead) return Object.freeze(events);
    }
  }

  async function readArtifact(entry: RunEntry, artifactID: string, signal: AbortSignal): Promise<WorkflowArtifact> {
    const { directory, runID } = entry;
    // The artifact itself doesn't name its session.
    if (!entry.state.snapshot) runs.checkOwner(entry, await http.get(directory, runID, signal));
    return http.artifact(directory, runID, artifactID, signal);
  }

  function execute(capture: Parameters<WorkflowController["executeCommand"]>[0]): Promise<WorkflowRun> {
    checkAlive();
    return commands.execute(capture);
  }

  return {
    getWorkspaceSnapshot: activity.getSnapshot,
    acquireWorkspace: activity.acquire,
    refreshWorkspace: activity.refresh,
    subscribeActivity: activity.subscribe,
    getSessionSnapshot: (directory, sessionID) =>
      isDisposed ? EMPTY_SESSION_WORKFLOWS : sessions.snapshot(directory, sessionID),
    getRunSnapshot: (...ids) => runs.find(...ids)?.state ?? EMPTY_RUN_STATE,
    subscribe(listener) {
      checkAlive();
      return changes.on(listener);
    },
    acquireSession(directory, sessionID) {
      checkAlive();
      return sessions.acquire(directory, sessionID);
    },
    acquireRun(...ids) {
      checkAlive();
      const entry = runs.open(...ids);
      entry.holders += 1;
      watch(entry);
      let isReleased = false;
      return () => {
        if (isReleased) return;
        isReleased = true;
        entry.holders -= 1;
        if (!isWantedRun(entry) && runs.isCurrent(entry)) runs.stop(entry);
        runs.evict();
      };
    },
    async refreshSession(directory, sessionID) {
      checkAlive();
      await sessions.refresh(directory, sessionID);
    },
    async refreshRun(...ids) {
      checkAlive();
      await refreshRun(runs.open(...ids));
    },
    loadHistory: (directory, sessionID, runID, { after = 0, signal } = {}) =>
      readOfRun([directory, sessionID, runID], signal, async (entry, linked) => {
        if (!Number.isSafeInteger(after) || after < 0) {
          throw invalidWorkflowResponse("Invalid Workflow history cursor.");
        }
        return readHistory(entry, after, linked);
      }),
    loadArtifact: (directory, sessionID, runID, artifactID, { signal } = {}) =>
      readOfRun([directory, sessionID, runID], signal, (entry, linked) => readArtifact(entry, artifactID, linked)),
    captureCommand(...target) {
      checkAlive();
      return commands.capture(...target);
    },
    executeCommand: execute,
    retryCommand: execute,
    onEvent(event) {
      if (isDisposed) return;
      activity.onEvent(event);
      const { directory, payload } = event;
      if (payload.type !== "workflow.started") return;
      const started = asPlainRecord(payload.properties)?.["sessionID"];
      sessions.reload(
        (session) => session.directory === directory && (typeof started !== "string" || session.sessionID === started),
      );
    },
    onConnectionState(state) {
      if (isDisposed || state === connection) return;
      connection = state;
      activity.onConnectionState(state);
      if (state !== "connected") return;
      sessions.reload(() => true);
      for (const entry of runs.all()) watch(entry);
    },
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      activity.dispose();
      changes.clear();
      sessions.clear();
      runs.clear();
    },
  };
}
