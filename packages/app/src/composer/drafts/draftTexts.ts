import { onStorageChange, type PageStorage, pageStorage, windowStorage } from "../../util/storage";

const ASIDE_PREFIX = "ostrel.draftAside.v1.";
const KEPT_PREFIX = "ostrel.draftKept.v1.";
/** Tells that a window has ended. */
const END_KEY = "ostrel.draftWindowEnd.v1";
const SEPARATOR = "\0";
/** A draft names its files behind its words. */
export const FILES_MARK = "\u0001";

/**
 * Drafts as texts. They outlive a restart, and windows share them. No window writes over a draft that it doesn't show:
 * that is put aside, stays the draft of whoever wrote it, and is everybody's again once the other one is sent. Where the
 * user goes on with a draft in another window, the one that wrote it still shows what it had.
 */
export interface DraftTexts {
  /** What this window shows there, or would show. */
  read(key: string): string;
  write(key: string, text: string): void;
  /** With those that are put aside. */
  all(key: string): readonly string[];
  /**
   * A composer shows the draft, until the returned function is called. It hears when that has become another one: it was
   * sent or given up in another window, or a window that had one has ended.
   */
  show(key: string, onChange: () => void): () => void;
}

/** Files without words have gone with those that were sent. */
const isPartOf = (draft: string, sent: string | null) =>
  draft === sent || (draft.startsWith(FILES_MARK) && sent?.endsWith(draft) === true);

export function createDraftTexts(
  shared: PageStorage = pageStorage,
  own: PageStorage = windowStorage,
  onOtherWindow: typeof onStorageChange = onStorageChange,
): DraftTexts {
  const shown = new Map<string, { text: string; readonly onChange: () => void }>();
  const frontOf = (key: string) => shared.read(key) ?? "";
  const asideOf = (key: string) => shared.read(ASIDE_PREFIX + key)?.split(SEPARATOR) ?? [];
  const store = (storage: PageStorage, key: string, text: string) => {
    // An older text would count as another draft.
    if (text === "" || !storage.write(key, text)) storage.remove(key);
  };
  const storeOwn = (key: string, text: string) => {
    store(own, key, text);
    own.remove(KEPT_PREFIX + key);
  };
  const readStored = (key: string) => {
    const mine = own.read(key);
    const isApart = mine && (own.read(KEPT_PREFIX + key) || asideOf(key).includes(mine));
    return isApart ? mine : frontOf(key);
  };
  const read = (key: string) => shown.get(key)?.text ?? readStored(key);

  const takeOver = () => {
    for (const [key, draft] of shown) {
      if (draft.text !== "") continue;
      draft.text = readStored(key);
      if (draft.text !== "") draft.onChange();
    }
  };
  onOtherWindow((key, { oldValue, newValue }) => {
    if (key === END_KEY) takeOver();
    const draft = shown.get(key ?? "");
    const mine = key ? own.read(key) : undefined;
    const text = draft?.text ?? mine;
    if (!key || !text || text === newValue) return;
    if (newValue === null && isPartOf(text, oldValue)) {
      storeOwn(key, "");
      if (!draft) return;
      draft.text = "";
      draft.onChange();
    } else if (draft && text === mine) own.write(KEPT_PREFIX + key, "true");
  });
  globalThis.window?.addEventListener("pagehide", () => shared.write(END_KEY, crypto.randomUUID()));

  return {
    read,
    write(key, text) {
      const before = read(key);
      if (text === before) return;
      const draft = shown.get(key);
      if (draft) draft.text = text;
      const front = frontOf(key);
      const others = asideOf(key).filter((each) => each !== before && each !== text);
      if (front !== "" && front !== before && front !== text) others.push(front);
      const next = text || (others.pop() ?? "");
      if (next !== front) {
        // Other windows are told that it is gone, also when another one takes its place.
        if (text === "") shared.remove(key);
        store(shared, key, next);
      }
      store(shared, ASIDE_PREFIX + key, others.join(SEPARATOR));
      storeOwn(key, text);
    },
    all: (key) => [frontOf(key), ...asideOf(key)],
    show(key, onChange) {
      const draft = { text: readStored(key), onChange };
      shown.set(key, draft);
      return () => {
        if (shown.get(key) === draft) shown.delete(key);
      };
    },
  };
}
