import { createEmitter } from "@ostrel/protocol/collections";
import { onStorageChange, type PageStorage, pageStorage, windowStorage } from "../../util/storage";
import { COMPOSER_DRAFT_PREFIX } from "../rules/preferences";

/** Tells the window that has just changed a draft that another one shows its own there. */
const APART_KEY = "ostrel.draftApart.v1";

/**
 * Texts of drafts. They outlive a restart, and windows share them, until two of them work on the same draft: from then on
 * each keeps its own too, also while it shows another conversation.
 */
export interface DraftTexts {
  read(key: string): string;
  write(key: string, text: string): void;
  /** A composer shows the draft, until the returned function is called. */
  show(key: string, text: () => string): () => void;
  /** To the window that has just changed the draft on show here: from now on its draft is another one. */
  tellApart(key: string): void;
  /** Told so. */
  onApart(listener: (key: string) => void): () => void;
}

export function createDraftTexts(
  shared: PageStorage = pageStorage,
  own: PageStorage = windowStorage,
  onChange: typeof onStorageChange = onStorageChange,
): DraftTexts {
  const shown = new Map<string, () => string>();
  const partings = createEmitter<string>();
  /** Of the draft that was changed last here. */
  let latest = "";

  const tellApart = (key: string) => {
    shared.write(APART_KEY, `${crypto.randomUUID()} ${key}`);
  };
  partings.on((key) => {
    if (key === latest && own.read(key) === undefined) own.write(key, shared.read(key) ?? "");
  });

  onChange((key) => {
    if (key === APART_KEY) partings.emit(shared.read(APART_KEY)?.split(" ")[1] ?? "");
    if (!key?.startsWith(COMPOSER_DRAFT_PREFIX)) return;
    const text = shown.get(key)?.();
    if (text !== undefined) {
      own.write(key, text);
      tellApart(key);
    }
    // Sent from there: a restart shall find what is still unsent here.
    const kept = own.read(key);
    if (kept && shared.read(key) === undefined) shared.write(key, kept);
  });

  return {
    read: (key) => own.read(key) ?? shared.read(key) ?? "",
    write(key, text) {
      latest = key;
      if (own.read(key) !== undefined) own.write(key, text);
      if (text === "") shared.remove(key);
      else shared.write(key, text);
    },
    show(key, text) {
      shown.set(key, text);
      return () => {
        if (shown.get(key) === text) shown.delete(key);
      };
    },
    tellApart,
    onApart: partings.on,
  };
}
