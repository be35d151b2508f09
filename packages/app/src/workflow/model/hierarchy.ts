import type { WorkflowNode, WorkflowNodeStatus } from "@ostrel/protocol/workflow";

/** A node with what its expansion has made of it. */
export interface WorkflowNodeEntry {
  readonly node: WorkflowNode;
  readonly children: readonly WorkflowNodeEntry[];
  /** Children that the expansion has announced and the run doesn't hold yet. */
  readonly missingChildIDs: readonly string[];
}

/** The nodes of a run as a tree, without those that a new plan has replaced. */
export interface WorkflowNodeHierarchy {
  readonly roots: readonly WorkflowNodeEntry[];
  readonly byID: ReadonlyMap<string, WorkflowNodeEntry>;
}

/** One step that counts in the progress of a run. */
export interface WorkflowProgressItem {
  readonly id: string;
  /** Missing for a child that the run doesn't hold yet. */
  readonly nodeID?: string;
  readonly status: WorkflowNodeStatus;
  /** Stands for work that isn't known yet. */
  readonly unresolved?: true;
}

interface GrowingEntry extends WorkflowNodeEntry {
  readonly children: GrowingEntry[];
}

const MAX_ANCESTORS = 16;

export function buildWorkflowNodeHierarchy(nodes: readonly WorkflowNode[]): WorkflowNodeHierarchy {
  const known = new Set(nodes.map(({ id }) => id));
  const byID = new Map<string, GrowingEntry>();
  for (const node of nodes) {
    if (node.status === "superseded" || byID.has(node.id)) continue;
    const missingChildIDs = childIDsOf(node).filter((id) => !known.has(id));
    byID.set(node.id, { node, children: [], missingChildIDs });
  }
  const parents = findParents(byID);
  cutCycles(byID, parents);
  cutDeepBranches(byID, parents);
  const roots: GrowingEntry[] = [];
  for (const [id, entry] of byID) {
    const parent = byID.get(parents.get(id) ?? "");
    (parent ? parent.children : roots).push(entry);
  }
  return { roots, byID };
}

function childIDsOf(node: WorkflowNode): readonly string[] {
  return node.spec.kind === "expand" ? [...new Set(node.children)] : [];
}

type Entries = ReadonlyMap<string, WorkflowNodeEntry>;

function findParents(byID: Entries): Map<string, string> {
  const parents = new Map<string, string>();
  const claims = new Map<string, string[]>();
  for (const [id, { node }] of byID) {
    const { parentID } = node;
    const parent = parentID === undefined || parentID === id ? undefined : byID.get(parentID);
    if (parent?.node.spec.kind === "expand") parents.set(id, parent.node.id);
    for (const childID of childIDsOf(node)) {
      const child = byID.get(childID);
      // A node that names a parent itself belongs there or nowhere.
      if (childID === id || !child || child.node.parentID !== undefined) continue;
      claims.set(childID, [...(claims.get(childID) ?? []), id]);
    }
  }
  for (const [childID, [first, ...others]] of claims) {
    if (first !== undefined && others.length === 0) parents.set(childID, first);
  }
  return parents;
}

function cutCycles(byID: Entries, parents: Map<string, string>): void {
  const visited = new Set<string>();
  for (const id of byID.keys()) {
    const walk = new Set<string>();
    let at: string | undefined = id;
    while (at !== undefined && !visited.has(at) && !walk.has(at)) {
      walk.add(at);
      at = parents.get(at);
    }
    if (at !== undefined && walk.has(at)) {
      const path = [...walk];
      for (const looped of path.slice(path.indexOf(at))) parents.delete(looped);
    }
    for (const each of walk) visited.add(each);
  }
}

function cutDeepBranches(byID: Entries, parents: Map<string, string>): void {
  for (const id of byID.keys()) {
    let ancestors = 0;
    for (let at = parents.get(id); at !== undefined && ancestors <= MAX_ANCESTORS; at = parents.get(at)) ancestors += 1;
    if (ancestors > MAX_ANCESTORS) parents.delete(id);
  }
}

/** The entries with all below them, each before its children. */
export function walkWorkflowEntries(entries: readonly WorkflowNodeEntry[]): readonly WorkflowNodeEntry[] {
  const walked: WorkflowNodeEntry[] = [];
  const open = entries.toReversed();
  for (let entry = open.pop(); entry; entry = open.pop()) {
    walked.push(entry);
    for (const child of entry.children.toReversed()) open.push(child);
  }
  return walked;
}

/** What counts as a step: agents, and what an expansion has announced. An expansion itself counts while it is open. */
export function flattenWorkflowProgressItems(entries: readonly WorkflowNodeEntry[]): readonly WorkflowProgressItem[] {
  return walkWorkflowEntries(entries).flatMap(({ node, children, missingChildIDs }): WorkflowProgressItem[] => {
    const { id, status, spec } = node;
    const own = { id, nodeID: id, status };
    if (spec.kind !== "expand") return [own];
    if (children.length > 0 || missingChildIDs.length > 0) {
      return missingChildIDs.map((childID) => ({
        id: `${id}:missing:${childID}`,
        status: "pending",
        unresolved: true,
      }));
    }
    const isEmpty = status === "succeeded" && node.children?.length === 0;
    return isEmpty ? [] : [{ ...own, unresolved: true }];
  });
}
