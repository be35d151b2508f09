import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { translate } from "../../i18n/translate";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";
import type { WorkflowConnection } from "../model/connection";
import { flattenWorkflowProgressItems, type WorkflowProgressItem, walkWorkflowEntries } from "../model/hierarchy";
import type { WorkflowStructure } from "../model/phases";
import { isFinishedWorkflowRun } from "../model/rules";
import { agentPriority } from "../pieces/agents";

/** A phase as the user sees it. */
export interface WorkflowPhaseRow {
  readonly id: string;
  readonly title: string;
  readonly nodes: readonly WorkflowNode[];
  readonly items: readonly WorkflowProgressItem[];
  /** Number of steps that are announced, but not known yet. */
  readonly unresolved: number;
}

export type PhaseState = "unknown" | "running" | "failed" | "succeeded" | "pending";

export const PHASE_PAGE_SIZE = 20;
export const NODE_PAGE_SIZE = 30;

export function buildWorkflowPhaseRows({ hierarchy, phases }: WorkflowStructure): readonly WorkflowPhaseRow[] {
  return phases.map(({ id, level, nodes }) => {
    const entries = nodes.flatMap((node) => hierarchy.byID.get(node.id) ?? []);
    const items = flattenWorkflowProgressItems(entries);
    const [first, ...others] = nodes;
    const isExpansion = first?.spec.kind === "expand" && others.length === 0 && first.spec.title.trim() !== "";
    return {
      id,
      title: isExpansion ? first.spec.title : translate("wb.workflow.phase", { count: level + 1 }),
      nodes: walkWorkflowEntries(entries).flatMap(({ node, children, missingChildIDs }) => {
        // An expansion that has done its work is represented by its children.
        const hasDone = children.length > 0 && missingChildIDs.length === 0 && !isBroken(node);
        return node.spec.kind === "expand" && hasDone ? [] : [node];
      }),
      items,
      unresolved: items.filter(({ unresolved }) => unresolved).length,
    };
  });
}

function isBroken(node: WorkflowNode): boolean {
  return isFailedOrInterrupted(node) || node.status === "cancelled";
}

export function phaseState(row: WorkflowPhaseRow, connection: WorkflowConnection): PhaseState {
  if (connection !== "synced") return "unknown";
  if (row.nodes.some(({ status }) => status === "running")) return "running";
  if (row.nodes.some(isFailedOrInterrupted)) return "failed";
  return isComplete(row) ? "succeeded" : "pending";
}

function isComplete({ nodes, items, unresolved }: WorkflowPhaseRow): boolean {
  return unresolved === 0 && [...items, ...nodes].every(({ status }) => status === "succeeded");
}

function isActive({ status }: WorkflowNode): boolean {
  return status === "running" || status === "waiting";
}

function needsAttention({ nodes }: WorkflowPhaseRow): boolean {
  return nodes.some((node) => isActive(node) || isFailedOrInterrupted(node));
}

export function isPhaseOpenByDefault(row: WorkflowPhaseRow, run: WorkflowRun): boolean {
  const isSmallResult = isFinishedWorkflowRun(run) && run.nodes.length <= NODE_PAGE_SIZE;
  return needsAttention(row) || isSmallResult || !isComplete(row);
}

export interface PhaseWindow {
  /** Number of phases before the window. */
  readonly earlier: number;
  readonly shown: readonly { readonly row: WorkflowPhaseRow; readonly followsGap: boolean }[];
  /** Number of phases after its start that aren't shown. */
  readonly remaining: number;
}

/** Long runs open where something happens. Phases that work are shown wherever they stand. */
export function windowPhases(rows: readonly WorkflowPhaseRow[], size: number, showEarlier: boolean): PhaseWindow {
  const focus = rows.findIndex(needsAttention);
  const start = showEarlier ? 0 : Math.max(0, focus - 1);
  const active = rows.filter(({ nodes }) => nodes.some(isActive)).slice(0, PHASE_PAGE_SIZE);
  const extra = new Set([...active, ...rows.slice(focus, focus + 1)]);
  const places = [...rows.keys()].filter((index) => {
    const row = rows[index];
    return index >= start && (index < start + size || (row !== undefined && extra.has(row)));
  });
  return {
    earlier: start,
    shown: places.flatMap((index, place) => {
      const row = rows[index];
      return row ? [{ row, followsGap: place > 0 && places[place - 1] !== index - 1 }] : [];
    }),
    remaining: rows.length - start - places.length,
  };
}

/** Large phases begin with what the user should see first. */
export function orderPhaseNodes(nodes: readonly WorkflowNode[]): readonly WorkflowNode[] {
  return nodes.length > NODE_PAGE_SIZE ? nodes.toSorted((a, b) => agentPriority(a) - agentPriority(b)) : nodes;
}
