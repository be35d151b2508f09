import {
  isTerminalWorkflowStatus,
  type WorkflowRun,
  type WorkflowRunStatus,
  type WorkflowRunSummary,
} from "@ostrel/protocol/workflow";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import { latestSessionWorkflowRuns } from "../../thread/models/outputs/workflowRuns";
import { compareText } from "../../util/text";
import type { BackgroundActivityState } from "./states";

/** The workflow runs of one session as its views get them. */
export interface SessionRuns {
  readonly runs: readonly WorkflowRun[];
  readonly loading: boolean;
  /** Number of ended runs left out. */
  readonly truncated: number;
  /** Whether the engine knows workflows; null while that isn't known. */
  readonly supported: boolean | null;
  readonly connection: string;
}

/** Two sources know a run: the session's list, with its nodes, and the workspace's, with the delivery of its results. */
export interface RunSources {
  readonly directory: string;
  readonly sessionID: string;
  readonly workflows: SessionRuns;
  readonly workspace?: WorkspaceWorkflowActivity | undefined;
}

export interface RunningNode {
  readonly id: string;
  readonly title: string;
}

/** What both sources together say about a run. */
export interface WorkflowRunEvidence {
  readonly id: string;
  readonly originMessageID: string | undefined;
  /** Unknown when the sources contradict each other. */
  readonly status: WorkflowRunStatus | "unknown";
  readonly revision: number;
  /** Whether the results still wait for the conversation; undefined when that isn't known. */
  readonly pendingDelivery: boolean | undefined;
  /** The nodes may be out of date. */
  readonly nodesSyncing: boolean;
  readonly runningNodes: readonly RunningNode[];
}

export function mergeWorkflowRunEvidence(sources: RunSources): readonly WorkflowRunEvidence[] {
  const { directory, sessionID, workflows, workspace } = sources;
  const { loading, truncated, supported, connection } = workflows;
  const index = <T extends WorkflowRun | WorkflowRunSummary>(runs: readonly T[]) =>
    new Map(latestSessionWorkflowRuns(runs, directory, sessionID).map((run) => [run.id, run]));
  const runs = index(workflows.runs);
  const summaries = index(workspace?.runs ?? []);
  // What is known of a run stays valid while the list is only being read again.
  const isSynced = connection === "synced";
  const isComplete =
    workspace?.status === "ready" &&
    !workspace.truncated &&
    supported === true &&
    truncated === 0 &&
    !loading &&
    isSynced;

  return [...new Set([...runs.keys(), ...summaries.keys()])].sort(compareText).flatMap((id) => {
    const run = runs.get(id);
    const summary = summaries.get(id);
    const winner = run && !(summary && summary.revision >= run.revision) ? run : summary;
    if (!winner) return [];
    const isSameRevision = run?.revision === summary?.revision;
    const isConflict = run !== undefined && isSameRevision && run.status !== summary?.status;
    // After each change the run's own stream is ahead of the workspace's list for a moment. Only an ended run has to wait
    // for that: it alone tells what becomes of the results.
    const isOutdated =
      run !== undefined &&
      summary !== undefined &&
      (isTerminalWorkflowStatus(run.status) ? !isSameRevision : summary.revision > run.revision);
    const nodesSyncing = !run || isConflict || isOutdated || !isSynced;
    return {
      id,
      originMessageID: winner.originMessageID ?? run?.originMessageID ?? summary?.originMessageID,
      status: isConflict ? "unknown" : winner.status,
      revision: winner.revision,
      pendingDelivery: findPendingDelivery(run, summary, isComplete),
      nodesSyncing,
      runningNodes: nodesSyncing
        ? []
        : run.nodes
            .filter(({ status }) => status === "running")
            .map((node) => ({ id: node.id, title: node.spec.title })),
    };
  });
}

function findPendingDelivery(
  run: WorkflowRun | undefined,
  summary: WorkflowRunSummary | undefined,
  isComplete: boolean,
): boolean | undefined {
  if (summary) return run && run.revision > summary.revision ? undefined : summary.pendingDelivery;
  return run && isTerminalWorkflowStatus(run.status) && isComplete ? false : undefined;
}

/** Nothing once a run's results have arrived. */
export function workflowRunActivityState(
  run: Pick<WorkflowRunEvidence, "status" | "pendingDelivery">,
): BackgroundActivityState | undefined {
  const { status, pendingDelivery } = run;
  if (status !== "succeeded") return status;
  if (pendingDelivery === undefined) return "unknown";
  return pendingDelivery ? "waiting-result" : undefined;
}
