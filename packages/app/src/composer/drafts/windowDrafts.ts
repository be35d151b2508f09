import { asPlainRecord } from "@ostrel/protocol/records";
import { createPageClaims, type PageClaims, RELOAD_MS } from "../../state/pageClaims";
import { promptRecords, promptStorageReady } from "../../state/promptStorage";
import { onStorageChange, type PageStorage, windowStorage } from "../../util/storage";
import { COMPOSER_DRAFT_PREFIX, UNSENT_PROMPTS_PREFIX } from "../rules/preferences";

/** Words, and the ids of the files that belong to them. */
interface Draft {
  readonly text: string;
  readonly files: readonly string[];
  /** When it was written. */
  readonly time?: number;
}

/**
 * A draft belongs to the window that shows its conversation: no other one touches it. When none does, it belongs to the
 * next one that comes there with an empty field. Drafts stand under places: the key of a conversation, or one below it.
 */
export interface WindowDrafts {
  /** This window's own draft. */
  read(place: string): Draft;
  write(place: string, draft: Draft): void;
  /** Without a draft of its own, this window goes on with the newest that none shows. */
  open(place: string): Draft;
  /**
   * For the composer on show, until the returned function is called. `onWindowEnd`: the field is empty, and another
   * window has ended, whose draft is now free.
   */
  show(conversation: string, onWindowEnd: () => void): () => void;
  /** Removes all but those that other windows show. Returns the ids of their files. */
  forget(conversation: string): readonly string[];
  /** By a draft, or by a prompt that has left it and isn't in the send queue yet. */
  isFileNamed(id: string): boolean;
}

const NAME_KEY = "ostrel.window.v1";
/** Tells for each window which conversation it shows. */
const SHOWN_PREFIX = "ostrel.shownDraft.v1.";
const NAMING_KEY = new RegExp(`${COMPOSER_DRAFT_PREFIX}|${UNSENT_PROMPTS_PREFIX}`);
const NO_DRAFT: Draft = { text: "", files: [] };
const isEmpty = ({ text, files }: Draft) => text === "" && files.length === 0;

function parseDraft(stored = "null"): Draft {
  try {
    return { ...NO_DRAFT, ...asPlainRecord(JSON.parse(stored)) };
  } catch {
    return NO_DRAFT; // not JSON: another record of the conversation
  }
}

const OLD_ASIDE_PREFIX = "ostrel.draftAside.v1.";
const OLD_FILE_ID = String.raw`(?:\d{13}-\w{1,6}|browser-annotation-[\w-]{36}|prt_\w+|[\w-]{36}:\d+)`;
const OLD_FILES = new RegExp(`\u0001(${OLD_FILE_ID}(?:\n${OLD_FILE_ID})*)$`);

/** From before windows had drafts of their own. Behind the words stood a U+0001 and the ids of their files. */
function convertOldDrafts(storage: PageStorage, place: string): void {
  const keys = [OLD_ASIDE_PREFIX + place, place];
  const drafts = keys.flatMap((key) => storage.read(key)?.split("\0") ?? []);
  const areStored = drafts.every((stored, time) => {
    const [text = "", files] = stored.split(OLD_FILES);
    return storage.write(`${place}.window-${time}`, JSON.stringify({ text, files: files?.split("\n") ?? [], time }));
  });
  if (areStored) keys.forEach(storage.remove);
}

/** `own` is this window's alone, and a reload finds it again. */
export function createWindowDrafts(
  shared: PageStorage = promptRecords,
  own: PageStorage = windowStorage,
  claims: PageClaims | undefined = createPageClaims(),
  onOtherWindow: typeof onStorageChange = onStorageChange,
): WindowDrafts {
  const knownName = own.read(NAME_KEY);
  const name = knownName ?? `window-${crypto.randomUUID()}`;
  // Held for as long as the window shows a page.
  void claims?.claim(name, RELOAD_MS);
  let field: { readonly place: string; readonly onWindowEnd: () => void; writtenAt: number } | undefined;
  /** Too long for any storage, such as a pasted log of 10 MB: they live as long as the page. */
  const unstored = new Map<string, Draft>();

  /** Drafts that no other window shows. This window's own count, too. */
  const findFree = (prefix: string) => {
    const isFree = (key: string) => {
      const window = key.slice(key.lastIndexOf(".") + 1);
      const shown = window === name ? undefined : shared.read(SHOWN_PREFIX + window);
      return shown === undefined || !key.startsWith(shown);
    };
    const keys = shared.keys().filter((key) => key.startsWith(prefix) && isFree(key));
    return keys.map((key) => ({ key, ...parseDraft(shared.read(key)) }));
  };

  /** Waits until another window ends. However that happens, the browser frees the window's name. */
  const awaited = new Set([name]);
  const awaitEnd = async (shownKey: string) => {
    const [, window] = shownKey.split(SHOWN_PREFIX);
    if (!window || awaited.has(window)) return;
    awaited.add(window);
    // After a reload it isn't certain that a free name means a closed window: others may be reloading, too.
    const release = (!knownName && (await claims?.claim(window))) || (await claims?.inherit(window));
    shared.remove(shownKey);
    // Not if the user has just emptied the field.
    if (field && isEmpty(drafts.read(field.place)) && field.writtenAt < Date.now() - RELOAD_MS) field.onWindowEnd();
    release?.();
    if (release) awaited.delete(window);
  };

  const drafts: WindowDrafts = {
    read: (place) => unstored.get(place) ?? parseDraft(own.read(`${place}.${name}`) ?? shared.read(`${place}.${name}`)),
    write(place, { text, files, time }) {
      const key = `${place}.${name}`;
      const before = drafts.read(place);
      const isSame = text === before.text && String(files) === String(before.files);
      const value = JSON.stringify({ text, files, time: time ?? (isSame ? before.time : Date.now()) });
      const isStored = isEmpty({ text, files }) ? shared.remove(key) : shared.write(key, value);
      unstored.delete(place);
      // Without room there it lives as long as the window.
      if (isStored) own.remove(key);
      else if (!own.write(key, value)) unstored.set(place, { text, files });
      if (field?.place === place) field.writtenAt = Date.now();
    },
    open(place) {
      const mine = drafts.read(place);
      if (!isEmpty(mine)) return mine;
      convertOldDrafts(shared, place);
      const [newest] = findFree(`${place}.window-`).sort((a, b) => (b.time ?? 0) - (a.time ?? 0));
      if (!newest) return mine;
      drafts.write(place, newest);
      shared.remove(newest.key);
      // Again: if the storage was full, there is room only since the old copy was removed.
      drafts.write(place, newest);
      return newest;
    },
    show(place, onWindowEnd) {
      const shown = { place, onWindowEnd, writtenAt: 0 };
      field = shown;
      shared.write(SHOWN_PREFIX + name, place);
      return () => {
        if (field !== shown) return;
        field = undefined;
        shared.remove(SHOWN_PREFIX + name);
      };
    },
    forget(conversation) {
      const free = findFree(conversation);
      for (const { key } of free) shared.remove(key);
      return free.flatMap(({ files }) => files);
    },
    isFileNamed: (id) =>
      [shared, own].some((storage) =>
        storage.keys().some((key) => NAMING_KEY.test(key) && storage.read(key)?.includes(id)),
      ),
  };
  void promptStorageReady.then(() => {
    // Only now: a start that gives the storage back reloads, and the page after it is as new as this one.
    own.write(NAME_KEY, name);
    shared.keys().forEach(awaitEnd);
  });
  onOtherWindow((key, { newValue }) => key && newValue && awaitEnd(key));
  return drafts;
}

export const windowDrafts = createWindowDrafts();
