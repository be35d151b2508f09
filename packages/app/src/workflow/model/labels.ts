import type { WorkflowProfile } from "@ostrel/protocol/delegation";
import type { WorkflowArtifact, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { translate } from "../../i18n/translate";

const STATUS_LABELS = {
  pending: "workflow.status.pending",
  running: "workflow.status.running",
  waiting: "workflow.status.waiting",
  pausing: "workflow.status.pausing",
  paused: "workflow.status.paused",
  cancelling: "workflow.status.cancelling",
  cancelled: "workflow.status.cancelled",
  succeeded: "workflow.status.succeeded",
  failed: "workflow.status.failed",
  interrupted: "workflow.status.interrupted",
  superseded: "workflow.status.superseded",
} as const;

/** The status of a run, a step or an attempt. */
export type WorkflowStatus = keyof typeof STATUS_LABELS;

export function isWorkflowStatus(value: unknown): value is WorkflowStatus {
  return typeof value === "string" && Object.hasOwn(STATUS_LABELS, value);
}

export function workflowStatusLabel(status: unknown): string {
  return translate(isWorkflowStatus(status) ? STATUS_LABELS[status] : "workflow.status.unknown");
}

export function workflowNodeActivityText({ activity }: Pick<WorkflowNode, "activity">): string | undefined {
  return activity?.text.trim() || undefined;
}

const PROFILE_LABELS = {
  build: "wb.workflow.build",
  verify: "wb.workflow.verify",
  research: "wb.workflow.research",
} as const;

/** What the agent is told; for an expansion, what its children are told. */
function agentSpecOf({ spec }: Pick<WorkflowNode, "spec">) {
  return spec.kind === "agent" ? spec : spec.template;
}

function workflowNodeProfile(node: Pick<WorkflowNode, "spec">): WorkflowProfile {
  return agentSpecOf(node).profile ?? "research";
}

function workflowProfileLabel(profile: WorkflowProfile): string {
  return translate(PROFILE_LABELS[profile]);
}

/** Where a step works. */
export interface NodeWorkspace {
  readonly mode: "shared" | "isolated";
  readonly ref?: string;
  readonly directory?: string;
  /** It is the run's own directory. */
  readonly current: boolean;
}

export function resolveNodeWorkspace(
  run: Pick<WorkflowRun, "directory" | "workspaces">,
  node: Pick<WorkflowNode, "spec" | "workspace">,
): NodeWorkspace {
  const ref = agentSpecOf(node).workspaceRef ?? undefined;
  const { workspaces = {} } = run;
  const named = ref !== undefined && Object.hasOwn(workspaces, ref) ? workspaces[ref]?.directory : undefined;
  const directory = ref === undefined ? run.directory : named;
  return {
    mode: node.workspace ?? "shared",
    ...(ref !== undefined && { ref }),
    ...(directory !== undefined && { directory }),
    current: directory === undefined || directory === run.directory,
  };
}

export function workflowWorkspaceLabel({ mode, ref, current }: NodeWorkspace): string {
  const scope = translate(mode === "isolated" ? "wb.workflow.isolated" : "wb.workflow.shared");
  if (current) return translate("wb.workflow.currentWorkspace", { scope });
  return `${scope} · ${ref ?? translate("wb.workflow.workspace")}`;
}

/** The node's labels that say more than the usual: its profile and where it works. */
export function unusualNodeLabels(run: WorkflowRun, node: WorkflowNode): readonly string[] {
  const profile = workflowNodeProfile(node);
  const workspace = resolveNodeWorkspace(run, node);
  return [
    ...(profile === "research" ? [] : [workflowProfileLabel(profile)]),
    ...(workspace.mode === "shared" && workspace.current ? [] : [workflowWorkspaceLabel(workspace)]),
  ];
}

export function formatWorkflowArtifactContent({ format, content }: Pick<WorkflowArtifact, "format" | "content">) {
  if (format !== "json") return content;
  try {
    return JSON.stringify(JSON.parse(content), undefined, 2);
  } catch {
    // Not JSON after all: it is shown as it came.
    return content;
  }
}
