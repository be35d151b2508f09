import type { MessageInfo } from "@ostrel/protocol/engine";
import type { WorkflowAttempt, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { validTraceId } from "../../thread/models/errorPresentation";
import { isMessageAbortedError, isUserCancellationError, type SessionErrorEntry } from "../../thread/models/records";
import { isRecoveryContinuing } from "../../util/engineErrors";
import { errorTraceId } from "../turns/errors";

/**
 * A failed step of a workflow is explained by the trace id of its session's failure. It is shown only when there is no
 * doubt that it belongs to this attempt.
 */
export interface FailedAttemptTarget {
  readonly directory: string;
  readonly parentSessionID: string;
  readonly runID: string;
  readonly nodeID: string;
  readonly attemptID: string;
  readonly childSessionID: string;
  readonly startedAt: number;
  readonly finishedAt: number;
}

function isWorkflowIdText(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    value.length <= 4096 &&
    value === value.trim() &&
    !/[\u0000-\u001f\u007f]/.test(value)
  );
}

function isWorkflowTime(value: unknown): value is number {
  return typeof value === "number" && value >= 0 && value <= Number.MAX_SAFE_INTEGER;
}

export function isFailedOrInterrupted({ status }: { readonly status: string }): boolean {
  return status === "failed" || status === "interrupted";
}

const isSpan = (start: unknown, end: unknown) => isWorkflowTime(start) && isWorkflowTime(end) && start <= end;

export function resolveFailedAttemptTarget(
  run: WorkflowRun | undefined,
  node: WorkflowNode | undefined,
  attemptID?: string,
): FailedAttemptTarget | undefined {
  if (run?.protocolVersion !== 1 || node?.spec.kind !== "agent" || node.spec.id !== node.id) return undefined;
  const namesakes = run.nodes.filter(({ id }) => id === node.id);
  if (namesakes.length !== 1 || namesakes[0] !== node) return undefined;
  if (attemptID === undefined && !isFailedOrInterrupted(node)) return undefined;
  const attempt = attemptID === undefined ? node.attempts.at(-1) : node.attempts.find(({ id }) => id === attemptID);
  if (!attempt || !isFailedOrInterrupted(attempt)) return undefined;
  if (node.attempts.filter(({ id }) => id === attempt.id).length !== 1) return undefined;
  const { childSessionID, startedAt, finishedAt } = attempt;
  const ids = [run.directory, run.id, run.sessionID, node.id, attempt.id];
  if (!ids.every(isWorkflowIdText) || !isWorkflowIdText(childSessionID) || childSessionID === run.sessionID) {
    return undefined;
  }
  if (finishedAt === undefined || !isSpan(startedAt, finishedAt)) return undefined;

  // Another attempt in the same session at the same time could be the one that failed.
  const mayBeMeant = (other: WorkflowAttempt) =>
    other !== attempt &&
    other.childSessionID === childSessionID &&
    (!isSpan(other.startedAt, other.finishedAt) ||
      (other.startedAt <= finishedAt && (other.finishedAt ?? 0) >= startedAt));
  if (run.nodes.some(({ attempts }) => attempts.some(mayBeMeant))) return undefined;
  return {
    directory: run.directory,
    parentSessionID: run.sessionID,
    runID: run.id,
    nodeID: node.id,
    attemptID: attempt.id,
    childSessionID,
    startedAt,
    finishedAt,
  };
}

interface FailedTurn {
  readonly turnID: string;
  readonly prompt: MessageInfo | undefined;
  readonly reply: MessageInfo | undefined;
  readonly isFinished: boolean;
}

export function resolveAttemptTraceId(
  target: FailedAttemptTarget,
  messages: readonly MessageInfo[],
  history: readonly SessionErrorEntry[],
): string | undefined {
  const { startedAt, finishedAt } = target;
  if (target.childSessionID === target.parentSessionID || !isSpan(startedAt, finishedAt)) return undefined;
  const isInSpan = (time: unknown): time is number => isWorkflowTime(time) && time >= startedAt && time <= finishedAt;
  const turn = findFailedTurn(target, messages, isInSpan);
  if (!turn) return undefined;
  const { turnID, prompt, reply, isFinished } = turn;
  const since = (reply ?? prompt)?.time.created ?? startedAt;
  const isOfTurn = ({ turnID: named, messageID }: SessionErrorEntry) =>
    (named !== undefined || messageID !== undefined) &&
    (named === undefined || named === turnID) &&
    (messageID === undefined || messageID === turnID || (isFinished && messageID === reply?.id));
  const reported = history
    .filter(
      (entry) =>
        isWorkflowTime(entry.time) &&
        entry.time >= since &&
        !isUserCancellationError(entry.message) &&
        entry.publicError?.recovery !== "continuing" &&
        isOfTurn(entry),
    )
    .map(({ traceID }) => validTraceId(traceID));
  const own = isFinished && reply ? errorTraceId(reply) : undefined;
  const traceIDs = new Set([own, ...reported].filter((id) => id !== undefined));
  return traceIDs.size === 1 ? [...traceIDs][0] : undefined;
}

/** The last turn of the span, when it is sure which one that is and that it has failed. */
function findFailedTurn(
  { childSessionID }: FailedAttemptTarget,
  messages: readonly MessageInfo[],
  isInSpan: (time: unknown) => boolean,
): FailedTurn | undefined {
  const own = messages.filter(({ sessionID }) => sessionID === childSessionID);
  if (new Set(own.map(({ id }) => id)).size !== own.length) return undefined;
  const inSpan = own.filter(({ id, time }) => isWorkflowIdText(id) && isInSpan(time.created));
  const replies = inSpan.filter(({ role, parentID }) => role === "assistant" && isWorkflowIdText(parentID));
  const lastPrompts = latestOf(inSpan.filter(({ role }) => role === "user"));
  const answered = new Set(latestOf(replies).map(({ parentID }) => parentID));
  const turnIDs = lastPrompts.length > 0 ? lastPrompts.map(({ id }) => id) : [...answered];
  const [turnID, ...others] = turnIDs;
  if (turnID === undefined || others.length > 0) return undefined;

  const prompt = own.find(({ id }) => id === turnID);
  if (prompt && (prompt.role !== "user" || !isInSpan(prompt.time.created))) return undefined;
  const [reply, ...equal] = latestOf(replies.filter(({ parentID }) => parentID === turnID));
  if (equal.length > 0) return undefined;
  if (!reply) return prompt && { turnID, prompt, reply, isFinished: false };
  const { created, completed } = reply.time;
  if (prompt && created < prompt.time.created) return undefined;
  if (completed !== undefined && (!isInSpan(completed) || completed < created)) return undefined;
  const hasFailed = reply.error && !isMessageAbortedError(reply.error) && !isRecoveryContinuing(reply.error);
  const isFinished = completed !== undefined;
  return hasFailed && (isFinished || prompt) ? { turnID, prompt, reply, isFinished } : undefined;
}

/** The messages that were created last: several, if they have the same time. */
function latestOf(messages: readonly MessageInfo[]): readonly MessageInfo[] {
  const latest = Math.max(...messages.map(({ time }) => time.created));
  return messages.filter(({ time }) => time.created === latest);
}

export function appendTraceIdLine(text: string, traceID: string | undefined): string {
  const valid = validTraceId(traceID);
  return valid ? `${text}\nTrace ID：${valid}` : text;
}
