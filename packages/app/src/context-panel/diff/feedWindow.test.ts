import { expect, test } from "vitest";
import { computeFeedWindow, followActiveFeedWindow, initialFeedWindow } from "./feedWindow";

const scroll = (total: number, scrollTop: number, viewportHeight = 440) =>
  computeFeedWindow({ total, scrollTop, viewportHeight, heightAt: () => 220 });

test.each<[string, object, object]>([
  ["30 sections stand all", scroll(30, 0), { start: 0, end: 30 }],
  ["31 don't", scroll(31, 0), { start: 0, end: 6 }],
  ["some stand on both sides of the shown ones", scroll(200, 220 * 50), { start: 46, end: 56 }],
  ["past the end stand the last ones", scroll(200, 220 * 500), { start: 180, end: 200 }],
  ["a high screen shows twenty at most", scroll(200, 220 * 50, 220 * 40), { start: 50, end: 70 }],
  ["a selected file is among the first ones", initialFeedWindow(200, 100), { start: 94, end: 114 }],
  ["no selected file", initialFeedWindow(200, -1), { start: 0, end: 20 }],
  [
    "a file outside moves the window",
    followActiveFeedWindow({ start: 0, end: 20 }, { total: 200, activeIndex: 199 }),
    { start: 180, end: 200 },
  ],
  [
    "a file inside doesn't",
    followActiveFeedWindow({ start: 40, end: 60 }, { total: 200, activeIndex: 59 }),
    { start: 40, end: 60 },
  ],
  [
    "many files after one",
    followActiveFeedWindow({ start: 0, end: 1 }, { total: 200, activeIndex: 0 }),
    { start: 0, end: 20 },
  ],
  [
    "most files are gone",
    followActiveFeedWindow({ start: 150, end: 170 }, { total: 40, activeIndex: 39 }),
    { start: 20, end: 40 },
  ],
])("%s", (_, window, expected) => expect(window).toEqual(expected));
