import type { MessagePart, SessionInfo } from "@ostrel/protocol/engine";
import { orderMessagesByCreated } from "./displayItems";
import { stripReasoningMarkers } from "./reasoningText";
import { isVisibleTextPart } from "./records";

/** A session that was taken back shows its messages up to one of them; the later ones wait to be dropped. */
export function getRevertMessageID(session: Pick<SessionInfo, "revert"> | undefined): string | undefined {
  return session?.revert?.messageID || undefined;
}

type OrderedMessage = Parameters<typeof orderMessagesByCreated>[0][number];

/** The messages in order, up to and with that one; all when it isn't there. */
export function messagesThroughRevertPoint<T extends OrderedMessage>(
  messages: readonly T[],
  revertMessageID?: string,
): readonly T[] {
  const ordered = orderMessagesByCreated(messages);
  const last = revertMessageID ? ordered.findIndex(({ id }) => id === revertMessageID) : -1;
  return last === -1 || last === ordered.length - 1 ? ordered : ordered.slice(0, last + 1);
}

/** The messages on show: without the last one when the user has taken it back into the composer. */
export function visibleMessagesAtRevert<T extends OrderedMessage>(
  messages: readonly T[],
  revertMessageID?: string,
  retractedMessageID?: string,
): readonly T[] {
  const visible = messagesThroughRevertPoint(messages, revertMessageID);
  const isRetracted = retractedMessageID !== undefined && retractedMessageID === revertMessageID;
  return isRetracted && visible.at(-1)?.id === retractedMessageID ? visible.slice(0, -1) : visible;
}

/** What a message says, without reasoning and without the system's texts. */
export function visibleTextOfParts(parts: readonly MessagePart[]): string {
  return parts
    .filter(isVisibleTextPart)
    .map((part) => stripReasoningMarkers(part.text))
    .filter((text) => text.trim() !== "")
    .join("\n")
    .trim();
}
