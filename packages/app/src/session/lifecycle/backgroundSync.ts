import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent, SessionStatus } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { sessionOfEvent } from "../../runtime/store/eventEffects";
import type { EngineStreamState } from "../../runtime/wire/eventStream";
import type { BackgroundTaskRegistry } from "../../thread/models/tasks/registry";
import {
  type BackgroundTaskRecord,
  isTerminalTaskStatus,
  isWorkflowBackgroundTask,
} from "../../thread/models/tasks/taskRecord";
import { isAtWork } from "../lists/overviewEvents";

/**
 * Events tell what background tasks do; some get lost. So the list is read anew when a workspace is opened and after a
 * break, single tasks when their result seems to be missing, and running ones when their sessions are idle.
 */

export interface BackgroundTaskSyncOptions {
  readonly registry: BackgroundTaskRegistry;
  readonly canRecoverExecution: () => boolean;
  readonly fetchSnapshot: (directory: string, signal: AbortSignal) => Promise<readonly BackgroundTaskRecord[]>;
  readonly fetchTask: (
    directory: string,
    taskID: string,
    signal: AbortSignal,
  ) => Promise<BackgroundTaskRecord | undefined>;
}

/** Keeps the registry of background tasks in step with the engine, for one workspace at a time. */
export interface BackgroundTaskSync {
  activate(directory: string): void;
  deactivate(directory: string): void;
  afterEvent(event: EngineEvent): void;
  connectionState(state: EngineStreamState, directory: string): void;
  reconcileExecutions(directory: string, statuses: Readonly<Record<string, SessionStatus | undefined>>): void;
  resetExecutionRecovery(directory: string): void;
  dispose(): void;
}

const MAX_SCHEDULED = 32;
const MAX_READS = 4;
const READ_TIMEOUT_MS = 5_000;
const SECOND_READ_MS = 1_000;
const MAX_RECOVERIES = 3;
const RECOVERY_MS = 5_000;

function isLiveBackgroundTask(task: BackgroundTaskRecord): boolean {
  return task.mode !== "foreground" && !isWorkflowBackgroundTask(task) && !isTerminalTaskStatus(task.status);
}

/** The task has ended, or its status isn't known, and its result hasn't been delivered. */
function isUndeliveredBackgroundTask({ status, delivery }: BackgroundTaskRecord): boolean {
  if (status === "unknown") return true;
  return isTerminalTaskStatus(status) && (delivery === undefined || delivery === "pending");
}

function backgroundTaskExecutionFingerprint(task: BackgroundTaskRecord): string {
  return JSON.stringify([
    task.parentSessionId,
    task.sessionId,
    task.startedAt,
    task.status,
    task.updatedAt,
    task.parentMessageID,
    task.parentPartID,
    task.parentCallID,
    task.mode,
  ]);
}

interface TaskRead {
  readonly taskID: string;
  /** The second read of a task whose result was still missing. */
  readonly isSecond: boolean;
  /** The read of a running task whose sessions are idle. */
  readonly isExecution: boolean;
}

/** One workspace's reads. A reset replaces it, so that late answers find nothing to change. */
interface DirectorySync {
  readonly directory: string;
  readonly isRecovering: boolean;
  readonly isReconnecting: boolean;
  readonly controller: AbortController;
  readonly stopTimers: Set<() => void>;
  snapshot?: Promise<void> | undefined;
  refresh?: Promise<void> | undefined;
  readonly waitingParents: Set<string>;
  readonly queue: TaskRead[];
  readonly queuedIDs: Set<string>;
  readonly observedIDs: Set<string>;
  readonly awaitingEnd: Set<string>;
  readonly recoveries: Map<
    string,
    { readonly fingerprint: string; readonly attempts: number; readonly nextAt: number }
  >;
  reads: number;
}

