import type { WorkflowNode, WorkflowNodeStatus, WorkflowRun } from "@ostrel/protocol/workflow";
import { buildWorkflowNodeHierarchy, flattenWorkflowProgressItems, type WorkflowProgressItem } from "./hierarchy";

/** A cell of a progress strip. */
export interface WorkflowProgressCell {
  readonly id: string;
  readonly status: WorkflowNodeStatus;
  readonly count: number;
}

export interface WorkflowProgress {
  readonly done: number;
  readonly total: number;
}

const MAX_PROGRESS_CELLS = 24;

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

/** One cell an item; beyond the limit one a status. */
export function aggregateProgressCells(
  items: readonly WorkflowProgressItem[],
  limit = MAX_PROGRESS_CELLS,
): readonly WorkflowProgressCell[] {
  if (items.length <= limit) return items.map(({ id, status }) => ({ id, status, count: 1 }));
  return [...countByStatus(items)].map(([status, count]) => ({ id: status, status, count }));
}

/** In the order in which the statuses first come. */
export function countByStatus(items: readonly WorkflowProgressItem[]): ReadonlyMap<WorkflowNodeStatus, number> {
  const counts = new Map<WorkflowNodeStatus, number>();
  for (const { status } of items) counts.set(status, (counts.get(status) ?? 0) + 1);
  return counts;
}
