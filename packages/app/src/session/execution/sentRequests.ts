import { windowStorage } from "../../util/storage";

/** What this window has sent last to each session. A reload remembers it: the turn that it left at work is still its own. */
export interface SentRequests {
  /** Notes that something is being sent; a command has no `messageID`. The returned function takes the note back. */
  begin(directory: string, sessionID: string, messageID?: string): () => void;
  complete(directory: string, sessionID: string): void;
  /** Whether the session's latest prompt is this window's. */
  isLatest(directory: string, sessionID: string): boolean;
}

const KEY_PREFIX = "ostrel.sent-request:";
const IS = "is ";
/** A command's own message isn't known yet: its mark names the prompt that was the latest before. */
const AFTER = "after ";

export function createSentRequests(
  latestPromptID: (directory: string, sessionID: string) => string | undefined,
): SentRequests {
  const marks = new Map<string, string>();
  const keyOf = (directory: string, sessionID: string) => KEY_PREFIX + JSON.stringify([directory, sessionID]);

  function forget(key: string): void {
    marks.delete(key);
    windowStorage.remove(key);
  }

  return {
    begin(directory, sessionID, messageID) {
      const key = keyOf(directory, sessionID);
      const mark = messageID === undefined ? AFTER + (latestPromptID(directory, sessionID) ?? "") : IS + messageID;
      marks.set(key, mark);
      windowStorage.write(key, mark);
      return () => {
        if (marks.get(key) === mark) forget(key);
      };
    },
    complete: (directory, sessionID) => forget(keyOf(directory, sessionID)),
    isLatest(directory, sessionID) {
      const key = keyOf(directory, sessionID);
      const mark = marks.get(key) ?? windowStorage.read(key);
      const latest = latestPromptID(directory, sessionID) ?? "";
      return mark !== undefined && (mark.startsWith(AFTER) ? mark !== AFTER + latest : mark === IS + latest);
    },
  };
}
