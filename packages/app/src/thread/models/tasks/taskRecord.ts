import {
  cloneDelegationMetadata,
  type DelegationMetadata,
  isValidDelegationMetadata,
} from "@ostrel/protocol/delegation";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";

const TASK_STATUSES = ["running", "warning", "completed", "failed", "killed", "interrupted", "unknown"] as const;
const TERMINAL_STATUSES: ReadonlySet<string> = new Set(["completed", "failed", "killed", "interrupted"]);
const TASK_MODES = ["foreground", "background"] as const;
const TASK_DELIVERIES = ["pending", "tool", "reminder", "workflow"] as const;

export type TaskStatus = (typeof TASK_STATUSES)[number];

/** Which tool call started a run of the task, and how it relates to other runs. */
export interface TaskLineage {
  readonly parentMessageID?: string;
  readonly parentPartID?: string;
  readonly parentCallID?: string;
  readonly resumedFrom?: string;
  readonly replacementRunID?: string;
  readonly startedAt?: number;
  readonly attempt?: number;
  readonly resultTruncated?: boolean;
  readonly partialTruncated?: boolean;
}

/** The node of a workflow whose run owns the task. */
interface WorkflowTaskRef {
  readonly runID: string;
  readonly nodeID: string;
  readonly attemptID: string;
  readonly fingerprint: string;
}

/** A subagent's work that goes on after its tool call has completed. */
export interface BackgroundTaskRecord extends TaskLineage {
  readonly taskId: string;
  /** Missing only for an event that named none, of a task that isn't known yet. */
  readonly directory?: string;
  /** "unknown": the registry lost track of a live task. */
  readonly status: TaskStatus;
  readonly source: "launch" | "snapshot" | "event";
  /** Time of the newest information. */
  readonly updatedAt: number;
  /** Present only when the task has ended. */
  readonly completedAt?: number;
  /** The session that runs it. */
  readonly sessionId?: string;
  readonly parentSessionId?: string;
  readonly mode?: (typeof TASK_MODES)[number];
  /** How the result reaches the parent. */
  readonly delivery?: (typeof TASK_DELIVERIES)[number];
  readonly workflow?: WorkflowTaskRef;
  readonly delegation?: DelegationMetadata;
  readonly agent?: string;
  readonly description?: string;
  readonly activity?: string;
  readonly warning?: string;
  readonly result?: string;
  readonly partial?: string;
  readonly error?: string;
  readonly reason?: string;
}

export function isTerminalTaskStatus(status: TaskStatus): boolean {
  return TERMINAL_STATUSES.has(status);
}

export function isWorkflowBackgroundTask(task: Pick<BackgroundTaskRecord, "delivery" | "workflow">): boolean {
  return task.delivery === "workflow" || task.workflow !== undefined;
}

// Reading what the engine sends

/** The tasks of the engine's answer; nothing when it holds no list. */
export function normalizeBackgroundTaskSnapshot(
  body: unknown,
  directory: string,
): readonly BackgroundTaskRecord[] | undefined {
  const tasks = asPlainRecord(body)?.["tasks"];
  if (!Array.isArray(tasks)) return undefined;
  return tasks.filter(isPlainRecord).flatMap((task) => readSnapshotTask(task, directory) ?? []);
}

function readSnapshotTask(task: PlainRecord, directory: string): BackgroundTaskRecord | undefined {
  const taskId = readTaskId(task);
  const status = TASK_STATUSES.find((known) => known === task["status"]);
  if (!taskId || !status) return undefined;
  const activity = firstText(task["currentActivity"], task["activity"]);
  const warning = firstText(task["warning"]);
  return {
    ...readCommonFields(task, status),
    taskId,
    directory,
    status,
    source: "snapshot",
    updatedAt: firstTime(task["completedAt"], task["lastActivityAt"], task["startedAt"]),
    ...(activity !== undefined && { activity }),
    ...(warning !== undefined && { warning }),
  };
}

const EVENT_STATUS: Readonly<Record<string, TaskStatus | undefined>> = {
  "background_task.started": "running",
  "background_task.activity": "running",
  "background_task.warning": "warning",
  "background_task.completed": "completed",
  "background_task.failed": "failed",
  "background_task.killed": "killed",
  "background_task.interrupted": "interrupted",
};

export function normalizeBackgroundTaskEvent(event: EngineEvent): BackgroundTaskRecord | undefined {
  const { type } = event.payload;
  const task = asPlainRecord(event.payload.properties) ?? {};
  const status = Object.hasOwn(EVENT_STATUS, type) ? EVENT_STATUS[type] : undefined;
  const taskId = readTaskId(task);
  if (!taskId || !status) return undefined;
  const directory = firstText(event.directory, task["directory"]);
  const activity =
    type === "background_task.activity"
      ? firstText(task["currentActivity"], task["message"], task["activity"])
      : undefined;
  const warning = firstText(task["warning"], type === "background_task.warning" ? task["message"] : undefined);
  const reason = firstText(task["reason"]);
  return {
    ...readCommonFields(task, status),
    taskId,
    status,
    source: "event",
    updatedAt: firstTime(
      task["timestamp"],
      task["updatedAt"],
      task["lastActivityAt"],
      task["startedAt"],
      task["completedAt"],
      task["failedAt"],
      task["killedAt"],
    ),
    ...(directory !== undefined && { directory }),
    ...(activity !== undefined && { activity }),
    ...(warning !== undefined && { warning }),
    ...(reason !== undefined && { reason }),
  };
}

