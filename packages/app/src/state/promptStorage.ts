import { waitWithAbort } from "@ostrel/protocol/async";
import { asPlainRecord } from "@ostrel/protocol/records";
import {
  createPageStorage,
  type KeyValueStorage,
  localPageStorage,
  type PageStorage,
  pageStorage,
  windowStorage,
} from "../util/storage";
import { inTurn, openTable } from "./pageDatabase";

/** Tells the last change that the storage has seen, by its time. */
const LAST_KEY = "ostrel.lastPromptChange.v1";
const START_MS = 2_000;
/** By then the browser has surely written its storage to the disk. */
const WRITTEN_MS = 10_000;
const COPIED_EVERY_MS = 300_000;

const table = openTable("ostrel.prompt-changes.v1", "changes");
/** Beside the changes stands a copy of the whole storage. */
const COPY = "copy";
/** This window has given it back. A second time would help no more than the first. */
const RESTORED_KEY = "ostrel.storageRestored.v1";
const readLast = () => Number(pageStorage.read(LAST_KEY) ?? 0);

/**
 * Keys of what has changed in this moment. All of it gets to the disk at once, since a prompt leaves one record for
 * another, and behind the files that it names.
 */
const changed = new Set<string>();

function keepChange(key: string): void {
  if (changed.size === 0) queueMicrotask(keepChanges);
  changed.add(key);
}

function keepChanges(): void {
  const keys = [...changed];
  changed.clear();
  const time = Math.max(Date.now(), readLast() + 1);
  const records = Object.fromEntries(keys.map((key) => [key, pageStorage.read(key)]));
  if (pageStorage.write(LAST_KEY, String(time))) {
    inTurn(() => table.write(keys.join("\n"), { time, records })).catch(() => {});
  }
}

/**
 * The page's storage, for prompts that are being written or sent. The browser has it on the disk a second late, but its
 * databases at once. If everything is killed in between, the last words and files would be gone, and a prompt that has
 * just arrived would be back in its composer: so the last changes stand in a database, too.
 */
export const promptStorage: KeyValueStorage = {
  getItem: (key) => localPageStorage()?.getItem(key) ?? null,
  setItem(key, value) {
    const storage = localPageStorage();
    if (!storage) throw new Error("The browser refuses its storage");
    storage.setItem(key, value);
    keepChange(key);
  },
  removeItem(key) {
    if (pageStorage.read(key) === undefined) return;
    localPageStorage()?.removeItem(key);
    keepChange(key);
  },
};

/** The same, for callers that expect no error. */
export const promptRecords: PageStorage = { ...createPageStorage(() => promptStorage), keys: pageStorage.keys };

async function readChanges() {
  const read = async (name: string) => {
    const { time, records } = asPlainRecord(await table.read(name)) ?? {};
    return { name, time: Number(time ?? 0), records: asPlainRecord(records) ?? {} };
  };
  const names = (await table.keys()).filter((name) => name !== COPY);
  const changes = await Promise.all(names.map(read));
  return changes.sort((a, b) => a.time - b.time);
}

/**
 * Once the disk has been full, Chromium writes no storage any more until it starts again, and after some attempts it
 * empties it: projects, settings and drafts. The pages don't notice. But its databases go on, so a copy stands there.
 */
export async function copyStorage(): Promise<void> {
  if (readLast() === 0) return; // new, or emptied
  await table.write(COPY, Object.fromEntries(pageStorage.keys().map((key) => [key, pageStorage.read(key)])));
}

/** What the storage held, if it was emptied. */
async function readLostStorage() {
  if (readLast() > 0 || windowStorage.read(RESTORED_KEY)) return undefined;
  return asPlainRecord(await table.read(COPY));
}

/** Gives the storage what it had missed when everything was killed, or the disk was full. */
export async function catchUp(reload = () => location.reload()): Promise<void> {
  const reading = Promise.all([readChanges(), readLostStorage()]);
  const [changes, lost] = await waitWithAbort(reading, AbortSignal.timeout(START_MS));
  // Only now: another window may have gone on meanwhile.
  const isRestored = readLast() === 0 && lost !== undefined && windowStorage.write(RESTORED_KEY, "true");
  if (isRestored) for (const [key, value] of Object.entries(lost)) pageStorage.write(key, String(value));
  const last = readLast();
  for (const { name, time, records } of changes) {
    if (time <= last) {
      if (time < Date.now() - WRITTEN_MS) table.remove(name).catch(() => {});
      continue;
    }
    // As new changes: everything may be killed again at once.
    for (const [key, value] of Object.entries(records)) {
      if (typeof value === "string") promptRecords.write(key, value);
      else promptRecords.remove(key);
    }
    // What changes from now on is newer, also when the clock was ahead: else all this would happen again.
    pageStorage.write(LAST_KEY, String(time));
  }
  if (!isRestored) return;
  reload(); // parts of the page have read the storage already
  await new Promise(() => {});
}

/** Only then the storage may be read. */
export const promptStorageReady = catchUp().catch(() => {});

export function keepStorageCopied(): void {
  const copy = () => copyStorage().catch(() => {}); // without room the last copy stays
  copy();
  setInterval(copy, COPIED_EVERY_MS);
  document.addEventListener("visibilitychange", () => document.hidden && copy());
}
