import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import type { PageClaims } from "../../state/pageClaims";
import { UNSENT_PROMPTS_PREFIX } from "../rules/preferences";
import { readComposerDraft, writeComposerDraft } from "./composerDraft";
import { createUnsentPrompts } from "./unsentPrompts";

/** The pages of one browser; `end` frees the names that an ended page has held. */
function createBrowser() {
  const held = new Set<string>();
  const open = () => {
    const own = new Set<string>();
    const claims: Pick<PageClaims, "claim"> = {
      async claim(name) {
        if (held.has(name)) return undefined;
        held.add(name);
        own.add(name);
        return () => held.delete(name);
      },
    };
    const end = () => {
      for (const name of own) held.delete(name);
    };
    return { prompts: createUnsentPrompts(claims), end };
  };
  return { open };
}

test("a prompt that hadn't reached the queue when its page ended begins the next page's draft", async () => {
  testPage();
  const browser = createBrowser();
  const first = browser.open();
  first.prompts.keep("/w", "", "build it");
  first.prompts.keep("/w", "ses_1", "sent")();
  writeComposerDraft("/w", "", "and then");

  const second = browser.open();
  await second.prompts.recover("/w", "");
  expect(readComposerDraft("/w", "")).toBe("and then");

  first.end();
  await second.prompts.recover("/w", "");
  await second.prompts.recover("/w", "");
  await second.prompts.recover("/w", "ses_1");
  expect([readComposerDraft("/w", ""), readComposerDraft("/w", "ses_1")]).toEqual(["build it\n\nand then", ""]);
});

test("a page leaves its own alone", async () => {
  const { storage } = testPage();
  const { prompts } = createBrowser().open();
  const forget = prompts.keep("/w", "", "build it");
  await prompts.recover("/w", "");
  expect(readComposerDraft("/w", "")).toBe("");
  forget();
  expect([...storage.keys()].filter((key) => key.startsWith(UNSENT_PROMPTS_PREFIX))).toEqual([]);
});
