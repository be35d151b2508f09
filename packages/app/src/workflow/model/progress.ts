import type { WorkflowNode, WorkflowNodeStatus, WorkflowRun } from "@ostrel/protocol/workflow";
import { buildWorkflowNodeHierarchy, flattenWorkflowProgressItems, type WorkflowProgressItem } from "./hierarchy";

export interface WorkflowProgress {
  readonly done: number;
  readonly total: number;
}

export function workflowProgressItems(nodes: readonly WorkflowNode[]): readonly WorkflowProgressItem[] {
  return flattenWorkflowProgressItems(buildWorkflowNodeHierarchy(nodes).roots);
}

export function countWorkflowProgress(nodes: readonly WorkflowNode[]): WorkflowProgress {
  const items = workflowProgressItems(nodes);
  return { done: items.filter(({ status }) => status === "succeeded").length, total: items.length };
}

export function workflowRunProgress(run: Pick<WorkflowRun, "nodes">): WorkflowProgress {
  return countWorkflowProgress(run.nodes);
}

/** In the order in which the statuses first come. */
export function countByStatus(items: readonly WorkflowProgressItem[]): ReadonlyMap<WorkflowNodeStatus, number> {
  const counts = new Map<WorkflowNodeStatus, number>();
  for (const { status } of items) counts.set(status, (counts.get(status) ?? 0) + 1);
  return counts;
}
