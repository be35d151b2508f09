import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import type { TurnOwnership } from "../../session/turns/messageTurns";
import { isInternalSyntheticTextPart } from "../../thread/models/attachments";
import { isOwnPart, type PartsByMessage, partsOf } from "../../thread/models/records";
import { backgroundTaskLaunchFromToolPart } from "../../thread/models/tasks/launches";
import {
  backgroundTaskIdFromReminder,
  isSyntheticDeliveryMessage,
  type TaskResultSettlement,
  trackTaskResultSettlement,
} from "../../thread/models/tasks/reminders";
import { describeSubagentTask, type SubagentTaskDescriptor } from "../../thread/models/tasks/subagents";
import { type BackgroundTaskRecord, isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";

/** What the conversation itself says about work outside its turns. */

export interface BackgroundTurnContext extends TaskResultSettlement {
  /** The newest message brings the results of workflows. */
  readonly workflowContinuation: boolean;
  /** The workflows whose results it brings, if the message names them. */
  readonly workflowContinuations: ReadonlySet<string>;
  /** Work that no longer concerns the conversation, even if the engine has forgotten it. */
  readonly settledWorkIDs: ReadonlySet<string>;
  /** The turn that goes on with the results. */
  readonly continuationTurnID?: string | undefined;
  /** What the user has asked for last. */
  readonly intentID?: string | undefined;
  readonly intentCreatedAt?: number | undefined;
}

export interface ConversationInput {
  readonly directory: string;
  readonly sessionID: string;
  /** Oldest first. */
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
}

/** The report of a workflow run, at the very start of a text that the engine has written. */
export function parseWorkflowReport(text: string): { readonly runID: string; readonly revision: number } | undefined {
  const [, runID, revision] = /^<!-- orvane-workflow-report:([^:\s<>]+):(\d+) -->\r?\n/.exec(text) ?? [];
  return runID === undefined ? undefined : { runID, revision: Number(revision) };
}

const INBOX_NOTE = "Workflow inbox has pending collaboration data.";

/** The session's own tasks in the background. A workflow's tasks belong to their run. */
export function backgroundTasksOfSession(
  tasks: readonly BackgroundTaskRecord[],
  directory: string,
  sessionID: string,
): readonly BackgroundTaskRecord[] {
  return tasks.filter(
    (task) =>
      task.directory === directory &&
      task.parentSessionId === sessionID &&
      task.mode !== "foreground" &&
      !isWorkflowBackgroundTask(task),
  );
}

export function resolveBackgroundTurnContext(
  input: ConversationInput & {
    /** When the conversation began. */
    readonly createdAt: number;
    readonly ownership: TurnOwnership;
    readonly tasks: readonly BackgroundTaskRecord[];
  },
): BackgroundTurnContext {
  const { directory, sessionID, messages, parts, ownership, tasks } = input;
  const ownTasks = backgroundTasksOfSession(tasks, directory, sessionID);
  const knownTaskIDs = new Set([...ownership.backgroundOwnerByTaskID.keys(), ...ownTasks.map(({ taskId }) => taskId)]);
  const settlement = trackTaskResultSettlement({
    sessionID,
    messages,
    parts,
    knownTaskIDs,
    ownerByTaskID: ownership.backgroundOwnerByTaskID,
  });
  const isFromUser = ({ role, sessionID: owner }: MessageInfo) => role === "user" && owner === sessionID;
  const newest = messages.findLast(isFromUser);
  const newestParts = newest ? partsOf(parts, newest.id) : [];
  const isContinuation = newest !== undefined && isSyntheticDeliveryMessage(newest, newestParts, sessionID);
  const texts = isContinuation ? newestParts.flatMap((part) => (part.type === "text" ? [part.text] : [])) : [];
  const reported = texts.flatMap((text) => parseWorkflowReport(text)?.runID ?? []);
  const workflowContinuations = new Set(reported.filter((runID) => ownership.workflowOwnerByRunID.has(runID)));
  const delivered = isContinuation ? newestParts.flatMap((part) => backgroundTaskIdFromReminder(part) ?? []) : [];
  const taskContinuations = new Set(delivered.filter((taskID) => knownTaskIDs.has(taskID)));

  // A fork's older turns are copies: their results go to the conversation that it was made from.
  const isCopied = (turnID: string) => messages.some(({ id, time }) => id === turnID && time.created < input.createdAt);
  const launched = [...ownership.workflowOwnerByRunID, ...ownership.backgroundOwnerByTaskID];
  const copiedWorkIDs = launched.flatMap(([id, turnID]) => (isCopied(turnID) ? id : []));

  const intent = messages.findLast((message) => isFromUser(message) && isIntent(message, partsOf(parts, message.id)));
  const intentCreatedAt = intent?.time.created;
  return {
    ...settlement,
    ...(isContinuation && { taskContinuations, continuationTurnID: ownership.turnIDByUserID.get(newest.id) }),
    workflowContinuations,
    workflowContinuation: workflowContinuations.size > 0 || texts.some((text) => text.startsWith(INBOX_NOTE)),
    settledWorkIDs: new Set([...ownership.returnedWorkIDs, ...copiedWorkIDs]),
    intentID: intent?.id,
    ...(Number.isFinite(intentCreatedAt) && { intentCreatedAt }),
  };
}

/** The user's own words, not the engine's. */
function isIntent(message: MessageInfo, parts: readonly MessagePart[]): boolean {
  if (message.turn === "control" || isSyntheticDeliveryMessage(message, parts, message.sessionID)) return false;
  return message.turn !== "continuation" || !parts.every(isInternalSyntheticTextPart);
}

export interface BackgroundTaskLaunch extends SubagentTaskDescriptor {
  readonly partID: string;
  readonly messageID: string;
}

/** By task: the call that has launched it. */
export function indexBackgroundTaskLaunches(input: ConversationInput): ReadonlyMap<string, BackgroundTaskLaunch> {
  const { directory, sessionID, messages, parts } = input;
  const launches = new Map<string, BackgroundTaskLaunch>();
  for (const message of messages) {
    if (message.role !== "assistant" || message.sessionID !== sessionID) continue;
    for (const part of partsOf(parts, message.id)) {
      if (part.type !== "tool" || !isOwnPart(part, message)) continue;
      const launch = backgroundTaskLaunchFromToolPart(part);
      const descriptor = launch && !isWorkflowBackgroundTask(launch) && describeSubagentTask(part, directory);
      if (descriptor) launches.set(launch.taskId, { ...descriptor, partID: part.id, messageID: message.id });
    }
  }
  return launches;
}
