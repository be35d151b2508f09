import type { WorkflowCommand, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { translate } from "../../i18n/translate";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";
import type { WorkflowConnection } from "./connection";

/** What may be done with a run right now. */
export interface AllowedWorkflowActions {
  readonly pause: boolean;
  readonly resume: boolean;
  readonly cancel: boolean;
  readonly retry: boolean;
}

const NOTHING_ALLOWED: AllowedWorkflowActions = Object.freeze({
  pause: false,
  resume: false,
  cancel: false,
  retry: false,
});

const RESUMABLE: ReadonlySet<string> = new Set(["paused", "pausing", "interrupted"]);
const CANCELLABLE: ReadonlySet<string> = new Set(["running", "pausing", "paused", "interrupted", "failed"]);
const NOT_RETRYABLE: ReadonlySet<string> = new Set(["succeeded", "cancelled", "cancelling"]);

export function getAllowedWorkflowActions(
  run: WorkflowRun,
  connection: WorkflowConnection,
  pendingCommand: boolean,
): AllowedWorkflowActions {
  if (connection !== "synced" || pendingCommand) return NOTHING_ALLOWED;
  const { status } = run;
  return {
    pause: status === "running",
    resume: RESUMABLE.has(status) && workflowAttemptLimitMessage(run, "resume") === null,
    cancel: CANCELLABLE.has(status),
    retry:
      !NOT_RETRYABLE.has(status) &&
      !run.nodes.some(hasRunningAttempt) &&
      workflowAttemptLimitMessage(run, "retry") === null,
  };
}

export function hasRunningAttempt({ attempts }: Pick<WorkflowNode, "attempts">): boolean {
  return attempts.some(({ status }) => status === "running");
}

/** Nothing more can happen to the run, other than a new plan. */
export function isFinishedWorkflowRun({ status }: Pick<WorkflowRun, "status">): boolean {
  return status === "succeeded" || status === "cancelled";
}

/** Why the steps' attempts are used up; null while they aren't, or while nobody knows their limit. */
export function workflowAttemptLimitMessage(
  run: Pick<WorkflowRun, "plan" | "nodes">,
  action: WorkflowCommand["type"],
  nodeID?: string,
): string | null {
  const { maxAttempts: n = 0 } = run.plan;
  if (!Number.isInteger(n) || n < 1) return null;
  const used = run.nodes.filter(({ attempts }) => attempts.length >= n);
  const isUsedUp = (node: WorkflowNode) => node.id === nodeID && isFailedOrInterrupted(node);
  if (action === "retry" && used.some(isUsedUp)) return translate("workflow.attemptLimit", { n });
  if (!used.some(({ status }) => status === "interrupted")) return null;
  return translate(action === "resume" ? "workflow.resumeAttemptLimit" : "workflow.interruptedAttemptLimit", { n });
}
