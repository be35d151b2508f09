import { countOf, hasFields, isFlag, isText, oneOf, textOf } from "@ostrel/protocol/checks";
import type {
  ExecutionPhase,
  ExecutionRecord,
  ExecutionReference,
  ExecutionSource,
  ExecutionWork,
  SessionStatus,
} from "@ostrel/protocol/engine";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { isToolFinish } from "../../runtime/store/records";

/** The engine's records of its executions. One that breaks a rule is refused as a whole. */

export interface ExecutionScope {
  readonly projectID: string;
  readonly directory: string;
  readonly sessionID: string;
}

export const MAX_EXECUTION_IDS = 16;
export const MAX_EXECUTION_RESPONSE_BYTES = 524_288;
const MAX_WORK = 256;

const EXECUTION_SOURCES = [
  "user",
  "question-recovery",
  "question-answer",
  "continuation",
  "compaction",
] as const satisfies readonly ExecutionSource[];

const EXECUTION_PHASES = [
  "checking",
  "preparing",
  "executing",
  "waiting",
  "finished",
] as const satisfies readonly ExecutionPhase[];

const OUTCOMES = ["succeeded", "failed", "cancelled", "superseded", "noop"];
const WORK_KINDS = ["background", "workflow", "child", "permission", "question", "goal", "shell"];
const WORK_STATUSES = ["running", "waiting", "succeeded", "failed", "cancelled", "unknown"];

export function isExecutionId(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9_-]{1,160}$/.test(value);
}

export function executionScopeKey({ projectID, directory, sessionID }: ExecutionScope): string {
  return JSON.stringify([projectID, directory, sessionID]);
}

function parseStatus(value: unknown): SessionStatus | undefined {
  const { type, attempt, message, next, recovery } = asPlainRecord(value) ?? {};
  if (type === "idle" || type === "busy") return { type };
  if (type !== "retry" || !Number.isFinite(attempt) || typeof message !== "string" || !Number.isFinite(next)) {
    return undefined;
  }
  if (recovery !== undefined && typeof recovery !== "string") return undefined;
  const status = { type, attempt, message, next, ...(recovery !== undefined && { recovery }) };
  return isRetry(status) ? status : undefined;
}

/** The fields have been checked before. `recovery` may be any text: the views know which ones they can show. */
function isRetry(status: object): status is SessionStatus {
  return "attempt" in status;
}

/** The execution that a session's status names. */
export function parseExecutionReference(value: unknown): ExecutionReference | undefined {
  const record = asPlainRecord(value);
  const { protocolVersion, sessionID, executionID, turnID, ownerEpoch, sessionRevision, step = 0 } = record ?? {};
  const status = parseStatus(record?.["status"]);
  const phase = EXECUTION_PHASES.find((each) => each === record?.["phase"]);
  const source = EXECUTION_SOURCES.find((each) => each === record?.["source"]);
  const isValid =
    protocolVersion === 1 &&
    isExecutionId(sessionID) &&
    isExecutionId(executionID) &&
    countOf(1)(ownerEpoch) &&
    countOf(0)(step) &&
    countOf(1)(sessionRevision);
  if (!isValid || !status || !phase || !source || (turnID !== undefined && !isExecutionId(turnID))) return undefined;
  return {
    protocolVersion,
    sessionID,
    executionID,
    ...(turnID !== undefined && { turnID }),
    ownerEpoch,
    step,
    sessionRevision,
    phase,
    source,
    status,
  };
}

/** The form in which the store keeps it, so that its `type` reads like that of any status. */
export function flattenExecutionReference({ status, ...fields }: ExecutionReference): SessionStatus {
  return { ...status, ...fields };
}

function isWorkItem(value: unknown, owner: PlainRecord): value is ExecutionWork {
  return hasFields(
    value,
    {
      id: textOf(1, 256),
      incarnation: textOf(1, 160),
      ownerExecutionID: (id) => id === owner["executionID"],
      ownerTurnID: (id) => id === owner["turnID"],
      kind: oneOf(WORK_KINDS),
      status: oneOf(WORK_STATUSES),
    },
    { sessionID: isExecutionId },
  );
}

function isWorkList(value: unknown, owner: PlainRecord): boolean {
  if (!Array.isArray(value) || value.length > MAX_WORK || !value.every((item) => isWorkItem(item, owner))) return false;
  return new Set(value.map(({ id, incarnation }) => JSON.stringify([id, incarnation]))).size === value.length;
}

