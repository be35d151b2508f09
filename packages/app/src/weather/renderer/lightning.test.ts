import { expect, test } from "vitest";
import { lightningEventAt, lightningEventStart } from "./lightning";

const SEED = 32957;

test("flashes come one at a time, each in its own stretch of time", () => {
  const flashes: number[] = [];
  let last: number | undefined;
  for (let time = 0; time < 300_000; time += 20) {
    const index = lightningEventAt(time, SEED)?.eventIndex;
    if (index !== undefined && index !== last) flashes.push(index);
    last = index;
  }
  expect(flashes).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12].slice(0, flashes.length));
  expect(flashes.length).toBeGreaterThanOrEqual(12);
  expect(lightningEventStart(0, SEED)).toBeGreaterThanOrEqual(18.75);
  expect(lightningEventStart(0, SEED)).toBeLessThanOrEqual(26.25);
});

test.each([
  [0.081, 0.72, 0.02],
  [0.2, 0.36, 0.02],
  [0.5, 0.06, 0.01],
  [0.999, 0, 0.01],
])("%d s after its start a flash has the opacity %d", (age, opacity, tolerance) => {
  const event = lightningEventAt((lightningEventStart(3, SEED) + age) * 1000, SEED);
  expect(Math.abs((event?.opacity ?? -1) - opacity)).toBeLessThan(tolerance);
});

test("an invalid time has no flash", () => {
  expect(lightningEventAt(-1, SEED)).toBeUndefined();
  expect(lightningEventAt(Number.NaN, SEED)).toBeUndefined();
});
