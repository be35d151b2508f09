import type { EngineEvent } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import {
  DIRECTORY,
  event,
  partsByMessage,
  reply,
  SESSION,
  stateOf,
  testInstance,
  testSession,
  text,
  tool,
  user,
} from "../../../test/sessionRecords";
import { createSessionRevisionTracker } from "./revisionTracker";
import { createTextDigestCache, textDigest } from "./textDigest";

const answer = text("msg_2", "plain words");
const diffs = [{ file: "a.ts", before: "old", after: "new" }];

function setUp() {
  const state = stateOf(
    testInstance({
      messages: { [SESSION]: [user("msg_1", 1), reply("msg_2", "msg_1", 2)] },
      parts: partsByMessage(text("msg_1", "hello"), answer),
    }),
  );
  const tracker = createSessionRevisionTracker();
  tracker.refreshSession(DIRECTORY, SESSION, state);
  let calls = 0;
  tracker.subscribe(() => {
    calls += 1;
  });
  const read = (sessionID = SESSION) => {
    const snapshots = [
      tracker.threadSnapshot(DIRECTORY, sessionID),
      tracker.structureSnapshot(DIRECTORY, sessionID),
      tracker.snapshot(DIRECTORY, sessionID),
      tracker.questionSnapshot(DIRECTORY, sessionID),
      tracker.workflowActivitySnapshot(DIRECTORY, sessionID),
    ];
    return snapshots.map((snapshot) => Number(snapshot.split(":")[1]));
  };
  const shape = () => tracker.threadShapeSnapshot(DIRECTORY, SESSION);
  /** By how much thread, structure, outputs, questions and workflow activity rise. */
  const record = (...events: readonly EngineEvent[]) => {
    const before = read();
    for (const each of events) tracker.recordEvent(each, state);
    return read().map((value, index) => value - (before[index] ?? 0));
  };
  return { state, tracker, read, shape, record, calls: () => calls };
}

test.each<[name: string, events: readonly EngineEvent[], rises: readonly number[]]>([
  [
    "streamed text, even with a link in pieces",
    ["see http", "see https://a.b", "see https://a.b/c"].map((value, index) =>
      event("message.part.updated", {
        part: { ...answer, text: value },
        delta: ["see http", "s://a.b", "/c"][index] ?? "",
      }),
    ),
    [3, 0, 0, 0, 0],
  ],
  [
    "a text that now names a file",
    [event("message.part.updated", { part: { ...answer, text: "see notes.md" } })],
    [1, 0, 1, 0, 0],
  ],
  [
    "a first text without one",
    [event("message.part.updated", { part: { ...answer, id: "prt_new" } })],
    [1, 1, 0, 0, 0],
  ],
  [
    "an edit counts each time",
    [1, 2].map(() => event("message.part.updated", { part: tool("msg_2", "edit") })),
    [2, 2, 1, 0, 0],
  ],
  ["a workflow's tool", [event("message.part.updated", { part: tool("msg_2", "workflow_status") })], [1, 1, 0, 0, 1]],
  [
    "a part that goes",
    [event("message.part.removed", { sessionID: SESSION, messageID: "msg_2", partID: answer.id })],
    [1, 1, 1, 0, 0],
  ],
  [
    "a part of an unknown message",
    [event("message.part.removed", { sessionID: SESSION, messageID: "msg_9", partID: "p" })],
    [0, 0, 0, 0, 0],
  ],
  ["the same message again", [event("message.updated", { info: reply("msg_2", "msg_1", 2) })], [1, 0, 0, 0, 0]],
  [
    "a message's end",
    [event("message.updated", { info: reply("msg_2", "msg_1", 2, { finish: "length" }) })],
    [1, 1, 0, 0, 0],
  ],
  ["a turn's changes", [event("message.updated", { info: user("msg_1", 1, { summary: { diffs } }) })], [1, 1, 1, 0, 0]],
  ["a message that goes", [event("message.removed", { sessionID: SESSION, messageID: "msg_2" })], [1, 1, 1, 0, 0]],
  [
    "the session's title",
    [event("session.updated", { info: testSession(SESSION, { title: "New" }) })],
    [1, 0, 0, 0, 0],
  ],
  [
    "the session's changes",
    [event("session.updated", { info: testSession(SESSION, { summary: { files: 1, additions: 1, deletions: 0 } }) })],
    [1, 1, 1, 0, 0],
  ],
  ["a question", [event("question.replied", { sessionID: SESSION, requestID: "q" })], [1, 0, 0, 1, 0]],
  [
    "a status",
    [
      event("session.idle", { sessionID: SESSION }),
      event("session.status", { sessionID: SESSION, status: { type: "idle" } }),
    ],
    [1, 0, 0, 0, 0],
  ],
  [
    "another workspace",
    [event("session.status", { sessionID: SESSION, status: { type: "idle" } }, "/other")],
    [0, 0, 0, 0, 0],
  ],
])("%s", (_name, events, rises) => {
  expect(setUp().record(...events)).toEqual(rises);
});

