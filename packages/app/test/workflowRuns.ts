/** For tests: runs and their events, as the engine sends them. */
import type {
  WorkflowAttempt,
  WorkflowNode,
  WorkflowNodeStatus,
  WorkflowRun,
  WorkflowRunStatus,
  WorkflowSnapshotEvent,
} from "@ostrel/protocol/workflow";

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

/** An agent's step; `after` names the steps that it waits for. */
export function workflowNode(
  id: string,
  status: WorkflowNodeStatus = "pending",
  { after, ...fields }: Partial<WorkflowNode> & { readonly after?: readonly string[] } = {},
): WorkflowNode {
  const spec = { kind: "agent", id, title: id, prompt: "Do it", ...(after && { dependencies: after }) } as const;
  return { id, spec, status, planVersion: 1, attempts: [], ...fields };
}

/** A step that makes others of a result. */
export function expandNode(
  id: string,
  status: WorkflowNodeStatus,
  children?: readonly string[],
  fields: Partial<WorkflowNode> = {},
): WorkflowNode {
  const template = { title: "Each", prompt: "Do it" };
  const spec = { kind: "expand", id, title: id, source: "list", key: "items", template } as const;
  return { id, spec, status, planVersion: 1, attempts: [], ...(children && { children }), ...fields };
}

export function workflowAttempts(count: number, fields: Partial<WorkflowAttempt> = {}): readonly WorkflowAttempt[] {
  return Array.from({ length: count }, (_, index) => ({
    id: `try_${index + 1}`,
    number: index + 1,
    status: "failed",
    startedAt: 1,
    requirementsVersion: 1,
    ...fields,
  }));
}