export function createBackgroundTaskSync(
  { registry, canRecoverExecution, fetchSnapshot, fetchTask }: BackgroundTaskSyncOptions,
  timers: Timers = systemTimers,
): BackgroundTaskSync & { sync(directory: string): Promise<void> } {
  const states = new Map<string, DirectorySync>();
  let activeDirectory: string | undefined;
  let isDisposed = false;

  const isCurrent = (state: DirectorySync) => !isDisposed && states.get(state.directory) === state;

  function reset(directory: string, change: Partial<Pick<DirectorySync, "isRecovering" | "isReconnecting">> = {}) {
    const previous = states.get(directory);
    previous?.controller.abort(new DOMException("Background task sync reset", "AbortError"));
    for (const stop of previous?.stopTimers ?? []) stop();
    const state: DirectorySync = {
      directory,
      isRecovering: previous?.isRecovering ?? false,
      isReconnecting: previous?.isReconnecting ?? false,
      ...change,
      controller: new AbortController(),
      stopTimers: new Set(),
      waitingParents: new Set(),
      queue: [],
      queuedIDs: new Set(),
      observedIDs: new Set(),
      awaitingEnd: new Set(),
      recoveries: new Map(),
      reads: 0,
    };
    states.set(directory, state);
    return state;
  }

  /** Runs a read with a time limit. A reset of the workspace ends it, too. */
  async function read<T>(state: DirectorySync, run: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    const limit = new AbortController();
    const stopTimer = timers.after(READ_TIMEOUT_MS, () =>
      limit.abort(new DOMException("Background task read timed out", "TimeoutError")),
    );
    try {
      const result = await run(AbortSignal.any([limit.signal, state.controller.signal]));
      return limit.signal.aborted || !isCurrent(state) ? undefined : result;
    } catch {
      // The next occasion reads again.
      return undefined;
    } finally {
      stopTimer();
    }
  }

  async function readSnapshot(state: DirectorySync): Promise<void> {
    const { directory } = state;
    const ticket = registry.beginSnapshot(directory);
    const records = await read(state, (signal) => fetchSnapshot(directory, signal));
    if (records) registry.applySnapshot(directory, ticket, records);
    else registry.cancelSnapshot(directory, ticket);
  }

  function startSnapshot(state: DirectorySync): Promise<void> {
    const snapshot = readSnapshot(state).finally(() => {
      state.snapshot = undefined;
      scheduleUndelivered(state);
    });
    state.snapshot = snapshot;
    return snapshot;
  }

  const canRead = (state: DirectorySync) =>
    isCurrent(state) && state.isRecovering && !state.isReconnecting && !state.snapshot && !state.refresh;

  function enqueue(state: DirectorySync, taskRead: TaskRead): void {
    state.queue.push(taskRead);
    state.queuedIDs.add(taskRead.taskID);
  }

  function scheduleUndelivered(state: DirectorySync): void {
    if (!canRead(state)) return;
    for (const task of registry.list(state.directory)) {
      const { taskId: taskID, status } = task;
      if (!isUndeliveredBackgroundTask(task) || state.queuedIDs.has(taskID)) continue;
      if (!state.observedIDs.has(taskID)) {
        if (state.observedIDs.size >= MAX_SCHEDULED) continue;
        state.observedIDs.add(taskID);
        enqueue(state, { taskID, isSecond: false, isExecution: false });
      } else if (isTerminalTaskStatus(status) && state.awaitingEnd.delete(taskID)) {
        enqueue(state, { taskID, isSecond: true, isExecution: false });
      }
    }
    pump(state);
  }

  function pump(state: DirectorySync): void {
    while (canRead(state) && state.reads < MAX_READS) {
      const next = state.queue.shift();
      if (!next) return;
      const task = registry.get(next.taskID, state.directory);
      const isWanted =
        task &&
        (next.isExecution ? isLiveBackgroundTask(task) && canRecoverExecution() : isUndeliveredBackgroundTask(task));
      if (!isWanted) {
        state.queuedIDs.delete(next.taskID);
        continue;
      }
      state.reads += 1;
      void readTask(state, next, task).finally(() => {
        state.reads -= 1;
        if (next.isExecution) scheduleUndelivered(state);
        pump(state);
      });
    }
  }

  async function readTask(state: DirectorySync, next: TaskRead, asked: BackgroundTaskRecord): Promise<void> {
    const { directory } = state;
    const { taskID } = next;
    const record = await read(state, (signal) => fetchTask(directory, taskID, signal));
    state.queuedIDs.delete(taskID);
    if (!isCurrent(state)) return;
    const known = registry.get(taskID, directory);
    const hasChanged = known && backgroundTaskExecutionFingerprint(known) !== backgroundTaskExecutionFingerprint(asked);
    const isUsable =
      record?.taskId === taskID &&
      record.directory === directory &&
      !(next.isExecution && hasChanged) &&
      !(known && hasOtherOrigin(known, record));
    if (isUsable) registry.reconcileSnapshot(directory, [record], -1);
    const now = registry.get(taskID, directory);
    if (next.isExecution) {
      if (!isUsable) return;
      if (!now || !isLiveBackgroundTask(now)) state.recoveries.delete(taskID);
      else {
        const fingerprint = backgroundTaskExecutionFingerprint(now);
        state.recoveries.set(taskID, { fingerprint, attempts: 0, nextAt: timers.now() + RECOVERY_MS });
      }
      return;
    }
    if (next.isSecond || !now) return;
    if (now.status === "running" || now.status === "warning") state.awaitingEnd.add(taskID);
    else if (isUndeliveredBackgroundTask(now)) readAgainLater(state, taskID);
  }

  function readAgainLater(state: DirectorySync, taskID: string): void {
    const stop = timers.after(SECOND_READ_MS, () => {
      state.stopTimers.delete(stop);
      if (!isCurrent(state) || !state.isRecovering || state.isReconnecting || state.queuedIDs.has(taskID)) return;
      enqueue(state, { taskID, isSecond: true, isExecution: false });
      pump(state);
    });
    state.stopTimers.add(stop);
  }

  function scheduleRecoveries(state: DirectorySync, isMeant: (task: BackgroundTaskRecord) => boolean): void {
    if (!isCurrent(state) || !state.isRecovering || state.isReconnecting || !canRecoverExecution()) return;
    const now = timers.now();
    const due = registry
      .list(state.directory)
      .filter((task) => isLiveBackgroundTask(task) && task.parentSessionId && task.sessionId && isMeant(task))
      .filter(({ taskId }) => !state.queuedIDs.has(taskId))
      .map((task) => {
        const fingerprint = backgroundTaskExecutionFingerprint(task);
        const known = state.recoveries.get(task.taskId);
        return known?.fingerprint === fingerprint
          ? { taskID: task.taskId, ...known }
          : { taskID: task.taskId, fingerprint, attempts: 0, nextAt: 0 };
      })
      .filter(({ attempts, nextAt }) => attempts < MAX_RECOVERIES && nextAt <= now)
      .sort((a, b) => a.nextAt - b.nextAt);
    for (const { taskID, fingerprint, attempts } of due.slice(0, MAX_SCHEDULED)) {
      const nextAt = now + RECOVERY_MS * 2 ** attempts;
      state.recoveries.set(taskID, { fingerprint, attempts: attempts + 1, nextAt });
      enqueue(state, { taskID, isSecond: false, isExecution: true });
    }
    pump(state);
  }

  /** Reads the list after a session's answer, which may have taken up results whose delivery wasn't reported. */
  function refreshForParent(state: DirectorySync, sessionID: string): void {
    const hasResult = (parentID: string) => registry.list(state.directory, parentID).some(isWaitingResult);
    if (state.isReconnecting || !hasResult(sessionID)) return;
    state.waitingParents.add(sessionID);
    if (state.refresh) return;
    const run = async () => {
      // Sessions that end at the same moment share one read.
      await Promise.resolve();
      await state.snapshot;
      while (isCurrent(state) && state.waitingParents.size > 0) {
        const parents = [...state.waitingParents];
        state.waitingParents.clear();
        if (parents.some(hasResult)) await readSnapshot(state);
      }
    };
    state.refresh = run().finally(() => {
      state.refresh = undefined;
      scheduleUndelivered(state);
    });
  }

  async function sync(directory: string): Promise<void> {
    if (!isDisposed) await startSnapshot(reset(directory));
  }

  const stopRegistry = registry.subscribe(() => {
    const state = states.get(activeDirectory ?? "");
    if (state) scheduleUndelivered(state);
  });

  return {
    sync,
    activate(directory) {
      if (isDisposed) return;
      if (activeDirectory !== undefined && activeDirectory !== directory)
        reset(activeDirectory, { isRecovering: false });
      activeDirectory = directory;
      reset(directory, { isRecovering: true, isReconnecting: false });
      void sync(directory);
    },
    deactivate(directory) {
      if (isDisposed) return;
      reset(directory, { isRecovering: false });
      if (activeDirectory === directory) activeDirectory = undefined;
    },
    afterEvent(event) {
      const state = event.directory ? states.get(event.directory) : undefined;
      const settled = state && settledSession(event);
      if (!settled) return;
      const { sessionID, isFailure } = settled;
      scheduleRecoveries(state, (task) => task.parentSessionId === sessionID || task.sessionId === sessionID);
      if (!isFailure) refreshForParent(state, sessionID);
      scheduleUndelivered(state);
    },
    connectionState(connection, directory) {
      if (isDisposed) return;
      if (connection === "reconnecting") {
        reset(directory, { isReconnecting: true });
        registry.reconnect();
      } else if (connection === "connected" && states.get(directory)?.isReconnecting) {
        reset(directory, { isReconnecting: false });
        void sync(directory);
      }
    },
    reconcileExecutions(directory, statuses) {
      const state = states.get(directory);
      const isIdle = (sessionID: string | undefined) => !isAtWork(statuses[sessionID ?? ""]);
      if (state) scheduleRecoveries(state, (task) => isIdle(task.parentSessionId) && isIdle(task.sessionId));
    },
    resetExecutionRecovery: (directory) => states.get(directory)?.recoveries.clear(),
    dispose() {
      isDisposed = true;
      stopRegistry();
      for (const { controller, stopTimers } of states.values()) {
        controller.abort(new DOMException("Background task sync disposed", "AbortError"));
        for (const stop of stopTimers) stop();
      }
      states.clear();
    },
  };
}

