import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testCloud, traceEntry } from "../../../test/cloudService";
import { type CloudTraceParts, type CloudTraceState, createCloudTraceSubscriber } from "./traceSubscriber";

const entries = (count: number, from = 1) =>
  Array.from({ length: count }, (_, index) => traceEntry(from + index, "assistant"));

function follow(parts: CloudTraceParts = {}) {
  const clock = testClock();
  const cloud = testCloud({ tasks: [{ id: "t", status: "running" }], trace: entries(2) });
  const { operate: read, stream } = cloud.services;
  const states: CloudTraceState[] = [];
  const subscriber = createCloudTraceSubscriber("/a", "t", (state) => states.push(state), {
    read,
    stream,
    timers: clock,
    ...parts,
  });
  return { clock, cloud, states, subscriber };
}

test("the record is read page by page, is there when the loading ends, and is followed from its end", async () => {
  const { cloud, states, subscriber } = follow();
  cloud.replies["trace"] = (_, { after = 0 }) => ({ entries: entries(after === 0 ? 1000 : 999, after + 1) });
  await subscriber.start();
  expect(cloud.asked("trace")).toEqual([{ after: 0 }, { after: 1000 }]);
  expect(states.find(({ loading }) => !loading)?.entries).toHaveLength(1999);
  expect(cloud.openStreams()).toMatchObject([{ after: 1999 }]);
});

test.each([
  [{ entries: [], next: 0 }, "云端记录分页游标无效"],
  [{ entries: "none" }, "云端记录格式无效"],
])("the page %j ends the reading", async (page, error) => {
  const { cloud, states, subscriber } = follow();
  cloud.replies["trace"] = () => page;
  await subscriber.start();
  expect(states.at(-1)).toMatchObject({ loading: false, error });
  expect(cloud.openStreams()).toEqual([]);
  // The task itself can be read all the same: that mends nothing.
  await subscriber.refreshTask();
  expect(states.at(-1)).toMatchObject({ error, sync: "stopped" });
});

test("a burst is published once, and an older version of an entry loses", async () => {
  const { clock, cloud, states, subscriber } = follow();
  await subscriber.start();
  states.length = 0;
  for (const [id, cursor, text] of [
    ["e1", 1, "same"],
    ["e2", 1, "older"],
    ["e3", 3, "new"],
  ] as const) {
    cloud.send({ event: "trace", data: traceEntry(cursor, "assistant", { id, text }) });
  }
  await clock.advance(150);
  expect(states.map((state) => state.entries.map(({ text }) => text))).toEqual([["same", undefined, "new"]]);
});

test("nothing is lost while the first connection is under way", async () => {
  const { states, subscriber } = follow({ stream: () => () => {} });
  await subscriber.start();
  expect(states.at(-1)).toMatchObject({ loading: false, sync: "connecting" });
});

test("lost streams wait longer and longer, until something arrives; a stopped one stays stopped", async () => {
  const { clock, cloud, subscriber } = follow();
  await subscriber.start();
  const secondsToReconnect = async () => {
    const start = clock.now();
    cloud.send({ event: "connection", connected: false, retry: "backoff" });
    while (cloud.openStreams().length === 0) await clock.advance(3000);
    return (clock.now() - start) / 1000;
  };
  for (const seconds of [3, 6, 12, 24, 48, 60]) expect(await secondsToReconnect()).toBe(seconds);
  cloud.send({ event: "signals", data: {} });
  expect(await secondsToReconnect()).toBe(3);

  cloud.send({ event: "connection", connected: false, retry: "stop" });
  await subscriber.refreshTask();
  await clock.advance(600_000);
  expect(cloud.openStreams()).toEqual([]);
});

test("the end of a task closes the stream, and a new run opens it again", async () => {
  const { clock, cloud, states, subscriber } = follow();
  await subscriber.start();
  cloud.change("t", { status: "ready" });
  cloud.send({ event: "trace", data: traceEntry(3, "status", { text: "ready" }) });
  await clock.advance(150);
  await subscriber.refreshTask();
  expect([states.at(-1)?.task?.status, cloud.openStreams(), cloud.asked("signals").length]).toEqual(["ready", [], 1]);
  cloud.change("t", { status: "running" });
  await subscriber.refreshTask();
  expect(cloud.openStreams()).toMatchObject([{ after: 3 }]);
});

test("disposed during a read, it says and opens nothing more", async () => {
  const { clock, cloud, states, subscriber } = follow();
  cloud.replies["trace"] = () => {
    subscriber.dispose();
    states.length = 0;
    return { entries: entries(1) };
  };
  await subscriber.start();
  expect([states, cloud.openStreams(), clock.pending]).toEqual([[], [], 0]);
});
