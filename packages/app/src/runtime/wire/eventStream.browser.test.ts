import { expect, onTestFinished, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testEngine, testStream } from "../../../test/engine";
import { openGlobalEventStream } from "./eventStream";

const EVENTS = 200;

test.each([
  ["long", 3000],
  ["short", 60],
])("%s events that have piled up don't keep the page from other work", async (_name, chars) => {
  const stream = testStream();
  const engine = testEngine([{ get: "/global/event", stream }], testClock());
  let taken = 0;
  const other = new MessageChannel();
  const takenBeforeOtherWork = new Promise<number>((resolve) => {
    other.port1.onmessage = () => resolve(taken);
  });
  const opened = openGlobalEventStream(engine, {
    onEvent() {
      if (taken === 0) other.port2.postMessage(0);
      taken += 1;
      const end = performance.now() + 1;
      while (performance.now() < end);
    },
  });
  onTestFinished(opened.close);
  await expect.poll(() => stream.connections).toBe(1);
  const event = { payload: { type: "shell.output", properties: { delta: "潮".repeat(chars) } } };
  stream.send(`data: ${JSON.stringify(event)}\n\n`.repeat(EVENTS));
  expect(await takenBeforeOtherWork).toBeLessThan(EVENTS);
  await expect.poll(() => taken).toBe(EVENTS);
});

test("the pieces of a long text that have piled up are handed on together, not one by one", async () => {
  const stream = testStream();
  let taken = 0;
  let handedOn = 0;
  let isOpen = false;
  const opened = openGlobalEventStream(testEngine([{ get: "/global/event", stream }], testClock()), {
    onEvent() {
      taken += 1;
      if (isOpen) return;
      isOpen = true;
      queueMicrotask(() => {
        isOpen = false;
        handedOn += 1;
      });
    },
  });
  onTestFinished(opened.close);
  await expect.poll(() => stream.connections).toBe(1);
  const event = { payload: { type: "message.part.updated", properties: { part: { text: "tide ".repeat(2000) } } } };
  stream.send(`data: ${JSON.stringify(event)}\n\n`.repeat(EVENTS));
  await expect.poll(() => taken).toBe(EVENTS);
  expect(handedOn).toBeLessThan(EVENTS / 4);
});

test("an answer in many small pieces doesn't fall behind", async () => {
  const stream = testStream();
  let taken = 0;
  const opened = openGlobalEventStream(testEngine([{ get: "/global/event", stream }], testClock()), {
    onEvent() {
      taken += 1;
    },
  });
  onTestFinished(opened.close);
  await expect.poll(() => stream.connections).toBe(1);
  const sent = performance.now();
  for (let count = 0; count < EVENTS; count += 1) stream.send({ payload: { type: "message.part.updated" } });
  await expect.poll(() => taken).toBe(EVENTS);
  expect(performance.now() - sent).toBeLessThan(2500); // it would take 5 s if the stream paused after each piece
});
