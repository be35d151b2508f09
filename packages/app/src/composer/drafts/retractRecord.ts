import { useCallback, useSyncExternalStore } from "react";
import { promptRecords } from "../../state/promptStorage";
import { storedSessionKey } from "../../util/ids";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";

/** The message that a conversation was taken back to, while its text is held for the composer: it isn't shown. */

function retractKey(directory: string, sessionID: string): string {
  return `ostrel.retract.v1.${encodeURIComponent(storedSessionKey(directory, sessionID))}`;
}

export function readRetractedMessageID(directory: string, sessionID: string): string | undefined {
  return promptRecords.read(retractKey(directory, sessionID)) || undefined;
}

export function writeRetractedMessageID(directory: string, sessionID: string, messageID: string): void {
  const key = retractKey(directory, sessionID);
  if (messageID === "") promptRecords.remove(key);
  else promptRecords.write(key, messageID);
  sendPageEvent("ostrel:retract-changed");
}

export function clearRetractedMessageID(directory: string, sessionID: string): void {
  writeRetractedMessageID(directory, sessionID, "");
}

const subscribe = (listener: () => void) => onPageEvent("ostrel:retract-changed", listener);

export function useRetractedMessageID(directory: string, sessionID: string): string | undefined {
  return useSyncExternalStore(
    subscribe,
    useCallback(() => readRetractedMessageID(directory, sessionID), [directory, sessionID]),
  );
}
