import { expect, test } from "vitest";
import { createReadingPositionMemory, createRowHeightIndex, pickViewportAnchor } from "./geometry";

test("heights add up, with an estimate for rows that nobody has measured", () => {
  const index = createRowHeightIndex();
  index.rebuild(["a", "b", "c"], new Map([["a", 100]]), 96, 14);
  expect(index.rangeHeight(0, 3)).toBe(334);
  expect(index.rangeHeight(2, 1)).toBe(0);
  expect(index.rangeHeight(-5, 99)).toBe(334);
  expect(index.update("b", 50)).toBe(true);
  expect(index.update("b", 50)).toBe(false);
  expect(index.rangeHeight(1, 3)).toBe(50 + 96 + 28);
  expect(index.update("c", Number.NaN)).toBe(true);
  expect(index.rangeHeight(2, 3)).toBe(14);
});

test("the positions used last are remembered", () => {
  const memory = createReadingPositionMemory(2);
  for (const key of ["a", "b"]) memory.set(key, { kind: "bottom" });
  memory.get("a");
  memory.set("c", { kind: "bottom" });
  expect(["a", "b", "c"].map((key) => memory.get(key)?.kind)).toEqual(["bottom", undefined, "bottom"]);
});

test("the reader looks at the first row that begins in view", () => {
  const rows = [0, 100, 200, 300];
  const pick = (top: number, bottom: number) =>
    pickViewportAnchor(rows, { top, bottom }, (row) => ({ top: row, bottom: row + 100 }));
  expect(pick(150, 350).anchor?.row).toBe(200);
  expect(pick(110, 190).anchor?.row).toBe(100);
  expect(pick(1000, 1200)).toMatchObject({ anchor: { row: 0 }, hasVisibleMessage: false });
});
