import { LimitedMap } from "@ostrel/protocol/collections";
import { isTerminalWorkflowStatus, type WorkflowRun } from "@ostrel/protocol/workflow";
import { newestFirst } from "../model/order";
import type { PlanEditForm } from "../run-views/planEdit";

/** What the panel remembers of a session while the user is elsewhere. It ends with the page. */
export interface WorkflowPanelView {
  /** The run that was shown last. */
  readonly runID?: string | undefined;
  /** A run that was chosen. Without one the panel follows the current work. */
  readonly pinnedRunID?: string | undefined;
  /** Of the request that was followed last. */
  readonly lastRequestID?: number | undefined;
  readonly scrollTop: number;
  readonly technical: boolean;
  readonly runs: Readonly<Record<string, RunView>>;
}

/** What the user has opened and closed in a run. */
export interface RunView {
  readonly isOpen: boolean;
  /** By phase or group of steps. */
  readonly expanded: Readonly<Record<string, boolean>>;
  /** By step. */
  readonly relationsExpanded: Readonly<Record<string, boolean>>;
  /** Adjustments that were written and not carried out. */
  readonly draft?: PlanEditForm | undefined;
}

export interface OpenRunRequest {
  /** Grows with each request. */
  readonly id: number;
  readonly runID: string;
}

export const NEW_RUN_VIEW: RunView = Object.freeze({ isOpen: true, expanded: {}, relationsExpanded: {} });

const NEW_VIEW: WorkflowPanelView = Object.freeze({ scrollTop: 0, technical: false, runs: {} });
const MAX_SESSIONS = 64;
const views = new LimitedMap<string, WorkflowPanelView>(MAX_SESSIONS);

export function readPanelView(directory: string, sessionID: string): WorkflowPanelView {
  return views.get(JSON.stringify([directory, sessionID])) ?? NEW_VIEW;
}

export function rememberPanelView(directory: string, sessionID: string, view: WorkflowPanelView): void {
  const key = JSON.stringify([directory, sessionID]);
  // The one that was written longest ago goes first.
  views.delete(key);
  views.set(key, view);
}

export function pickCurrentWorkflowRun(runs: readonly WorkflowRun[], pinnedRunID?: string): WorkflowRun | undefined {
  const newest = runs.toSorted(newestFirst);
  return (
    newest.find(({ id }) => id === pinnedRunID) ??
    newest.find(({ status }) => status === "running" || status === "pausing" || status === "cancelling") ??
    newest.find(({ status }) => !isTerminalWorkflowStatus(status)) ??
    newest[0]
  );
}

/** Follows a request once, as soon as its run is there. */
export function applyOpenWorkflowRequest(
  view: WorkflowPanelView,
  request: OpenRunRequest | undefined,
  runs: readonly WorkflowRun[],
): WorkflowPanelView {
  const run = runs.find(({ id }) => id === request?.runID);
  if (!request || !run || (view.lastRequestID !== undefined && request.id <= view.lastRequestID)) return view;
  // The current work needs no pin: the panel goes on with what follows it.
  const isCurrent = !isTerminalWorkflowStatus(run.status) && pickCurrentWorkflowRun(runs)?.id === run.id;
  return {
    ...changeRunView(view, run.id, { isOpen: true, expanded: {} }),
    runID: run.id,
    pinnedRunID: isCurrent ? undefined : run.id,
    lastRequestID: request.id,
    scrollTop: 0,
  };
}

export function changeRunView(view: WorkflowPanelView, runID: string, change: Partial<RunView>): WorkflowPanelView {
  const known = view.runs[runID] ?? NEW_RUN_VIEW;
  return { ...view, runs: { ...view.runs, [runID]: { ...known, ...change } } };
}