function isResult(value: unknown): boolean {
  return hasFields(
    value,
    { messageID: isExecutionId, parentID: isExecutionId, completed: Number.isFinite, failed: isFlag },
    { finish: isText },
  );
}

function isExecutionRecord(value: unknown, scope: ExecutionScope): value is ExecutionRecord {
  const isRecord = hasFields(
    value,
    {
      protocolVersion: (version) => version === 1,
      executionID: isExecutionId,
      projectID: (id) => isExecutionId(id) && id === scope.projectID,
      directory: (directory) => textOf(1, 4096)(directory) && directory === scope.directory,
      sessionID: (id) => isExecutionId(id) && id === scope.sessionID,
      ownerEpoch: countOf(1),
      revision: countOf(1),
      step: countOf(0),
      workRevision: countOf(0),
      created: Number.isFinite,
      updated: Number.isFinite,
      workComplete: isFlag,
      source: oneOf(EXECUTION_SOURCES),
      phase: oneOf(EXECUTION_PHASES),
    },
    {
      turnID: isExecutionId,
      inputID: isExecutionId,
      completionID: isExecutionId,
      outcome: oneOf(OUTCOMES),
      result: isResult,
    },
  );
  return isRecord && isWorkList(value["work"], value);
}

export function parseExecutionRecord(value: unknown, scope: ExecutionScope): ExecutionRecord | undefined {
  return isExecutionRecord(value, scope) ? value : undefined;
}

export interface ExecutionSnapshot {
  readonly current: ExecutionReference | undefined;
  readonly executions: readonly ExecutionRecord[];
  readonly missing: readonly string[];
}

export function parseExecutionSnapshot(value: unknown, scope: ExecutionScope): ExecutionSnapshot | undefined {
  const { protocolVersion, current: given, executions, missing } = asPlainRecord(value) ?? {};
  if (protocolVersion !== 1 || !Array.isArray(executions) || !Array.isArray(missing)) return undefined;
  const records = executions.flatMap((each) => parseExecutionRecord(each, scope) ?? []);
  const ids = new Set(records.map(({ executionID }) => executionID));
  const isListValid = records.length === executions.length && ids.size === records.length;
  const isCountValid = records.length <= MAX_EXECUTION_IDS + 1 && missing.length <= MAX_EXECUTION_IDS;
  if (!isListValid || !isCountValid || !missing.every((id) => isExecutionId(id) && !ids.has(id))) return undefined;

  const current = given === undefined ? undefined : parseExecutionReference(given);
  if (given !== undefined && current?.sessionID !== scope.sessionID) return undefined;
  const listed = records.find(({ executionID }) => executionID === current?.executionID);
  const isSame =
    !listed ||
    (listed.ownerEpoch === current?.ownerEpoch &&
      listed.step === (current.step ?? 0) &&
      listed.turnID === current.turnID &&
      listed.phase === current.phase);
  return isSame ? { current, executions: records, missing } : undefined;
}

export type ExecutionReadiness = "silent" | "pending-evidence" | "waiting-work" | "ready";

/** Whether the execution has truly finished, with all work that hangs on it. "silent": its end isn't reported. */
export function executionReadiness(record: ExecutionRecord): ExecutionReadiness {
  const { outcome, phase, result, source, inputID, turnID, work } = record;
  if (outcome !== undefined && outcome !== "succeeded") return "silent";
  if (outcome !== "succeeded" || phase !== "finished" || !record.workComplete) return "pending-evidence";
  const isAnswered =
    result !== undefined &&
    !result.failed &&
    result.finish !== undefined &&
    !isToolFinish(result.finish) &&
    result.parentID === inputID &&
    record.completionID === `cmp_${record.executionID}_${result.messageID}`;
  if (!isAnswered) return "pending-evidence";
  const isOwnBusiness = source === "compaction" || (source === "continuation" && inputID !== turnID);
  if (isOwnBusiness || work.some(({ status }) => status === "failed" || status === "cancelled")) return "silent";
  return work.every(({ status }) => status === "succeeded") ? "ready" : "waiting-work";
}

/** Whether a record is older than a reference: by its owner's epoch, then by its step. */
export function isBehind(
  record: { readonly ownerEpoch: number; readonly step?: number },
  reference: { readonly ownerEpoch: number; readonly step?: number },
): boolean {
  const epochs = record.ownerEpoch - reference.ownerEpoch;
  return epochs < 0 || (epochs === 0 && (record.step ?? 0) < (reference.step ?? 0));
}
