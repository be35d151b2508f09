import type { EngineEvent } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { acceptsRawEngineEvent, coalescePartDeltas, createEventBatcher } from "./eventPath";

const partDelta = (id: string, text: string, sessionID = "ses_1"): EngineEvent => ({
  directory: "/w",
  payload: {
    type: "message.part.updated",
    properties: { part: { id, type: "text", text, sessionID, messageID: "msg_1" }, delta: "x" },
  },
});
const isOpen = (directory: string, sessionID: string) => directory === "/w" && sessionID === "ses_1";

test.each([
  ["of a session nobody holds", JSON.stringify(partDelta("p", "t", "ses_2")), false],
  ["of a held session", JSON.stringify(partDelta("p", "t")), true],
  [
    "of another kind",
    '{"directory":"/w","payload":{"type":"session.status","properties":{"sessionID":"ses_2"}}}',
    true,
  ],
  ["with an id that needs reading", JSON.stringify(partDelta("p", "t", 'ses_"2')), true],
  ["with two directories", `{"directory":"/w",${JSON.stringify(partDelta("p", "t", "ses_2")).slice(1)}`, true],
  ["whose text mentions the key", JSON.stringify(partDelta("p", '"sessionID":"ses_1"', "ses_2")), false],
  ["without a marker", "{}", true],
])("the frame %s", (_name, data, expected) => expect(acceptsRawEngineEvent(data, isOpen)).toBe(expected));

test("of a run of updates of one part the last one stays", () => {
  const events = [
    partDelta("a", "1"),
    partDelta("a", "12"),
    partDelta("a", "123"),
    partDelta("b", "x"),
    partDelta("a", "1234"),
    partDelta("c", "y", "ses_2"),
  ];
  expect(coalescePartDeltas(events, isOpen, () => undefined)).toEqual([events[2], events[3], events[4]]);
});

test("a burst is taken 12 ms after its last event, 16 ms after its first; growing text alone after 32 ms", async () => {
  const clock = testClock();
  const batches: [number, number][] = [];
  const batcher = createEventBatcher((events) => batches.push([clock.now(), events.length]), clock);
  const plain: EngineEvent = { payload: { type: "session.status" } };
  const text = partDelta("a", "1");
  for (const event of [plain, plain, plain, plain, text, text, text, text, text, text, text, text, plain]) {
    batcher.push(event);
    await clock.advance(5);
  }
  await clock.advance(20);
  expect(batches).toEqual([
    [16, 4],
    [52, 7],
    [72, 2],
  ]);
  batcher.push(plain);
  batcher.dispose();
  expect(clock.pending).toBe(0);
});
