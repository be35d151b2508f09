import { asPlainRecord } from "@ostrel/protocol/records";
import { createPageClaims, type PageClaims, RELOAD_MS } from "../../state/pageClaims";
import { type DatabaseTable, openTable } from "../../state/pageDatabase";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import type { ComposerAttachment } from "../../thread/models/attachments";
import { storedSessionKey } from "../../util/ids";
import { pageStorage, windowStorage } from "../../util/storage";
import { isAttachmentList, joinDrafts } from "./composerDraft";
import { returnDraft } from "./returnedDraft";

const PAGE_KEY = "ostrel.page";

/**
 * A prompt leaves the composer at once, but creating its conversation or asking for knowledge may take seconds before
 * the queue has it. Meanwhile it is stored here, and the draft of the page's successor begins with it.
 */
export interface UnsentPrompts {
  /** Call the returned function when the queue has the prompt, or the user has it back. */
  keep(
    directory: string,
    sessionID: string,
    text: string,
    attachments?: Promise<readonly ComposerAttachment[]>,
  ): () => void;
  /** Gives back what pages that have ended left here. */
  recover(directory: string, sessionID: string): Promise<void>;
}

export function createUnsentPrompts(
  claims: Pick<PageClaims, "claim"> | undefined = createPageClaims(),
  files: DatabaseTable = openTable("ostrel.unsent-files.v1", "prompts"),
): UnsentPrompts {
  const page = `ostrel.page.${crypto.randomUUID()}`;
  /** The page that this one has taken over from, if the window was reloaded. */
  const predecessor = windowStorage.read(PAGE_KEY);
  windowStorage.write(PAGE_KEY, page);
  // Held for as long as the page lives.
  const isNamed = claims?.claim(page);
  let kept = 0;
  const keyOf = (directory: string, sessionID: string) =>
    `ostrel.unsentPrompts.v1.${encodeURIComponent(storedSessionKey(directory, sessionID))}`;
  const read = (key: string) => asPlainRecord(readStoredJson(key)) ?? {};
  const change = (key: string, name: string, text?: string) => {
    const { [name]: _, ...others } = read(key);
    const next = text === undefined ? others : { ...others, [name]: text };
    if (Object.keys(next).length === 0) pageStorage.remove(key);
    else writeStoredJson(key, next);
  };

  return {
    keep(directory, sessionID, text, attachments) {
      const key = keyOf(directory, sessionID);
      kept += 1;
      const name = `${page} ${kept}`;
      change(key, name, text);
      // Without room there the files live as long as the page.
      const writing = attachments?.then((list) => (list.length > 0 ? files.write(name, list) : undefined));
      writing?.catch(() => {});
      return () => {
        change(key, name);
        writing?.then(() => files.remove(name)).catch(() => {});
      };
    },

    async recover(directory, sessionID) {
      const key = keyOf(directory, sessionID);
      await isNamed;
      const owners = new Set(Object.keys(read(key)).map((name) => name.split(" ")[0] ?? ""));
      for (const owner of owners) {
        // Another window that lives gives its prompts back itself.
        const waitMs = owner === predecessor ? RELOAD_MS : undefined;
        const release = owner === page ? undefined : await claims?.claim(owner, waitMs);
        if (!release) continue;
        const own = Object.entries(read(key)).filter(([name]) => name.split(" ")[0] === owner);
        const draft = own.reduce((text, [, next]) => joinDrafts(text, typeof next === "string" ? next : ""), "");
        const lists = await Promise.all(own.map(([name]) => files.read(name).catch(() => undefined)));
        const attachments = lists.flatMap((list) => (isAttachmentList(list) ? list : []));
        if (own.length > 0) returnDraft({ directory, sessionID, draft, attachments, filePaths: [] });
        for (const [name] of own) {
          change(key, name);
          files.remove(name).catch(() => {});
        }
        release();
      }
    },
  };
}

export const unsentPrompts = createUnsentPrompts();
