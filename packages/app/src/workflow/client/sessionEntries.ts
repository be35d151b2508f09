import { deepFreeze } from "@ostrel/protocol/records";
import { isTerminalWorkflowStatus, toWorkflowErrorDetail, type WorkflowRun } from "@ostrel/protocol/workflow";
import { EMPTY_SESSION_WORKFLOWS, type WorkflowSessionState } from "../../runtime/core/workflowStates";
import { directorySessionKey } from "../../util/ids";
import { newestFirst } from "../model/order";
import { invalidWorkflowResponse, type WorkflowHttpClient, workflowAbortError } from "./http";
import { isWantedRun, type RunEntries, type RunEntry } from "./runEntries";

interface SessionEntry {
  readonly directory: string;
  readonly sessionID: string;
  holders: number;
  /** Rises whenever nobody holds the session any more: older answers are void. */
  generation: number;
  state: WorkflowSessionState;
  controller: AbortController;
  load: { readonly controller: AbortController; promise: Promise<void> } | undefined;
  /** Another list was asked for while one was on its way. */
  isDirty: boolean;
}

export interface SessionEntriesParts {
  readonly http: Pick<WorkflowHttpClient, "list" | "sessionExists">;
  readonly runs: RunEntries;
  readonly watch: (entry: RunEntry) => void;
  readonly notify: () => void;
  readonly maxCachedSessions: number;
  readonly maxCachedRuns: number;
}

export interface SessionEntries {
  snapshot(directory: string, sessionID: string): WorkflowSessionState;
  refresh(directory: string, sessionID: string): Promise<void>;
  acquire(directory: string, sessionID: string): () => void;
  /** Reloads the held sessions that fit; a load under way is followed by another one. */
  reload(isMeant: (session: { readonly directory: string; readonly sessionID: string }) => boolean): void;
  /** Puts a run's new snapshot into the list of its session. */
  takeRun(entry: RunEntry): void;
  clear(): void;
}

