import { expect, it } from "vitest";
import { testStorage } from "../../test/storage";
import { localDayKey, localDayStart } from "../util/day";
import {
  PROJECT_USAGE_KEY as KEY,
  PROJECT_USAGE_LIMIT,
  readProjectUsage,
  recordProjectActivation,
} from "./projectUsage";

const now = new Date(2026, 2, 31, 15).getTime();
const day = (daysAgo: number) => localDayKey(localDayStart(now, -daysAgo));

it("counts days, not activations, within the last 30 calendar days", () => {
  const storage = testStorage();
  for (let daysAgo = 60; daysAgo >= 0; daysAgo--) {
    const time = localDayStart(now, -daysAgo) + 1000;
    recordProjectActivation(storage, "/a", time);
    recordProjectActivation(storage, "/a", time + 1000);
  }
  const usage = readProjectUsage(storage, now).get("/a");
  expect([usage?.days.length, usage?.days[0], usage?.days.at(-1)]).toEqual([30, day(29), day(0)]);
  expect(usage?.last).toBe(localDayStart(now) + 2000);
});

it("skips what is malformed or lies in the future, and keeps the rest", () => {
  const entries = [
    ["/a", { days: [day(1), "2026-02-30", "2026-13-01", day(-1), day(1), 5], last: now }],
    ["/old", { days: [day(40)], last: now - 40 * 86_400_000 }],
    ["/future", { days: [], last: now + 1 }],
    [" ", { days: [], last: now }],
    ["/b", null],
    "x",
  ];
  const read = readProjectUsage(testStorage({ [KEY]: { version: 1, entries } }), now);
  expect([...read].map(([key, { days }]) => [key, days])).toEqual([
    ["/a", [day(1)]],
    ["/old", []],
  ]);
  for (const text of ["{", JSON.stringify({ version: 2, entries }), " ".repeat(1_000_001)]) {
    expect(readProjectUsage(testStorage({ [KEY]: text }), now).size).toBe(0);
  }
});

it("drops the project that was opened longest ago, of several the last by name", () => {
  const storage = testStorage();
  for (let index = 0; index < PROJECT_USAGE_LIMIT; index++) recordProjectActivation(storage, `/p${1000 + index}`, now);
  recordProjectActivation(storage, "/new", now + 1);
  const usage = readProjectUsage(storage, now + 1);
  expect([usage.size, usage.has("/new"), usage.has("/p1254"), usage.has("/p1255")]).toEqual([256, true, true, false]);
  for (const [key, time] of [
    ["", now],
    ["x".repeat(2049), now],
    ["/zero", 0],
  ] as const) {
    recordProjectActivation(storage, key, time);
    expect(readProjectUsage(storage, now + 1).has(key)).toBe(false);
  }
});
