import { expect, test } from "vitest";
import { seededFraction } from "./seededFraction";
import { tallyStrokes } from "./TallyMarks";

test("a text always gives the same fraction", () => {
  const empty = Math.sin(1) * 43758.5453;
  expect(seededFraction("")).toBe(empty - Math.floor(empty));
  expect(seededFraction("harbor-map")).toBe(seededFraction("harbor-map"));
  expect(seededFraction("harbor-map")).not.toBe(seededFraction("tidewatch"));
});

test("tally marks stand in groups of five", () => {
  expect(tallyStrokes(0, 0)).toEqual({ strokes: [], width: 0 });
  expect(tallyStrokes(2, 5).width).toBe(38);
  const { strokes, width } = tallyStrokes(6, 7);
  expect(width).toBe(74);
  expect(strokes.filter(({ lit }) => lit)).toHaveLength(6);
  expect(strokes.map(({ path }) => path).slice(1, 6)).toEqual([
    "M13 3.6l-0.8 16.8",
    "M22 3.6l-1.1 16.8",
    "M31 3.6l-1.4 16.8",
    "M1 19.8C11 13 23 8.5 34 3.8",
    "M56 3.6l-0.6 16.8",
  ]);
});
