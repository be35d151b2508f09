import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { createAttachmentPart } from "../../thread/models/attachments";
import { captureComposerSnapshot } from "./composerDraft";
import { returnLostPrompts } from "./lostPrompts";
import { takeReturnReason } from "./returnedDraft";

const entry = (text: string, fields: Partial<SendQueueEntry> = {}): SendQueueEntry => ({
  id: text,
  directory: "/work",
  sessionID: "ses_gone",
  text,
  request: { parts: [{ type: "text", text }] },
  createdAt: 1,
  state: "queued",
  ...fields,
});

test("prompts that waited in a conversation deleted elsewhere wait in the next one, with their files and a reason", () => {
  testPage();
  const file = { id: "1", name: "a.pdf", mime: "application/pdf", url: "file:///tmp/a.pdf", path: "/tmp/a.pdf" };
  const picture = { type: "file", mime: "image/png", url: "data:image/png;base64,AA==", filename: "b.png" } as const;
  const mention = { type: "file", mime: "text/plain", url: "file:///work/c.ts", filename: "c.ts" } as const;
  const attached = [createAttachmentPart(file), picture].filter((part) => part !== undefined);
  returnLostPrompts([
    // This prompt was still waiting, though it says "sending": the deletion ended the turn before it, which released
    // it.
    entry("first", { state: "sending" }),
    entry("see @c.ts", { request: { parts: [...attached, { type: "text", text: "see @c.ts" }, mention] } }),
  ]);
  const { text, attachments } = captureComposerSnapshot("/work", "");
  expect(text).toBe("first\n\nsee @c.ts");
  expect(attachments.map(({ name }) => name).sort()).toEqual(["a.pdf", "b.png"]);
  expect(takeReturnReason("/work", "")?.error).toEqual({ key: "composer.conversationGone" });
});
