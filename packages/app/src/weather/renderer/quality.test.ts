/*
 * Drives the quality controller with made-up clock times, so a minute of frames needs no real
 * waiting, and checks the render size as a plain function. A helper feeds frames at a fixed
 * interval and CPU time and collects the changes of level, in whole seconds from its own start.
 * The controller keeps its state between calls, so the times within a test must go on rising.
 */
import { expect, test } from "vitest";
import { computeWeatherRenderSize, createWeatherQualityController } from "./quality";

/** Draws frames for a while. Answers each change of quality with its time in seconds. */
function run(
  controller: ReturnType<typeof createWeatherQualityController>,
  from: number,
  seconds: number,
  { work = 0.5, interval = 20 } = {},
) {
  const changes: string[] = [];
  for (let time = from; time < from + seconds * 1000; time += interval) {
    const level = controller.sample(time, work, interval);
    if (level) changes.push(`${level} after ${Math.round((time - from) / 1000)}`);
  }
  return changes;
}

test("steps down after two bad windows, at most every ten seconds, and up after half a minute of ease", () => {
  const controller = createWeatherQualityController();
  expect(run(controller, 0, 60, { work: 9 })).toEqual(["balanced after 10", "compact after 20"]);
  // A step up takes six easy windows of 5,020 ms each. The first 220 ms still finish a window of
  // heavy frames, which is why 62 seconds are needed for two steps.
  expect(run(controller, 60_000, 62)).toEqual(["balanced after 30", "full after 60"]);
});

test("judges only steady frames", () => {
  const controller = createWeatherQualityController();
  // Nine seconds hold one full window and part of a second, so two bad windows would add up only
  // if the count survived the gap between the runs.
  run(controller, 0, 9, { work: 9 });
  controller.exclude(9_000, 600);
  expect(run(controller, 9_000, 9, { work: 9 })).toEqual([]);
  // Something else held the machine up for more than a second.
  controller.sample(18_100, 9, 1_200);
  expect(run(controller, 18_200, 9, { work: 9 })).toEqual([]);
  // Thirty frames are the fewest to judge by, however long they take.
  controller.exclude(30_000);
  expect(run(controller, 30_000, 14, { work: 900, interval: 500 })).toEqual([]);
});

test("a slow GPU counts when there are enough figures", () => {
  const judge = (times: number) => {
    const controller = createWeatherQualityController();
    const changes: string[] = [];
    for (let time = 0; time < 11_000; time += 16) {
      const level = controller.sample(time, 0.5, 16);
      if (level) changes.push(level);
      // Seven figures in a window are one short of the eight needed. With 20, the 8 ms count and
      // exceed 0.27 × 16 = 4.32 ms.
      if (time % 5_000 < times * 16) controller.recordGPU(time, 8);
    }
    return changes;
  };
  expect(judge(7)).toEqual([]);
  expect(judge(20)).toEqual(["balanced"]);
});

test.each([
  [[1440, 900, 2, 8192, "full"], { width: 2880, height: 1800, scale: 2 }],
  [[1440, 900, 2, 8192, "compact"], { width: 2448, height: 1530, scale: 1.7 }],
  [[1440, 900, 3, 8192, "balanced"], { scale: 2 }],
  [[10_000, 900, 1, 8192, "full"], { width: 8192, scale: 0.8192 }],
  [[0, Number.NaN, -1, 0, "full"], { width: 1, height: 1, scale: 1 }],
] as const)("renders %j", ([width, height, dpr, limit, quality], size) => {
  expect(computeWeatherRenderSize(width, height, dpr, limit, quality)).toMatchObject(size);
});
