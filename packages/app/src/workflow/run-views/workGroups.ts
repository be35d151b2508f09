import type { WorkflowNode, WorkflowNodeStatus } from "@ostrel/protocol/workflow";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";
import { flattenWorkflowProgressItems, type WorkflowNodeHierarchy } from "../model/hierarchy";

/** The steps of a run by what they ask of the user. */
export interface WorkGroup {
  readonly id: string;
  readonly title: "wb.workflow.working" | "wb.workflow.attention" | "wb.workflow.pending" | "wb.workflow.ended";
  readonly isOpenByDefault: boolean;
  readonly nodes: readonly WorkflowNode[];
}

export interface CurrentWork {
  readonly groups: readonly WorkGroup[];
  /** Number of cancelled steps. */
  readonly stopped: number;
  /** Number of steps that are announced, but not known yet. */
  readonly unresolved: number;
}

const GROUPS: readonly (Omit<WorkGroup, "nodes"> & { readonly statuses: readonly WorkflowNodeStatus[] })[] = [
  { id: "working", title: "wb.workflow.working", isOpenByDefault: true, statuses: ["running"] },
  { id: "attention", title: "wb.workflow.attention", isOpenByDefault: true, statuses: ["failed", "interrupted"] },
  { id: "pending", title: "wb.workflow.pending", isOpenByDefault: true, statuses: ["pending", "waiting"] },
  { id: "ended", title: "wb.workflow.ended", isOpenByDefault: false, statuses: ["succeeded", "cancelled"] },
];

export function groupCurrentWorkflowWork(
  nodes: readonly WorkflowNode[],
  hierarchy: WorkflowNodeHierarchy,
): CurrentWork {
  const items = flattenWorkflowProgressItems(hierarchy.roots);
  const counted = new Set(items.map(({ nodeID }) => nodeID));
  const work = nodes.filter((node) => {
    if (node.status === "superseded") return false;
    // A broken expansion asks for the user, although its children are listed too.
    return counted.has(node.id) || (node.spec.kind === "expand" && isFailedOrInterrupted(node));
  });
  return {
    groups: GROUPS.map(({ statuses, ...group }) => {
      return { ...group, nodes: work.filter(({ status }) => statuses.includes(status)) };
    }),
    stopped: items.filter(({ status }) => status === "cancelled").length,
    unresolved: items.filter(({ nodeID }) => nodeID === undefined).length,
  };
}

export interface RelatedNode {
  readonly id: string;
  readonly node: WorkflowNode | undefined;
}

export function workflowNodeRelations(
  nodes: readonly WorkflowNode[],
  nodeID: string,
): { readonly predecessors: readonly RelatedNode[]; readonly successors: readonly RelatedNode[] } {
  const byID = new Map<string, WorkflowNode>();
  for (const node of nodes) if (!byID.has(node.id)) byID.set(node.id, node);
  const wanted = new Set(byID.get(nodeID)?.spec.dependencies);
  return {
    predecessors: [...wanted].map((id) => ({ id, node: byID.get(id) })),
    successors: [...byID.values()]
      .filter(({ spec }) => spec.dependencies?.includes(nodeID))
      .map((node) => ({ id: node.id, node })),
  };
}

/** What the engine has counted for all attempts of a step; nothing when it hasn't. */
export function recordedUsage({ attempts }: Pick<WorkflowNode, "attempts">) {
  const tokens = attempts.flatMap(({ usage }) => usage?.tokens ?? []);
  if (tokens.length === 0) return undefined;
  const input = tokens.reduce((sum, each) => sum + each.input, 0);
  const output = tokens.reduce((sum, each) => sum + each.output, 0);
  const about = `${translate("workflow.input")} ${input.toLocaleString()} / ${translate("workflow.output")} ${output.toLocaleString()}`;
  return {
    text: `${formatCompactTokens(input)} / ${formatCompactTokens(output)}`,
    tip: `${joinLabel(translate("workflow.usage"), about)}\n${translate("workflow.usageNote")}`,
  };
}

/** "999", "1.0k", "1.0m" */
export function formatCompactTokens(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}m`;
  return count >= 1000 ? `${(count / 1000).toFixed(1)}k` : String(count);
}
