import type { MessageInfo } from "@ostrel/protocol/engine";
import type { MessageChanges } from "../../runtime/revision/revisionTracker";
import { collectTurnOwnership, type TurnOwnershipCollector } from "../../session/turns/messageTurns";
import { createMessageGatherer } from "../../thread/models/messageReader";
import type { PartsByMessage } from "../../thread/models/records";
import { isCompactionRequestMessage, isCompactionSummaryMessage, partsOf } from "../../thread/models/records";
import { backgroundTaskLaunchFromToolPart } from "../../thread/models/tasks/launches";

/** What single messages say about the whole conversation. */
export interface ConversationFacts {
  readonly ownership: TurnOwnershipCollector;
  /** The requests to sum up the conversation and the summaries, each with its place among all messages. */
  readonly compactions: (readonly [number, MessageInfo])[];
  /** Answers that have started a task in the background. */
  readonly launching: MessageInfo[];
  /** Answers that work on a spec. */
  readonly specifying: MessageInfo[];
  messageCount: number;
}

export interface ConversationFactsInput {
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  /** When it changes, nothing that was read from the messages before holds any more. */
  readonly contentEpoch: string;
  readonly changedMessages: (since: number | undefined) => MessageChanges;
}

/** For one conversation: only its latest messages are read again when something happens. */
export function createConversationFactsReader(): (input: ConversationFactsInput) => ConversationFacts {
  const gather = createMessageGatherer<ConversationFacts>({ begin, read });
  let last: { readonly messageIDs: readonly string[]; readonly epoch: string; readonly at: number } | undefined;
  return ({ messages, parts, contentEpoch: epoch, changedMessages }) => {
    const { now, messageIDs: changed } = changedMessages(last?.at);
    const isKnown = last?.epoch === epoch && changed !== undefined;
    const known = isKnown ? (last?.messageIDs ?? []) : [];
    const firstChange = messages.findIndex(({ id }, index) => id !== known[index] || changed?.has(id));
    last = { messageIDs: messages.map(({ id }) => id), epoch, at: now };
    return gather(messages, parts, firstChange === -1 ? messages.length : firstChange);
  };
}

function begin(older?: ConversationFacts): ConversationFacts {
  return {
    ownership: collectTurnOwnership(older?.ownership),
    compactions: [...(older?.compactions ?? [])],
    launching: [...(older?.launching ?? [])],
    specifying: [...(older?.specifying ?? [])],
    messageCount: older?.messageCount ?? 0,
  };
}

function read(found: ConversationFacts, message: MessageInfo, parts: PartsByMessage): void {
  const own = partsOf(parts, message.id);
  found.ownership.add(message, parts);
  if (isCompactionSummaryMessage(message) || isCompactionRequestMessage(message, parts)) {
    found.compactions.push([found.messageCount, message]);
  }
  if (own.some((part) => backgroundTaskLaunchFromToolPart(part))) found.launching.push(message);
  if (own.some((part) => part.type === "tool" && part.tool === "spec")) found.specifying.push(message);
  found.messageCount += 1;
}
