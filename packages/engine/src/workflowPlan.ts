/** What happens to the steps of a run, as plain functions. */
import { asPlainRecord } from "@ostrel/protocol/records";
import type {
  WorkflowArtifact,
  WorkflowCommand,
  WorkflowDelivery,
  WorkflowNode,
  WorkflowRun,
} from "@ostrel/protocol/workflow";
import { HttpError } from "./http";
import { createID } from "./ids";

const MAX_TITLE_LENGTH = 200;

export const INVALID_JSON = "Invalid JSON output";

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // not JSON: the caller says what it needs
  }
}

export function isNodeDone(nodes: readonly WorkflowNode[], id: string): boolean {
  return nodes.every((node) => node.id !== id || node.status === "succeeded" || node.status === "superseded");
}

/** One step for each entry of the list that another step has found; nothing when it found no such list. */
export function childrenOf(
  { nodes, planVersion }: WorkflowRun,
  artifacts: readonly WorkflowArtifact[],
  { id: parentID, spec }: WorkflowNode,
): WorkflowNode[] | undefined {
  if (spec.kind !== "expand") return undefined;
  const { source, key, template, limit } = spec;
  const artifactID = nodes.find(({ id }) => id === source)?.artifactID;
  const result = artifacts.find(({ id }) => id === artifactID)?.content ?? "";
  const entries = asPlainRecord(parseJson(result))?.[key];
  if (!Array.isArray(entries)) return undefined;
  return entries.slice(0, limit).map((entry, index): WorkflowNode => {
    const name = typeof entry === "string" ? entry : JSON.stringify(entry);
    const id = `${parentID}-${index + 1}`;
    const title = `${template.title}: ${name}`.slice(0, MAX_TITLE_LENGTH);
    const child = { ...template, id, kind: "agent" as const, title, prompt: `${template.prompt}\n\n${name}` };
    return { id, spec: child, status: "pending", planVersion, attempts: [], parentID };
  });
}

/** Hands the result of a step to the session, in the middle of the run or at its end. */
export function withDelivery(
  { planVersion, deliveries }: WorkflowRun,
  { id: nodeID, artifactID = "", spec: { title } }: WorkflowNode,
  kind: WorkflowDelivery["kind"],
): WorkflowDelivery[] {
  const id = createID("wf");
  return [...deliveries, { id, nodeID, artifactID, title, planVersion, createdAt: Date.now(), kind }];
}

export function retried(node: WorkflowNode): WorkflowNode {
  if (node.status !== "failed" && node.status !== "interrupted") return node;
  const { error: _, ...rest } = node;
  return { ...rest, status: "pending" };
}

export function interrupted(node: WorkflowNode): WorkflowNode {
  if (node.status !== "running") return node;
  const finishedAt = Date.now();
  const attempts = node.attempts.map((attempt) =>
    attempt.status === "running" ? { ...attempt, status: "interrupted" as const, finishedAt } : attempt,
  );
  return { ...node, status: "interrupted", attempts };
}

/** The run's nodes, with those cancelled that haven't begun. */
export function withoutPending(run: WorkflowRun): WorkflowNode[] {
  return run.nodes.map((node) =>
    node.status === "pending" || node.status === "waiting" ? { ...node, status: "cancelled" } : node,
  );
}

export function revisePlan(
  run: WorkflowRun,
  { reason, remove = [], add = [], requirements }: Extract<WorkflowCommand, { type: "plan.revise" }>,
): Partial<WorkflowRun> {
  const planVersion = run.planVersion + 1;
  if (add.some((spec) => run.nodes.some((node) => node.id === spec.id))) {
    throw new HttpError(400, "A new step has the id of another one");
  }
  const nodes = run.nodes.map(
    (node): WorkflowNode =>
      remove.includes(node.id) && node.status !== "running" ? { ...node, status: "superseded" } : node,
  );
  const added = add.map((spec): WorkflowNode => ({ id: spec.id, spec, status: "pending", planVersion, attempts: [] }));
  return {
    planVersion,
    reason,
    // New steps take up a run that was done.
    ...(run.status === "succeeded" && added.length > 0 ? { status: "running" as const } : {}),
    nodes: [...nodes, ...added],
    plan: { ...run.plan, nodes: [...run.plan.nodes.filter((spec) => !remove.includes(spec.id)), ...add] },
    ...(requirements === undefined
      ? {}
      : { requirements: [...run.requirements, requirements], requirementsVersion: run.requirementsVersion + 1 }),
  };
}
