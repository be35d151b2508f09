import type { WorkflowNode } from "@ostrel/protocol/workflow";
import {
  buildWorkflowNodeHierarchy,
  type WorkflowNodeEntry,
  type WorkflowNodeHierarchy,
  walkWorkflowEntries,
} from "./hierarchy";

/** Top-level nodes that can run side by side. */
export interface WorkflowPhase {
  readonly id: string;
  readonly level: number;
  readonly nodes: readonly WorkflowNode[];
}

export interface WorkflowStructure {
  readonly hierarchy: WorkflowNodeHierarchy;
  readonly phases: readonly WorkflowPhase[];
}

/** By level: the longest way from a node without dependencies. */
export function workflowDependencyPhases(
  nodes: readonly WorkflowNode[],
  hierarchy = buildWorkflowNodeHierarchy(nodes),
): readonly WorkflowPhase[] {
  const { roots } = hierarchy;
  const levels = findLevels(roots);
  if (!levels) return [makePhase(0, roots)];
  const phases: WorkflowNodeEntry[][] = [];
  for (const root of roots) {
    const level = levels.get(root.node.id) ?? 0;
    phases[level] = [...(phases[level] ?? []), root];
  }
  return phases.map((members, level) => makePhase(level, members));
}

function makePhase(level: number, members: readonly WorkflowNodeEntry[]): WorkflowPhase {
  return { id: `depth-${level}`, level, nodes: members.map(({ node }) => node) };
}

/** Nothing when the dependencies go round in a circle. */
function findLevels(roots: readonly WorkflowNodeEntry[]): ReadonlyMap<string, number> | undefined {
  const rootOf = new Map<string, string>();
  for (const root of roots) {
    for (const { node } of walkWorkflowEntries([root])) rootOf.set(node.id, root.node.id);
  }
  const openCounts = new Map<string, number>();
  const dependents = new Map<string, string[]>();
  for (const { node } of roots) {
    const wanted = new Set((node.spec.dependencies ?? []).flatMap((id) => rootOf.get(id) ?? []));
    openCounts.set(node.id, wanted.size);
    for (const id of wanted) dependents.set(id, [...(dependents.get(id) ?? []), node.id]);
  }
  const levels = new Map<string, number>();
  const queue = roots.map(({ node }) => node.id).filter((id) => openCounts.get(id) === 0);
  // The queue grows while it is read.
  for (const id of queue) {
    const level = levels.get(id) ?? 0;
    levels.set(id, level);
    for (const dependent of dependents.get(id) ?? []) {
      levels.set(dependent, Math.max(levels.get(dependent) ?? 0, level + 1));
      const left = (openCounts.get(dependent) ?? 0) - 1;
      openCounts.set(dependent, left);
      if (left === 0) queue.push(dependent);
    }
  }
  return queue.length === roots.length ? levels : undefined;
}

/**
 * A running workflow reports every few moments, mostly without a new structure. The memo works the structure out again
 * only when it has changed, and always answers with the nodes of this call.
 */
export function createWorkflowStructureMemo(): (nodes: readonly WorkflowNode[]) => WorkflowStructure {
  let known: { readonly key: string; readonly structure: WorkflowStructure } | undefined;
  return (nodes) => {
    const key = JSON.stringify(
      nodes.map(({ id, parentID, children, spec, status }) => {
        return [id, parentID, children, spec.kind, status === "superseded", spec.dependencies];
      }),
    );
    if (known?.key === key) return bindNodes(known.structure, nodes);
    const hierarchy = buildWorkflowNodeHierarchy(nodes);
    const structure = { hierarchy, phases: workflowDependencyPhases(nodes, hierarchy) };
    known = { key, structure };
    return structure;
  };
}

function bindNodes({ hierarchy, phases }: WorkflowStructure, nodes: readonly WorkflowNode[]): WorkflowStructure {
  const current = new Map<string, WorkflowNode>();
  for (const node of nodes) if (node.status !== "superseded" && !current.has(node.id)) current.set(node.id, node);
  const nodeOf = (node: WorkflowNode) => current.get(node.id) ?? node;
  const bound = new Map<string, WorkflowNodeEntry>();
  const entryOf = ({ node }: WorkflowNodeEntry) => bound.get(node.id) ?? [];
  // Children first, so that each entry finds its own.
  for (const entry of walkWorkflowEntries(hierarchy.roots).toReversed()) {
    const { node, children, missingChildIDs } = entry;
    bound.set(node.id, { node: nodeOf(node), children: children.flatMap(entryOf), missingChildIDs });
  }
  const byID = new Map<string, WorkflowNodeEntry>();
  for (const entry of [...hierarchy.byID.values()].flatMap(entryOf)) byID.set(entry.node.id, entry);
  return {
    hierarchy: { roots: hierarchy.roots.flatMap(entryOf), byID },
    phases: phases.map((phase) => ({ ...phase, nodes: phase.nodes.map(nodeOf) })),
  };
}
