import type { MessageInfo, MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { isNonBlankText } from "@ostrel/protocol/records";
import {
  isCompactionSummaryMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
  toolFields,
  toolOutputRecord,
} from "../records";
import { WORKFLOW_TOOL_NAMES } from "../toolFamilies";
import { latestSessionWorkflowRuns } from "./workflowRuns";

/** Which workflow run a call is about, and which answer has started it. */

export interface WorkflowRunReference {
  readonly runID: string;
  readonly tool: string;
  readonly source: "metadata" | "input" | "output";
}

export function isWorkflowPart(part: MessagePart): part is ToolPart {
  return part.type === "tool" && WORKFLOW_TOOL_NAMES.has(part.tool);
}

export function workflowRunOfToolPart(part: MessagePart): WorkflowRunReference | undefined {
  if (!isWorkflowPart(part)) return undefined;
  const { tool } = part;
  const { metadata, input, output } = toolFields(part);
  if (isNonBlankText(metadata["workflowID"])) return { runID: metadata["workflowID"], tool, source: "metadata" };
  if (tool !== "workflow_start" && isNonBlankText(input["runID"]))
    return { runID: input["runID"], tool, source: "input" };
  const { runID } = toolOutputRecord(output);
  return isNonBlankText(runID) ? { runID, tool, source: "output" } : undefined;
}

/** A run as far as the conversation reads it. */
interface ConversationRun {
  readonly id: string;
  readonly directory: string;
  readonly sessionID: string;
  readonly revision: number;
  readonly createdAt: number;
  readonly title?: string;
}

interface WorkflowRunOwner {
  readonly runID: string;
  /** The answer that started the run. */
  readonly messageID: string;
  readonly partID: string;
  /** The message that it answers. */
  readonly userMessageID?: string;
  readonly source: "metadata" | "output";
}

export interface WorkflowRunAssociation {
  readonly byRunID: ReadonlyMap<string, WorkflowRunOwner>;
  readonly byMessageID: ReadonlyMap<string, readonly string[]>;
  /** Runs of the session that no message has started. */
  readonly unattachedRunIDs: readonly string[];
}

export interface WorkflowConversation {
  readonly directory: string;
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly runs: readonly ConversationRun[];
}

/** Which message has started which run. */
export function associateWorkflowRuns(conversation: WorkflowConversation): WorkflowRunAssociation {
  const { directory, sessionID, messages } = conversation;
  const runs = latestSessionWorkflowRuns(conversation.runs, directory, sessionID);
  if (runs.length === 0) return { byRunID: new Map(), byMessageID: new Map(), unattachedRunIDs: [] };
  const runIDs = new Set(runs.map(({ id }) => id));
  const owners = new Map<string, WorkflowRunOwner>();
  const userIDs = new Set(
    messages.filter((each) => each.role === "user" && each.sessionID === sessionID).map(({ id }) => id),
  );
  for (const { message, part } of answerParts(conversation)) {
    const reference = workflowRunOfToolPart(part);
    if (reference?.tool !== "workflow_start" || reference.source === "input" || !runIDs.has(reference.runID)) continue;
    const { runID, source } = reference;
    const known = owners.get(runID);
    if (known && !(known.source === "output" && source === "metadata")) continue;
    const { parentID } = message;
    const isAnswer = parentID !== undefined && userIDs.has(parentID);
    const owner = { runID, messageID: message.id, partID: part.id, source };
    owners.set(runID, { ...owner, ...(isAnswer && { userMessageID: parentID }) });
  }
  const byRunID = new Map<string, WorkflowRunOwner>();
  const byMessageID = new Map<string, string[]>();
  for (const { id } of runs) {
    const owner = owners.get(id);
    if (!owner) continue;
    byRunID.set(id, owner);
    byMessageID.set(owner.messageID, [...(byMessageID.get(owner.messageID) ?? []), id]);
  }
  return { byRunID, byMessageID, unattachedRunIDs: runs.map(({ id }) => id).filter((id) => !byRunID.has(id)) };
}

export function* answerParts({ sessionID, messages, parts }: WorkflowConversation) {
  for (const message of messages) {
    if (message.role !== "assistant" || message.sessionID !== sessionID || isCompactionSummaryMessage(message))
      continue;
    for (const part of partsOf(parts, message.id)) if (isOwnPart(part, message)) yield { message, part };
  }
}
