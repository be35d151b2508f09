import { isTerminalWorkflowStatus, type WorkflowNodeActivity, type WorkflowRun } from "@ostrel/protocol/workflow";
import type {
  WorkflowCommandState,
  WorkflowController,
  WorkflowRunState,
  WorkflowSessionState,
} from "../../runtime/core/workflowStates";
import type { WorkflowConnection } from "../model/connection";
import { newestFirst } from "../model/order";

/** The runs of one session, ready to be shown. */
export interface SessionWorkflowSnapshot {
  /** The newest first, with what their steps do right now. */
  readonly runs: readonly WorkflowRun[];
  readonly loading: boolean;
  /** Whether the engine knows workflows; null while that isn't known. */
  readonly supported: boolean | null;
  readonly connection: WorkflowConnection;
  readonly error: string | null;
  /** By run: its last command. */
  readonly commandStates: ReadonlyMap<string, WorkflowCommandState>;
  /** Number of ended runs left out. */
  readonly truncated: number;
}

export const EMPTY_SESSION_SNAPSHOT: SessionWorkflowSnapshot = Object.freeze({
  runs: [],
  loading: false,
  supported: null,
  connection: "idle",
  error: null,
  commandStates: new Map(),
  truncated: 0,
});

/** What is worst for the user to miss comes first. */
const WORST_FIRST = [
  "incompatible",
  "unsupported",
  "sync-failed",
  "disconnected",
  "reconnecting",
  "connecting",
] as const satisfies readonly WorkflowConnection[];

const SESSION_CONNECTIONS: Partial<Record<WorkflowSessionState["status"], WorkflowConnection>> = {
  unsupported: "unsupported",
  incompatible: "incompatible",
  error: "disconnected",
};

interface ShownRun {
  readonly run: WorkflowRun;
  readonly state: WorkflowRunState;
}

/** Gives the same snapshot as long as the controller's own states are the same. */
export function createSessionSnapshotReader(
  controller: Pick<WorkflowController, "getSessionSnapshot" | "getRunSnapshot">,
  directory: string,
  sessionID: string,
): () => SessionWorkflowSnapshot {
  const withActivities = createActivityMerger();
  let known: readonly unknown[] = [];
  let snapshot = EMPTY_SESSION_SNAPSHOT;

  return () => {
    const session = controller.getSessionSnapshot(directory, sessionID);
    const states = session.runs.map(({ id }) => controller.getRunSnapshot(directory, sessionID, id));
    const sources = [session, ...states];
    if (isSameList(sources, known)) return snapshot;
    known = sources;

    const shown = session.runs
      .flatMap((listed, index): ShownRun[] => {
        const state = states[index];
        return state ? [{ run: withActivities(state.snapshot ?? listed, state), state }] : [];
      })
      .filter(({ run }) => run.directory === directory && run.sessionID === sessionID)
      .sort((a, b) => newestFirst(a.run, b.run));
    const runs = shown.map(({ run }) => run);
    const { status, error = shown.find(({ state }) => state.error)?.state.error } = session;
    const loading = status === "idle" || status === "loading";
    snapshot = Object.freeze({
      runs: isSameList(runs, snapshot.runs) ? snapshot.runs : runs,
      loading,
      supported: status === "unsupported" ? false : status === "ready" ? true : snapshot.supported,
      connection: findConnection(session, shown),
      error: error?.message ?? null,
      commandStates: new Map(shown.map(({ run, state }) => [run.id, state.command])),
      truncated: session.truncated,
    });
    return snapshot;
  };
}

function isSameList(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((each, index) => each === b[index]);
}

function findConnection({ status }: WorkflowSessionState, shown: readonly ShownRun[]): WorkflowConnection {
  const connections = new Set<WorkflowConnection | undefined>(shown.map(connectionOf)).add(SESSION_CONNECTIONS[status]);
  const isUnread = status === "idle" || (status === "loading" && shown.length === 0);
  return WORST_FIRST.find((each) => connections.has(each)) ?? (isUnread ? "connecting" : "synced");
}

function connectionOf({ run, state: { connection, error } }: ShownRun): WorkflowConnection {
  if (connection === "incompatible") return connection;
  // Nothing is left to follow.
  if (isTerminalWorkflowStatus(run.status) && !error) return "synced";
  return connection === "catching-up" ? "reconnecting" : connection;
}

/** What a step does changes often; it comes beside the run, which stays the same object meanwhile. */
function createActivityMerger(): (run: WorkflowRun, state: WorkflowRunState) => WorkflowRun {
  const merged = new WeakMap<WorkflowRun, { readonly activities: object; readonly run: WorkflowRun }>();
  return (run, { activities }) => {
    const known = merged.get(run);
    if (known?.activities === activities) return known.run;
    const nodes = run.nodes.map((node) => {
      const event = activities.get(node.id);
      return event ? { ...node, activity: readActivity(event) } : node;
    });
    const result = activities.size === 0 ? run : { ...run, nodes };
    merged.set(run, { activities, run: result });
    return result;
  };
}

function readActivity(event: WorkflowNodeActivity): WorkflowNodeActivity {
  const { text, updatedAt, version, attemptID, phase, lastActivityAt, warning, stalled, retryAt } = event;
  return {
    text,
    updatedAt,
    ...(version !== undefined && { version }),
    ...(attemptID !== undefined && { attemptID }),
    ...(phase !== undefined && { phase }),
    ...(lastActivityAt !== undefined && { lastActivityAt }),
    ...(warning !== undefined && { warning }),
    ...(stalled !== undefined && { stalled }),
    ...(retryAt !== undefined && { retryAt }),
  };
}
