import { createEmitter, type Emitter, LimitedMap } from "@ostrel/protocol/collections";
import { useCallback, useSyncExternalStore } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { WorkflowSessionState, WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import { currentRuntimeEvent } from "../../runtime/revision/revisionTracker";
import { isStreamingDeltaEvent } from "../../runtime/store/eventEffects";
import { countQueuedWork, hasQueueFailure, sendQueue } from "../../state/sendQueue";
import type { BackgroundTaskRegistry } from "../../thread/models/tasks/registry";
import { createFrameCoalescer } from "../../util/frames";
import { storedSessionKey } from "../../util/ids";
import { findSession } from "../lists/metadataIndex";
import { getAttentionStore } from "./attentionStore";
import {
  isBackgroundTaskWithdrawn,
  readBackgroundTaskPresentations,
  subscribeBackgroundTaskPresentations,
} from "./withdrawnTasks";
import { sessionWorkflowState, workflowRunsOfSession } from "./workflowState";
import { NO_SESSION_WORK, type SessionWorkSnapshot } from "./workPartition";

/**
 * What is known of each session without its messages: background tasks, workflow runs, queued prompts, unread outcomes.
 */

const MAX_SNAPSHOTS = 4096;

interface CachedWork {
  readonly value: SessionWorkSnapshot;
  readonly activity: WorkspaceWorkflowActivity;
  readonly session: WorkflowSessionState;
}

/** The sessions of a workspace that have tasks, runs or queued prompts. Most have none: they share `others`. */
interface WorkIndex {
  readonly version: number;
  readonly activity: WorkspaceWorkflowActivity;
  readonly sessionIDs: ReadonlySet<string>;
  readonly others: SessionWorkSnapshot;
}

interface SessionWorkTracker {
  readonly registry: BackgroundTaskRegistry;
  readonly changes: Emitter<void>;
  /** Good for one version of the store. */
  readonly cache: Map<string, CachedWork>;
  /** By workspace. */
  readonly indexes: Map<string, WorkIndex>;
  storeVersion: number;
  version: number;
}

const trackers = new WeakMap<EngineRuntime, SessionWorkTracker>();

/** `onChange` runs at most once for each display frame. Returns the function that ends it. */
export function installSessionWorkSnapshots(
  runtime: EngineRuntime,
  registry: BackgroundTaskRegistry,
  onChange: () => void,
): () => void {
  const { store, workflows } = runtime;
  const tracker: SessionWorkTracker = {
    registry,
    changes: createEmitter(),
    cache: new LimitedMap(MAX_SNAPSHOTS),
    indexes: new Map(),
    storeVersion: -1,
    version: 0,
  };
  trackers.set(runtime, tracker);
  const frames = createFrameCoalescer(onChange);
  const feed = createWorkflowFeed(runtime);
  let isDisposed = false;

  function bump(): void {
    if (isDisposed) return;
    tracker.version += 1;
    tracker.cache.clear();
    tracker.changes.emit();
    frames.request();
  }

  const stops = [
    subscribeBackgroundTaskPresentations(bump),
    registry.subscribe(bump),
    sendQueue.subscribe(bump),
    getAttentionStore(runtime)?.subscribe(bump),
    workflows.subscribe(bump),
    workflows.subscribeActivity(() => {
      feed.update();
      bump();
    }),
    store.subscribe(() => {
      if (!isStreamingDeltaEvent(currentRuntimeEvent(runtime))) feed.update();
    }),
  ];
  feed.update();
  queueMicrotask(bump);

  return () => {
    isDisposed = true;
    for (const stop of stops) stop?.();
    frames.dispose();
    feed.dispose();
    tracker.cache.clear();
    if (trackers.get(runtime) === tracker) trackers.delete(runtime);
  };
}

/**
 * Keeps the runs loaded on which states depend: the summary of every workspace, and the runs themselves of sessions
 * with a failure, since a failure in a new attempt counts as another one.
 */
function createWorkflowFeed({ store, workflows }: EngineRuntime) {
  const workspaces = new Map<string, () => void>();
  const sessions = new Map<string, { readonly release: () => void; seen: string }>();

  function followFailures(directory: string, wanted: Set<string>): void {
    const activity = workflows.getWorkspaceSnapshot(directory);
    const instance = store.get().instances[directory];
    const failed = new Set(activity.runs.flatMap((run) => (run.status === "failed" ? run.sessionID : [])));
    for (const sessionID of failed) {
      const session = findSession(instance, sessionID);
      if (session?.directory !== directory || session.time.archived !== undefined) continue;
      const key = storedSessionKey(directory, sessionID);
      wanted.add(key);
      const followed = sessions.get(key) ?? { release: workflows.acquireSession(directory, sessionID), seen: "" };
      sessions.set(key, followed);
      const seen = JSON.stringify(workflowRunsOfSession(activity, sessionID).map(({ id, revision }) => [id, revision]));
      if (seen === followed.seen || activity.status !== "ready") continue;
      followed.seen = seen;
      // The controller keeps the failure with the session.
      workflows.refreshSession(directory, sessionID).catch(() => {});
    }
  }

  return {
    update(): void {
      const directories = new Set(Object.keys(store.get().instances));
      for (const directory of directories) {
        if (!workspaces.has(directory)) workspaces.set(directory, workflows.acquireWorkspace(directory));
      }
      for (const [directory, release] of workspaces) {
        if (directories.has(directory)) continue;
        workspaces.delete(directory);
        release();
      }
      const wanted = new Set<string>();
      for (const directory of directories) followFailures(directory, wanted);
      for (const [key, { release }] of sessions) {
        if (wanted.has(key)) continue;
        sessions.delete(key);
        release();
      }
    },
    dispose(): void {
      for (const release of workspaces.values()) release();
      for (const { release } of sessions.values()) release();
      workspaces.clear();
      sessions.clear();
    },
  };
}

const UNKNOWN_WORKFLOW: SessionWorkSnapshot = Object.freeze({ ...NO_SESSION_WORK, workflow: "unknown" });

function workIndexOf(
  { registry, version, indexes }: SessionWorkTracker,
  directory: string,
  activity: WorkspaceWorkflowActivity,
): WorkIndex {
  const known = indexes.get(directory);
  if (known?.version === version && known.activity === activity) return known;
  const queued = sendQueue.getSnapshot().filter((entry) => entry.directory === directory);
  const index: WorkIndex = {
    version,
    activity,
    sessionIDs: new Set([
      ...registry.list(directory).flatMap(({ parentSessionId }) => parentSessionId ?? []),
      ...activity.runs.map((run) => run.sessionID),
      ...queued.flatMap(({ sessionID }) => sessionID ?? []),
    ]),
    others: sessionWorkflowState(activity, undefined, "") === undefined ? NO_SESSION_WORK : UNKNOWN_WORKFLOW,
  };
  indexes.set(directory, index);
  return index;
}

export function getSessionWorkSnapshot(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
): SessionWorkSnapshot {
  const work = getTrackedWork(runtime, directory, sessionID);
  const unreadOutcome = getAttentionStore(runtime)?.unreadOutcome(directory, sessionID);
  return unreadOutcome ? { ...work, unreadOutcome } : work;
}

function getTrackedWork(runtime: EngineRuntime, directory: string, sessionID: string): SessionWorkSnapshot {
  const { store, workflows } = runtime;
  const tracker = trackers.get(runtime);
  const activity = workflows.getWorkspaceSnapshot(directory);
  const index = tracker && workIndexOf(tracker, directory, activity);
  const isListed = index === undefined || index.sessionIDs.has(sessionID);
  // If the workspace's list of runs isn't complete, the session's own list may hold more.
  if (!isListed && index.others === NO_SESSION_WORK) return NO_SESSION_WORK;
  const session = workflows.getSessionSnapshot(directory, sessionID);
  if (!isListed && session.runs.length === 0) return index.others;
  const key = storedSessionKey(directory, sessionID);
  if (tracker && tracker.storeVersion !== store.version) {
    tracker.cache.clear();
    tracker.storeVersion = store.version;
  }
  const known = tracker?.cache.get(key);
  if (known?.activity === activity && known.session === session) return known.value;

  const trackerVersion = tracker?.version;
  const value = readSessionWork(runtime, tracker, directory, sessionID, activity, session);
  const isCurrent = tracker?.storeVersion === store.version && tracker.version === trackerVersion;
  const isStable = Object.isFrozen(activity) && Object.isFrozen(session);
  if (tracker && isCurrent && isStable) tracker.cache.set(key, { value, activity, session });
  return value;
}

function readSessionWork(
  runtime: EngineRuntime,
  tracker: SessionWorkTracker | undefined,
  directory: string,
  sessionID: string,
  activity: WorkspaceWorkflowActivity,
  session: WorkflowSessionState,
): SessionWorkSnapshot {
  const tasks = (sessionID && tracker?.registry.list(directory, sessionID)) || [];
  const markers = tasks.length > 0 ? readBackgroundTaskPresentations() : [];
  const listed = new Map(workflowRunsOfSession(activity, sessionID).map(({ id, revision }) => [id, revision]));
  const runs = session.runs.map(
    (run) => runtime.workflows.getRunSnapshot(directory, sessionID, run.id).snapshot ?? run,
  );
  const entries = sendQueue.entriesOf(directory, sessionID);
  const queueCount = countQueuedWork(entries);
  return {
    backgroundTasks: tasks.filter((task) => !isBackgroundTaskWithdrawn(task, markers)),
    workflowRunIDs: [...listed.keys()],
    // The list knows a newer version of the other runs, which is being read.
    workflows: runs.filter((run) => run.revision >= (listed.get(run.id) ?? 0)),
    workflow: sessionWorkflowState(activity, runtime.store.get().instances[directory], sessionID),
    queueCount,
    queuePaused: queueCount > 0 && sendQueue.isSessionPaused(directory, sessionID),
    queueFailed: hasQueueFailure(entries),
    queueFailures: entries
      .filter((entry) => entry.state === "failed" && !entry.recoveredAfterRestart)
      .map(({ id, retryGeneration = 0, messageID = null }) => JSON.stringify([id, retryGeneration, messageID])),
  };
}

export function subscribeSessionWork(runtime: EngineRuntime, listener: () => void): () => void {
  return trackers.get(runtime)?.changes.on(listener) ?? (() => {});
}

/** Rises whenever the work of any session has changed. */
export function sessionWorkVersion(runtime: EngineRuntime): number | undefined {
  return trackers.get(runtime)?.version;
}

export function useSessionWorkVersion(runtime: EngineRuntime): number {
  return useSyncExternalStore(
    useCallback((listener: () => void) => subscribeSessionWork(runtime, listener), [runtime]),
    () => sessionWorkVersion(runtime) ?? 0,
  );
}