test("words that make a text longer are the only change that leaves the thread's shape as it is", () => {
  const { shape, record } = setUp();
  record(event("message.part.updated", { part: { ...answer, text: "one" }, delta: "one" }));
  const before = shape();
  record(event("message.part.updated", { part: { ...answer, text: "one two" }, delta: " two" }));
  expect(shape()).toBe(before);
  record(event("message.part.updated", { part: tool("msg_2", "bash") }));
  const withCall = shape();
  expect(withCall).not.toBe(before);
  record(event("message.part.updated", { part: tool("msg_2", "bash") }));
  expect(shape()).not.toBe(withCall);
});

test("an update of a question raises its counter, but notifies no listener", () => {
  const { record, calls } = setUp();
  const { id, sessionID, kind, questions } = { id: "q", sessionID: SESSION, kind: "ordinary" as const, questions: [] };
  expect(record(event("question.updated", { id, sessionID, kind, questions }))).toEqual([0, 0, 0, 1, 0]);
  expect(calls()).toBe(0);
});

test("a message that turns up in another session leaves the first one", () => {
  const { tracker, state, read } = setUp();
  const before = read();
  expect(tracker.messageContentRevision(DIRECTORY, SESSION, "msg_2")).toBeGreaterThan(0);
  const moved = reply("msg_2", "msg_1", 2, { sessionID: "ses_2" });
  Object.assign(state.instances[DIRECTORY]?.messages ?? {}, { ses_2: [moved] });
  tracker.recordEvent(event("message.updated", { info: moved }), state);
  expect(tracker.messageContentRevision(DIRECTORY, SESSION, "msg_2")).toBe(0);
  expect(tracker.messageContentRevision(DIRECTORY, "ses_2", "msg_2")).toBeGreaterThan(0);
  expect(read().map((value, index) => value - (before[index] ?? 0))).toEqual([1, 1, 0, 0, 0]);
});

test("counters outlive an eviction and end with the session; another tracker's texts are never equal", () => {
  const { tracker, state, read } = setUp();
  const before = read();
  tracker.forgetSession(DIRECTORY, SESSION);
  expect(read()).toEqual(before);
  expect(tracker.messageContentRevision(DIRECTORY, SESSION, "msg_2")).toBe(0);
  tracker.recordEvent(event("session.deleted", { info: { id: SESSION } }), state);
  expect(read()).toEqual([0, 0, 0, 0, 0]);
  expect(createSessionRevisionTracker().snapshot(DIRECTORY, SESSION)).not.toBe(tracker.snapshot(DIRECTORY, SESSION));
});

test("the epoch changes only with updates outside of `beginContentUpdate` and `endContentUpdate`", () => {
  const { tracker } = setUp();
  const epoch = tracker.contentCacheEpoch(1);
  tracker.beginContentUpdate(1);
  tracker.endContentUpdate(2);
  expect(tracker.contentCacheEpoch(2)).toBe(epoch);
  expect(tracker.contentCacheEpoch(3)).not.toBe(epoch);
});

test("digests of long texts", () => {
  expect(textDigest("")).toBe("0:2166136261:5381");
  const cache = createTextDigestCache();
  const long = "x".repeat(600_000);
  for (const each of [long, long, "a", "a"]) expect(cache.digest(each)).toBe(textDigest(each));
  expect(cache.stats).toMatchObject({ entries: 1, scans: 3 });
  cache.clear();
  expect(cache.stats).toEqual({ bytes: 0, entries: 0, scans: 3 });
});
