import type { ModelRef } from "@ostrel/protocol/engine";
import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { translate } from "../../i18n/translate";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { type ActivityStatus, activityStatusLabel } from "../model/status";

/** Names and states of subagents, as their cards say them. */

export interface SubagentIdentity {
  /** "@explore" */
  readonly title: string;
  readonly subtitle: string;
  /** "provider/model" */
  readonly model?: string;
  readonly ariaLabel: string;
}

export function subagentIdentity(agent: string, label: string, model?: ModelRef): SubagentIdentity {
  const title = `@${redactKeyValueSecrets(agent.replace(/^@+/, ""))}`;
  const subtitle = redactKeyValueSecrets(label);
  const modelText = model && [model.providerID, model.modelID].map(redactKeyValueSecrets).join("/");
  return { title, subtitle, ...(modelText && { model: modelText }), ariaLabel: `${title} ${subtitle}` };
}

const STATUSES: readonly ActivityStatus[] = [
  "pending",
  "running",
  "completed",
  "error",
  "waiting-approval",
  "interrupted",
  "warning",
  "unknown",
  "killed",
];

export function subagentStatusLabel(status: string): string {
  return activityStatusLabel(STATUSES.find((known) => known === status) ?? "pending");
}

export function subagentChipStatusLabel(status: string): string {
  if (status === "running") return translate("subagent.chip.started");
  return status === "completed" ? translate("subagent.chip.updated") : subagentStatusLabel(status);
}

const LIVE_STATUSES: ReadonlySet<string> = new Set(["running", "pending", "waiting-approval", "warning", "unknown"]);
const ACTIVE_STATUSES: ReadonlySet<string> = new Set(["running", "pending", "waiting-approval"]);

export function isLiveSubagentStatus(status: string): boolean {
  return LIVE_STATUSES.has(status);
}

export function isSettledSubagentStatus(status: string): boolean {
  return !ACTIVE_STATUSES.has(status);
}

const BUSY_POLL_MS = 2000;
const WAITING_POLL_MS = 8000;

/** How often the child's conversation is read again; nothing once it has ended. */
export function subagentPollInterval(status: string, childBusy: boolean): number | undefined {
  if (!isLiveSubagentStatus(status)) return undefined;
  if (childBusy) return BUSY_POLL_MS;
  return status === "waiting-approval" ? WAITING_POLL_MS : undefined;
}

/** For a result that hasn't come. */
export function pendingResultText(status: string): string {
  switch (status) {
    case "waiting-approval":
      return translate("subagent.resultWaitingApproval");
    case "running":
      return translate("subagent.resultRunning");
    case "interrupted":
      return translate("subagent.resultInterrupted");
    default:
      return translate("subagent.resultPending");
  }
}

// Sessions of a workflow's steps

/** The session of the step's latest attempt; nothing before it has one. */
export function buildWorkflowChildTarget(
  run: Pick<WorkflowRun, "directory" | "sessionID" | "id">,
  node: WorkflowNode,
): WorkflowChildTarget | undefined {
  const attempt = node.attempts.at(-1);
  const childSessionID = attempt?.childSessionID?.trim();
  if (!attempt || !childSessionID) return undefined;
  const { spec } = node;
  const prompt = spec.kind === "agent" ? spec.prompt.trim() : "";
  return {
    kind: "workflow-child",
    directory: run.directory,
    parentSessionID: run.sessionID,
    runID: run.id,
    nodeID: node.id,
    attemptID: attempt.id,
    attemptNumber: attempt.number,
    childSessionID,
    title: spec.title,
    ...(prompt !== "" && { prompt }),
    status: node.status,
  };
}
