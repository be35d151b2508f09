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
const COPIED_EVERY_MS = 300_000;
const RETRY_MS = 2_000;

const table = openTable("ostrel.prompt-changes.v1", "changes");
const readLast = () => Number(pageStorage.read(LAST_KEY) ?? 0);

/** Beside the changes stands a copy of the whole storage. Its name tells the time: a start reads it only if it is newer. */
const COPY = /^copy (\d+)$/;
/** This window has given a copy back. A second time would help no more than the first. */
const RESTORED_KEY = "ostrel.storageRestored.v1";

/**
 * Keys of what has changed in this moment. All of it gets to the disk at once, since a prompt leaves one record for
 * another, and behind the files that it names.
 */
const changed = new Set<string>();
/** Keys of changes that a full disk has refused. */
const refused = new Set<string>();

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
    inTurn(() => table.write(keys.join("\n"), { time, records })).catch(() => {
      for (const key of keys) refused.add(key);
    });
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
  const last = readLast();
  const read = async (name: string) => {
    const copied = Number(COPY.exec(name)?.[1]);
    if (copied <= last) return { name, time: copied, records: {} }; // large, and not needed
    const { time, records } = asPlainRecord(await table.read(name)) ?? {};
    return { name, time: Number(time ?? 0), records: asPlainRecord(records) ?? {} };
  };
  const changes = await Promise.all((await table.keys()).map(read));
  return changes.sort((a, b) => a.time - b.time);
}

/**
 * Once the disk has been full, Chromium may write no storage until it starts again, or empty it: projects, settings and
 * drafts. The pages don't notice. But its databases go on, so a copy stands there.
 */
export async function copyStorage(): Promise<void> {
  const time = Math.max(Date.now(), readLast() + 1);
  if (!pageStorage.write(LAST_KEY, String(time))) return;
  const records = Object.fromEntries(pageStorage.keys().map((key) => [key, pageStorage.read(key)]));
  await table.write(`copy ${time}`, { time, records }, IDBKeyRange.bound("copy ", "copy:"));
}

/**
 * Chromium forgets what it couldn't write to the disk, and writes a value again only if it changes. So once there is room
 * again, everything changes for a moment, also what was removed.
 */
export async function writeAgain(): Promise<void> {
  if (refused.size === 0) return;
  await copyStorage();
  for (const key of new Set([...pageStorage.keys(), ...refused])) {
    const value = pageStorage.read(key);
    pageStorage.write(key, `${value ?? ""} `);
    if (value === undefined) pageStorage.remove(key);
    else pageStorage.write(key, value);
  }
  refused.clear();
}

/** Gives the storage what it had missed when everything was killed, or the disk was full. */
export async function catchUp(reload = () => location.reload()): Promise<void> {
  const changes = await waitWithAbort(readChanges(), AbortSignal.timeout(START_MS));
  // Only now: another window may have gone on meanwhile.
  const last = readLast();
  const copied = changes.findLast(({ name }) => COPY.test(name))?.time ?? 0;
  let isRestored = false;
  for (const { name, time, records } of changes) {
    const isCopy = COPY.test(name);
    if (time <= last) {
      // The copy holds it, too. Others are needed beside the copy: what was sent since would come back with it.
      if (time < copied) table.remove(name).catch(() => {});
      continue;
    }
    isRestored ||= isCopy;
    // What the copy lacks was deleted before.
    if (isCopy) pageStorage.keys().forEach(pageStorage.remove);
    // As new changes: everything may be killed again at once.
    const storage = isCopy ? pageStorage : promptRecords;
    for (const [key, value] of Object.entries(records)) {
      if (typeof value === "string") storage.write(key, value);
      else storage.remove(key);
    }
    // What changes from now on is newer, also when the clock was ahead: else all this would happen again.
    pageStorage.write(LAST_KEY, String(time));
  }
  if (!isRestored || windowStorage.read(RESTORED_KEY) || !windowStorage.write(RESTORED_KEY, "true")) return;
  reload(); // parts of the page have read the storage already
  await new Promise(() => {});
}

/** Only then the storage may be read. False if nobody knows whether it is complete: then it mustn't replace the copy. */
export const promptStorageReady = catchUp().then(
  () => true,
  () => false,
);

export function keepStorageCopied(): void {
  const copy = () => copyStorage().catch(() => {}); // without room the last copy stays
  setInterval(copy, COPIED_EVERY_MS);
  setInterval(() => writeAgain().catch(() => {}), RETRY_MS);
  document.addEventListener("visibilitychange", () => document.hidden && copy());
}
