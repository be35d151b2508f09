import { serialChain } from "@ostrel/protocol/async";
import { createPageClaims, type PageClaims, RELOAD_MS } from "../../state/pageClaims";
import { type DatabaseTable, openTable } from "../../state/pageDatabase";
import type { ComposerAttachment } from "../../thread/models/attachments";
import { onStorageChange, pageStorage, windowStorage } from "../../util/storage";

const CHANGE_PREFIX = "ostrel.draftFiles.v1.";
const WINDOW_KEY = "ostrel.draftWindow";
const WINDOW_PREFIX = "ostrel.window.";

/**
 * Files of drafts, for the pages that come after this one. Windows share them, until two of them work on the same
 * draft: from then on each keeps a copy of its own too. Without room for them the files live as long as the page.
 */
export interface DraftFiles {
  /** Nothing when they can't be read. */
  read(draft: string): Promise<unknown>;
  write(draft: string, files: readonly ComposerAttachment[]): void;
  /** For when another window has changed the draft's files: these are this window's. */
  keepApart(draft: string, files: readonly ComposerAttachment[]): void;
  isApart(draft: string): boolean;
  onChangeElsewhere(listener: (draft: string) => void): () => void;
}

export function createDraftFiles(
  claims: PageClaims | undefined = createPageClaims(),
  table: DatabaseTable = openTable("ostrel.draft-files.v1", "drafts"),
): DraftFiles {
  let name = windowStorage.read(WINDOW_KEY);
  // Held for as long as the page lives: so others can tell which copies are left over.
  if (name) void claims?.claim(name, RELOAD_MS);

  function nameWindow(): string {
    if (name) return name;
    name = `${WINDOW_PREFIX}${crypto.randomUUID()}`;
    windowStorage.write(WINDOW_KEY, name);
    void claims?.claim(name);
    removeLeftovers(name).catch(() => {}); // the next window tries again
    return name;
  }

  /** Of windows that were closed. */
  async function removeLeftovers(own: string): Promise<void> {
    const copies = (await table.keys()).filter((key) => key.startsWith(WINDOW_PREFIX) && !key.startsWith(own));
    for (const owner of new Set(copies.map((key) => key.split(" ", 1)[0] ?? ""))) {
      void claims?.inherit(owner).then(async (release) => {
        if (!release) return;
        await Promise.allSettled(copies.filter((key) => key.startsWith(owner)).map(table.remove));
        release();
      });
    }
  }

  const copyOf = (draft: string) => windowStorage.read(CHANGE_PREFIX + draft);
  const inTurn = serialChain();
  const store = (key: string, files: readonly ComposerAttachment[]) =>
    inTurn(() => (files.length === 0 ? table.remove(key) : table.write(key, files))).catch(() => {});

  const files: DraftFiles = {
    read: (draft) => inTurn(() => table.read(copyOf(draft) ?? draft)).catch(() => undefined),
    write(draft, list) {
      const copy = copyOf(draft);
      if (copy) void store(copy, list);
      const tell = () => {
        if (list.length === 0) pageStorage.remove(CHANGE_PREFIX + draft);
        else pageStorage.write(CHANGE_PREFIX + draft, JSON.stringify(list.map(({ id }) => id)));
      };
      // At once, since this page may end; and again for a window whose answer has been written over meanwhile.
      tell();
      void store(draft, list).then(tell);
    },
    keepApart(draft, list) {
      if (!copyOf(draft)) {
        const copy = `${nameWindow()} ${draft}`;
        windowStorage.write(CHANGE_PREFIX + draft, copy);
        void store(copy, list);
      }
      // Sent from there: a restart shall find what is still unsent here.
      if (list.length > 0 && pageStorage.read(CHANGE_PREFIX + draft) === undefined) files.write(draft, list);
    },
    isApart: (draft) => copyOf(draft) !== undefined,
    onChangeElsewhere: (listener) =>
      onStorageChange((key) => {
        if (key?.startsWith(CHANGE_PREFIX)) listener(key.slice(CHANGE_PREFIX.length));
      }),
  };
  return files;
}
