import type { MessageInfo } from "@ostrel/protocol/engine";
import type { TurnOwnership } from "../../session/turns/messageTurns";
import { parsePeerMessage } from "../../thread/models/peerMessages";
import {
  isCompactionSummaryMessage,
  isFinalAnswerMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
} from "../../thread/models/records";
import { finiteTime, hasAnswerContent, hasCompactionPart, hasToolPart, isActivityContentPart } from "./rows";

export interface TimelineInput {
  /** Already filtered: see `filterTimelineMessages`. */
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly ownership: TurnOwnership;
  /** The latest user message, while its turn is shown as running. */
  readonly activeTurnID?: string | undefined;
  /** Turns that wait for results of background work. */
  readonly pendingTurnIDs: ReadonlySet<string>;
  readonly continuousTurnIDs: ReadonlySet<string>;
  /** Answers that are known to tell of a finished workflow. */
  readonly verifiedFinalMessageIDs: ReadonlySet<string>;
  /**
   * Of an earlier stretch of the conversation: the last message that separates the work before it from what follows.
   */
  readonly previousBoundaryID?: string | undefined;
}

/** What one turn's replies have brought, between two letters from other conversations. */
interface TurnFacts {
  readonly finalID?: string;
  readonly verifiedFinalID?: string;
  /** The last reply that has something to say. */
  readonly liveContentID?: string;
  readonly answerCount: number;
}

const NO_FACTS: TurnFacts = Object.freeze({ answerCount: 0 });

export interface ConversationFacts {
  ownerOf(messageID: string): string;
  factsOf(owner: string, letters: number): TurnFacts;
  /** The last reply of the whole turn that has words. Nothing when the turn failed after it. */
  lastWordsOf(owner: string): string | undefined;
  readonly activeOwner: string | undefined;
  readonly pendingOwners: ReadonlySet<string>;
  readonly continuousOwners: ReadonlySet<string>;
}

export function isBoundaryMessage(message: MessageInfo, parts: PartsByMessage): "compaction" | "letter" | undefined {
  const own = partsOf(parts, message.id);
  if (isCompactionSummaryMessage(message) || hasCompactionPart(own)) return "compaction";
  return message.role === "user" && parsePeerMessage(own) ? "letter" : undefined;
}

export function collectConversationFacts(input: TimelineInput): ConversationFacts {
  const { messages, parts, ownership, activeTurnID } = input;
  const ownerOf = (id: string): string => ownership.turnIDByUserID.get(id) ?? id;
  const ownersOf = (ids: Iterable<string>): Set<string> => new Set([...ids].map(ownerOf));
  const activeOwner = activeTurnID === undefined ? undefined : ownerOf(activeTurnID);
  const continuousOwners = ownersOf(input.continuousTurnIDs);
  const facts = new Map<string, TurnFacts>();
  const lastWords = new Map<string, string>();
  let letters = 0;
  for (const message of messages) {
    const boundary = isBoundaryMessage(message, parts);
    if (boundary === "compaction") continue;
    if (boundary === "letter") letters += 1;
    if (message.role === "user") {
      if (ownership.continuationUserIDs.has(message.id)) continuousOwners.add(ownerOf(message.id));
      continue;
    }
    const { id, parentID } = message;
    if (!parentID) continue;
    const owner = ownerOf(parentID);
    if (ownership.continuationUserIDs.has(parentID)) continuousOwners.add(owner);
    const key = factsKey(owner, letters);
    const known = facts.get(key) ?? NO_FACTS;
    const own = partsOf(parts, id);
    const hasWords = hasAnswerContent(own);
    if (message.error) lastWords.delete(owner);
    else if (hasWords) lastWords.set(owner, id);
    const isAnswer = hasWords && !hasToolPart(own);
    const completed = (finiteTime(message.time.completed) ?? 0) > 0;
    const isFinal =
      isAnswer &&
      !message.error &&
      message.finish === "stop" &&
      (completed || isFinalAnswerMessage(message, own)) &&
      own.every((part) => isOwnPart(part, message));
    const hasNews =
      Boolean(message.error) || own.some(isActivityContentPart) || (owner === activeOwner && !message.finish);
    facts.set(key, {
      ...known,
      ...(isFinal && { finalID: id }),
      ...(isFinal && completed && input.verifiedFinalMessageIDs.has(id) && { verifiedFinalID: id }),
      ...(hasNews && { liveContentID: id }),
      answerCount: known.answerCount + (isAnswer && message.finish !== "tool-calls" ? 1 : 0),
    });
  }
  return {
    ownerOf,
    factsOf: (owner, count) => facts.get(factsKey(owner, count)) ?? NO_FACTS,
    lastWordsOf: (owner) => lastWords.get(owner),
    activeOwner,
    pendingOwners: ownersOf(input.pendingTurnIDs),
    continuousOwners,
  };
}

const factsKey = (owner: string, letters: number): string => `${letters}\0${owner}`;
