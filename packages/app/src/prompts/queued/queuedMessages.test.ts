import { expect, test } from "vitest";
import { partsIn, textPart, userMessage } from "../../../test/records";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { partitionQueuedMessages, type QueuedMessagesInput } from "./queuedMessages";

const entry = (id: string, fields: Partial<SendQueueEntry> = {}): SendQueueEntry => ({
  id,
  directory: "/work",
  sessionID: "ses_1",
  text: id,
  request: { parts: [{ type: "text", text: id }] },
  createdAt: 1,
  state: "sending",
  ...fields,
});

function partition(input: Partial<QueuedMessagesInput>) {
  const nothing: ReadonlySet<string> = new Set();
  const { rail, pending, cache } = partitionQueuedMessages({
    directory: "/work",
    sessionID: "ses_1",
    items: [],
    visibleMessages: [],
    parts: {},
    canonicalRows: nothing,
    renderedCanonical: nothing,
    answered: nothing,
    hidden: nothing,
    cache: undefined,
    ...input,
  });
  return { rail: rail.map(({ id }) => id), pending: pending.map(({ item, syncing }) => [item.id, syncing]), cache };
}

test("what waits is in the tray, what travels in the conversation, each once", () => {
  const items = [
    entry("waiting", { state: "queued" }),
    entry("travelling", { messageID: "msg_1" }),
    entry("arrived", { messageID: "msg_2" }),
    entry("elsewhere", { sessionID: "ses_2" }),
  ];
  const shown = partition({ items, canonicalRows: new Set(["msg_2"]), renderedCanonical: new Set(["msg_2"]) });
  expect(shown).toMatchObject({ rail: ["waiting"], pending: [["travelling", false]] });
});

test("a sent prompt never vanishes while the engine's copy is still empty", () => {
  const item = entry("travelling", { messageID: "msg_1" });
  const { cache } = partition({ items: [item] });
  const taken = { visibleMessages: [userMessage("msg_1", 1)], parts: partsIn("msg_1", textPart("")), cache };
  expect(partition(taken).pending).toEqual([["travelling", true]]);
  expect(partition({ ...taken, renderedCanonical: new Set(["msg_1"]) }).pending).toEqual([]);
});
