import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import {
  createFrameWorkScheduler,
  createPublishThrottle,
  MARKDOWN_RICH_CHARS_PER_FRAME,
  markdownRichStreamingTailIntervalMs,
} from "./scheduler";

test("what is visible goes first, the oldest has its turn after three, and all share a frame's characters", () => {
  const frames: (() => void)[] = [];
  const scheduler = createFrameWorkScheduler({ request: (run) => frames.push(run), cancel: () => frames.pop() });
  const done: string[] = [];
  const work = (name: string, share: number) => (chars: number) => {
    done.push(`${name} ${chars}`);
    if (name === "b") throw new Error("broken");
    return MARKDOWN_RICH_CHARS_PER_FRAME * share;
  };
  expect([scheduler.runNow(work("now", 1)), scheduler.runNow(work("later", 1))]).toEqual([true, false]);
  scheduler.enqueue(work("old", 1), () => false);
  for (const name of ["a", "b", "c", "d"]) scheduler.enqueue(work(name, 0.5));
  const cancel = scheduler.enqueue(work("never", 1));
  cancel();
  for (let frame = frames.shift(); frame; frame = frames.shift()) {
    done.push("frame");
    try {
      frame();
    } catch {
      // The page reports the error; the other tasks go on.
    }
  }
  expect(done).toEqual("now 16384,frame,frame,a 16384,b 8192,frame,c 16384,old 8192,frame,d 16384".split(","));
  scheduler.enqueue(work("only", 1))();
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
