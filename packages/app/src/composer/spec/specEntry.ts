import { createEmitter } from "@ostrel/protocol/collections";
import { isPlainRecord } from "@ostrel/protocol/records";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { storedSessionKey } from "../../util/ids";

/** Since when a conversation is in spec mode. Archiving its last change ends it, once. */
export interface SpecEntryRecord {
  readonly directory: string;
  readonly sessionID: string;
  /** Names this entry into spec mode. */
  readonly epoch: string;
  readonly enteredAt: number;
  /** The archiving that ended it. */
  readonly consumed?: string | undefined;
}

const MAX_EPOCH_CHARS = 200;
const MAX_RECEIPT_CHARS = 500;

function parseSpecEntry(value: unknown, directory: string, sessionID: string): SpecEntryRecord | undefined {
  if (!isPlainRecord(value) || value["version"] !== 1) return undefined;
  const { epoch, enteredAt, consumed } = value;
  if (value["directory"] !== directory || value["sessionID"] !== sessionID) return undefined;
  if (typeof epoch !== "string" || epoch === "" || epoch.length > MAX_EPOCH_CHARS) return undefined;
  if (typeof enteredAt !== "number" || !Number.isFinite(enteredAt) || enteredAt < 0) return undefined;
  if (consumed !== undefined && (typeof consumed !== "string" || consumed.length > MAX_RECEIPT_CHARS)) return undefined;
  return { directory, sessionID, epoch, enteredAt, ...(consumed !== undefined && { consumed }) };
}

export function createSpecEntryStore({ now = Date.now }: { readonly now?: () => number } = {}) {
  const cache = new Map<string, SpecEntryRecord | undefined>();
  const changes = createEmitter();
  const keyOf = (directory: string, sessionID: string) =>
    `ostrel.specEntry.v1.${encodeURIComponent(storedSessionKey(directory, sessionID))}`;

  const get = (directory: string, sessionID: string): SpecEntryRecord | undefined => {
    const key = keyOf(directory, sessionID);
    if (!cache.has(key)) cache.set(key, parseSpecEntry(readStoredJson(key), directory, sessionID));
    return cache.get(key);
  };
  const save = (record: SpecEntryRecord): SpecEntryRecord => {
    const key = keyOf(record.directory, record.sessionID);
    cache.set(key, record);
    writeStoredJson(key, { version: 1, ...record });
    changes.emit();
    return record;
  };

  return {
    get,
    subscribe: changes.on,
    mark: (directory: string, sessionID: string) =>
      save({ directory, sessionID, enteredAt: now(), epoch: crypto.randomUUID() }),
    /** True for the first receipt of that entry only. */
    consume(directory: string, sessionID: string, epoch: string, receiptID: string): boolean {
      const record = get(directory, sessionID);
      if (record?.epoch !== epoch || record.consumed !== undefined) return false;
      save({ ...record, consumed: receiptID });
      return true;
    },
  };
}

export const specEntries = createSpecEntryStore();

export function markSpecEntry(directory: string, sessionID: string): void {
  specEntries.mark(directory, sessionID);
}
