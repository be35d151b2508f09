import { serialChain } from "@ostrel/protocol/async";
import { type DatabaseTable, openTable } from "../../state/pageDatabase";
import type { ComposerAttachment } from "../../thread/models/attachments";

/**
 * Files of drafts, for the pages that come after this one: the draft itself only names them, since they are too large to
 * stand beside its text. Without room for them they live as long as the page.
 */
export interface DraftFiles {
  /** Those that can be read. */
  read(draft: string, ids: readonly string[]): Promise<readonly unknown[]>;
  /** For files that a draft has got or lost: keeps them as long as it names them. */
  settle(draft: string, files: readonly ComposerAttachment[]): void;
}

export function createDraftFiles(
  isNamed: (draft: string, id: string) => boolean,
  table: DatabaseTable = openTable("ostrel.draft-files.v1", "drafts"),
): DraftFiles {
  const inTurn = serialChain();
  const keyOf = (draft: string, id: string) => `${draft}\n${id}`;
  let hasTidied = false;

  /** Of pages that have ended before they could remove them. */
  async function removeLeftovers(): Promise<void> {
    for (const key of await table.keys()) {
      const [draft = "", id = ""] = key.split("\n");
      if (!isNamed(draft, id)) await table.remove(key);
    }
  }

  return {
    read: (draft, ids) =>
      inTurn(() => Promise.all(ids.map((id) => table.read(keyOf(draft, id))))).then(
        (files) => files.filter((file) => file !== undefined),
        () => [],
      ),
    settle(draft, files) {
      inTurn(async () => {
        for (const file of files) {
          const key = keyOf(draft, file.id);
          if (!isNamed(draft, file.id)) await table.remove(key);
          // Another window may have kept it for its own draft meanwhile.
          if (isNamed(draft, file.id)) await table.write(key, file);
        }
        if (hasTidied) return;
        hasTidied = true;
        await removeLeftovers();
      }).catch(() => {});
    },
  };
}
