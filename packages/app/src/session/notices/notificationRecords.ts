import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { chineseText } from "../../i18n/translate";
import type { EngineState } from "../../runtime/store/engineStore";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { isQuestionOpen, questionResolutionState } from "../../thread/models/questions";
import { compareText } from "../../util/text";
import { createQuestionLookup, type FindOwner, type IsResolved } from "../questions/lookup";
import { sanitizeNotificationText } from "./notificationText";
import type { NotificationKind } from "./preferences";

/**
 * The list of what needs the user and of what has finished. A pending request leaves it when it is answered, an outcome
 * stays. Summaries are stored in one language and translated when shown.
 */

export const NOTIFICATIONS_KEY = "ostrel.notifications.v1";
const MAX_STORED = 200;
const MAX_READ_IDS = 1000;

export interface NotificationRecord {
  readonly id: string;
  readonly kind: NotificationKind;
  readonly directory: string;
  readonly sessionID: string;
  readonly summary: string;
  readonly createdAt: number;
  readonly read: boolean;
  /** The outcome of a turn: kept across restarts. */
  readonly persistent: boolean;
  readonly requestID?: string;
  readonly outcomeID?: string;
  readonly sessionTitle?: string;
  readonly taskID?: string;
  readonly childSessionID?: string;
  readonly generatedTaskDescription?: boolean;
}

export const QUESTION_SUMMARY = chineseText("shell.questionNeeded");
const QUESTION_TIMEOUT_SUMMARY = chineseText("shell.notice.questionTimeout");
const APPROVAL_SUMMARY = chineseText("shell.notice.permission");

export function notificationId(kind: string, directory: string, sessionID: string, sourceID: string): string {
  return [kind, directory, sessionID, sourceID].map((text) => `${text.length}:${text}`).join("|");
}

// What is pending

export interface NotificationSource {
  readonly id: string;
  readonly kind: "approval" | "question";
  readonly directory: string;
  readonly sessionID: string;
  readonly sourceID: string;
  readonly summary: string;
}

function createSource(fields: Omit<NotificationSource, "id">): NotificationSource {
  return { id: notificationId(fields.kind, fields.directory, fields.sessionID, fields.sourceID), ...fields };
}

/** The requests that wait for the user, each once, sorted by id. */
export function collectNotificationSources(
  state: EngineState,
  findOwner?: FindOwner,
  resolved?: IsResolved,
): readonly NotificationSource[] {
  const lookup = createQuestionLookup(state, findOwner, resolved);
  const sources = new Map<string, NotificationSource>();
  const add = (source: NotificationSource) => {
    if (!sources.has(source.id)) sources.set(source.id, source);
  };
  for (const [directory, instance] of Object.entries(state.instances)) {
    for (const [sessionID, permissions = []] of Object.entries(instance?.permissions ?? {})) {
      for (const { id } of permissions) {
        add(createSource({ kind: "approval", directory, sessionID, sourceID: id, summary: APPROVAL_SUMMARY }));
      }
    }
    for (const [sessionID, questions = []] of Object.entries(instance?.questions ?? {})) {
      for (const { id } of questions) {
        const question = lookup.question(sessionID, id);
        const owner = lookup.owner(sessionID);
        if (!question || !owner || !isQuestionOpen(question, state.instances[owner] ?? instance)) continue;
        const summary = questionResolutionState(question).pending ? QUESTION_SUMMARY : QUESTION_TIMEOUT_SUMMARY;
        add(createSource({ kind: "question", directory: owner, sessionID, sourceID: id, summary }));
      }
    }
  }
  return [...sources.values()].sort((a, b) => compareText(a.id, b.id));
}

export function createNotificationRecord(source: NotificationSource, createdAt: number): NotificationRecord {
  const { sourceID, ...fields } = source;
  return {
    ...fields,
    summary: sanitizeNotificationText(source.summary),
    createdAt,
    read: false,
    persistent: false,
    ...(source.kind === "question" && { requestID: sourceID }),
  };
}

// The list

