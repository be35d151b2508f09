import type { WorkflowNode, WorkflowRun, WorkflowRunStatus } from "@ostrel/protocol/workflow";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { describeWorkflowNodeFailure } from "../model/failures";
import { workflowNodeActivityText } from "../model/labels";

const PHASES: Readonly<Record<string, MessageKey>> = {
  "awaiting-approval": "wb.workflow.approval",
  "checking-permission": "wb.workflow.permission",
  retrying: "wb.workflow.retrying",
};

/** Why a step that could begin doesn't. */
const STOPPED: Partial<Record<WorkflowRunStatus, MessageKey>> = {
  paused: "wb.workflow.paused",
  pausing: "wb.workflow.paused",
  cancelled: "wb.workflow.cancelled",
  cancelling: "wb.workflow.cancelling",
  failed: "wb.workflow.notExecuted",
  interrupted: "wb.workflow.notExecuted",
  succeeded: "wb.workflow.notExecuted",
};

/** One line about a step: why it has failed, what it does, or what it waits for. */
export function describeWorkflowNodeDetail(node: WorkflowNode, run: WorkflowRun): string | undefined {
  const failure = describeWorkflowNodeFailure(node);
  if (failure) return failure;
  const { status, attempts } = node;
  const isCurrent = node.activity?.attemptID === undefined || node.activity.attemptID === attempts.at(-1)?.id;
  const activity = isCurrent ? node.activity : undefined;
  if (activity && (status === "running" || status === "waiting")) {
    if (activity.warning) return activity.warning;
    const phase = PHASES[activity.phase ?? ""] ?? (activity.stalled ? "wb.workflow.stalled" : undefined);
    if (phase) return translate(phase);
  }
  const text = activity && workflowNodeActivityText({ activity });
  // Some agents begin by repeating what they were asked for.
  if (text && text !== node.spec.title) return text;
  return status === "pending" ? translate(whatItWaitsFor(node, run)) : undefined;
}

function whatItWaitsFor(node: WorkflowNode, { nodes, status, plan }: WorkflowRun): MessageKey {
  const isDone = (id: string) => nodes.find((each) => each.id === id)?.status === "succeeded";
  if (!(node.spec.dependencies ?? []).every(isDone)) return "wb.workflow.dependencies";
  const stopped = STOPPED[status];
  if (stopped) return stopped;
  const running = nodes.filter((each) => each.status === "running").length;
  const isFull = plan.concurrency !== undefined && running >= plan.concurrency;
  return isFull ? "wb.workflow.capacity" : "wb.workflow.scheduling";
}
