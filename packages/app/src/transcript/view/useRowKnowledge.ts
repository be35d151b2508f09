import { useState } from "react";
import { findKnowledgePublishOutcome, type KnowledgePublishOutcome } from "../../knowledge/link/publishOutcome";
import { createSpecTranscriptSelector, type SpecTranscriptCard } from "../../knowledge/spec/transcriptCards";
import { useKeyed, useSameWhileEqual } from "../../ui/useKeyed";
import { getDesktopBridge } from "../../util/bridge";
import type { ThreadModel } from "./useThreadModel";

/** What stays the same stays the same object: rows compare it by identity. */
export interface RowKnowledge {
  readonly specCardsByRow: ReadonlyMap<string, readonly SpecTranscriptCard[]>;
  /** What the latest turn has published, with that turn. */
  readonly published: { readonly turnID: string; readonly outcome: KnowledgePublishOutcome } | undefined;
}

/** The changes that the agent worked on, and the knowledge that it published. */
export function useRowKnowledge(
  model: ThreadModel,
  where: { readonly directory: string; readonly sessionID: string; readonly isEditable: boolean },
): RowKnowledge {
  const { directory, sessionID, isEditable } = where;
  const {
    structureKey,
    rowIDByMessageID,
    viewMessages: messages,
    viewParts: parts,
    latestTurnID: turnID,
    facts,
  } = model;
  const [selectCards] = useState(createSpecTranscriptSelector);
  const placed = useKeyed([structureKey, rowIDByMessageID, isEditable], () =>
    (isEditable ? selectCards({ directory, sessionID, messages: facts.specifying, parts }) : []).map((card) => ({
      card,
      rowID: rowIDByMessageID.get(card.messageID) ?? card.messageID,
    })),
  );
  const specCardsByRow = useKeyed([JSON.stringify(placed)], () => {
    const byRow = new Map<string, SpecTranscriptCard[]>();
    for (const { rowID, card } of placed) byRow.set(rowID, [...(byRow.get(rowID) ?? []), card]);
    return byRow;
  });

  const isAtRest = isEditable && !model.running && model.status !== "retry";
  const found = useKeyed([structureKey, messages, isAtRest], () => {
    if (!isAtRest || turnID === undefined || !getDesktopBridge()?.knowledge) return undefined;
    const isAnswered = messages.some(
      ({ parentID, time, error, finish }) =>
        parentID === turnID && time.completed !== undefined && !error && finish !== "tool-calls",
    );
    const outcome = isAnswered && findKnowledgePublishOutcome(turnID, messages, parts);
    return outcome ? { turnID, outcome } : undefined;
  });
  return { specCardsByRow, published: useSameWhileEqual(found) };
}
