import { asPlainRecord } from "@ostrel/protocol/records";
import { createPageClaims, type PageClaims, RELOAD_MS } from "../../state/pageClaims";
import { type DatabaseTable, openTable } from "../../state/pageDatabase";
import { promptStorage } from "../../state/promptStorage";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import type { ComposerAttachment } from "../../thread/models/attachments";
import { storedSessionKey } from "../../util/ids";
import { windowStorage } from "../../util/storage";
import { UNSENT_PROMPTS_PREFIX } from "../rules/preferences";
import { draftFiles, isAttachmentList, joinDrafts } from "./composerDraft";
import { returnDraft } from "./returnedDraft";

const PAGE_KEY = "ostrel.page";

interface UnsentPrompt {
  readonly text: string;
  /** Ids of the draft's files that have gone along. */
  readonly files?: readonly string[] | undefined;
}

/** Earlier versions stored just the text. */
function readPrompt(stored: unknown): UnsentPrompt {
  const { text = stored, files } = asPlainRecord(stored) ?? {};
  return {
    text: typeof text === "string" ? text : "",
    files: Array.isArray(files) ? files.filter((id) => typeof id === "string") : undefined,
  };
}

/**
 * A prompt leaves the composer at once, but creating its conversation or asking for knowledge may take seconds before
 * the queue has it. Meanwhile it is stored here, and the draft of the page's successor begins with it.
 */
export interface UnsentPrompts {
  /**
   * `attachments` were the draft's; `all` has those, too, that were still being read. Call the returned function when the
   * queue has the prompt, or the user has it back.
   */
  keep(
    directory: string,
    sessionID: string,
    text: string,
    attachments?: readonly ComposerAttachment[],
    all?: Promise<readonly ComposerAttachment[]>,
  ): () => void;
  /** Gives back what pages that have ended left here. */
  recover(directory: string, sessionID: string): Promise<void>;
}

export function createUnsentPrompts(
  claims: Pick<PageClaims, "claim"> | undefined = createPageClaims(),
  /** Here earlier versions have put the files of a prompt, under its name. */
  oldFiles: DatabaseTable = openTable("ostrel.unsent-files.v1", "prompts"),
): UnsentPrompts {
  const page = `ostrel.page.${crypto.randomUUID()}`;
  /** The page that this one has taken over from, if the window was reloaded. */
  const predecessor = windowStorage.read(PAGE_KEY);
  windowStorage.write(PAGE_KEY, page);
  // Held for as long as the page lives.
  const isNamed = claims?.claim(page);
  let kept = 0;
  const keyOf = (directory: string, sessionID: string) =>
    UNSENT_PROMPTS_PREFIX + encodeURIComponent(storedSessionKey(directory, sessionID));
  const read = (key: string) => asPlainRecord(readStoredJson(key)) ?? {};
  const change = (key: string, name: string, prompt?: UnsentPrompt) => {
    const { [name]: _, ...others } = read(key);
    const next = prompt ? { ...others, [name]: prompt } : others;
    if (Object.keys(next).length === 0) promptStorage.removeItem(key);
    else writeStoredJson(key, next, promptStorage);
  };

  return {
    keep(directory, sessionID, text, attachments = [], all = Promise.resolve(attachments)) {
      const key = keyOf(directory, sessionID);
      kept += 1;
      const name = `${page} ${kept}`;
      let isKept = true;
      // The draft's files stay where they are for as long as they are named here.
      let files = attachments.map(({ id }) => id);
      change(key, name, { text, files });
      void all.then((list) => {
        const added = list.filter(({ id }) => !files.includes(id));
        if (!isKept || added.length === 0) return;
        files = list.map(({ id }) => id);
        change(key, name, { text, files });
        draftFiles.settle(added, []);
      });
      return () => {
        isKept = false;
        change(key, name);
        draftFiles.settle([], files);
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
        const prompts = own.map(([name, stored]) => ({ name, ...readPrompt(stored) }));
        const draft = prompts.reduce((before, { text }) => joinDrafts(before, text), "");
        const lists = await Promise.all(
          prompts.map(({ name, files }) =>
            files ? draftFiles.read(files) : oldFiles.read(name).catch(() => undefined),
          ),
        );
        const attachments = lists.flatMap((list) => (isAttachmentList(list) ? list : []));
        if (own.length > 0) returnDraft({ directory, sessionID, draft, attachments, filePaths: [] });
        for (const { name, files } of prompts) {
          change(key, name);
          if (files) draftFiles.settle([], files);
          else oldFiles.remove(name).catch(() => {});
        }
        release();
      }
    },
  };
}

export const unsentPrompts = createUnsentPrompts();
