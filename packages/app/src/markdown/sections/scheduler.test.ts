import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { createFrameWorkScheduler, createPublishThrottle, markdownRichStreamingTailIntervalMs } from "./scheduler";

test("what is visible goes first, but the oldest has its turn after three", () => {
  const frames: (() => void)[] = [];
  const scheduler = createFrameWorkScheduler({ request: (run) => frames.push(run), cancel: () => frames.pop() });
  const done: string[] = [];
  const add = (name: string, visible: boolean) =>
    scheduler.enqueue(
      () => {
        done.push(name);
        if (name === "b") throw new Error("broken");
      },
      () => visible,
    );
  add("old", false);
  for (const name of ["a", "b", "c", "d"]) add(name, true);
  const cancel = add("never", true);
  cancel();
  for (let frame = frames.shift(); frame; frame = frames.shift()) {
    try {
      frame();
    } catch {
      // The page reports it; the others go on.
    }
  }
  expect(done).toEqual(["a", "b", "c", "old", "d"]);
  add("only", true)();
  expect(frames).toEqual([]);
});

test("a long tail is published at most once in 64 ms, and its end always", async () => {
  const clock = testClock();
  const shown: number[] = [];
  const throttle = createPublishThrottle<number>({
    intervalMs: 64,
    publish: (value) => shown.push(value),
    timers: clock,
  });
  for (const value of [0, 10, 20, 30]) {
    throttle.push(value);
    await clock.advance(10);
  }
  await clock.advance(100);
  expect(shown).toEqual([0, 30]);
  throttle.flush();
  throttle.push(1);
  throttle.push(2);
  throttle.flush();
  expect(shown).toEqual([0, 30, 1, 2]);
  expect([24_576, 24_577].map(markdownRichStreamingTailIntervalMs)).toEqual([0, 64]);
});
