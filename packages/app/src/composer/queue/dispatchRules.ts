import type { MessageInfo } from "@ostrel/protocol/engine";
import { isCompactionSummaryMessage, type PartsByMessage, partsOf } from "../../thread/models/records";
import { messagesThroughRevertPoint } from "../../thread/models/revertPoint";

/** A waiting prompt goes out when its session has been idle for this long, whatever became of the reply before it. */
export const QUEUE_RELEASE_GRACE_MS = 1_500;

type SessionStatusType = "idle" | "busy" | "retry";

function graceOf(graceMs: number | undefined): number {
  return graceMs !== undefined && graceMs >= 0 ? graceMs : QUEUE_RELEASE_GRACE_MS;
}

/** A message in the store is the proof of delivery; it outweighs any error. */
export function sendingEntryOutcome(state: {
  readonly persisted: boolean;
  readonly failed: boolean;
}): "complete" | "fail" | "wait" {
  if (state.persisted) return "complete";
  return state.failed ? "fail" : "wait";
}

export interface IdleWait {
  readonly status: SessionStatusType;
  readonly idleSince: number | undefined;
  readonly now: number;
  readonly graceMs?: number;
}

function hasBeenIdle({ status, idleSince, now, graceMs }: IdleWait): boolean {
  if (status !== "idle" || idleSince === undefined || !Number.isFinite(idleSince)) return false;
  return (Number.isFinite(now) ? now : Date.now()) - idleSince >= graceOf(graceMs);
}

/** After a restart a missing message proves something only once the conversation is loaded and at rest. */
export function restartRecoveryVerdict(state: IdleWait & { readonly hydrated: boolean }): "wait" | "retryable" {
  return state.hydrated && hasBeenIdle(state) ? "retryable" : "wait";
}

/** A reply that stopped to run tools is a step: its turn goes on. */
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
      message.finish !== "tool-calls" &&
      Number.isFinite(message.time.completed) &&
      (message.time.completed ?? 0) >= timestamp,
  );
}

/** Whether a prompt that waits behind another one may go. */
export function isArmedReleaseDue(
  state: IdleWait & {
    readonly messages: readonly MessageInfo[];
    readonly timestamp: number;
    readonly parentID: string | undefined;
  },
): boolean {
  return hasCompletedReplyAfter(state.messages, state.timestamp, state.parentID) || hasBeenIdle(state);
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
