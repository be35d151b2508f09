import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { formatRailRelativeTime, recentTimeLabel, relativeTimeLabel } from "./relativeTime";
import { sessionTitleScrollPlan } from "./titleScroll";

const at = (day: number, hour: number, minute = 0) => new Date(2026, 11, day, hour, minute).getTime();

test("a short age names yesterday by the calendar, not by hours", () => {
  speakEnglish();
  const now = at(26, 0, 20);
  const age = (time: number) => formatRailRelativeTime(time, now);
  expect(age(at(26, 0, 5))).toBe("15m");
  expect(age(at(25, 23, 50))).toBe("Yest.");
  expect(age(at(21, 12))).toBe("5d");
  expect(age(at(1, 12))).toBe("12/1");
  expect(age(0)).toBeUndefined();
  expect(formatRailRelativeTime(at(26, 9), at(26, 12))).toBe("3h");
});

test("a long age counts whole units, and never into the future", () => {
  speakEnglish();
  expect(relativeTimeLabel(at(26, 10), at(26, 12, 59))).toBe("2 hours ago");
  expect(relativeTimeLabel(at(27, 10), at(26, 12))).toBe("Just now");
  expect(recentTimeLabel(at(20, 12), at(26, 12))).toBe("6 days ago");
  expect(recentTimeLabel(at(19, 12), at(26, 12))).toBe("12/19");
});

test("only a title that is cut off moves, and it comes back", () => {
  expect(sessionTitleScrollPlan(100, 101)).toBeUndefined();
  const plan = sessionTitleScrollPlan(100, 156);
  expect(plan).toMatchObject({ distance: 56, duration: 5800 });
  expect(plan?.keyframes.map(({ transform }) => transform)).toEqual([
    "translateX(0px)",
    "translateX(0px)",
    "translateX(-56px)",
    "translateX(-56px)",
    "translateX(0px)",
  ]);
  expect(sessionTitleScrollPlan(100, 156, "rtl")?.keyframes[2]?.transform).toBe("translateX(56px)");
});
