import { deepFreeze } from "@ostrel/protocol/records";
import {
  isTerminalWorkflowStatus,
  toWorkflowErrorDetail,
  type WorkflowActivityEvent,
  WorkflowClientError,
  type WorkflowClientErrorDetail,
  type WorkflowNode,
  type WorkflowRun,
  type WorkflowSnapshotEvent,
  type WorkflowStreamEvent,
} from "@ostrel/protocol/workflow";
import { EMPTY_RUN_STATE, type WorkflowCommandCapture, type WorkflowRunState } from "../../runtime/core/workflowStates";
import { invalidWorkflowResponse, type WorkflowHttpClient, workflowAbortError } from "./http";

const MAX_BUFFERED_REVISIONS = 128;
const MAX_HISTORY_PAGES = 64;

/** What the page follows of one run. */
export interface RunEntry {
  readonly directory: string;
  readonly sessionID: string;
  readonly runID: string;
  holders: number;
  /** The run is live, and its session is held. */
  isDiscovered: boolean;
  /** Rises whenever the entry is stopped: what was begun before is void. */
  epoch: number;
  /** Running reads of history and artifacts. */
  readers: number;
  state: WorkflowRunState;
  controller: AbortController;
  /** Revisions that came before the one they follow. */
  readonly buffer: Map<number, WorkflowRun>;
  needsSnapshot: boolean;
  watcher: AbortController | undefined;
  load: { readonly controller: AbortController; promise: Promise<void> } | undefined;
  command: { readonly capture: WorkflowCommandCapture; readonly promise: Promise<WorkflowRun> } | undefined;
}

type RunStateChange = { readonly [K in keyof WorkflowRunState]?: WorkflowRunState[K] | undefined };

export interface RunEntries {
  find(directory: string, sessionID: string, runID: string): RunEntry | undefined;
  /** Makes the entry if there is none, and counts as a use of it. */
  open(directory: string, sessionID: string, runID: string): RunEntry;
  ofSession(directory: string, sessionID: string): readonly RunEntry[];
  all(): readonly RunEntry[];
  isCurrent(entry: RunEntry): boolean;
  publish(entry: RunEntry, change: RunStateChange): void;
  checkOwner(entry: RunEntry, run: WorkflowRun): void;
  applySnapshot(entry: RunEntry, run: WorkflowRun): void;
  applyStreamEvent(entry: RunEntry, event: WorkflowStreamEvent, signal: AbortSignal): Promise<void>;
  catchUp(entry: RunEntry, signal: AbortSignal): Promise<void>;
  recordError(entry: RunEntry, error: unknown): WorkflowClientErrorDetail;
  stop(entry: RunEntry): void;
  evict(): void;
  clear(): void;
}

export interface RunEntriesParts {
  readonly http: Pick<WorkflowHttpClient, "get" | "history">;
  readonly maxCachedRuns: number;
  /** Called after each change, before anybody else hears of it. */
  readonly onPublish: (entry: RunEntry) => void;
}

export const isWantedRun = ({ holders, isDiscovered }: RunEntry): boolean => holders > 0 || isDiscovered;
export const isEndedRun = ({ state }: RunEntry): boolean =>
  state.snapshot !== undefined && isTerminalWorkflowStatus(state.snapshot.status);
export const isIncompatibleRun = ({ state }: RunEntry): boolean => state.connection === "incompatible";

const keyOf = (...ids: readonly string[]) => ids.join("\0");

