import { asPlainRecord } from "@ostrel/protocol/records";
import { createPageClaims, type PageClaims } from "../../state/pageClaims";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { storedSessionKey } from "../../util/ids";
import { pageStorage } from "../../util/storage";
import { captureComposerSnapshot, fillComposerDraft, joinDrafts } from "./composerDraft";

/** How long a reloading page may take to let go of its name. */
const PREDECESSOR_WAIT_MS = 5_000;

/**
 * A prompt leaves the composer at once, but creating its conversation or asking for knowledge may take seconds before
 * the queue has it. Meanwhile it is stored here, and the draft of the page's successor begins with it.
 */
export interface UnsentPrompts {
  /** The returned function is for when the queue has the prompt, or the user. */
  keep(directory: string, sessionID: string, text: string): () => void;
  /** Gives back what pages that have ended left here. */
  recover(directory: string, sessionID: string): Promise<void>;
}

export function createUnsentPrompts(claims: PageClaims | undefined = createPageClaims()): UnsentPrompts {
  const page = `ostrel.page.${crypto.randomUUID()}`;
  // Held for as long as the page lives.
  const isNamed = claims?.claim(page);
  const keyOf = (directory: string, sessionID: string) =>
    `ostrel.unsentPrompts.v1.${encodeURIComponent(storedSessionKey(directory, sessionID))}`;
  const change = (key: string, owner: string, text?: string) => {
    const { [owner]: _, ...others } = asPlainRecord(readStoredJson(key)) ?? {};
    const next = text === undefined ? others : { ...others, [owner]: text };
    if (Object.keys(next).length === 0) pageStorage.remove(key);
    else writeStoredJson(key, next);
  };

  return {
    keep(directory, sessionID, text) {
      const key = keyOf(directory, sessionID);
      change(key, page, text);
      return () => change(key, page);
    },

    async recover(directory, sessionID) {
      const key = keyOf(directory, sessionID);
      await isNamed;
      for (const owner of Object.keys(asPlainRecord(readStoredJson(key)) ?? {})) {
        const release = owner === page ? undefined : await claims?.claim(owner, PREDECESSOR_WAIT_MS);
        if (!release) continue;
        const text = asPlainRecord(readStoredJson(key))?.[owner];
        if (typeof text === "string") {
          const current = captureComposerSnapshot(directory, sessionID);
          fillComposerDraft(directory, sessionID, joinDrafts(text, current.text), current.attachments);
        }
        change(key, owner);
        release();
      }
    },
  };
}

export const unsentPrompts = createUnsentPrompts();
