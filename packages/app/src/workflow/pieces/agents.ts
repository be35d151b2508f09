import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { fnv1a32 } from "../../util/hash";

const AGENT_COLORS = 9;
const MAX_PILLS = 6;

/** The agents that a small card has room for. */
export interface VisibleAgentNodes {
  readonly nodes: readonly WorkflowNode[];
  readonly total: number;
  readonly hidden: number;
}

export function isNodeAwaitingApproval({ status, activity, attempts }: WorkflowNode): boolean {
  return (
    (status === "running" || status === "waiting") &&
    activity?.phase === "awaiting-approval" &&
    (activity.attemptID === undefined || activity.attemptID === attempts.at(-1)?.id)
  );
}

/** What the user should see first comes first: what waits for approval, then what works, then what has failed. */
export function agentPriority(node: WorkflowNode): number {
  if (isNodeAwaitingApproval(node)) return 0;
  switch (node.status) {
    case "running":
      return 1;
    case "failed":
    case "interrupted":
      return 2;
    case "pending":
    case "waiting":
      return 3;
    default:
      return 4;
  }
}

export function listAgentNodes({ nodes }: Pick<WorkflowRun, "nodes">): readonly WorkflowNode[] {
  const byID = new Map<string, WorkflowNode>();
  for (const node of nodes) {
    if (node.spec.kind === "agent" && node.status !== "superseded" && !byID.has(node.id)) byID.set(node.id, node);
  }
  return [...byID.values()];
}

export function pickVisibleAgentNodes(run: Pick<WorkflowRun, "nodes">): VisibleAgentNodes {
  const candidates = listAgentNodes(run);
  const total = candidates.length;
  if (total <= MAX_PILLS) return { nodes: candidates, total, hidden: 0 };
  // One place is for the count of the others.
  const first = candidates.toSorted((a, b) => agentPriority(a) - agentPriority(b)).slice(0, MAX_PILLS - 1);
  const chosen = new Set(first);
  return { nodes: candidates.filter((node) => chosen.has(node)), total, hidden: total - first.length };
}

/** An agent keeps its colour in every window and after each start. */
export function workflowAgentColorIndex(runID: string, nodeID: string): number {
  // A character beyond the basic plane counts once, by its first half.
  const firstUnits = Array.from(`${runID}\0${nodeID}`, (character) => character.charAt(0)).join("");
  return fnv1a32(firstUnits) % AGENT_COLORS;
}
