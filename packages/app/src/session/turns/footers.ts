import type { MessageInfo } from "@ostrel/protocol/engine";
import { stripReasoningMarkers } from "../../thread/models/reasoningText";
import {
  isCompactionSummaryMessage,
  isVisibleTextPart,
  type PartsByMessage,
  partsOf,
} from "../../thread/models/records";
import { visibleTextOfParts } from "../../thread/models/revertPoint";
import { type TurnOwnership, turnOwnerIdForUserMessage } from "./messageTurns";

/** Under which answers the time and the actions of their turn stand. */
export interface ResultFooters {
  readonly footerMessageIDs: ReadonlySet<string>;
  /** All answers of the turn, in order. */
  readonly messageIDsByFooter: ReadonlyMap<string, readonly string[]>;
  readonly turnIDByMessageID: ReadonlyMap<string, string>;
  /** Answers that follow another one of their turn. */
  readonly continuationMessageIDs: ReadonlySet<string>;
  readonly latestFooterMessageID?: string | undefined;
}

export interface ResultFootersInput {
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly ownership: TurnOwnership;
  readonly resultMessageIDs: ReadonlySet<string>;
  readonly visibleResultMessageIDs?: ReadonlySet<string> | undefined;
  readonly activeTurnID?: string | undefined;
  readonly pendingTurnIDs?: ReadonlySet<string> | undefined;
}

export function buildResultFooters(input: ResultFootersInput): ResultFooters {
  const { messages, parts, ownership, resultMessageIDs, visibleResultMessageIDs, activeTurnID, pendingTurnIDs } = input;
  const turnIDByMessageID = new Map<string, string>();
  const continuationMessageIDs = new Set<string>();
  const results = new Map<string, string[]>();
  let previousTurnID: string | undefined;
  for (const message of messages) {
    const { id, role, parentID } = message;
    if (role === "user") {
      if (!ownership.continuationUserIDs.has(id)) previousTurnID = undefined;
      continue;
    }
    if (isCompactionSummaryMessage(message)) continue;
    const turnID = ownership.turnIDByUserID.get(parentID ?? "") ?? parentID ?? id;
    turnIDByMessageID.set(id, turnID);
    if (!resultMessageIDs.has(id) || !hasAnswerText(message, parts)) continue;
    if (turnID === previousTurnID) continuationMessageIDs.add(id);
    previousTurnID = turnID;
    results.set(turnID, [...(results.get(turnID) ?? []), id]);
  }

  const activeOwnerID = turnOwnerIdForUserMessage(ownership, activeTurnID);
  const messageIDsByFooter = new Map<string, readonly string[]>();
  for (const [turnID, ids] of results) {
    if (turnID === activeOwnerID || pendingTurnIDs?.has(turnID)) continue;
    const footer = ids.findLast((id) => visibleResultMessageIDs?.has(id) ?? true);
    if (footer !== undefined) messageIDsByFooter.set(footer, ids);
  }
  return {
    footerMessageIDs: new Set(messageIDsByFooter.keys()),
    messageIDsByFooter,
    turnIDByMessageID,
    continuationMessageIDs,
    latestFooterMessageID: messages.findLast(({ id }) => messageIDsByFooter.has(id))?.id,
  };
}

function hasAnswerText({ id }: MessageInfo, parts: PartsByMessage): boolean {
  return partsOf(parts, id).some((part) => isVisibleTextPart(part) && stripReasoningMarkers(part.text).trim() !== "");
}

/** The answers of a turn as one text. */
export function footerCopyText(messageIDs: readonly string[], parts: PartsByMessage): string {
  return messageIDs
    .map((id) => visibleTextOfParts(partsOf(parts, id)))
    .filter((text) => text.trim() !== "")
    .join("\n\n");
}
