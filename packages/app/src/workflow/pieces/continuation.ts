import { WORKFLOW_MAX_AGENTS, type WorkflowRun } from "@ostrel/protocol/workflow";
import { translate } from "../../i18n/translate";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import { hasRunningAttempt } from "../model/rules";

/** Whether the rest of a failed run can still be done. */
export interface ContinueAvailability {
  readonly visible: boolean;
  /** Why not now. */
  readonly reason?: string;
  /** Number of steps that are left. */
  readonly remaining: number;
}

const DEFAULT_ATTEMPTS = 2;
/** Continuing adds an attempt; from here on the engine allows none. */
const MAX_ATTEMPTS = 5;

export function workflowContinueAvailability({ status, nodes, plan }: WorkflowRun): ContinueAvailability {
  const left = nodes.filter((node) => ["pending", "interrupted", "failed"].includes(node.status));
  const remaining = left.length;
  if (status !== "failed" || remaining === 0) return { visible: false, remaining: 0 };
  const refuse = (reason: string) => ({ visible: true, reason, remaining });

  if (nodes.some((node) => node.status === "running" || hasRunningAttempt(node))) {
    return refuse(translate("wb.workflow.confirmStopped"));
  }
  const { maxAgents = WORKFLOW_MAX_AGENTS, maxAttempts = DEFAULT_ATTEMPTS } = plan;
  const attempts = nodes.reduce((sum, node) => sum + node.attempts.length, 0);
  if (attempts >= maxAgents) return refuse(translate("wb.workflow.limit", { count: maxAgents }));
  if (maxAttempts >= MAX_ATTEMPTS && left.some((node) => node.attempts.length >= maxAttempts)) {
    return refuse(translate("wb.workflow.attemptLimit"));
  }
  return { visible: true, remaining };
}

/** Why nothing can be continued now; nothing once the workspace's activity is known. */
export function workspaceActivityStatusText(status: WorkspaceWorkflowActivity["status"]): string | undefined {
  switch (status) {
    case "ready":
      return undefined;
    case "unsupported":
      return translate("wb.workflow.unsupported");
    case "error":
      return translate("wb.workflow.activityError");
    default:
      return translate("wb.workflow.checkingActivity");
  }
}
