import type { WorkflowNodeStatus, WorkflowRun } from "@ostrel/protocol/workflow";
import { translate } from "../../i18n/translate";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";
import { flattenWorkflowProgressItems, type WorkflowNodeEntry, type WorkflowProgressItem } from "../model/hierarchy";
import { isFinishedWorkflowRun } from "../model/rules";

/** An expansion with all that it has made. */
export interface ExpansionSummary {
  readonly items: readonly WorkflowProgressItem[];
  readonly status: WorkflowNodeStatus;
  /** How many of its steps have succeeded, or why there are none. */
  readonly count: string;
}

export function summarizeExpansion(entry: WorkflowNodeEntry, run: Pick<WorkflowRun, "status">): ExpansionSummary {
  const items = flattenWorkflowProgressItems([entry]);
  const { status } = entry.node;
  // An expansion waits for its children even if one has failed: the failure is what the user has to see.
  const broken = (["failed", "interrupted"] as const).find((each) => items.some((item) => item.status === each));
  return { items, status: (status === "waiting" && broken) || status, count: countText(entry, run, items) };
}

function countText(
  { node, children, missingChildIDs }: WorkflowNodeEntry,
  run: Pick<WorkflowRun, "status">,
  items: readonly WorkflowProgressItem[],
): string {
  if (children.length > 0 || missingChildIDs.length > 0) {
    return `${items.filter(({ status }) => status === "succeeded").length}/${items.length}`;
  }
  if (node.status === "succeeded" && node.children?.length === 0) return translate("workflow.expand.empty");
  const isOpen = node.status === "pending" || node.status === "running" || node.status === "waiting";
  const isRunOver = isFinishedWorkflowRun(run) || isFailedOrInterrupted(run);
  return translate(isOpen && !isRunOver ? "workflow.expand.pending" : "workflow.expand.incomplete");
}
