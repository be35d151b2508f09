import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { translate } from "../../i18n/translate";
import { describeWorkflowRunFailure } from "../../workflow/model/failures";
import { workflowStatusLabel } from "../../workflow/model/labels";
import { countByStatus, workflowProgressItems } from "../../workflow/model/progress";
import { describeWorkflowNodeDetail } from "../../workflow/pieces/nodeDetail";
import type { WorkflowCardEntry, WorkflowCardPhase } from "./lifecycle";

/** What a card says about its run. */
export interface WorkflowCardText {
  /** How it stands, as far as that is known. */
  readonly phase: string;
  /** How many steps have succeeded. */
  readonly count: string;
  /** What goes on right now, or why it has ended. */
  readonly activity: string;
  /** The steps by their state. */
  readonly states: string;
}

export function workflowCardPhaseLabel(phase: WorkflowCardPhase, status: WorkflowRun["status"]): string {
  switch (phase) {
    case "waiting-delivery":
      return translate("wb.workflow.waitingDelivery");
    case "summarizing":
      return translate(status === "succeeded" ? "wb.workflow.summarizingDone" : "wb.workflow.summarizing");
    case "retrying":
      return translate("wb.workflow.retrySummary");
    case "unknown":
      return translate("wb.workflow.unknown");
    default:
      return workflowStatusLabel(phase === "completed" ? status : phase);
  }
}

/** Shows a failed or cancelled run as such even if it isn't known whether the conversation has got its results. */
export function shownCardPhase({ run, phase, stale }: Omit<WorkflowCardEntry, "messageID">): WorkflowCardPhase {
  const { status } = run;
  return phase === "unknown" && !stale && (status === "failed" || status === "cancelled") ? status : phase;
}

export function describeWorkflowCard(
  entry: Omit<WorkflowCardEntry, "messageID">,
  isStale: boolean,
  isDisconnected: boolean,
): WorkflowCardText {
  const { run } = entry;
  const phase = shownCardPhase(entry);
  const label = workflowCardPhaseLabel(phase, run.status);
  const confirmed = isStale ? translate("wb.lastConfirmed") : "";
  const unsure = translate(isDisconnected ? "wb.workflow.disconnected" : "wb.workflow.unknown");
  const focus = run.status === "running" && phase === "running" && !isStale ? findFocusNode(run) : undefined;
  const detail = focus && (describeWorkflowNodeDetail(focus, run) ?? workflowStatusLabel(focus.status));
  const items = workflowProgressItems(run.nodes);
  const counts = countByStatus(items);
  const done = counts.get("succeeded") ?? 0;
  return {
    phase: isStale ? unsure : label,
    count:
      items.length === 0
        ? translate("workflow.chat.noSteps")
        : translate("workflow.node.completed", { done, total: items.length }),
    activity: isStale
      ? `${unsure} · ${confirmed}${workflowStatusLabel(run.status)}`
      : [focus?.spec.title ?? label, detail ?? describeWorkflowRunFailure(run)].filter(Boolean).join(" · "),
    states: confirmed + [...counts].map(([status, count]) => `${workflowStatusLabel(status)} ${count}`).join(" · "),
  };
}

/** The step that has said something last, or the one that comes next. */
function findFocusNode({ nodes }: WorkflowRun): WorkflowNode | undefined {
  const saidAt = ({ activity, attempts }: WorkflowNode) => {
    const isCurrent = activity?.attemptID === undefined || activity.attemptID === attempts.at(-1)?.id;
    return isCurrent ? (activity?.updatedAt ?? 0) : 0;
  };
  const [latest] = nodes
    .filter(({ status }) => status === "running" || status === "waiting")
    .sort((a, b) => saidAt(b) - saidAt(a));
  return latest ?? nodes.find(({ status }) => status === "pending");
}
