import { isPlainRecord } from "@ostrel/protocol/records";
import { givenEngineUrl } from "../../runtime/workspace/currentWorkspace";
import { inTurn, openTable } from "../../state/pageDatabase";
import type { ComposerAttachment } from "../../thread/models/attachments";
import { storedSessionKey } from "../../util/ids";
import { isAttachmentList } from "./composerDraft";
import { HistoricalDraftError } from "./historicalDraftError";

/** What a message held that the user has taken back. There is at most one for each session. */
export interface HistoricalDraft {
  readonly directory: string;
  readonly sessionID: string;
  /** The message that it was taken from. */
  readonly messageID: string;
  readonly text: string;
  readonly attachments: readonly ComposerAttachment[];
  /** Of the engine that was to take it back. */
  readonly engineUrl?: string | undefined;
}

/** Every failure is a `HistoricalDraftError` "storage". */
export interface HistoricalDraftStore {
  read(directory: string, sessionID: string): Promise<HistoricalDraft | undefined>;
  save(draft: HistoricalDraft): Promise<void>;
  remove(directory: string, sessionID: string): Promise<void>;
}

const drafts = openTable("ostrel.historical-drafts.v1", "drafts");

async function stored<T>(operation: Promise<T>): Promise<T> {
  try {
    return await operation;
  } catch {
    throw new HistoricalDraftError("storage");
  }
}

function isDraftOf(value: unknown, directory: string, sessionID: string): value is HistoricalDraft {
  return (
    isPlainRecord(value) &&
    value["directory"] === directory &&
    value["sessionID"] === sessionID &&
    typeof value["messageID"] === "string" &&
    typeof value["text"] === "string" &&
    isAttachmentList(value["attachments"])
  );
}

export const historicalDraftStore: HistoricalDraftStore = {
  async read(directory, sessionID) {
    // Its removal may be under way.
    const value = await stored(inTurn(() => drafts.read(storedSessionKey(directory, sessionID))));
    if (value === undefined) return undefined;
    if (!isDraftOf(value, directory, sessionID)) throw new HistoricalDraftError("storage");
    return value;
  },
  save(draft) {
    const key = storedSessionKey(draft.directory, draft.sessionID);
    return stored(drafts.write(key, { ...draft, engineUrl: givenEngineUrl }));
  },
  async remove(directory, sessionID) {
    // Not before the composer or the send queue has its own copy on the disk: they begin to write it in a moment.
    await undefined;
    return stored(inTurn(() => drafts.remove(storedSessionKey(directory, sessionID))));
  },
};