/** Keeps each run in step with the engine by its revisions: none is left out, and none goes back. */
export function createRunEntries({ http, maxCachedRuns, onPublish }: RunEntriesParts): RunEntries {
  /** The least recently used first. */
  const entries = new Map<string, RunEntry>();
  const find = (directory: string, sessionID: string, runID: string) => entries.get(keyOf(directory, sessionID, runID));
  const isCurrent = (entry: RunEntry) => find(entry.directory, entry.sessionID, entry.runID) === entry;

  function publish(entry: RunEntry, change: RunStateChange): void {
    const fields = Object.entries({ ...entry.state, ...change }).filter(([, value]) => value !== undefined);
    entry.state = deepFreeze({ ...EMPTY_RUN_STATE, ...Object.fromEntries(fields) });
    onPublish(entry);
    if (!isEndedRun(entry) || !entry.isDiscovered) return;
    entry.isDiscovered = false;
    if (!isWantedRun(entry)) stop(entry);
  }

  function checkOwner({ directory, sessionID, runID }: RunEntry, run: WorkflowRun): void {
    if (run.id === runID && run.sessionID === sessionID && run.directory === directory) return;
    throw invalidWorkflowResponse("Workflow snapshot belongs to a different workspace, session, or run.");
  }

  /** Publishes all revisions that follow without a gap, as one change. */
  function drain(entry: RunEntry): void {
    let last: WorkflowRun | undefined;
    let { revision } = entry.state;
    for (let next = entry.buffer.get(revision + 1); next; next = entry.buffer.get(revision + 1)) {
      entry.buffer.delete(next.revision);
      revision = next.revision;
      last = next;
    }
    const { connection, headRevision } = entry.state;
    const isFollowing = connection !== "incompatible" && connection !== "disconnected" && connection !== "idle";
    const isBehind = entry.needsSnapshot || revision < headRevision;
    const next = isFollowing ? (isBehind ? "catching-up" : "synced") : connection;
    if (!last && next === connection) return;
    publish(entry, {
      connection: next,
      ...(last && {
        snapshot: last,
        revision,
        status: "ready",
        error: undefined,
        activities: keepActivities(last, entry.state.activities),
      }),
    });
  }

  function applySnapshot(entry: RunEntry, run: WorkflowRun): void {
    checkOwner(entry, run);
    if (isIncompatibleRun(entry)) return;
    const { revision, headRevision, snapshot, activities } = entry.state;
    if (run.revision < revision) {
      if (entry.needsSnapshot) {
        throw new WorkflowClientError({
          kind: "incompatible",
          message: "Workflow revision moved backwards. Reopen the connection after checking the engine data.",
        });
      }
      publish(entry, { status: "ready", error: undefined });
      return;
    }
    // An equal run keeps its old object, so that a comparison by identity sees no change.
    const taken = snapshot && isSameRun(run, snapshot) ? snapshot : run;
    for (const buffered of entry.buffer.keys()) if (buffered <= run.revision) entry.buffer.delete(buffered);
    entry.needsSnapshot = false;
    publish(entry, {
      snapshot: taken,
      revision: run.revision,
      headRevision: Math.max(headRevision, run.revision),
      status: "ready",
      error: undefined,
      activities: keepActivities(taken, activities),
    });
    drain(entry);
  }

  function applySnapshotEvent(entry: RunEntry, { snapshot, revision }: WorkflowSnapshotEvent): void {
    checkOwner(entry, snapshot);
    if (revision <= entry.state.revision || isIncompatibleRun(entry)) return;
    if (revision > entry.state.headRevision) publish(entry, { headRevision: revision });
    if (entry.needsSnapshot) return;
    if (!entry.buffer.has(revision)) entry.buffer.set(revision, snapshot);
    if (entry.buffer.size > MAX_BUFFERED_REVISIONS) {
      entry.buffer.clear();
      entry.needsSnapshot = true;
    }
    drain(entry);
  }

  async function catchUp(entry: RunEntry, signal: AbortSignal): Promise<void> {
    const { directory, runID } = entry;
    for (let page = 1; !entry.needsSnapshot && entry.state.revision < entry.state.headRevision; page += 1) {
      const { revision } = entry.state;
      const events = await http.history(directory, runID, revision, signal);
      signal.throwIfAborted();
      for (const event of events) applySnapshotEvent(entry, event);
      if (entry.state.revision === revision || page === MAX_HISTORY_PAGES) entry.needsSnapshot = true;
    }
    if (!entry.needsSnapshot) return;
    const run = await http.get(directory, runID, signal);
    signal.throwIfAborted();
    applySnapshot(entry, run);
    if (entry.state.revision < entry.state.headRevision) {
      throw invalidWorkflowResponse("Workflow history is ahead of the available snapshot.");
    }
  }

  async function applyStreamEvent(entry: RunEntry, event: WorkflowStreamEvent, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    if (event.type === undefined) applySnapshotEvent(entry, event);
    else if (event.type === "workflow.activity") {
      if (isNewActivity(entry, event)) {
        publish(entry, { activities: new Map(entry.state.activities).set(event.nodeID, event) });
      }
    } else if (event.type === "workflow.heartbeat") {
      const { headRevision, snapshot, status } = entry.state;
      publish(entry, {
        headRevision: Math.max(headRevision, event.headRevision),
        status: snapshot ? "ready" : status,
        error: undefined,
      });
      drain(entry);
    } else {
      entry.needsSnapshot = true;
      entry.buffer.clear();
    }
    if (!entry.needsSnapshot && entry.state.revision >= entry.state.headRevision) return;
    if (isIncompatibleRun(entry)) return;
    publish(entry, { connection: "catching-up" });
    await catchUp(entry, signal);
  }

  function recordError(entry: RunEntry, error: unknown): WorkflowClientErrorDetail {
    const detail = toWorkflowErrorDetail(error);
    const isIncompatible = detail.kind === "incompatible";
    if (isIncompatible) {
      entry.buffer.clear();
      entry.needsSnapshot = false;
      entry.watcher?.abort(workflowAbortError());
    }
    publish(entry, {
      status: isIncompatible ? "incompatible" : "error",
      connection: isIncompatible ? "incompatible" : "disconnected",
      error: detail,
    });
    return detail;
  }

  function stop(entry: RunEntry): void {
    entry.epoch += 1;
    const stopped = [entry.controller, entry.watcher, entry.load?.controller];
    entry.controller = new AbortController();
    entry.watcher = undefined;
    entry.load = undefined;
    entry.command = undefined;
    entry.buffer.clear();
    for (const controller of stopped) controller?.abort(workflowAbortError());
    const { command } = entry.state;
    const error = { kind: "network", message: "Command result has not been confirmed." } as const;
    publish(entry, {
      connection: isIncompatibleRun(entry) ? "incompatible" : "disconnected",
      command: command.status === "pending" ? { ...command, status: "unknown", error } : command,
    });
  }

  return {
    find,
    isCurrent,
    publish,
    checkOwner,
    applySnapshot,
    applyStreamEvent,
    catchUp,
    recordError,
    stop,
    all: () => [...entries.values()],
    ofSession: (directory, sessionID) =>
      [...entries.values()].filter((entry) => entry.directory === directory && entry.sessionID === sessionID),
    open(directory, sessionID, runID) {
      const key = keyOf(directory, sessionID, runID);
      const entry: RunEntry = entries.get(key) ?? {
        directory,
        sessionID,
        runID,
        holders: 0,
        isDiscovered: false,
        epoch: 0,
        readers: 0,
        state: EMPTY_RUN_STATE,
        controller: new AbortController(),
        buffer: new Map(),
        needsSnapshot: false,
        watcher: undefined,
        load: undefined,
        command: undefined,
      };
      entries.delete(key);
      entries.set(key, entry);
      return entry;
    },
    evict() {
      for (const [key, entry] of entries) {
        if (entries.size <= maxCachedRuns) return;
        const isUsed = isWantedRun(entry) || entry.load || entry.command || entry.readers > 0;
        // An unconfirmed command can only be sent again as it was.
        if (isUsed || entry.state.command.status === "unknown") continue;
        stop(entry);
        entries.delete(key);
      }
    },
    clear() {
      const stopped = [...entries.values()];
      entries.clear();
      for (const { controller, watcher, load } of stopped) {
        for (const each of [controller, watcher, load?.controller]) each?.abort(workflowAbortError());
      }
    },
  };
}

