import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { asPlainRecord, deepFreeze, type PlainRecord } from "@ostrel/protocol/records";
import {
  toWorkflowErrorDetail,
  type WorkflowClientErrorDetail,
  type WorkflowRunSummary,
} from "@ostrel/protocol/workflow";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import type { EngineStreamState } from "../../runtime/wire/eventStream";
import { type WorkflowHttpClient, workflowAbortError } from "./http";

const MAX_WORKSPACES = 16;
const MAX_PAGES = 4;
const DEBOUNCE_MS = 100;
const RETRY_MS = 1000;
const MAX_RETRIES = 3;
const UNSUPPORTED_STATUSES: ReadonlySet<number | undefined> = new Set([404, 405, 501]);

const NOT_LOADED: WorkspaceWorkflowActivity = deepFreeze({ status: "idle", runs: [], truncated: false });

export interface WorkflowActivityStore {
  getSnapshot(directory: string): WorkspaceWorkflowActivity;
  subscribe(listener: () => void): () => void;
  acquire(directory: string): () => void;
  refresh(directory: string): Promise<void>;
  onEvent(event: EngineEvent): void;
  onConnectionState(state: EngineStreamState): void;
  dispose(): void;
}

interface Entry {
  readonly directory: string;
  holders: number;
  state: WorkspaceWorkflowActivity;
  /** The runs have changed since the load under way has begun. */
  isDirty: boolean;
  retries: number;
  mayRetry: boolean;
  load: { readonly controller: AbortController; promise: Promise<void> } | undefined;
  stopDebounce: (() => void) | undefined;
  stopRetry: (() => void) | undefined;
}

