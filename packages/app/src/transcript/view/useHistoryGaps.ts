import { useKeyed } from "../../ui/useKeyed";
import type { ThreadModel } from "./useThreadModel";

export interface HistoryGaps {
  readonly hasDeferred: boolean;
  /** Part of the message, or of its turn, isn't loaded. */
  readonly isPartial: (messageID: string) => boolean;
  /** By prompt: the replies without a row, since nothing of them is loaded. */
  readonly lostReplies: ReadonlyMap<string, readonly string[]>;
}

/** Tells which messages still lack large records: these load after the rest, and some can't be loaded. */
export function useHistoryGaps(model: ThreadModel): HistoryGaps {
  const { historyWindow, viewMessages, structureKey, rowIDByMessageID } = model;
  const { deferred = [], incomplete } = historyWindow;
  return useKeyed([historyWindow.deferred, incomplete, structureKey, rowIDByMessageID], () => {
    const deferredIDs = new Set(deferred.map((record) => record.messageID));
    // The map is only needed when something is missing.
    const parentIDs = new Map(deferred.length > 0 ? viewMessages.map(({ id, parentID }) => [id, parentID]) : []);
    const isUnknown = incomplete === true || deferred.some((record) => record.kind === "message");
    const turnIDs = new Set([...deferredIDs].flatMap((id) => parentIDs.get(id) ?? []));
    const isPartial = (id: string) => isUnknown || deferredIDs.has(id) || turnIDs.has(parentIDs.get(id) ?? "");
    const lostReplies = new Map<string, string[]>();
    for (const messageID of deferredIDs) {
      const promptID = parentIDs.get(messageID);
      if (promptID === undefined || rowIDByMessageID.has(messageID)) continue;
      lostReplies.set(promptID, [...(lostReplies.get(promptID) ?? []), messageID]);
    }
    return { hasDeferred: deferred.length > 0, isPartial, lostReplies };
  });
}
