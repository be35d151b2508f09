import { isPlainRecord } from "@ostrel/protocol/records";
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
}

/** Every failure is a `HistoricalDraftError` "storage". */
export interface HistoricalDraftStore {
  read(directory: string, sessionID: string): Promise<HistoricalDraft | undefined>;
  save(draft: HistoricalDraft): Promise<void>;
  remove(directory: string, sessionID: string): Promise<void>;
}

const DATABASE = "ostrel.historical-drafts.v1";
const TABLE = "drafts";

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(TABLE);
    request.onsuccess = () => {
      const database = request.result;
      database.onversionchange = () => database.close();
      resolve(database);
    };
    request.onerror = () => reject(request.error);
    request.onblocked = () => reject(new Error("The database is blocked"));
  });
}

/** Attachments are too large for the page's key-value storage. */
async function inTable<T>(mode: IDBTransactionMode, use: (table: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  let database: IDBDatabase | undefined;
  try {
    database = await openDatabase();
    const transaction = database.transaction(TABLE, mode);
    const request = use(transaction.objectStore(TABLE));
    return await new Promise<T>((resolve, reject) => {
      transaction.oncomplete = () => resolve(request.result);
      transaction.onerror = () => reject(transaction.error);
      transaction.onabort = () => reject(transaction.error);
    });
  } catch {
    throw new HistoricalDraftError("storage");
  } finally {
    database?.close();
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
    const value: unknown = await inTable("readonly", (table) => table.get(storedSessionKey(directory, sessionID)));
    if (value === undefined) return undefined;
    if (!isDraftOf(value, directory, sessionID)) throw new HistoricalDraftError("storage");
    return value;
  },
  async save(draft) {
    await inTable("readwrite", (table) => table.put(draft, storedSessionKey(draft.directory, draft.sessionID)));
  },
  async remove(directory, sessionID) {
    await inTable("readwrite", (table) => table.delete(storedSessionKey(directory, sessionID)));
  },
};
