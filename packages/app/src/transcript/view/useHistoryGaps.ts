import { useKeyed } from "../../ui/useKeyed";
import type { ThreadModel } from "./useThreadModel";

export interface HistoryGaps {
  readonly hasDeferred: boolean;
  /** Some of the message, or of its turn, isn't here. */
  readonly isPartial: (messageID: string) => boolean;
}

/** Large records come later than the rest, and some never. */
export function useHistoryGaps({ historyWindow, viewMessages, structureKey }: ThreadModel): HistoryGaps {
  const { deferred = [], incomplete } = historyWindow;
  return useKeyed([historyWindow.deferred, incomplete, structureKey], () => {
    const deferredIDs = new Set(deferred.map((record) => record.messageID));
    // Mostly nothing is missing, and nobody needs to know whose reply a message is.
    const parentIDs = new Map(deferred.length > 0 ? viewMessages.map(({ id, parentID }) => [id, parentID]) : []);
    const isUnknown = incomplete === true || deferred.some((record) => record.kind === "message");
    const turnIDs = new Set([...deferredIDs].flatMap((id) => parentIDs.get(id) ?? []));
    const isPartial = (id: string) => isUnknown || deferredIDs.has(id) || turnIDs.has(parentIDs.get(id) ?? "");
    return { hasDeferred: deferred.length > 0, isPartial };
  });
}
