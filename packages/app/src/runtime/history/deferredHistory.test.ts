import type { MessagePart } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test } from "vitest";
import { testClock } from "../../../test/clock";
import type { HistoryReads } from "../wire/historyReads";
import { createDeferredHistoryHydrator, noteDeferredEvent } from "./deferredHistory";
import { loadHistoryRecord } from "./historyRecords";
import {
  clearHistoryWindowState,
  getHistoryWindowState,
  updateHistoryWindowState,
  type WindowDeferredRecord,
} from "./historyWindows";

const MB = 1024 * 1024;
const REVISION = "a".repeat(64);
const part = (name: string, bytes: number, fields: Partial<WindowDeferredRecord> = {}): WindowDeferredRecord => ({
  kind: "part",
  messageID: `msg_${name}`,
  partID: `prt_${name}`,
  revision: REVISION,
  bytes,
  created: 1,
  ...fields,
});
const state = () => getHistoryWindowState("/w", "ses_1");
const reasons = () => [...(state().nativeErrors?.values() ?? [])].map((error) => [error.messageID, error.reason]);

/** Gives each part as text of its declared size. */
const readContent: HistoryReads["getHistoryContent"] = async (_directory, sessionID, record, options) => {
  const value: MessagePart = {
    id: record.partID ?? "",
    sessionID,
    messageID: record.messageID,
    type: "text",
    text: "",
  };
  const text = JSON.stringify({ ...value, text: "x".repeat(record.bytes - JSON.stringify(value).length) });
  const offset = options?.offset ?? 0;
  const data = text.slice(offset, offset + 3 * MB);
  const end = offset + data.length;
  const { messageID, partID = "", revision, bytes } = record;
  const slice = { version: 1, mode: "raw", messageID, partID, revision, bytes, offset, data: btoa(data) } as const;
  return end < text.length ? { ...slice, nextOffset: end } : slice;
};

function setUp(deferred: WindowDeferredRecord[]) {
  updateHistoryWindowState("/w", "ses_1", { bounded: true, deferred });
  onTestFinished(() => clearHistoryWindowState());
  const installed = new Set<unknown>();
  let isBusy = false;
  const hydrator = createDeferredHistoryHydrator({
    api: {
      getHistoryContent: readContent,
      getHistoryParts: async (_directory, _sessionID, messageID, cursor) => ({
        version: 1,
        revision: REVISION,
        records: [part("listed", 100, { messageID })],
        nextCursor: cursor ? null : "next",
      }),
    },
    canRefresh: () => !isBusy,
    install: (_directory, _sessionID, _record, value) => installed.add(value).size > 0,
    evict: (_directory, _sessionID, _record, value) => installed.delete(value),
    timers: testClock(),
  });
  const show = (...names: string[]) =>
    hydrator.hydrate(
      "/w",
      "ses_1",
      names.map((name) => `msg_${name}`),
    );
  return {
    hydrator,
    installed,
    show,
    setBusy(busy: boolean) {
      isBusy = busy;
    },
  };
}

test("what is on screen fits into the budget, and what left it makes room", async () => {
  const { installed, show } = setUp([part("a", 6 * MB), part("b", 6 * MB), part("c", 6 * MB)]);
  for (let count = 0; count < 3; count += 1) await show("a", "b", "c");
  expect(installed.size).toBe(2);
  expect(reasons()).toEqual([["msg_c", "memory"]]);
  await show("b", "c");
  expect(installed.size).toBe(2);
  expect(reasons()).toEqual([]);
  expect(state().deferred).toEqual([part("a", 6 * MB)]);
});

test("what is nearer to the reader takes the room of what is further away", async () => {
  const { installed, show, setBusy } = setUp([part("a", 6 * MB), part("b", 6 * MB), part("c", 6 * MB)]);
  for (let count = 0; count < 3; count += 1) await show("c", "b", "a");
  expect(reasons()).toEqual([["msg_a", "memory"]]);
  for (let count = 0; count < 2; count += 1) await show("a", "b", "c");
  expect(installed.size).toBe(2);
  expect(reasons()).toEqual([["msg_c", "memory"]]);
  // What had to go comes back while a turn runs, too.
  setBusy(true);
  for (let count = 0; count < 2; count += 1) await show("c", "b", "a");
  expect(reasons()).toEqual([["msg_a", "memory"]]);
});

test("a record that is too large is never asked for", async () => {
  const { installed, show } = setUp([part("a", 9 * MB)]);
  await show("a");
  await show("a");
  expect([installed.size, reasons()]).toEqual([0, [["msg_a", "large"]]]);
  expect(state().nativePending).toBeUndefined();
});

test("what has changed is read again once the session rests", async () => {
  const { installed, show, setBusy } = setUp([part("a", 100, { stale: true })]);
  setBusy(true);
  await show("a");
  expect(installed.size).toBe(0);
  setBusy(false);
  await show("a");
  expect(installed.size).toBe(1);
  expect(state().deferred).toEqual([]);
});

test("the mark for all parts of a message becomes one for each listed part and one for the next page", async () => {
  const { partID: _none, ...all } = part("a", 1, { kind: "parts" });
  const { show } = setUp([all]);
  await show("a");
  expect(state().deferred).toEqual([part("listed", 100, { messageID: "msg_a" }), { ...all, cursor: "next" }]);
});

test("a part that comes in whole leaves the others of its message as they are", () => {
  const { partID: _none, ...others } = part("a", 1, { kind: "parts", cursor: "next" });
  setUp([others]);
  const properties = { part: { id: "prt_b", messageID: "msg_a" } };
  noteDeferredEvent("/w", "ses_1", { payload: { type: "message.part.updated", properties } });
  expect(state().deferred).toEqual([others]);
});

test.each<[string, object, Partial<WindowDeferredRecord>[]]>([
  ["message.removed", {}, []],
  ["message.part.removed", { partID: "prt_a" }, []],
  ["message.part.updated", { part: { id: "prt_a", messageID: "msg_a" } }, []],
  [
    "message.part.updated",
    { part: { id: "prt_a", messageID: "msg_a" }, delta: "x" },
    [{ stale: true, invalidated: 1 }],
  ],
  ["message.updated", { info: { id: "msg_a" } }, [{}]],
])("after %s %j the marks are %j", (type, properties, expected) => {
  setUp([part("a", 1)]);
  noteDeferredEvent("/w", "ses_1", { payload: { type, properties: { messageID: "msg_a", ...properties } } });
  expect(state().deferred).toEqual(expected.map((fields) => part("a", 1, fields)));
});

test("on Windows a record that is read by itself has the page's text for its folder, too", async () => {
  const ids = { id: "prt_a", sessionID: "ses_1", messageID: "msg_a" };
  const text = JSON.stringify({ ...ids, type: "text", text: "", metadata: { directory: "c:/work" } });
  const record = part("a", text.length);
  const getHistoryContent: HistoryReads["getHistoryContent"] = async () => ({
    version: 1,
    mode: "raw",
    messageID: "msg_a",
    revision: REVISION,
    bytes: text.length,
    offset: 0,
    data: btoa(text),
  });
  const { signal } = new AbortController();
  const { value } = await loadHistoryRecord({ getHistoryContent }, "C:\\work", "ses_1", record, signal);
  expect(value).toMatchObject({ metadata: { directory: "C:\\work" } });
});
