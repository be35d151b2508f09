import { expect, test } from "vitest";
import { buildMonthActivity } from "./monthActivity";

const noon = (date: string) => new Date(`${date}T12:00`).getTime();
const session = (date: string, additions: number) => ({
  time: { created: 0, updated: noon(date) },
  summary: { files: 1, additions, deletions: 0 },
});

test.each([
  ["2027-02-10", 0, 4, "2027-02-01", "2027-02-28"],
  ["2026-03-31", 0, 6, "2026-02-23", "2026-04-05"],
  ["2026-01-31", -1, 5, "2025-12-01", "2026-01-04"],
])("the month of %s, moved by %i, fills %i weeks", (today, offset, count, first, last) => {
  const { weeks } = buildMonthActivity([], noon(today), offset);
  expect([weeks.length, weeks[0]?.[0]?.date, weeks.at(-1)?.at(-1)?.date]).toEqual([count, first, last]);
});

test("days are ranked by their changed lines; the month before counts nowhere", () => {
  const sessions = [0, 10, 20, 30, 40].map((lines, at) => session(`2026-03-0${at + 1}`, lines));
  const { weeks, totals } = buildMonthActivity([session("2026-02-28", 99), ...sessions], noon("2026-03-06"));
  const days = weeks.flat().slice(5, 13);
  expect(days.map(({ level }) => level)).toEqual([0, 1, 1, 1, 2, 3, 0, 0]);
  expect(days.slice(-2)).toMatchObject([{ isToday: true, isFuture: false }, { isFuture: true }]);
  expect(totals).toEqual({ sessions: 5, additions: 100, deletions: 0, activeDays: 5 });
});
