import { asPlainRecord } from "@ostrel/protocol/records";
import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";

/** The engine tells in its own words why something has failed. Known sentences become texts of the catalogue. */

const MAX_TEXT_CHARS = 4000;
const PREFIX = /^Invalid output or execution failure:\s*/i;
const ATTEMPTS_USED_UP = /^Attempt budget exceeded(?: for .*)?$/;

/** The first that fits counts. */
const FAILURES: readonly (readonly [pattern: RegExp, key: MessageKey])[] = [
  [ATTEMPTS_USED_UP, "workflow.attemptLimitUnknown"],
  [
    /^stream error: stream disconnected before completion: stream closed before response\.completed[.!]?$/i,
    "workflow.failure.upstreamInterrupted",
  ],
  [/^(?:(?:The|This) operation was aborted\.?|AbortError(?:: .*)?)$/i, "workflow.failure.interrupted"],
  [/^Workflow (?:time budget exceeded(?:; start a new run)?|deadline exceeded)$/i, "workflow.failure.timeLimit"],
  [
    /^(?:Previous execution stopped; review and explicitly resume the read-only workflow|Execution owner closed; explicitly resume remaining read-only work|Workflow owner stopped; state was recovered as interrupted\. Refresh the revision before resuming)$/i,
    "workflow.failure.ownerStopped",
  ],
  [
    /^(?:(?:Request|Execution) timed out\.?|TimeoutError(?:: .*)?|Timed out waiting for (?:execution|result|response)\.?)$/i,
    "workflow.failure.timeout",
  ],
  [/(?:读取|请求|执行|等待)[\s\S]{0,12}?超时/, "workflow.failure.timeout"],
  [
    /^(?:Permission denied|Permission was rejected|Access denied|Unauthorized|Forbidden)\.?$/i,
    "workflow.failure.permission",
  ],
  [
    /^(?:Invalid JSON(?: output)?|Unexpected end of JSON input|Invalid output format)\.?$/i,
    "workflow.failure.invalidOutput",
  ],
  [/^(?:ProviderModelNotFoundError|Model not found(?::.*)?)\.?$/i, "workflow.failure.modelUnavailable"],
  [
    /model_service_error|模型服务暂时不可用|(?:HTTP|status(?:Code)?)[\s:=]*50[234](?!\w)/i,
    "workflow.failure.providerUnavailable",
  ],
];

export function classifyWorkflowFailureText(text = ""): string | undefined {
  const sentence = text.slice(0, MAX_TEXT_CHARS).trim().replace(PREFIX, "");
  const key = sentence && FAILURES.find(([pattern]) => pattern.test(sentence))?.[1];
  return key ? translate(key) : undefined;
}

export function describeWorkflowNodeFailure(node: Pick<WorkflowNode, "status" | "error" | "attempts">) {
  if (!isFailedOrInterrupted(node)) return undefined;
  const attempt = node.attempts.at(-1);
  // A new attempt is under way, or has settled it.
  if (attempt && (attempt.status === "running" || attempt.status === "succeeded")) return undefined;
  const own = classifyWorkflowFailureText(node.error);
  return own ?? (attempt && isFailedOrInterrupted(attempt) ? classifyWorkflowFailureText(attempt.error) : undefined);
}

export function describeWorkflowRunFailure(run: Pick<WorkflowRun, "status" | "reason" | "nodes">): string | undefined {
  if (!isFailedOrInterrupted(run)) return undefined;
  const [text, ...others] = new Set(run.nodes.flatMap((node) => describeWorkflowNodeFailure(node) ?? []));
  if (others.length > 0) return translate("workflow.failure.multiple");
  return text ?? classifyWorkflowFailureText(run.reason);
}

export interface CommandErrorContext {
  readonly maxAttempts?: number | undefined;
  readonly action: "resume" | "retry";
}

export function workflowCommandErrorMessage(
  error: unknown,
  fallbackKey: MessageKey = "workflow.commandFailed",
  context?: CommandErrorContext,
): string {
  const message = error instanceof Error ? error.message : "";
  if (ATTEMPTS_USED_UP.test(message.trim())) {
    const { maxAttempts: n = 0, action } = context ?? {};
    if (!Number.isInteger(n) || n < 1) return translate("workflow.attemptLimitUnknown");
    return translate(action === "resume" ? "workflow.resumeAttemptLimit" : "workflow.attemptLimit", { n });
  }
  if (asPlainRecord(error)?.["status"] === 409) return translate("workflow.conflict");
  return message || translate(fallbackKey);
}

/** Why a command has failed, as the user reads it. */
export interface WorkflowCommandError {
  readonly runID: string;
  /** "retry-unknown": the command whose outcome was unconfirmed was sent again. */
  readonly type: string;
  readonly message: string;
}

/** The dialog that asks whether to stop a run shows why that failed; everything else stands in the panel. */
export function routeWorkflowCommandError(
  error: WorkflowCommandError | undefined,
  dialogRunID: string | undefined,
): { readonly dialog?: string; readonly panel?: string } {
  if (!error) return {};
  const isOfDialog = error.type === "cancel" && error.runID === dialogRunID;
  return isOfDialog ? { dialog: error.message } : { panel: error.message };
}