function readTaskId(task: PlainRecord): string | undefined {
  return firstText(task["id"], task["taskId"], task["taskID"]);
}

type CommonFields = Omit<BackgroundTaskRecord, "taskId" | "status" | "source" | "updatedAt">;

function readCommonFields(task: PlainRecord, status: TaskStatus): CommonFields {
  const mode = TASK_MODES.find((known) => known === task["mode"]);
  const delivery = TASK_DELIVERIES.find((known) => known === task["delivery"]);
  const workflow = readWorkflowRef(task["workflow"]);
  const completedAt = isTerminalTaskStatus(status) ? readTime(task["completedAt"]) : undefined;
  const texts = {
    sessionId: firstText(task["sessionId"], task["sessionID"]),
    parentSessionId: firstText(task["parentSessionId"], task["parentSessionID"]),
    agent: firstText(task["agent"]),
    description: firstText(task["description"]),
    result: firstText(task["result"]),
    partial: firstText(task["partial"]),
    error: firstText(task["error"]),
  };
  return {
    ...taskLineageFields(task),
    ...withoutMissing(texts),
    ...(mode && { mode }),
    ...(delivery && { delivery }),
    ...(workflow && { workflow }),
    ...(completedAt !== undefined && { completedAt }),
    ...(isValidDelegationMetadata(task["delegation"]) && { delegation: cloneDelegationMetadata(task["delegation"]) }),
  };
}

/** Exactly the lineage of an engine object, each field only when it has its form. */
export function taskLineageFields(source: PlainRecord): TaskLineage {
  const { startedAt, attempt, resultTruncated, partialTruncated } = source;
  return {
    ...withoutMissing({
      parentMessageID: firstText(source["parentMessageID"]),
      parentPartID: firstText(source["parentPartID"]),
      parentCallID: firstText(source["parentCallID"]),
      resumedFrom: firstText(source["resumedFrom"]),
      replacementRunID: firstText(source["replacementRunID"]),
    }),
    ...(typeof startedAt === "number" && Number.isFinite(startedAt) && startedAt >= 0 && { startedAt }),
    ...(typeof attempt === "number" && Number.isSafeInteger(attempt) && attempt > 0 && { attempt }),
    ...(typeof resultTruncated === "boolean" && { resultTruncated }),
    ...(typeof partialTruncated === "boolean" && { partialTruncated }),
  };
}

function readWorkflowRef(value: unknown): WorkflowTaskRef | undefined {
  const { runID, nodeID, attemptID, fingerprint } = asPlainRecord(value) ?? {};
  if (!isNonBlankText(runID) || !isNonBlankText(nodeID)) return undefined;
  if (!isNonBlankText(attemptID) || !isNonBlankText(fingerprint)) return undefined;
  return { runID, nodeID, attemptID, fingerprint };
}

function firstText(...values: readonly unknown[]): string | undefined {
  return values.find(isNonBlankText);
}

