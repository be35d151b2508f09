import { useSyncExternalStore } from "react";
import { storedSessionKey } from "../../util/ids";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import { HistoricalDraftError } from "./historicalDraftError";

const historicalDraftLocks = new Set<string>();

/** A message of the session is being taken back: nothing is sent to it meanwhile. */
export function isHistoricalDraftBusy(directory: string, sessionID: string): boolean {
  return historicalDraftLocks.has(storedSessionKey(directory, sessionID));
}

const onOperation = (listener: () => void) => onPageEvent("ostrel:historical-draft", listener);

export function useHistoricalDraftBusy(directory: string, sessionID: string): boolean {
  return useSyncExternalStore(onOperation, () => isHistoricalDraftBusy(directory, sessionID));
}

/** One operation on a session's draft at a time; a second one is refused. Listeners hear when it has ended. */
export async function withHistoricalDraftLock<T>(
  directory: string,
  sessionID: string,
  operation: () => Promise<T>,
): Promise<T> {
  const key = storedSessionKey(directory, sessionID);
  if (historicalDraftLocks.has(key)) throw new HistoricalDraftError("busy");
  historicalDraftLocks.add(key);
  try {
    return await operation();
  } finally {
    historicalDraftLocks.delete(key);
    sendPageEvent("ostrel:historical-draft", { directory, sessionID });
  }
}
