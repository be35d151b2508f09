import { createEmitter, type Emitter } from "@ostrel/protocol/collections";
import type { EngineEvent, SessionInfo } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineInstance, EngineState } from "../../runtime/store/engineStore";
import { eventTouches } from "../../runtime/store/eventEffects";
import type { ObservableState } from "../../runtime/store/observableState";
import { countStartupComputation } from "../../runtime/wrappers/startupPerformance";
import { createFrameCoalescer } from "../../util/frames";
import { compareText } from "../../util/text";
import { compareActivity, sessionActivityTime, subscribeSessionActivity } from "../lists/activity";
import { getAttentionStore, sessionAttentionKey } from "./attentionStore";
import {
  deriveSessionState,
  displayedLifecycle,
  type SessionLifecycleState,
  type SessionWorkPhase,
  sessionWorkPhase,
} from "./state";
import { joinTabStates, unopenedTabState, type WorkspaceTabState, workspaceTabState } from "./tabState";
import { getSessionWorkSnapshot, sessionWorkVersion } from "./work";
import { NO_SESSION_WORK, type SessionContext } from "./workPartition";

/** A conversation as a row of a list. */
export interface SessionSummary {
  readonly id: string;
  readonly title: string;
  readonly directory: string;
  readonly parentID: string | undefined;
  readonly created: number;
  readonly archived: number | undefined;
  readonly activity: number;
  /** As it is shown: an outcome that has been read gives way to what goes on beside it. */
  readonly lifecycle: SessionLifecycleState | SessionWorkPhase;
}

/** A project with its conversations, the last used first. */
export interface WorkspaceSummary {
  readonly directory: string;
  readonly hydration: EngineInstance["hydration"];
  readonly hydrationError: string | undefined;
  readonly tabState: WorkspaceTabState["state"];
  readonly activityCounts: WorkspaceTabState["counts"];
  readonly sessions: readonly SessionSummary[];
  readonly count: number;
  /** How many are at work. */
  readonly busy: number;
  readonly latestActivity: number;
}

export interface SessionCatalog {
  readonly directories: readonly WorkspaceSummary[];
  readonly recent: readonly SessionSummary[];
  /** The conversation that was used last, for the user to go on with. */
  readonly resume: SessionSummary | null;
}

/** The sessions of each workspace as the lists show them. */
export interface WorkspaceSessionSummaries {
  refreshAll(): void;
  bindWork(runtime: EngineRuntime): void;
  dispose(): void;
  subscribe(listener: () => void): () => void;
  getSnapshot(directories: readonly string[]): SessionCatalog;
}

const MAX_SELECTIONS = 32;

export function compareSummaries(a: SessionSummary, b: SessionSummary): number {
  return compareActivity(a, b) || compareText(a.directory, b.directory);
}

interface Known {
  /** In the store's order. */
  readonly rows: readonly SessionSummary[];
  readonly summary: WorkspaceSummary;
}

interface Selection {
  readonly summaries: readonly WorkspaceSummary[];
  readonly signature: string;
  readonly catalog: SessionCatalog;
}

/**
 * The summaries follow the store, at most once for each display frame. Rows and summaries stay the same objects while
 * they show the same, so that lists render only what has changed.
 */
