import { expect, test } from "vitest";
import { growWindowNewer, growWindowOlder, initialWindow, reconcileWindow, windowAround } from "./virtualWindow";

const ids = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `row${from + index}`);

test("the window moves with the reader and never grows beyond its limit", () => {
  const first = initialWindow(500);
  expect(first).toEqual({ start: 470, end: 500 });
  expect(growWindowOlder(first, 500)).toEqual({ start: 440, end: 500 });
  expect(growWindowOlder({ start: 400, end: 500 }, 500)).toEqual({ start: 370, end: 470 });
  expect(growWindowNewer({ start: 370, end: 470 }, 500)).toEqual({ start: 400, end: 500 });
  expect(windowAround(first, 500, 10)).toEqual({ start: 0, end: 30 });
  expect(windowAround(first, 500, 480)).toEqual(first);
});

test("older rows that come in above leave the same rows in the window", () => {
  const window = { start: 10, end: 70 };
  expect(reconcileWindow(window, ids(100, 200), ids(0, 200), false)).toEqual({ start: 110, end: 170 });
});

test("at the end, new rows join the window", () => {
  expect(reconcileWindow({ start: 40, end: 100 }, ids(0, 100), ids(0, 101), true)).toEqual({ start: 40, end: 101 });
});

test("when none of its rows is left there is no answer", () => {
  expect(reconcileWindow({ start: 0, end: 10 }, ids(0, 10), ids(50, 90), false)).toBeUndefined();
});
