import type { ToolPart } from "@ostrel/protocol/engine";
import type { EngineInstance } from "../../runtime/store/engineStore";
import type { SubagentTarget } from "../../state/paneRequests";
import { subagentTabKey } from "../../state/subagentTabs";
import { partsOf } from "../../thread/models/records";
import { describeSubagentTask, type SubagentTaskDescriptor } from "../../thread/models/tasks/subagents";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";

/** The call that a target names. It may be gone, or not loaded yet. */
export function findSubagentDescriptor(
  instance: EngineInstance | undefined,
  directory: string,
  parentSessionID: string | undefined,
  { partID, messageID }: Pick<SubagentTarget, "partID" | "messageID">,
): SubagentTaskDescriptor | undefined {
  if (!instance || !parentSessionID) return undefined;
  const messageIDs = messageID ? [messageID] : (instance.messages[parentSessionID] ?? []).map((message) => message.id);
  for (const id of messageIDs) {
    const part = partsOf(instance.parts, id).find((each) => each.id === partID && each.type === "tool");
    if (part?.type === "tool") return describeSubagentTask(part, directory);
  }
  return undefined;
}

export interface SubagentListInput {
  readonly instance: EngineInstance | undefined;
  readonly directory: string;
  readonly parentSessionID: string | undefined;
  readonly backgroundTasks: readonly BackgroundTaskRecord[];
  readonly isPresented: (task: BackgroundTaskRecord) => boolean;
}

function isTaskOfCall(task: BackgroundTaskRecord, part: ToolPart, input: SubagentListInput, taskId: string): boolean {
  return (
    task.taskId === taskId &&
    task.directory === input.directory &&
    task.parentSessionId === input.parentSessionID &&
    task.parentMessageID === part.messageID &&
    task.parentPartID === part.id &&
    task.parentCallID === part.callID
  );
}

/** The subagents of a session, each once: a call that goes on with an earlier one takes its place. */
export function listSubagentTargets(input: SubagentListInput): readonly SubagentTarget[] {
  const { instance, directory, parentSessionID, backgroundTasks, isPresented } = input;
  if (!instance || !parentSessionID) return [];
  const targets = new Map<string, SubagentTarget>();
  for (const { id: messageID } of instance.messages[parentSessionID] ?? []) {
    for (const part of partsOf(instance.parts, messageID)) {
      const descriptor = part.type === "tool" ? describeSubagentTask(part, directory) : undefined;
      if (!descriptor) continue;
      const { part: call, launch, ...shown } = descriptor;
      const task = launch && backgroundTasks.find((each) => isTaskOfCall(each, call, input, launch.taskId));
      // The task's result stands in the conversation already.
      if (task && isPresented(task)) continue;
      const target: SubagentTarget = { kind: "subagent", requestID: 1, partID: call.id, messageID, ...shown };
      targets.set(subagentTabKey(target), target);
    }
  }
  return [...targets.values()];
}