function isWaitingResult(task: BackgroundTaskRecord): boolean {
  return (
    task.status === "completed" &&
    task.mode === "background" &&
    !isWorkflowBackgroundTask(task) &&
    (task.delivery === undefined || task.delivery === "pending")
  );
}

/** The answer is about another run of the task. */
function hasOtherOrigin(known: BackgroundTaskRecord, record: BackgroundTaskRecord): boolean {
  return (["parentSessionId", "sessionId", "startedAt"] as const).some(
    (key) => known[key] !== undefined && record[key] !== undefined && known[key] !== record[key],
  );
}

/** The session whose turn has just ended, if the event says so. */
function settledSession(event: EngineEvent): { readonly sessionID: string; readonly isFailure: boolean } | undefined {
  const { type, properties = {} } = event.payload;
  const info = asPlainRecord(properties["info"]);
  const isIdle =
    type === "session.idle" || (type === "session.status" && asPlainRecord(properties["status"])?.["type"] === "idle");
  const isAnswered =
    type === "message.updated" &&
    info?.["role"] === "assistant" &&
    info["finish"] === "stop" &&
    Number.isFinite(asPlainRecord(info["time"])?.["completed"]);
  if (!isIdle && !isAnswered && type !== "session.error") return undefined;
  const sessionID = sessionOfEvent(event);
  return sessionID !== undefined ? { sessionID, isFailure: type === "session.error" } : undefined;
}