/** The runs of each session that somebody looks at. Its live runs are followed by themselves. */
export function createSessionEntries(parts: SessionEntriesParts): SessionEntries {
  const { http, runs, watch, notify, maxCachedSessions, maxCachedRuns } = parts;
  /** The least recently used first. */
  const entries = new Map<string, SessionEntry>();
  const isCurrent = (entry: SessionEntry) =>
    entries.get(directorySessionKey(entry.directory, entry.sessionID)) === entry;

  function open(directory: string, sessionID: string): SessionEntry {
    const key = directorySessionKey(directory, sessionID);
    const entry: SessionEntry = entries.get(key) ?? {
      directory,
      sessionID,
      holders: 0,
      generation: 0,
      state: EMPTY_SESSION_WORKFLOWS,
      controller: new AbortController(),
      load: undefined,
      isDirty: false,
    };
    entries.delete(key);
    entries.set(key, entry);
    return entry;
  }

  function publish(entry: SessionEntry, state: WorkflowSessionState): void {
    if (!isCurrent(entry)) return;
    entry.state = deepFreeze(state);
    notify();
  }

  function evict(): void {
    for (const [key, { holders, load, controller }] of entries) {
      if (entries.size <= maxCachedSessions) break;
      if (holders > 0 || load) continue;
      entries.delete(key);
      controller.abort(workflowAbortError());
    }
    runs.evict();
  }

  /** The live runs of a held session are followed, the others no longer. */
  function discover({ directory, sessionID, holders, state }: SessionEntry): void {
    const live = new Set(state.runs.filter(({ status }) => !isTerminalWorkflowStatus(status)).map(({ id }) => id));
    for (const run of runs.ofSession(directory, sessionID)) {
      const wasDiscovered = run.isDiscovered;
      run.isDiscovered = holders > 0 && live.has(run.runID);
      if (isWantedRun(run)) watch(run);
      else if (wasDiscovered) runs.stop(run);
    }
  }

  function readList(entry: SessionEntry, listed: readonly WorkflowRun[]): WorkflowSessionState {
    const { directory, sessionID } = entry;
    if (!listed.every((run) => run.directory === directory && run.sessionID === sessionID)) {
      throw invalidWorkflowResponse("Workflow list belongs to a different workspace or session.");
    }
    const sorted = [...listed].sort(newestFirst);
    const live = sorted.filter(({ status }) => !isTerminalWorkflowStatus(status));
    const ended = sorted.filter(({ status }) => isTerminalWorkflowStatus(status));
    const kept = ended.slice(0, Math.max(0, maxCachedRuns - live.length));
    const taken = [...live, ...kept].map((run) => {
      const known = runs.open(directory, sessionID, run.id);
      runs.applySnapshot(known, run);
      return known.state.snapshot ?? run;
    });
    return { status: "ready", runs: taken, truncated: ended.length - kept.length };
  }

  async function fail(entry: SessionEntry, error: unknown, signal: AbortSignal): Promise<void> {
    const { directory, sessionID } = entry;
    let detail = toWorkflowErrorDetail(error);
    let status: WorkflowSessionState["status"] = detail.kind === "incompatible" ? "incompatible" : "error";
    if (detail.kind === "http" && detail.status === 404) {
      try {
        // The session is there: it is the route that is missing.
        if (await http.sessionExists(directory, sessionID, signal)) status = "unsupported";
      } catch (cause) {
        detail = toWorkflowErrorDetail(cause);
      }
      if (signal.aborted) return;
    }
    const { runs: known, truncated } = entry.state;
    publish(entry, { status, runs: known, truncated, error: detail });
  }

  function refresh(directory: string, sessionID: string): Promise<void> {
    const entry = open(directory, sessionID);
    if (entry.state.status === "incompatible") return Promise.resolve();
    if (entry.load) return entry.load.promise;
    const controller = new AbortController();
    const signal = AbortSignal.any([controller.signal, entry.controller.signal]);
    const { generation } = entry;
    const isWanted = () => !signal.aborted && entry.generation === generation && isCurrent(entry);
    const load = { controller, promise: Promise.resolve() };
    const run = async () => {
      try {
        const listed = await http.list(directory, sessionID, signal);
        if (!isWanted()) return;
        publish(entry, readList(entry, listed));
        discover(entry);
      } catch (error) {
        if (isWanted()) await fail(entry, error, signal);
      } finally {
        if (entry.load === load) entry.load = undefined;
        if (entry.isDirty && entry.holders > 0 && !signal.aborted) {
          entry.isDirty = false;
          void refresh(directory, sessionID);
        }
        evict();
      }
    };
    entry.load = load;
    publish(entry, { status: "loading", runs: entry.state.runs, truncated: entry.state.truncated });
    load.promise = run();
    return load.promise;
  }

  return {
    refresh,
    snapshot: (directory, sessionID) =>
      entries.get(directorySessionKey(directory, sessionID))?.state ?? EMPTY_SESSION_WORKFLOWS,
    acquire(directory, sessionID) {
      const entry = open(directory, sessionID);
      entry.holders += 1;
      if (entry.holders === 1) {
        void refresh(directory, sessionID);
        discover(entry);
      }
      let isReleased = false;
      return () => {
        if (isReleased) return;
        isReleased = true;
        entry.holders -= 1;
        if (entry.holders === 0 && isCurrent(entry)) {
          entry.generation += 1;
          entry.isDirty = false;
          const stopped = [entry.controller, entry.load?.controller];
          entry.controller = new AbortController();
          entry.load = undefined;
          for (const controller of stopped) controller?.abort(workflowAbortError());
          discover(entry);
        }
        evict();
      };
    },
    reload(isMeant) {
      for (const entry of [...entries.values()]) {
        if (entry.holders === 0 || !isMeant(entry)) continue;
        if (entry.load) entry.isDirty = true;
        else void refresh(entry.directory, entry.sessionID);
      }
    },
    takeRun({ directory, sessionID, runID, state: { snapshot } }) {
      const entry = entries.get(directorySessionKey(directory, sessionID));
      const at = entry?.state.runs.findIndex(({ id }) => id === runID) ?? -1;
      if (!entry || !snapshot || at === -1 || entry.state.runs[at] === snapshot) return;
      entry.state = deepFreeze({ ...entry.state, runs: entry.state.runs.with(at, snapshot) });
    },
    clear() {
      const stopped = [...entries.values()];
      entries.clear();
      for (const { controller, load } of stopped) {
        controller.abort(workflowAbortError());
        load?.controller.abort(workflowAbortError());
      }
    },
  };
}
