import type { WorkflowRunStatus, WorkflowRunSummary } from "@ostrel/protocol/workflow";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { isAtWork } from "../lists/overviewEvents";
import { intentUserMessage, isLatestTurnCancelled, isWorkflowDeliveryTurn } from "./latestTurn";

export type SessionWorkflowState =
  | "summarizing"
  | "running"
  | "paused"
  | "failed"
  | "cancelled"
  | "waiting-result"
  | "unknown";

const NO_RUNS: readonly WorkflowRunSummary[] = Object.freeze([]);
const runsByActivity = new WeakMap<object, ReadonlyMap<string, readonly WorkflowRunSummary[]>>();

export function workflowRunsOfSession(
  activity: Pick<WorkspaceWorkflowActivity, "runs">,
  sessionID: string,
): readonly WorkflowRunSummary[] {
  const known = runsByActivity.get(activity);
  if (known) return known.get(sessionID) ?? NO_RUNS;
  const runs = new Map<string, WorkflowRunSummary[]>();
  for (const run of activity.runs) runs.set(run.sessionID, [...(runs.get(run.sessionID) ?? []), run]);
  runsByActivity.set(activity, runs);
  return runs.get(sessionID) ?? NO_RUNS;
}

const ACTIVE_STATUSES: ReadonlySet<WorkflowRunStatus> = new Set(["running", "pausing", "cancelling"]);
const HALTED_STATUSES: ReadonlySet<WorkflowRunStatus> = new Set(["paused", "interrupted"]);

export function isActiveRun({ status }: { readonly status: WorkflowRunStatus }): boolean {
  return ACTIVE_STATUSES.has(status);
}

/** What the session's workflow runs do, as one state. Nothing when there are none, or when they are over. */
export function sessionWorkflowState(
  activity: WorkspaceWorkflowActivity | undefined,
  instance: EngineInstance | undefined,
  sessionID: string,
): SessionWorkflowState | undefined {
  if (!activity) return undefined;
  const runs = workflowRunsOfSession(activity, sessionID);
  const isComplete = activity.status === "ready" && !activity.truncated;
  if (runs.length === 0) return activity.status === "unsupported" || isComplete ? undefined : "unknown";
  const isSummarizing = () => isAtWork(instance?.statuses[sessionID]) && isWorkflowDeliveryTurn(instance, sessionID);
  if (runs.some(isActiveRun)) return isSummarizing() ? "summarizing" : "running";
  if (runs.some(({ status }) => HALTED_STATUSES.has(status))) return "paused";

  const intent = intentUserMessage(instance, sessionID);
  const current = runs
    .filter(({ originMessageID, createdAt }) => {
      if (!intent) return true;
      return originMessageID === undefined ? createdAt >= intent.time.created : originMessageID === intent.id;
    })
    .sort((a, b) => b.createdAt - a.createdAt || b.updatedAt - a.updatedAt);
  const status = current[0]?.status;
  if (status === "failed" || status === "cancelled") return status;
  if (current.some(({ pendingDelivery }) => pendingDelivery)) {
    if (isLatestTurnCancelled(instance, sessionID)) return "cancelled";
    return isSummarizing() ? "summarizing" : "waiting-result";
  }
  return isComplete ? undefined : "unknown";
}
