import type { MessageInfo } from "@ostrel/protocol/engine";
import { isCompactionSummaryMessage, type PartsByMessage, partsOf } from "../../thread/models/records";
import { messagesThroughRevertPoint } from "../../thread/models/revertPoint";

/** A waiting prompt goes out when its session has been idle for this long, whatever became of the reply before it. */
export const QUEUE_RELEASE_GRACE_MS = 1_500;

/** A message in the store is the proof of delivery; it outweighs any error. */
export function sendingEntryOutcome(state: {
  readonly persisted: boolean;
  readonly failed: boolean;
}): "complete" | "fail" | "wait" {
  if (state.persisted) return "complete";
  return state.failed ? "fail" : "wait";
}

function hasCompletedReplyAfter(
  messages: readonly MessageInfo[],
  timestamp: number,
  parentID: string | undefined,
): boolean {
  if (!parentID) return false;
  return messages.some(
    (message) =>
      message.role === "assistant" &&
      message.parentID === parentID &&
      !isCompactionSummaryMessage(message) &&
      Number.isFinite(message.time.completed) &&
      (message.time.completed ?? 0) >= timestamp,
  );
}

/** Whether a prompt that waits behind another one may go. A turn has many replies: only an idle session has ended it. */
export function isArmedReleaseDue(state: {
  readonly messages: readonly MessageInfo[];
  readonly timestamp: number;
  readonly parentID: string | undefined;
  readonly status: "idle" | "busy" | "retry";
  readonly idleSince: number | undefined;
  readonly now: number;
}): boolean {
  const { messages, timestamp, parentID, status, idleSince, now } = state;
  if (status !== "idle" || idleSince === undefined) return false;
  return now - idleSince >= QUEUE_RELEASE_GRACE_MS || hasCompletedReplyAfter(messages, timestamp, parentID);
}

export function isUserMessagePersisted(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
  messageID: string,
  revertMessageID?: string,
): boolean {
  if (partsOf(parts, messageID).length === 0) return false;
  return messagesThroughRevertPoint(messages, revertMessageID).some(
    ({ id, role }) => id === messageID && role === "user",
  );
}

export function joinSystemText(system: string | undefined, addition: string | undefined): string | undefined {
  if (addition === undefined) return system;
  return system ? `${system}\n\n${addition}` : addition;
}
