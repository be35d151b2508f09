import type { MessageInfo, MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../../i18n/translate";
import { isInternalSyntheticTextPart } from "../attachments";
import {
  isCompactionSummaryMessage,
  isOwnPart,
  isVisibleTextPart,
  type PartsByMessage,
  partsOf,
  toolFields,
} from "../records";
import { redactAndTruncateText } from "../redaction";
import { isTaskStatusTool } from "../toolFamilies";
import type { BackgroundTaskRecord } from "./taskRecord";

/**
 * The engine hands the result of a background task to its parent as a message that only the agent reads: a reminder.
 * Here is read which reminders there are, which results the agent has taken up, and what a status call has found.
 */

const REMINDER_MARKER = "orvane-background-task-reminder:";

/** The task whose result a part delivers. */
export function backgroundTaskIdFromReminder(part: MessagePart): string | undefined {
  if (part.type !== "text" || part.synthetic !== true || !part.text.includes(REMINDER_MARKER)) return undefined;
  return /^(?:Resumed )?background task ([^\s(]+) *\(/im.exec(part.text)?.[1];
}

/** A user message that only brings results. */
export function isSyntheticDeliveryMessage(
  message: MessageInfo,
  parts: readonly MessagePart[],
  sessionID: string,
): boolean {
  return (
    message.role === "user" &&
    message.sessionID === sessionID &&
    message.turn !== "intent" &&
    message.turn !== "control" &&
    parts.length > 0 &&
    parts.every((part) => isInternalSyntheticTextPart(part) && isOwnPart(part, message) && !part.ignored)
  );
}

export interface TaskReminderIndex {
  readonly hiddenMessageIDs: ReadonlySet<string>;
  readonly byTaskID: ReadonlyMap<string, TaskReminder>;
}

interface TaskReminder {
  readonly taskID: string;
  readonly reminderMessageID: string;
  /** What the agent has answered. */
  readonly assistantMessageIDs: readonly string[];
}

/** The turns that only deliver these tasks' results: the conversation can do without them. */
export function collectTaskReminderMessages(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
  taskIDs: ReadonlySet<string>,
): TaskReminderIndex {
  const hiddenMessageIDs = new Set<string>();
  const byTaskID = new Map<string, TaskReminder>();
  const answers = new Map<string, string[]>();
  for (const { role, parentID, id } of messages) {
    if (role === "assistant" && parentID) answers.set(parentID, [...(answers.get(parentID) ?? []), id]);
  }
  for (const message of messages) {
    if (message.role !== "user") continue;
    const taskID = reminderTaskIds(partsOf(parts, message.id))[0];
    if (taskID === undefined || !taskIDs.has(taskID)) continue;
    const answerIDs = answers.get(message.id) ?? [];
    for (const id of [message.id, ...answerIDs]) hiddenMessageIDs.add(id);
    const earlierIDs = byTaskID.get(taskID)?.assistantMessageIDs ?? [];
    const assistantMessageIDs = [...earlierIDs, ...answerIDs];
    byTaskID.set(taskID, { taskID, reminderMessageID: message.id, assistantMessageIDs });
  }
  return { hiddenMessageIDs, byTaskID };
}

function reminderTaskIds(parts: readonly MessagePart[]): string[] {
  return parts.flatMap((part) => backgroundTaskIdFromReminder(part) ?? []);
}

// Which results are settled

export interface TaskResultSettlement {
  /** Their results came with the latest user message. */
  readonly taskContinuations: ReadonlySet<string>;
  /** When the answer that took the result up was finished. */
  readonly settledTaskResults: ReadonlyMap<string, number>;
  /** Settled by an answer to a message that came later and named other tasks. */
  readonly batchedTaskResults: ReadonlySet<string>;
}

interface Delivery {
  readonly taskIDs: readonly string[];
  readonly namedTaskIDs: ReadonlySet<string>;
  answer?: MessageInfo;
}

/** Deliveries in a row for tasks of one turn are answered together. */
interface Batch {
  readonly owner: string;
  readonly taskIDs: readonly string[];
  readonly created: number;
}

export function trackTaskResultSettlement(input: {
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly knownTaskIDs: ReadonlySet<string>;
  /** The turn that has launched each task. */
  readonly ownerByTaskID?: ReadonlyMap<string, string>;
}): TaskResultSettlement {
  const { sessionID, parts, knownTaskIDs, ownerByTaskID } = input;
  // Without a task no message brings the result of one.
  const messages = knownTaskIDs.size === 0 ? [] : input.messages;
  const deliveries = new Map<string, Delivery>();
  const latestDelivery = new Map<string, Delivery>();
  let taskContinuations: readonly string[] = [];
  let batch: Batch | undefined;
  for (const message of messages) {
    if (message.sessionID !== sessionID || message.role === "assistant") {
      const delivery = message.sessionID === sessionID ? deliveries.get(message.parentID ?? "") : undefined;
      if (delivery) delivery.answer = message;
      batch = undefined;
      continue;
    }
    const ownParts = partsOf(parts, message.id);
    if (!isSyntheticDeliveryMessage(message, ownParts, sessionID)) {
      taskContinuations = [];
      batch = undefined;
      continue;
    }
    const named = reminderTaskIds(ownParts).filter((id) => knownTaskIDs.has(id));
    const owners = new Set(named.map((id) => ownerByTaskID?.get(id)));
    const owner = named.length === ownParts.length && owners.size === 1 ? [...owners][0] : undefined;
    const { created } = message.time;
    const continues = batch && batch.owner === owner && created >= batch.created;
    const taskIDs = [...new Set([...(continues && batch ? batch.taskIDs : []), ...named])];
    batch = owner !== undefined && Number.isFinite(created) ? { owner, taskIDs, created } : undefined;
    taskContinuations = taskIDs;
    if (taskIDs.length === 0) continue;
    const delivery: Delivery = { taskIDs, namedTaskIDs: new Set(named) };
    deliveries.set(message.id, delivery);
    for (const id of taskIDs) latestDelivery.set(id, delivery);
  }
  return { taskContinuations: new Set(taskContinuations), ...settleDeliveries(latestDelivery, parts) };
}

function settleDeliveries(
  latestDelivery: ReadonlyMap<string, Delivery>,
  parts: PartsByMessage,
): Pick<TaskResultSettlement, "settledTaskResults" | "batchedTaskResults"> {
  const settledTaskResults = new Map<string, number>();
  const batchedTaskResults = new Set<string>();
  for (const [taskID, { answer, namedTaskIDs }] of latestDelivery) {
    const completed = answer && settlingTime(answer, partsOf(parts, answer.id));
    if (completed === undefined) continue;
    settledTaskResults.set(taskID, completed);
    if (!namedTaskIDs.has(taskID)) batchedTaskResults.add(taskID);
  }
  return { settledTaskResults, batchedTaskResults };
}

/** Only a finished answer in words settles a result: one that calls tools goes on. */
function settlingTime(answer: MessageInfo, parts: readonly MessagePart[]): number | undefined {
  const { completed } = answer.time;
  const isFinished = !answer.error && answer.finish === "stop" && !isCompactionSummaryMessage(answer);
  if (!isFinished || completed === undefined || !Number.isFinite(completed) || completed < 0) return undefined;
  const saysSomething = parts.some(
    (part) => isOwnPart(part, answer) && isVisibleTextPart(part) && part.text.trim() !== "",
  );
  return saysSomething && parts.every((part) => part.type !== "tool") ? completed : undefined;
}

export type TaskDisplayStatus =
  | "running"
  | "failed"
  | "interrupted"
  | "unknown"
  | "cancelled"
  | "processing-result"
  | "waiting-result";

/** Nothing once the result is settled. */
export function backgroundTaskDisplayStatus(
  record: BackgroundTaskRecord,
  settlement: TaskResultSettlement,
  parentBusy = false,
): TaskDisplayStatus | undefined {
  const { status, taskId, delivery } = record;
  if (status === "warning") return "running";
  if (status === "killed") return "cancelled";
  if (status !== "completed") return status;
  if (parentBusy && settlement.taskContinuations.has(taskId)) return "processing-result";
  const settledAt = settlement.settledTaskResults.get(taskId) ?? Number.NaN;
  const isConfirmed = delivery === "reminder" || delivery === "tool" || !settlement.batchedTaskResults.has(taskId);
  const isSettled = settledAt >= (record.completedAt ?? record.updatedAt) && isConfirmed;
  if (isSettled || delivery === "tool") return undefined;
  return delivery === "pending" ? "waiting-result" : "unknown";
}

// Status calls

const ITEM_STATUSES = ["running", "completed", "failed", "interrupted", "killed", "warning"] as const;
type ItemStatus = (typeof ITEM_STATUSES)[number] | "unknown";

export interface TaskStatusItem {
  readonly identity: string;
  readonly status: ItemStatus;
  readonly taskId?: string;
  readonly sessionId?: string;
  readonly description?: string;
  readonly currentActivity?: string;
  readonly idleSeconds?: number;
  readonly stalled?: boolean;
  readonly result?: string;
  readonly error?: string;
  readonly partial?: string;
}

export interface TaskStatusResult {
  readonly query: "single" | "all";
  readonly items: readonly TaskStatusItem[];
  readonly queryError?: string;
}

const ID_MAX_CHARS = 256;

function redactedSnippet(value: unknown, limit?: number): string | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  return text === "" ? undefined : redactAndTruncateText(text, limit).text;
}

function parseTaskStatusItem(value: unknown, fallbackTaskId?: string): TaskStatusItem | undefined {
  const item = asPlainRecord(value);
  if (!item) return undefined;
  const taskId = redactedSnippet(item["id"] ?? item["taskId"] ?? item["taskID"], ID_MAX_CHARS) ?? fallbackTaskId;
  const sessionId = redactedSnippet(item["sessionID"] ?? item["sessionId"], ID_MAX_CHARS);
  const description = redactedSnippet(item["description"]);
  const identity =
    (taskId && `task:${taskId}`) ??
    (sessionId && `session:${sessionId}`) ??
    (description && `description:${description}`);
  if (!identity) return undefined;
  const { idleSeconds, stalled } = item;
  const [currentActivity, result, error, partial] = ["currentActivity", "result", "error", "partial"].map((key) =>
    redactedSnippet(item[key]),
  );
  return {
    identity,
    status: readItemStatus(item["status"]),
    ...(taskId && { taskId }),
    ...(sessionId && { sessionId }),
    ...(description && { description }),
    ...(currentActivity && { currentActivity }),
    ...(typeof idleSeconds === "number" && Number.isFinite(idleSeconds) && { idleSeconds }),
    ...(typeof stalled === "boolean" && { stalled }),
    ...(result && { result }),
    ...(error && { error }),
    ...(partial && { partial }),
  };
}

function readItemStatus(value: unknown): ItemStatus {
  const word = typeof value === "string" ? value.trim().toLowerCase() : "";
  return word === "error" ? "failed" : (ITEM_STATUSES.find((status) => status === word) ?? "unknown");
}

export function parseTaskStatusToolResult(part: ToolPart): TaskStatusResult | undefined {
  if (!isTaskStatusTool(part.tool)) return undefined;
  const { status, input, error, output } = toolFields(part);
  const requestedId = redactedSnippet(input["task_id"], ID_MAX_CHARS);
  const query = requestedId ? "single" : "all";
  if (status === "error") {
    return { query, items: [], queryError: redactedSnippet(error) ?? translate("helpers.taskStatus.readFailed") };
  }
  const value = parseOutput(output);
  if (Array.isArray(value)) return { query: "all", items: value.flatMap((each) => parseTaskStatusItem(each) ?? []) };
  const item = isPlainRecord(value) ? parseTaskStatusItem(value, requestedId) : undefined;
  if (item) return { query, items: [item] };
  const isEmpty = query === "all" && typeof value === "string" && value.trim() === "No background tasks found.";
  const queryError = isEmpty ? undefined : redactedSnippet(value);
  return { query, items: [], ...(queryError && { queryError }) };
}

function parseOutput(output: unknown): unknown {
  if (typeof output !== "string") return output;
  try {
    return JSON.parse(output);
  } catch {
    return output;
  }
}

/** Several calls as one: of each task the last word counts. */
export function mergeTaskStatusSummaries(results: readonly TaskStatusResult[]): TaskStatusResult {
  const items = new Map(results.flatMap((result) => result.items.map((item) => [item.identity, item] as const)));
  const queryError = results.findLast((result) => result.queryError)?.queryError;
  return {
    query: results.some(({ query }) => query === "all") ? "all" : "single",
    items: [...items.values()],
    ...(queryError && { queryError }),
  };
}

function countItemsWithStatus(result: TaskStatusResult, status: ItemStatus): number {
  return result.items.filter((item) => item.status === status).length;
}

export interface TaskStatusSummary {
  readonly text: string;
  /** The line should catch the eye. */
  readonly attention: boolean;
  readonly status: "error" | "warning" | "interrupted" | "unknown" | "running" | "completed";
}

/** One line; what needs the user comes first. */
export function summarizeTaskStatusResult(result: TaskStatusResult): TaskStatusSummary {
  const count = (status: ItemStatus) => countItemsWithStatus(result, status);
  const stalled = result.items.filter((item) => item.status === "running" && item.stalled).length;
  const interrupted = count("interrupted") + count("killed");
  const alert = (text: string, status: TaskStatusSummary["status"]) => ({ text, attention: true, status });
  if (result.queryError) return alert(translate("helpers.taskStatus.readFailed"), "error");
  if (count("failed")) return alert(translate("helpers.taskStatus.failed", { n: count("failed") }), "error");
  if (stalled) return alert(translate("helpers.taskStatus.stalled", { n: stalled }), "warning");
  if (interrupted) return alert(translate("helpers.taskStatus.interrupted", { n: interrupted }), "interrupted");
  if (count("warning")) return alert(translate("helpers.taskStatus.warnings", { n: count("warning") }), "warning");
  if (count("unknown")) return alert(translate("helpers.taskStatus.unknown", { n: count("unknown") }), "unknown");
  const running = count("running");
  return { text: describeProgress(result, running), attention: false, status: running > 0 ? "running" : "completed" };
}

function describeProgress({ query, items }: TaskStatusResult, running: number): string {
  const completed = items.length - running;
  if (running > 0 && completed > 0) return translate("helpers.taskStatus.mixed", { completed, running });
  if (running > 0) {
    const prefix =
      query === "all"
        ? translate("helpers.taskStatus.refreshed")
        : translate("helpers.taskStatus.checkedCount", { n: items.length });
    return translate("helpers.taskStatus.running", { prefix, n: running });
  }
  if (completed > 0) return translate("helpers.taskStatus.completed", { n: completed });
  return translate(query === "all" ? "helpers.taskStatus.empty" : "helpers.taskStatus.checked");
}
