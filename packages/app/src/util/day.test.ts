import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { testClock } from "../../test/clock";
import {
  createLocalCalendarDayStore,
  dayLevels,
  isNightAt,
  localDayKey,
  localDaysAgo,
  partOfDay,
  zonedNow,
} from "./day";

// A zone whose clock changes: 2026-03-29 has 23 hours, 2026-10-25 has 25.
const zone = process.env["TZ"];
beforeAll(() => vi.stubEnv("TZ", "Europe/Berlin"));
afterAll(() => {
  vi.unstubAllEnvs();
  if (zone === undefined) delete process.env["TZ"];
});

const at = (text: string) => new Date(text);

test("days are counted by the calendar, not by hours", () => {
  expect(localDayKey(at("2026-03-29T23:59"))).toBe("2026-03-29");
  expect(localDaysAgo(at("2026-03-28T23:59"), at("2026-03-29T00:01"))).toBe(1);
  expect(localDaysAgo(at("2026-03-28T00:00"), at("2026-03-30T00:00"))).toBe(2);
  expect(localDaysAgo(at("2026-10-24T12:00"), at("2026-10-26T00:30"))).toBe(2);
});

test("the day moves on at midnight while the page is visible, else as soon as it is seen again", async () => {
  const clock = testClock(at("2026-10-25T00:00").getTime());
  const handlers = new Map<string, () => void>();
  let isVisible = true;
  const store = createLocalCalendarDayStore({
    timers: clock,
    visible: () => isVisible,
    on(event, handler) {
      handlers.set(event, handler);
      return () => handlers.delete(event);
    },
  });
  const days: string[] = [];
  const stop = store.subscribe(() => days.push(localDayKey(store.getSnapshot())));
  await clock.advance(24 * 3_600_000);
  expect(days).toEqual([]);
  await clock.advance(3_600_000);
  expect(days).toEqual(["2026-10-26"]);
  isVisible = false;
  handlers.get("visibilitychange")?.();
  await clock.advance(48 * 3_600_000);
  expect(days).toHaveLength(1);
  isVisible = true;
  handlers.get("visibilitychange")?.();
  expect(days).toEqual(["2026-10-26", "2026-10-28"]);
  stop();
  expect([clock.pending, handlers.size]).toEqual([0, 0]);
});

test("another zone's clock, unless it can't be shown here", () => {
  const time = new Date("2026-03-29T00:30:00Z");
  expect(zonedNow(time, "Asia/Shanghai").getHours()).toBe(8);
  expect(zonedNow(time, "Nowhere/Else")).toBe(time);
  expect(zonedNow(time)).toBe(time);
  // There it is 02:30, an hour that this night doesn't have here.
  expect(zonedNow(time, "Africa/Cairo")).toBe(time);
});

test.each([
  ["05:59", true, "dawn"],
  ["06:50", false, "dawn"],
  ["06:51", false, "day"],
  ["17:40", false, "dusk"],
  ["18:29", false, "dusk"],
  ["18:30", true, "dusk"],
  ["19:21", true, "night"],
  ["05:09", true, "night"],
])("at %s it is night: %s, %s", (time, night, part) => {
  const clock = at(`2026-06-01T${time}`);
  expect(isNightAt(clock)).toBe(night);
  expect(partOfDay(clock)).toBe(part);
});

test.each([
  ["02:00", true, "night"],
  ["12:00", false, "day"],
  ["23:30", false, "dusk"],
  ["00:30", true, "dusk"],
])("where the sun sets after midnight, at %s it is night: %s, %s", (time, night, part) => {
  const clock = at(`2026-06-21T${time}`);
  expect(isNightAt(clock, "02:55", "00:04")).toBe(night);
  expect(partOfDay(clock, "02:55", "00:04")).toBe(part);
});

test("levels follow the quarters of the active days", () => {
  const level = dayLevels([40, 0, 10, 30, 20]);
  expect([0, 10, 20, 30, 40].map(level)).toEqual([0, 1, 1, 2, 3]);
  expect([0, 5].map(dayLevels([5]))).toEqual([0, 1]);
  expect(dayLevels([])(5)).toBe(0);
});
