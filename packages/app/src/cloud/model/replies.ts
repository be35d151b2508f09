import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { CLOUD_ACTIVE_STATUSES, CLOUD_TERMINAL_STATUSES, type CloudSlots, type CloudTaskRecord } from "./records";

/** What the cloud service replies, checked as far as the pages rely on it. */

const STATUSES: ReadonlySet<unknown> = new Set([...CLOUD_ACTIVE_STATUSES, ...CLOUD_TERMINAL_STATUSES]);

/** Fields that views reach into: a reply with another shape there loses the field, not the task. */
const SHAPES: Readonly<Record<string, (value: unknown) => boolean>> = {
  title: isText,
  objective: isText,
  step: isText,
  summary: isText,
  reason: isText,
  branch: isText,
  head: isText,
  base: isText,
  worktree: isText,
  question: (value) =>
    isPlainRecord(value) &&
    isText(value["requestID"]) &&
    isListOf(value["questions"], (question) => isText(question["question"]) && isOptions(question["options"])),
  queue: isPlainRecord,
  time: isPlainRecord,
  model: (value) => isPlainRecord(value) && isText(value["providerID"]) && isText(value["modelID"]),
  goal: isPlainRecord,
  todos: (value) => isListOf(value, (todo) => isText(todo["content"]) && isText(todo["status"])),
  usage: (value) => hasNumbers(value, "requests", "input", "output", "cacheRead"),
  diffstat: (value) => hasNumbers(value, "files", "additions", "deletions"),
  gitState: (value) => hasNumbers(value, "commits") && isText(value["branch"]) && isText(value["head"]),
  schedule: isPlainRecord,
  envKeys: (value) => Array.isArray(value) && value.every(isText),
};

/** A task record, or nothing when it has no id or no known status. */
export function readTask(value: unknown): CloudTaskRecord | undefined {
  if (!isTask(value)) return undefined;
  const kept = Object.entries(value).filter(([name, member]) => {
    const fits = Object.hasOwn(SHAPES, name) ? SHAPES[name] : undefined;
    return member !== null && (!fits || fits(member));
  });
  const { id, status } = value;
  return { ...Object.fromEntries(kept), id, status };
}

function isTask(value: unknown): value is CloudTaskRecord & PlainRecord {
  return isPlainRecord(value) && isText(value["id"]) && value["id"] !== "" && STATUSES.has(value["status"]);
}

export function readTaskList(reply: unknown): CloudTaskRecord[] | undefined {
  if (!isPlainRecord(reply) || !Array.isArray(reply["tasks"])) return undefined;
  return reply["tasks"].flatMap((task) => readTask(task) ?? []);
}

export function readSlots(reply: unknown): CloudSlots | undefined {
  const slots = isPlainRecord(reply) ? reply["slots"] : undefined;
  return isSlots(slots) ? slots : undefined;
}

function isSlots(value: unknown): value is CloudSlots {
  return hasNumbers(value, "running", "limit");
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function hasNumbers(value: unknown, ...names: string[]): value is PlainRecord {
  return isPlainRecord(value) && names.every((name) => typeof value[name] === "number");
}

function isListOf(value: unknown, fits: (item: PlainRecord) => boolean): boolean {
  return Array.isArray(value) && value.every((item) => isPlainRecord(item) && fits(item));
}

function isOptions(value: unknown): boolean {
  return value === undefined || isListOf(value, (option) => isText(option["label"]));
}
