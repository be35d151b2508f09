/** For tests: runs and their events, as the engine sends them. */
import type { WorkflowRun, WorkflowRunStatus, WorkflowSnapshotEvent } from "@ostrel/protocol/workflow";

export const DIRECTORY = "/work/app";
export const SESSION = "ses_1";
export const RUN = "run_1";

export function workflowRun(revision: number, fields: Partial<WorkflowRun> = {}): WorkflowRun {
  return {
    protocolVersion: 1,
    id: RUN,
    sessionID: SESSION,
    directory: DIRECTORY,
    title: "Release",
    revision,
    planVersion: 1,
    status: "running",
    plan: { nodes: [] },
    nodes: [],
    deliveries: [],
    requirements: [],
    requirementsVersion: 0,
    createdAt: 1,
    updatedAt: revision,
    reason: "",
    ...fields,
  };
}

export function snapshotEvent(snapshot: WorkflowRun): WorkflowSnapshotEvent {
  const { id: runID, revision, planVersion } = snapshot;
  return { protocolVersion: 1, runID, revision, planVersion, kind: "changed", reason: "", createdAt: 1, snapshot };
}

export function runSummary(id: string, status: WorkflowRunStatus = "running", revision = 1) {
  const times = { createdAt: 1, updatedAt: 1 };
  return {
    id,
    sessionID: SESSION,
    directory: DIRECTORY,
    status,
    revision,
    ...times,
    pendingDelivery: false,
    reason: "",
  };
}