function readTime(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

/** Without any time the information counts as older than all that has one. */
function firstTime(...values: readonly unknown[]): number {
  return values.map(readTime).find((time) => time !== undefined) ?? 0;
}

type Present<T> = { [K in keyof T]?: Exclude<T[K], undefined> };

function withoutMissing<T extends object>(fields: T): Present<T> {
  const result: Present<T> = { ...fields };
  for (const key of Object.keys(fields)) {
    if (Reflect.get(result, key) === undefined) Reflect.deleteProperty(result, key);
  }
  return result;
}

// Merging

/** A task that is live again has no completion time. */
export function checkCompletionTime(record: BackgroundTaskRecord): BackgroundTaskRecord {
  if (record.completedAt === undefined || isTerminalTaskStatus(record.status)) return record;
  const { completedAt: _ended, ...live } = record;
  return live;
}

/** The newer fields over the older ones. Only the newer record says whether the task has ended. */
export function overlayTask(
  stored: BackgroundTaskRecord | undefined,
  update: BackgroundTaskRecord,
  source: BackgroundTaskRecord["source"],
): BackgroundTaskRecord {
  const { completedAt: _ended, ...fields } = stored ?? update;
  return checkCompletionTime({ ...fields, ...update, source });
}

/** An end that belongs to another attempt of the task than the one that is known. */
export function isDifferentTaskRun(stored: BackgroundTaskRecord, update: BackgroundTaskRecord): boolean {
  return (
    isTerminalTaskStatus(update.status) && (differs(stored, update, "attempt") || differs(stored, update, "startedAt"))
  );
}

export function mergeBackgroundTaskEvent(
  stored: BackgroundTaskRecord | undefined,
  update: BackgroundTaskRecord,
): BackgroundTaskRecord {
  if (!stored) return overlayTask(undefined, update, "event");
  if (isTerminalTaskStatus(stored.status)) return mergeIntoTerminalTask(stored, update);
  if (isDifferentTaskRun(stored, update) || update.updatedAt < stored.updatedAt) return stored;
  return overlayTask(stored, update, "event");
}

/** Both have the field, with unlike values. */
function differs(a: BackgroundTaskRecord, b: BackgroundTaskRecord, key: keyof BackgroundTaskRecord): boolean {
  return a[key] !== undefined && b[key] !== undefined && a[key] !== b[key];
}

const RUN_FIELDS = [
  "sessionId",
  "parentSessionId",
  "startedAt",
  "parentMessageID",
  "parentPartID",
  "parentCallID",
  "resumedFrom",
  "replacementRunID",
  "attempt",
  "completedAt",
] as const satisfies readonly (keyof BackgroundTaskRecord)[];

const GAP_FIELDS = [
  "sessionId",
  "parentSessionId",
  "parentMessageID",
  "parentPartID",
  "parentCallID",
  "resumedFrom",
  "replacementRunID",
  "agent",
  "description",
  "error",
  "reason",
  "startedAt",
  "attempt",
  "completedAt",
  "workflow",
  "mode",
] as const satisfies readonly (keyof BackgroundTaskRecord)[];

/** The end of a task is final: later information about the same run only fills gaps. */
export function mergeIntoTerminalTask(
  stored: BackgroundTaskRecord,
  update: BackgroundTaskRecord,
): BackgroundTaskRecord {
  if (!isSameEndedRun(stored, update)) return stored;
  const gaps = GAP_FIELDS.filter(
    (key) => (stored[key] === undefined || stored[key] === "") && update[key] !== undefined,
  );
  const takesDelivery =
    update.delivery !== undefined &&
    !isWorkflowBackgroundTask(stored) &&
    (stored.delivery === undefined || stored.delivery === "pending");
  const filled: BackgroundTaskRecord = {
    ...stored,
    ...Object.fromEntries(gaps.map((key) => [key, update[key]])),
    ...(takesDelivery && { delivery: update.delivery }),
  };
  const merged = fillText(fillText(filled, update, "result"), update, "partial");
  return JSON.stringify(merged) === JSON.stringify(stored) ? stored : merged;
}

function isSameEndedRun(stored: BackgroundTaskRecord, update: BackgroundTaskRecord): boolean {
  if (stored.taskId !== update.taskId || stored.directory !== update.directory) return false;
  if (stored.status !== update.status || update.updatedAt < stored.updatedAt) return false;
  const hasOtherDelivery = update.delivery !== undefined && update.delivery !== stored.delivery;
  if (hasOtherDelivery && stored.completedAt !== undefined && update.completedAt !== stored.completedAt) return false;
  if (RUN_FIELDS.some((key) => differs(stored, update, key))) return false;
  if (stored.workflow && update.workflow) return JSON.stringify(stored.workflow) === JSON.stringify(update.workflow);
  return isWorkflowBackgroundTask(stored) || !isWorkflowBackgroundTask(update);
}

/** Takes a missing text together with its mark of being cut, or only the mark for the same text. */
function fillText(
  stored: BackgroundTaskRecord,
  update: BackgroundTaskRecord,
  key: "result" | "partial",
): BackgroundTaskRecord {
  const flag = key === "result" ? "resultTruncated" : "partialTruncated";
  const mark = update[flag] === undefined ? {} : { [flag]: update[flag] };
  if (!stored[key] && update[key]) {
    const { [flag]: _old, ...rest } = stored;
    return { ...rest, [key]: update[key], ...mark };
  }
  return stored[key] === update[key] && stored[flag] === undefined ? { ...stored, ...mark } : stored;
}

const FINGERPRINT_FIELDS = [
  "taskId",
  "directory",
  "sessionId",
  "parentSessionId",
  "mode",
  "status",
  "updatedAt",
  "source",
  "agent",
  "description",
  "activity",
  "warning",
  "result",
  "error",
  "reason",
  "partial",
  "delivery",
  "workflow",
  "completedAt",
  "startedAt",
  "resultTruncated",
  "partialTruncated",
  "parentMessageID",
  "parentPartID",
  "parentCallID",
  "resumedFrom",
  "replacementRunID",
  "attempt",
] as const satisfies readonly (keyof BackgroundTaskRecord)[];

/** Equal texts mean that nothing of the record has changed. */
export function backgroundTaskFingerprint(record: BackgroundTaskRecord | undefined): string {
  return record ? JSON.stringify(FINGERPRINT_FIELDS.map((key) => record[key] ?? null)) : "missing";
}