/** Compares what the steps are doing, too: that changes without a new revision. */
function isSameRun(a: WorkflowRun, b: WorkflowRun): boolean {
  const isSameNode = ({ activity }: WorkflowNode, index: number) =>
    activity?.updatedAt === b.nodes[index]?.activity?.updatedAt;
  return a.revision === b.revision && a.nodes.every(isSameNode);
}

type Activities = WorkflowRunState["activities"];

/** The node still runs in that attempt, and the run itself doesn't know anything newer of it. */
function isLiveActivity(run: WorkflowRun, { nodeID, attemptID, version = 0 }: WorkflowActivityEvent): boolean {
  const node = run.nodes.find(({ id }) => id === nodeID);
  const recorded = node?.activity;
  const isRecorded = recorded?.attemptID === attemptID && (recorded?.version ?? 0) >= version;
  return node?.status === "running" && node.attempts.at(-1)?.id === attemptID && !isRecorded;
}

function keepActivities(run: WorkflowRun, activities: Activities): Activities {
  const kept = [...activities].filter(([, activity]) => isLiveActivity(run, activity));
  return kept.length === activities.size ? activities : new Map(kept);
}

function isNewActivity({ runID, state }: RunEntry, event: WorkflowActivityEvent): boolean {
  const known = state.activities.get(event.nodeID);
  const isKnown = known?.attemptID === event.attemptID && (known.version ?? 0) >= (event.version ?? 0);
  return event.runID === runID && state.snapshot !== undefined && isLiveActivity(state.snapshot, event) && !isKnown;
}