export function createWorkspaceSessionSummaries(
  store: ObservableState<EngineState>,
  currentEvent: () => EngineEvent | undefined = () => undefined,
): WorkspaceSessionSummaries {
  const changes: Emitter<void> = createEmitter();
  const known = new Map<string, Known>();
  const stamps = new Map<string, string>();
  const selections = new Map<string, Selection>();
  let runtime: EngineRuntime | undefined;
  let isDisposed = false;

  const instanceOf = (directory: string) => store.get().instances[directory];

  function stampOf(): string | undefined {
    return runtime && `${runtime.store.version}:${sessionWorkVersion(runtime) ?? 0}`;
  }

  function refresh(directory: string, notify = true): void {
    if (isDisposed) return;
    const stamp = stampOf();
    if (stamp !== undefined && stamps.get(directory) === stamp) return;
    countStartupComputation("workspaceSummaries");
    const instance = instanceOf(directory);
    const summarized = summarizeSessions(runtime, instance, directory);
    const { state, counts } = summarized.tab;
    if (stamp !== undefined) stamps.set(directory, stamp);

    const previous = known.get(directory);
    const byID = new Map(previous?.rows.map((row) => [row.id, row]));
    const rows = summarized.rows.map((row) => {
      const before = byID.get(row.id);
      return before && isSameWorkspaceSessionRow(before, row) ? before : Object.freeze(row);
    });
    const { hydration = "none", hydrationError } = instance ?? {};
    const before = previous?.summary;
    const hasSameRows = rows.length === previous?.rows.length && rows.every((row, at) => row === previous.rows[at]);
    const isUnchanged =
      hasSameRows &&
      before?.hydration === hydration &&
      before.hydrationError === hydrationError &&
      before.tabState === state &&
      JSON.stringify(before.activityCounts) === JSON.stringify(counts);
    if (isUnchanged) return;

    const sessions = hasSameRows && before ? before.sessions : Object.freeze(order(previous, rows));
    const summary: WorkspaceSummary = Object.freeze({
      directory,
      hydration,
      hydrationError,
      tabState: state,
      activityCounts: counts,
      sessions,
      count: sessions.length,
      busy: counts.running,
      latestActivity: sessions[0]?.activity ?? 0,
    });
    known.set(directory, { rows, summary });
    if (notify) changes.emit();
  }

  function order(previous: Known | undefined, rows: readonly SessionSummary[]): readonly SessionSummary[] {
    const hasSameKeys = rows.length === previous?.rows.length && orderSignature(rows) === orderSignature(previous.rows);
    const byID = new Map(rows.map((row) => [row.id, row]));
    if (hasSameKeys && previous) return previous.summary.sessions.flatMap(({ id }) => byID.get(id) ?? []);
    return [...rows].sort(compareSummaries);
  }

  function refreshAll(): void {
    for (const directory of new Set([...Object.keys(store.get().instances), ...known.keys()])) refresh(directory);
  }

  const stopActivity = subscribeSessionActivity(({ directory }) => {
    if (!known.has(directory) && !instanceOf(directory)) return;
    stamps.delete(directory);
    refresh(directory);
  });

  const changed = new Set<string>();
  const frames = createFrameCoalescer(() => {
    const directories = [...changed];
    changed.clear();
    for (const directory of directories) refresh(directory);
  });
  const stopStore = store.subscribe(() => {
    const event = currentEvent();
    const { updateHint } = store;
    if (updateHint?.conversation === "unchanged" || (event && !eventTouches(event, "summary"))) return;
    const directory = event?.directory ?? updateHint?.directory;
    for (const each of directory === undefined ? Object.keys(store.get().instances) : [directory]) changed.add(each);
    frames.request();
  });

  function getSnapshot(requested: readonly string[]): SessionCatalog {
    const directories = [...new Set(requested)];
    const summaries = directories.flatMap((directory) => {
      if (!known.has(directory)) refresh(directory, false);
      return known.get(directory)?.summary ?? [];
    });
    const key = JSON.stringify(directories);
    const selection = selections.get(key);
    if (
      selection?.summaries.length === summaries.length &&
      summaries.every((each, at) => each === selection.summaries[at])
    ) {
      return selection.catalog;
    }
    const rows = summaries.flatMap(({ sessions }) => sessions);
    const signature = orderSignature(rows);
    const byKey = new Map(rows.map((row) => [sessionAttentionKey(row.directory, row.id), row]));
    const recent = Object.freeze(
      selection?.signature === signature
        ? selection.catalog.recent.flatMap((row) => byKey.get(sessionAttentionKey(row.directory, row.id)) ?? [])
        : [...rows].sort(compareSummaries),
    );
    const catalog = Object.freeze({ directories: Object.freeze(summaries), recent, resume: recent[0] ?? null });
    const [oldest] = selections.keys();
    selections.delete(key);
    if (selections.size >= MAX_SELECTIONS && oldest !== undefined) selections.delete(oldest);
    selections.set(key, { summaries, signature, catalog });
    return catalog;
  }

  return {
    subscribe: changes.on,
    getSnapshot,
    refreshAll,
    bindWork(bound) {
      runtime = bound;
      stamps.clear();
      refreshAll();
    },
    dispose() {
      isDisposed = true;
      stopStore();
      frames.dispose();
      stopActivity();
      changes.clear();
    },
  };
}

function orderSignature(rows: readonly SessionSummary[]): string {
  return JSON.stringify(rows.map(({ directory, id, activity, created }) => [directory, id, activity, created]));
}

function isSameWorkspaceSessionRow(a: SessionSummary, b: SessionSummary): boolean {
  return (
    a.id === b.id &&
    a.title === b.title &&
    a.directory === b.directory &&
    a.parentID === b.parentID &&
    a.created === b.created &&
    a.archived === b.archived &&
    a.activity === b.activity &&
    a.lifecycle === b.lifecycle
  );
}

/**
 * The conversations of a workspace with what each is doing, and all of them as one mark. Unless it is open, the store may
 * have only some of them.
 */
export function summarizeSessions(
  runtime: EngineRuntime | undefined,
  instance: EngineInstance | undefined,
  directory: string,
): { readonly rows: readonly SessionSummary[]; readonly tab: WorkspaceTabState } {
  const attention = runtime && getAttentionStore(runtime);
  const unopened = unopenedTabState(attention?.unreadOutcomes(directory) ?? []);
  if (!instance) return { rows: [], tab: unopened };
  const workOf = (id: string) => (runtime ? getSessionWorkSnapshot(runtime, directory, id) : NO_SESSION_WORK);
  const isUnread = (id: string) => workOf(id).unreadOutcome !== undefined;
  const roots = instance.sessions.filter((each) => each.directory === directory && !each.parentID);
  const tab = workspaceTabState(instance, directory, runtime && workOf, attention && isUnread);
  return {
    rows: roots.map((session) => summarizeSession({ instance, session, directory, ...workOf(session.id) })),
    tab: instance.hydration === "ready" ? tab : joinTabStates(tab, unopened),
  };
}

function summarizeSession(
  context: SessionContext & { readonly session: SessionInfo; readonly directory: string },
): SessionSummary {
  const { session, directory, unreadOutcome } = context;
  const { id, title, parentID, time } = session;
  const derived = deriveSessionState(context);
  return {
    id,
    title: title ?? "",
    directory,
    parentID,
    created: time.created ?? 0,
    archived: time.archived,
    activity: sessionActivityTime(directory, session),
    lifecycle: displayedLifecycle(derived.lifecycle, unreadOutcome !== undefined, sessionWorkPhase(context, derived)),
  };
}

// One for each runtime

const summariesByRuntime = new WeakMap<EngineRuntime, WorkspaceSessionSummaries>();

export function registerWorkspaceSessionSummaries(runtime: EngineRuntime, summaries: WorkspaceSessionSummaries): void {
  summariesByRuntime.set(runtime, summaries);
}

export function getWorkspaceSessionSummaries(runtime: EngineRuntime): WorkspaceSessionSummaries {
  const summaries = summariesByRuntime.get(runtime);
  if (!summaries) throw new Error("The runtime has no session summaries");
  return summaries;
}
