import { cloneDelegationMetadata, isValidDelegationMetadata } from "@ostrel/protocol/delegation";
import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { firstFilledText, type PartsByMessage, partsOf, toolFields, toolOutputRecord } from "../records";
import { normalizeToolName, SUBAGENT_TOOL_NAMES } from "../toolFamilies";
import { type BackgroundTaskRecord, taskLineageFields } from "./taskRecord";

/** Reads from a subagent's tool call which background task it has launched. */
export interface BackgroundTaskRef {
  readonly taskId?: string;
  /** The session that does the work. */
  readonly sessionId?: string;
}

export function backgroundTaskRefOfToolPart(part: MessagePart): BackgroundTaskRef | undefined {
  if (part.type !== "tool" || !SUBAGENT_TOOL_NAMES.has(part.tool)) return undefined;
  const { metadata, output: rawOutput } = toolFields(part);
  const output = toolOutputRecord(rawOutput);
  const taskId = firstFilledText(
    metadata["taskId"],
    metadata["taskID"],
    output["taskId"],
    output["taskID"],
    output["id"],
  );
  const sessionId = firstFilledText(
    metadata["sessionId"],
    metadata["sessionID"],
    output["sessionId"],
    output["sessionID"],
  );
  if (taskId === undefined && sessionId === undefined) return undefined;
  return { ...(taskId !== undefined && { taskId }), ...(sessionId !== undefined && { sessionId }) };
}

/** A team's worker is followed by its own session instead. */
const LAUNCHING_TOOL_NAMES: ReadonlySet<string> = new Set(["task", "task_resume"]);

/** Carries no workspace: the caller adds it. */
export function backgroundTaskLaunchFromToolPart(part: MessagePart): BackgroundTaskRecord | undefined {
  if (part.type !== "tool" || !LAUNCHING_TOOL_NAMES.has(part.tool)) return undefined;
  const { status, input, metadata, title, end, output: rawOutput } = toolFields(part);
  if (status !== "completed") return undefined;
  const output = toolOutputRecord(rawOutput);
  const outputStatus = normalizeToolName(output["status"]);
  if (outputStatus !== "" && outputStatus !== "running") return undefined;
  const isBackground = metadata["background"] === true || input["background"] === true || outputStatus === "running";
  const { taskId, sessionId } = (isBackground && backgroundTaskRefOfToolPart(part)) || {};
  if (taskId === undefined) return undefined;
  const agent = firstFilledText(input["subagent_type"], input["role"], input["agent"]);
  const description = firstFilledText(input["description"], input["prompt"], title);
  const { delegation } = metadata;
  return {
    parentPartID: part.id,
    parentMessageID: part.messageID,
    parentCallID: part.callID,
    ...taskLineageFields(output),
    ...taskLineageFields(metadata),
    taskId,
    status: "running",
    source: "launch",
    mode: "background",
    updatedAt: end ?? 0,
    parentSessionId: part.sessionID,
    ...(sessionId !== undefined && { sessionId }),
    ...(agent !== undefined && { agent }),
    ...(description !== undefined && { description }),
    ...(isValidDelegationMetadata(delegation) && { delegation: cloneDelegationMetadata(delegation) }),
  };
}

/** The message whose tool call has launched the task. */
export function findTaskMessageID(
  taskID: string,
  messages: readonly MessageInfo[],
  partsByMessageID: PartsByMessage,
): string | undefined {
  const launches = (part: MessagePart) => backgroundTaskLaunchFromToolPart(part)?.taskId === taskID;
  return messages.find(({ id }) => partsOf(partsByMessageID, id).some(launches))?.id;
}
