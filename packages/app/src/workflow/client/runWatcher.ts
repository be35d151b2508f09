import { abortableWait, type Timers } from "@ostrel/protocol/async";
import type { WorkflowClientErrorDetail } from "@ostrel/protocol/workflow";
import { type WorkflowHttpClient, workflowAbortError } from "./http";
import { isEndedRun, isIncompatibleRun, isWantedRun, type RunEntries, type RunEntry } from "./runEntries";

const RETRY_MAX_MS = 8000;
/** A window has six connections to the engine, for its requests too. Further runs are asked for now and then. */
const MAX_STREAMS = 3;
const POLL_MS = 2000;
/** Asking again would give the same answer. */
const FINAL_STATUSES: ReadonlySet<number | undefined> = new Set([400, 401, 403, 404]);

export interface RunWatcherParts {
  readonly http: Pick<WorkflowHttpClient, "get" | "events">;
  readonly runs: RunEntries;
  readonly timers: Timers;
  /** A stream that is silent for so long is given up. */
  readonly silenceMs: number;
  /** A connection that held for so long counts as a good one. */
  readonly stableMs: number;
  readonly reconnectLimit: number;
  readonly retryMs: number;
}

/** Follows the events of a run until it has ended or nobody wants it; a run has one watcher at most. */
export function createRunWatcher(parts: RunWatcherParts): (entry: RunEntry) => void {
  const { http, runs, timers, silenceMs, stableMs, reconnectLimit, retryMs } = parts;
  let openStreams = 0;

  /** Reads the stream until it ends. Tells through `onFirstEvent` that the connection works. */
  async function followStream(entry: RunEntry, signal: AbortSignal, onFirstEvent: () => void): Promise<void> {
    const { directory, runID } = entry;
    const stream = new AbortController();
    let stopSilence = () => {};
    const expectEvent = () => {
      stopSilence();
      stopSilence = timers.after(silenceMs, () => stream.abort(workflowAbortError()));
    };
    openStreams += 1;
    try {
      expectEvent();
      const events = http.events(directory, runID, entry.state.revision, AbortSignal.any([signal, stream.signal]));
      for await (const event of events) {
        onFirstEvent();
        expectEvent();
        await runs.applyStreamEvent(entry, event, signal);
        if (isEndedRun(entry) || isIncompatibleRun(entry)) return;
      }
    } finally {
      openStreams -= 1;
      stopSilence();
      stream.abort(workflowAbortError());
    }
  }

  async function readRun(entry: RunEntry, signal: AbortSignal): Promise<void> {
    const run = await http.get(entry.directory, entry.runID, signal);
    signal.throwIfAborted();
    runs.applySnapshot(entry, run);
  }

  async function connect(entry: RunEntry, signal: AbortSignal, onFirstEvent: () => void): Promise<void> {
    runs.publish(entry, { connection: "connecting", error: undefined });
    if (!entry.state.snapshot || entry.needsSnapshot) await readRun(entry, signal);
    await runs.catchUp(entry, signal);
    while (openStreams >= MAX_STREAMS && !isEndedRun(entry)) {
      await readRun(entry, signal);
      onFirstEvent();
      await abortableWait(POLL_MS, signal, timers);
    }
    if (!isEndedRun(entry)) await followStream(entry, signal, onFirstEvent);
  }

  async function watch(entry: RunEntry, signal: AbortSignal): Promise<void> {
    const isOver = () => signal.aborted || !isWantedRun(entry) || isIncompatibleRun(entry);
    let failures = 0;
    let lastError: WorkflowClientErrorDetail | undefined;
    while (!isOver()) {
      let firstEventAt: number | undefined;
      try {
        await connect(entry, signal, () => {
          firstEventAt ??= timers.now();
        });
      } catch (error) {
        if (signal.aborted) return;
        lastError = runs.recordError(entry, error);
        const { kind, status } = lastError;
        if (kind === "incompatible" || (kind === "http" && FINAL_STATUSES.has(status))) return;
        if (kind === "http" && status === 409) entry.needsSnapshot = true;
      }
      if (isOver() || isEndedRun(entry)) return;
      if (firstEventAt !== undefined && timers.now() - firstEventAt >= stableMs) failures = 0;
      failures += 1;
      if (failures >= reconnectLimit) {
        runs.publish(entry, { connection: "sync-failed", error: describeGivingUp(failures, lastError) });
        return;
      }
      runs.publish(entry, { connection: "disconnected" });
      try {
        await abortableWait(Math.min(retryMs * 2 ** (failures - 1), RETRY_MAX_MS), signal, timers);
      } catch {
        // Stopped while it waited.
        return;
      }
    }
  }

  return (entry) => {
    if (!isWantedRun(entry) || entry.watcher || isIncompatibleRun(entry) || !runs.isCurrent(entry)) return;
    const watcher = new AbortController();
    entry.watcher = watcher;
    void watch(entry, AbortSignal.any([watcher.signal, entry.controller.signal])).finally(() => {
      if (entry.watcher === watcher) entry.watcher = undefined;
    });
  };
}

function describeGivingUp(count: number, last: WorkflowClientErrorDetail | undefined): WorkflowClientErrorDetail {
  const stopped = `Live updates stopped after ${count} reconnect attempts.`;
  return {
    kind: last?.kind ?? "network",
    message: last ? `${stopped} ${last.message}` : stopped,
    ...(last?.status !== undefined && { status: last.status }),
  };
}
