import { useKeyed } from "./useKeyed";
import type { ThreadModel } from "./useThreadModel";

export interface HistoryGaps {
  readonly hasDeferred: boolean;
  /** Some of the message, or of its turn, isn't here. */
  readonly isPartial: (messageID: string) => boolean;
}

/** Large records come later than the rest, and some never. */
export function useHistoryGaps({ historyWindow, metadata, structureKey }: ThreadModel): HistoryGaps {
  const { deferred = [], incomplete } = historyWindow;
  return useKeyed([historyWindow.deferred, incomplete, structureKey], () => {
    const { messageByID } = metadata;
    const deferredIDs = new Set(deferred.map((record) => record.messageID));
    const isUnknown = incomplete === true || deferred.some((record) => record.kind === "message");
    const turnIDs = new Set([...deferredIDs].flatMap((id) => messageByID.get(id)?.parentID ?? []));
    const isPartial = (id: string) =>
      isUnknown || deferredIDs.has(id) || turnIDs.has(messageByID.get(id)?.parentID ?? "");
    return { hasDeferred: deferred.length > 0, isPartial };
  });
}