function sortNotifications(list: readonly NotificationRecord[]): readonly NotificationRecord[] {
  return [...list].sort((a, b) => b.createdAt - a.createdAt || compareText(a.id, b.id));
}

/** What was read stays read. */
export function mergeNotifications(
  existing: readonly NotificationRecord[],
  incoming: readonly NotificationRecord[],
): readonly NotificationRecord[] {
  const byID = new Map(existing.map((record) => [record.id, record]));
  for (const record of incoming) {
    const read = byID.get(record.id)?.read ?? record.read;
    byID.set(record.id, { ...record, read, summary: sanitizeNotificationText(record.summary) });
  }
  return sortNotifications([...byID.values()]);
}

/** Drops requests that don't wait for an answer any more. */
export function reconcileNotifications(
  existing: readonly NotificationRecord[],
  incoming: readonly NotificationRecord[],
  activePendingIDs: ReadonlySet<string>,
): readonly NotificationRecord[] {
  const kept = existing.filter(({ persistent, id }) => persistent || activePendingIDs.has(id));
  return mergeNotifications(kept, incoming);
}

const COMPARED_FIELDS = [
  "id",
  "kind",
  "directory",
  "sessionID",
  "summary",
  "createdAt",
  "read",
  "persistent",
  "taskID",
  "childSessionID",
] as const satisfies readonly (keyof NotificationRecord)[];

export function notificationListsEqual(a: readonly NotificationRecord[], b: readonly NotificationRecord[]): boolean {
  return (
    a.length === b.length && a.every((record, index) => COMPARED_FIELDS.every((key) => record[key] === b[index]?.[key]))
  );
}

// What is stored

export interface StoredNotifications {
  readonly notifications: readonly NotificationRecord[];
  readonly readIDs: readonly string[];
}

/** An entry for a step of a workflow: these aren't kept. */
function isWorkflowTaskNotification({ kind, childSessionID, taskID }: NotificationRecord): boolean {
  return (
    kind === "task" && Boolean(childSessionID?.startsWith("ses_workflow_") || taskID?.startsWith("tool_workflow_"))
  );
}

function isStoredNotification(value: unknown): value is NotificationRecord {
  return (
    isPlainRecord(value) &&
    [value["id"], value["directory"], value["sessionID"], value["summary"]].every((text) => typeof text === "string") &&
    (value["kind"] === "task" || value["kind"] === "error") &&
    Number.isFinite(value["createdAt"]) &&
    typeof value["read"] === "boolean" &&
    value["persistent"] === true
  );
}

const uniqueTexts = (values: readonly unknown[]) =>
  [...new Set(values.filter((value): value is string => typeof value === "string"))].slice(-MAX_READ_IDS);

export function readStoredNotifications(): StoredNotifications {
  const { version, notifications, readIDs } = asPlainRecord(readStoredJson(NOTIFICATIONS_KEY)) ?? {};
  if (version !== 1) return { notifications: [], readIDs: [] };
  const valid = (Array.isArray(notifications) ? notifications : [])
    .filter(isStoredNotification)
    .filter((record) => !isWorkflowTaskNotification(record));
  return {
    notifications: mergeNotifications([], valid).slice(0, MAX_STORED),
    readIDs: uniqueTexts(Array.isArray(readIDs) ? readIDs : []),
  };
}

/** Adds to what other windows have stored meanwhile. */
export function writeStoredNotifications(
  { notifications, readIDs }: StoredNotifications,
  isWanted: (record: NotificationRecord) => boolean = () => true,
): void {
  const stored = readStoredNotifications();
  const allReadIDs = uniqueTexts([...stored.readIDs, ...readIDs]);
  const read = new Set(allReadIDs);
  const own = notifications.filter((record) => isStoredNotification(record) && !isWorkflowTaskNotification(record));
  const merged = mergeNotifications(stored.notifications, own)
    .filter(isWanted)
    .slice(0, MAX_STORED)
    .map((record) => (read.has(record.id) && !record.read ? { ...record, read: true } : record));
  // If the storage refuses, the list lasts until the window closes.
  writeStoredJson(NOTIFICATIONS_KEY, { version: 1, notifications: merged, readIDs: allReadIDs });
}
