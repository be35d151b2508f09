import { expect, test } from "vitest";
import { openTable } from "../../state/pageDatabase";
import { writeStoredJson } from "../../state/storedJson";
import { storedSessionKey } from "../../util/ids";
import { UNSENT_PROMPTS_PREFIX } from "../rules/preferences";
import { draftFiles, getDraftAttachments, writeComposerDraft } from "./composerDraft";
import { createUnsentPrompts } from "./unsentPrompts";

const fileOf = (id: string) => ({ id, name: `${id}.png`, mime: "image/png", url: `data:image/png;base64,${id}` });
/** No page that has ended holds its name any more. */
const claims = { claim: async () => () => {} };

test("a page that ends right after Enter loses no picture", async () => {
  const [attached, late] = [fileOf("1-attached"), fileOf("2-late")];
  writeComposerDraft("/w", "ses_1", "look", [attached]);
  await expect.poll(() => draftFiles.read([attached.id])).toEqual([attached]);

  writeComposerDraft("/w", "ses_1", "", []);
  createUnsentPrompts(claims).keep("/w", "ses_1", "look", [attached], Promise.resolve([attached, late]));
  await expect.poll(() => draftFiles.read([attached.id, late.id])).toEqual([attached, late]);

  await createUnsentPrompts(claims).recover("/w", "ses_1");
  expect(getDraftAttachments("/w", "ses_1")).toEqual([attached, late]);
});

test("a prompt that an earlier version has left comes back with its pictures", async () => {
  const file = fileOf("3-old");
  await openTable("ostrel.unsent-files.v1", "prompts").write("ostrel.page.old 1", [file]);
  writeStoredJson(UNSENT_PROMPTS_PREFIX + encodeURIComponent(storedSessionKey("/w", "ses_2")), {
    "ostrel.page.old 1": "look",
  });
  await createUnsentPrompts(claims).recover("/w", "ses_2");
  expect(getDraftAttachments("/w", "ses_2")).toEqual([file]);
});
