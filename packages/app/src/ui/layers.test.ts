import { expect, test } from "vitest";
import { nextListIndex } from "./List";
import { focusReturnTarget, nextFocusIndex, placeInWindow } from "./layers";
import { nextTabIndex } from "./Tabs";
import { tooltipPosition } from "./tooltips";

test("the next focus wraps at both ends and enters from outside", () => {
  const cases: [count: number, current: number, backwards: boolean, expected: number | undefined][] = [
    [0, -1, false, undefined],
    [3, -1, false, 0],
    [3, -1, true, 2],
    [3, 7, false, 0],
    [3, 2, false, 0],
    [3, 0, true, 2],
    [3, 1, false, 2],
  ];
  for (const [count, current, backwards, expected] of cases) {
    expect(nextFocusIndex(count, current, backwards)).toBe(expected);
  }
});

test("focus returns to where it was, else to the trigger, as long as they exist", () => {
  const [here, gone] = [{ isConnected: true }, { isConnected: false }];
  const before = { isConnected: true };
  expect(focusReturnTarget(here, before)).toBe(before);
  expect(focusReturnTarget(here, gone)).toBe(here);
  expect(focusReturnTarget(undefined, gone)).toBeUndefined();
});

test("a layer takes the side with room and never leaves the window", () => {
  const viewport = { width: 1000, height: 600 };
  const layer = { width: 200, height: 100 };
  const at = (left: number, top: number) => ({ left, top, width: 40, height: 20 });
  expect(placeInWindow({ anchor: at(100, 100), layer, viewport })).toEqual({ left: 100, top: 124, side: "below" });
  expect(placeInWindow({ anchor: at(900, 560), layer, viewport })).toEqual({ left: 792, top: 456, side: "above" });
  expect(placeInWindow({ anchor: at(900, 100), layer, viewport, side: "right" })).toMatchObject({ left: 696 });
  const tall = { width: 200, height: 900 };
  expect(placeInWindow({ anchor: at(100, 300), layer: tall, viewport }).top).toBe(8);
});

test("a tooltip stands beside the rail, below the top bar, and never leaves the window", () => {
  const viewport = { width: 500, height: 300 };
  const tip = { width: 100, height: 24 };
  const at = (left: number, top: number) => ({ left, top, width: 36, height: 36 });
  expect(tooltipPosition("side", at(8, 100), tip, viewport)).toEqual({ left: 52, top: 106 });
  expect(tooltipPosition("side", at(400, 290), tip, viewport)).toEqual({ left: 292, top: 268 });
  expect(tooltipPosition("below", at(8, 2), tip, viewport)).toEqual({ left: 8, top: 46 });
  expect(tooltipPosition("auto", at(200, 260), tip, viewport)).toEqual({ left: 168, top: 228 });
});

test("keys lead through lists and tabs", () => {
  expect(nextListIndex("Home", 3, 4)).toBe(0);
  expect(nextListIndex("ArrowDown", 3, 4)).toBe(0);
  expect(nextListIndex("ArrowUp", 0, 4)).toBe(3);
  expect(nextListIndex("End", 0, 0)).toBeUndefined();
  expect(nextListIndex("a", 0, 4)).toBeUndefined();
  expect(nextTabIndex("ArrowLeft", 0, 3)).toBe(2);
  expect(nextTabIndex("ArrowRight", 0, 3, true)).toBeUndefined();
  expect(nextTabIndex("ArrowDown", 2, 3, true)).toBe(0);
});
