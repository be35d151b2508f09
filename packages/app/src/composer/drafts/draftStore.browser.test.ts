import { expect, test, vi } from "vitest";
import { writeComposerDraft } from "./composerDraft";
import { historicalDraftStore } from "./draftStore";

test("a saved message is removed only when the composer's copy is on the disk", async () => {
  await historicalDraftStore.save({ directory: "/w", sessionID: "s", messageID: "m", text: "hello", attachments: [] });
  const put = vi.spyOn(IDBObjectStore.prototype, "put");
  const remove = vi.spyOn(IDBObjectStore.prototype, "delete");
  writeComposerDraft("/w", "s", "hello");
  await historicalDraftStore.remove("/w", "s");
  expect(put.mock.invocationCallOrder[0]).toBeLessThan(remove.mock.invocationCallOrder[0] ?? 0);
});
