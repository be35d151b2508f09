import { type DatabaseTable, openTable } from "../../state/pageDatabase";
import { promptStorageReady } from "../../state/promptStorage";
import type { ComposerAttachment } from "../../thread/models/attachments";

/**
 * Files of drafts, for the pages that come after this one: the draft itself only names them, since they are too large to
 * stand beside its text. Without room for them they live as long as the page.
 */
export interface DraftFiles {
  /** Gives those of the files that can be read. The database first ends what another window is just writing. */
  read(ids: readonly string[]): Promise<readonly unknown[]>;
  /** Tells of files that a draft has got or lost: one stays stored as long as a draft names it. */
  settle(added: readonly ComposerAttachment[], removed: readonly string[]): void;
}

/**
 * A new page removes files that no draft names only when they are this old: a draft that doesn't fit into the storage
 * is known to its own window alone.
 */
const LEFTOVER_MS = 7 * 24 * 60 * 60 * 1000;
/**
 * The browser removes a file at once, but its storage is on the disk only seconds later: if the application is killed in
 * between, the old draft may come back and need its files.
 */
const KEPT_MS = 10_000;
/** Most ids begin with the time. */
const isLeftover = (id: string) => !(Number.parseInt(id, 10) > Date.now() - LEFTOVER_MS);
/** Older keys begin with the conversation. */
const idOf = (key: string) => key.slice(key.lastIndexOf("\n") + 1);

export function createDraftFiles(
  isNamed: (id: string) => boolean,
  table: DatabaseTable = openTable("ostrel.draft-files.v1", "drafts"),
  keptMs = KEPT_MS,
): DraftFiles {
  const removeUnnamed = async (isGone: (id: string) => boolean) => {
    for (const key of await table.keys()) if (isGone(idOf(key)) && !isNamed(idOf(key))) await table.remove(key);
  };
  // Removes what earlier pages had no time to remove. It also opens the database, which can then store a file at once.
  promptStorageReady.then(() => removeUnnamed(isLeftover)).catch(() => {});

  return {
    async read(ids) {
      if (ids.length === 0) return [];
      const keys = await table.keys().catch(() => []);
      const found = ids.flatMap((id) => keys.find((key) => idOf(key) === id) ?? []);
      const files = await Promise.all(found.map((key) => table.read(key).catch(() => undefined)));
      return files.filter((file) => file !== undefined);
    },
    settle(added, removed) {
      for (const file of added) if (isNamed(file.id)) table.write(file.id, file).catch(() => {});
      const remove = () => removeUnnamed((id) => removed.includes(id)).catch(() => {});
      if (removed.length > 0) setTimeout(remove, keptMs);
    },
  };
}