/** Which runs each workspace has, without their content: enough for lists and states. */
export function createWorkflowActivityStore(
  http: Pick<WorkflowHttpClient, "activity">,
  timers: Timers = systemTimers,
): WorkflowActivityStore {
  const changes = createEmitter();
  /** The least recently touched first. */
  const entries = new Map<string, Entry>();
  let connection: EngineStreamState | undefined;
  let isDisposed = false;

  const isCurrent = (entry: Entry) => !isDisposed && entries.get(entry.directory) === entry;

  function publish(entry: Entry, next: WorkspaceWorkflowActivity): void {
    if (!isCurrent(entry) || JSON.stringify(entry.state) === JSON.stringify(next)) return;
    entry.state = deepFreeze(next);
    changes.emit();
  }

  const publishLoading = (entry: Entry) => {
    const { runs, truncated } = entry.state;
    publish(entry, { status: "loading", runs, truncated });
  };

  function stop(entry: Entry): void {
    entry.mayRetry = false;
    entry.load?.controller.abort(workflowAbortError());
    entry.load = undefined;
    entry.isDirty = false;
    entry.stopDebounce?.();
    entry.stopRetry?.();
    entry.stopDebounce = undefined;
    entry.stopRetry = undefined;
  }

  function touch(directory: string): Entry {
    const entry: Entry = entries.get(directory) ?? {
      directory,
      holders: 0,
      state: NOT_LOADED,
      isDirty: false,
      retries: 0,
      mayRetry: true,
      load: undefined,
      stopDebounce: undefined,
      stopRetry: undefined,
    };
    entries.delete(directory);
    entries.set(directory, entry);
    for (const other of entries.values()) {
      if (entries.size <= MAX_WORKSPACES) break;
      if (other.holders > 0 || other === entry) continue;
      stop(other);
      entries.delete(other.directory);
    }
    return entry;
  }

  function resetRetries(entry: Entry): void {
    entry.stopRetry?.();
    entry.stopRetry = undefined;
    entry.retries = 0;
    entry.mayRetry = true;
  }

  async function readRuns(entry: Entry, signal: AbortSignal): Promise<Omit<WorkspaceWorkflowActivity, "status">> {
    const runs = new Map<string, WorkflowRunSummary>();
    const cursors = new Set<string>();
    let cursor: string | undefined;
    for (let page = 0; page < MAX_PAGES; page += 1) {
      const answer = await http.activity(entry.directory, cursor, signal);
      signal.throwIfAborted();
      for (const run of answer.runs) {
        const known = runs.get(run.id);
        if (!known || run.revision >= known.revision) runs.set(run.id, run);
      }
      cursor = answer.next;
      if (cursor === undefined) break;
      if (cursors.has(cursor)) throw new Error("Workflow activity cursor did not advance");
      cursors.add(cursor);
    }
    return { runs: [...runs.values()], truncated: cursor !== undefined };
  }

  function fail(entry: Entry, error: unknown): void {
    const detail = toWorkflowErrorDetail(error);
    const isUnsupported = detail.kind === "http" && UNSUPPORTED_STATUSES.has(detail.status);
    const { runs, truncated } = entry.state;
    publish(entry, { status: isUnsupported ? "unsupported" : "error", runs, truncated, error: detail });
    if (!isWorthRetrying(detail) || !entry.mayRetry || entry.isDirty || entry.stopRetry) return;
    if (entry.retries >= MAX_RETRIES) return;
    const delay = RETRY_MS * 2 ** entry.retries;
    entry.retries += 1;
    entry.stopRetry = timers.after(delay, () => {
      entry.stopRetry = undefined;
      if (isCurrent(entry) && entry.mayRetry) void load(entry, true);
    });
  }

  function load(entry: Entry, isRetry = false): Promise<void> {
    if (isDisposed) return Promise.resolve();
    if (!isRetry) resetRetries(entry);
    if (entry.load) {
      entry.isDirty = true;
      return entry.load.promise;
    }
    entry.stopDebounce?.();
    entry.stopDebounce = undefined;
    entry.isDirty = false;
    const controller = new AbortController();
    const { signal } = controller;
    const started = { controller, promise: Promise.resolve() };
    const run = async () => {
      try {
        const answer = await readRuns(entry, signal);
        if (!entry.isDirty) publish(entry, { status: "ready", ...answer });
      } catch (error) {
        if (!signal.aborted && isCurrent(entry)) fail(entry, error);
      } finally {
        const isOwn = entry.load === started;
        if (isOwn) entry.load = undefined;
        if (isOwn && entry.isDirty && !signal.aborted) loadSoon(entry);
      }
    };
    entry.load = started;
    // What is known stays until the answer is there: else the states of all sessions would be uncertain whenever one
    // works.
    if (entry.state.status !== "ready") publishLoading(entry);
    started.promise = run();
    return started.promise;
  }

  /** Waits a moment, since a run reports many changes at once. */
  function loadSoon(entry: Entry): void {
    if (isDisposed || entry.stopDebounce) return;
    entry.stopDebounce = timers.after(DEBOUNCE_MS, () => {
      entry.stopDebounce = undefined;
      void load(entry);
    });
  }

  /** A session whose run isn't known would seem to be done. What the event doesn't tell, the next load does. */
  function addStarted(entry: Entry, { sessionID, runID }: PlainRecord): void {
    const { status, runs, truncated } = entry.state;
    if (status !== "ready" || typeof sessionID !== "string" || typeof runID !== "string") {
      publishLoading(entry);
      return;
    }
    if (runs.some(({ id }) => id === runID)) return;
    const { directory } = entry;
    const now = timers.now();
    const times = { createdAt: now, updatedAt: now };
    const started = { id: runID, sessionID, directory, status: "running", revision: 0, ...times } as const;
    publish(entry, { status, truncated, runs: [...runs, { ...started, pendingDelivery: false, reason: "" }] });
  }

  function noteChange(entry: Entry): void {
    resetRetries(entry);
    if (entry.load) entry.isDirty = true;
    else loadSoon(entry);
  }

  return {
    getSnapshot: (directory) => entries.get(directory)?.state ?? NOT_LOADED,
    subscribe: changes.on,
    refresh: (directory) => (isDisposed ? Promise.resolve() : load(touch(directory))),
    acquire(directory) {
      if (isDisposed) return () => {};
      const entry = touch(directory);
      entry.holders += 1;
      if (entry.holders === 1 && !entry.load) void load(entry);
      let isReleased = false;
      return () => {
        if (isReleased) return;
        isReleased = true;
        entry.holders -= 1;
        if (entry.holders > 0 || !isCurrent(entry)) return;
        stop(entry);
        const { status, runs, truncated } = entry.state;
        if (status === "loading") publish(entry, { status: "idle", runs, truncated });
      };
    },
    onEvent({ directory, payload: { type, properties } }) {
      if (isDisposed || !directory) return;
      if (type === "session.idle") {
        // The turn that took a run's results has ended, and the engine doesn't report that for the run.
        const entry = entries.get(directory);
        const sessionID = asPlainRecord(properties)?.["sessionID"];
        const isAwaited = entry?.state.runs.some((run) => run.pendingDelivery && run.sessionID === sessionID);
        if (entry && isAwaited) noteChange(entry);
      }
      if (type !== "workflow.started" && type !== "workflow.updated") return;
      const entry = touch(directory);
      if (type === "workflow.started") addStarted(entry, asPlainRecord(properties) ?? {});
      noteChange(entry);
    },
    onConnectionState(state) {
      if (isDisposed || state === connection) return;
      connection = state;
      for (const entry of entries.values()) {
        if (state === "reconnecting") publishLoading(entry);
        else if (state === "connected") noteChange(entry);
      }
    },
    dispose() {
      isDisposed = true;
      for (const entry of entries.values()) stop(entry);
      entries.clear();
      changes.clear();
    },
  };
}

function isWorthRetrying({ kind, status = 0 }: WorkflowClientErrorDetail): boolean {
  return kind === "network" || (kind === "http" && (status === 429 || (status >= 500 && status !== 501)));
}
