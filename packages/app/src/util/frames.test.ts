import { expect, test } from "vitest";
import { testClock } from "../../test/clock";
import { createFrameCoalescer, getFrameScheduler, runForFrames } from "./frames";

test("many requests run once; a request during the run asks for the next frame", async () => {
  const clock = testClock();
  let runs = 0;
  const coalescer = createFrameCoalescer(() => {
    runs += 1;
    if (runs === 1) coalescer.request();
  }, getFrameScheduler(clock));
  coalescer.request();
  coalescer.request();
  expect(runs).toBe(0);
  await clock.advance(0);
  expect(runs).toBe(2);
  coalescer.request();
  coalescer.dispose();
  coalescer.request();
  await clock.advance(1);
  expect([runs, clock.pending]).toEqual([2, 0]);
});

test("a step runs in so many frames, or until it is stopped", async () => {
  const clock = testClock();
  const frames: number[] = [];
  runForFrames(3, (frame) => frames.push(frame), getFrameScheduler(clock));
  const stop = runForFrames(9, (frame) => frame === 1 && stop(), getFrameScheduler(clock));
  await clock.advance(1);
  expect([frames, clock.pending]).toEqual([[0, 1, 2], 0]);
});
