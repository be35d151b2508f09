import type { WorkflowProfile } from "@ostrel/protocol/delegation";
import type { WorkflowAgentSpec, WorkflowCommand, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";

/** What the user writes into the dialog that adjusts a run. */
export interface PlanEditForm {
  readonly mode: "requirements" | "plan";
  readonly requirement: string;
  readonly reason: string;
  /** Ids of the steps to be replaced. */
  readonly remove: readonly string[];
  readonly title: string;
  readonly prompt: string;
  readonly profile: WorkflowProfile;
  /** Empty for the run's own directory. */
  readonly workspaceRef: string;
  readonly dependencies: readonly string[];
  /** Of the new step. */
  readonly nodeID: string;
  /** Chosen before the dialog was put aside, and no longer there. The next choice makes it good. */
  readonly lost: readonly LostChoice[];
}

export type LostChoice = "remove" | "workspaceRef" | "dependencies";

export const PLAN_EDIT_LIMITS = { requirement: 8000, reason: 2000, title: 200, prompt: 32_000 } as const;

/** Goes on with an earlier form, as far as its choices are still there. */
export function newPlanEditForm(run: WorkflowRun, now: number, earlier?: PlanEditForm): PlanEditForm {
  const form: PlanEditForm = {
    mode: canAppendWorkflowRequirements(run) ? "requirements" : "plan",
    requirement: "",
    reason: "",
    remove: [],
    title: "",
    prompt: "",
    profile: "research",
    workspaceRef: "",
    dependencies: [],
    lost: [],
    ...earlier,
    nodeID: newFollowupNodeId(run, now),
  };
  const among = (nodes: readonly WorkflowNode[]) => (id: string) => nodes.some((node) => node.id === id);
  const remove = form.remove.filter(among(replaceableWorkflowNodes(run)));
  const dependencies = form.dependencies.filter(among(followupDependencyNodes(run, [])));
  const workspaceRef = Object.hasOwn(run.workspaces ?? {}, form.workspaceRef) ? form.workspaceRef : "";
  const lost = new Set(form.lost);
  if (remove.length < form.remove.length) lost.add("remove");
  if (dependencies.length < form.dependencies.length) lost.add("dependencies");
  if (workspaceRef !== form.workspaceRef) lost.add("workspaceRef");
  return { ...form, remove, dependencies, workspaceRef, lost: [...lost] };
}

/** Steps that haven't begun and for which nothing waits. */
export function replaceableWorkflowNodes({ nodes }: Pick<WorkflowRun, "nodes">): readonly WorkflowNode[] {
  const needed = new Set(nodes.flatMap(({ status, spec }) => (status === "superseded" ? [] : spec.dependencies)));
  return nodes.filter(({ id, parentID, status, attempts }) => {
    return parentID === undefined && status === "pending" && attempts.length === 0 && !needed.has(id);
  });
}

/** Steps for which a new one can wait. */
export function followupDependencyNodes(run: Pick<WorkflowRun, "nodes">, remove: readonly string[]) {
  return run.nodes.filter(({ id, parentID, status }) => {
    return parentID === undefined && status !== "superseded" && !remove.includes(id);
  });
}

/** Some attempt is still to come that could follow new requirements. */
export function canAppendWorkflowRequirements({ status, nodes, plan }: WorkflowRun): boolean {
  if (status === "succeeded" || status === "cancelled" || status === "cancelling") return false;
  const { maxAttempts = Number.POSITIVE_INFINITY } = plan;
  return nodes.some(
    (node) => node.status === "pending" || (isFailedOrInterrupted(node) && node.attempts.length < maxAttempts),
  );
}

function newFollowupNodeId({ nodes }: Pick<WorkflowRun, "nodes">, now: number): string {
  const base = `ostrel_followup_${now.toString(36)}`;
  const known = new Set(nodes.map(({ id }) => id));
  let id = base;
  for (let count = 1; known.has(id); count += 1) id = `${base}_${count}`;
  return id;
}

/** The run has gone on: a step that was chosen to be replaced can't be replaced any more. */
export function isRevisionStale(run: WorkflowRun, { remove }: Pick<PlanEditForm, "remove">): boolean {
  const replaceable = new Set(replaceableWorkflowNodes(run).map(({ id }) => id));
  return remove.some((id) => !replaceable.has(id));
}

/** Nothing while the form isn't complete, or doesn't fit the run. */
export function buildWorkflowEditCommand(run: WorkflowRun, form: PlanEditForm): WorkflowCommand | undefined {
  const requirements = readText(form, "requirement");
  if (form.mode === "requirements") {
    if (!requirements || !canAppendWorkflowRequirements(run)) return undefined;
    return { type: "requirements.append", text: requirements };
  }
  const reason = readText(form, "reason");
  const title = readText(form, "title");
  const prompt = readText(form, "prompt");
  if (!reason || (title === undefined) !== (prompt === undefined) || isRevisionStale(run, form)) return undefined;
  const remove = [...new Set(form.remove)];
  // A workspace that has gone meanwhile isn't shown any more either.
  const workspaceRef = Object.hasOwn(run.workspaces ?? {}, form.workspaceRef) ? form.workspaceRef : "";
  const add = title && prompt ? [followupSpec({ ...form, workspaceRef }, title, prompt)] : [];
  if (add.length === 0 && (remove.length === 0 || run.status === "succeeded")) return undefined;
  return { type: "plan.revise", reason, remove, add, ...(requirements && { requirements }) };
}

function followupSpec(form: PlanEditForm, title: string, prompt: string): WorkflowAgentSpec {
  const { nodeID: id, profile, workspaceRef, remove } = form;
  return {
    id,
    kind: "agent",
    title,
    prompt,
    profile,
    ...(workspaceRef !== "" && { workspaceRef }),
    dependencies: [...new Set(form.dependencies)].filter((each) => each !== id && !remove.includes(each)),
    purpose: "task",
    format: "text",
    deliver: false,
  };
}

function readText(form: PlanEditForm, field: keyof typeof PLAN_EDIT_LIMITS): string | undefined {
  const text = form[field].trim();
  return text !== "" && text.length <= PLAN_EDIT_LIMITS[field] ? text : undefined;
}
