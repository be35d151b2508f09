import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testEngine } from "../../../test/engine";
import { createHistoryReads } from "./historyReads";

const REVISION = "a".repeat(64);
const SESSION = "ses_1";
const info = { id: "msg_1", sessionID: SESSION };
const record = { kind: "message", messageID: "msg_1", revision: REVISION, bytes: 9, created: 1 } as const;
const bounded = {
  version: 1,
  view: "bounded-v1",
  messages: [{ info, parts: [{ id: "prt_1", sessionID: SESSION, messageID: "msg_1" }] }],
  deferred: [],
  window: [{ id: "msg_1", created: 1 }],
  incomplete: false,
  hasMore: false,
};

const reads = (answer: object) =>
  createHistoryReads(testEngine([{ get: "/session/*/message/page", ...answer }], testClock()));
const readPage = (answer: object) => reads(answer).getHistoryPage("/w", SESSION, { limit: 100 });

test.each([
  ["a bounded page", bounded],
  ["the plain page of an engine without it", { messages: [], hasMore: true, nextCursor: "c" }],
])("takes %s", async (_name, reply) => {
  expect(await readPage({ reply })).toEqual(reply);
});

test.each([
  [
    "a plain page without its cursor",
    { messages: [], hasMore: true, nextCursor: "" },
    "Invalid legacy history response",
  ],
  ["an empty cursor at the end", { ...bounded, nextCursor: "" }, "Invalid bounded history response"],
  [
    "a part of another message",
    { ...bounded, messages: [{ info, parts: [{ id: "p", sessionID: SESSION, messageID: "msg_2" }] }] },
    "Invalid bounded history response",
  ],
  [
    "a message of another session",
    { ...bounded, messages: [{ info: { ...info, sessionID: "ses_2" }, parts: [] }] },
    "Invalid bounded history response",
  ],
  [
    "a record outside the window",
    { ...bounded, deferred: [{ ...record, messageID: "msg_9" }] },
    "Invalid history ownership window",
  ],
  [
    "a window with one message twice",
    { ...bounded, window: [...bounded.window, ...bounded.window] },
    "Invalid history ownership window",
  ],
])("refuses %s", async (_name, reply, message) => {
  await expect(readPage({ reply })).rejects.toThrow(message);
});

test("reads up to its byte limit", async () => {
  const padded = (bytes: number) => {
    const text = JSON.stringify(bounded);
    return text + " ".repeat(bytes - text.length);
  };
  const limit = 8 * 1024 * 1024;
  await expect(readPage({ text: padded(limit) })).resolves.toBeDefined();
  await expect(readPage({ text: padded(limit + 1) })).rejects.toThrow("History response exceeds byte limit");
});

test("an error tells its status and nothing of its body", async () => {
  await expect(readPage({ status: 404, text: "secret" })).rejects.toMatchObject({
    status: 404,
    detail: "History content unavailable",
  });
});

test.each([
  ["the last slice", { bytes: 14, offset: 10, data: btoa("abcd") }, undefined],
  [
    "a cursor that skips bytes",
    { bytes: 20, offset: 10, data: btoa("abcd"), nextOffset: 15 },
    "Invalid history content cursor",
  ],
  ["an end too early", { bytes: 20, offset: 10, data: btoa("abcd") }, "Invalid history content cursor"],
  ["a cut character", { bytes: 11, offset: 10, data: btoa("\xc3") }, "encoded data"],
])("content: %s", async (_name, slice, message) => {
  const reply = { version: 1, mode: "raw", messageID: "msg_1", revision: REVISION, ...slice };
  const client = createHistoryReads(testEngine([{ get: "/session/*/history/content", reply }], testClock()));
  const read = client.getHistoryContent("/w", SESSION, record, { mode: "raw", offset: 10 });
  if (message) await expect(read).rejects.toThrow(message);
  else await expect(read).resolves.toEqual(reply);
});
