import { expect, test } from "vitest";
import { perimeterSegments } from "./perimeter";

const PATH = { width: 600, height: 100, length: 1_400 };

test.each([
  [0, 0],
  [25, 350],
  [100, 1_400],
  [140, 1_400],
])("%d percent are a line of %d", (percent, length) => {
  const { segments, startOffset } = perimeterSegments(PATH, percent);
  const start = PATH.length - startOffset;
  expect(segments.at(-1)?.to ?? start).toBeCloseTo(start + length);
  // No gaps.
  for (const [index, { to }] of segments.entries()) expect(segments[index + 1]?.from ?? to).toBeCloseTo(to);
});

test("a line fades in where it begins; a full one closes in its first colour", () => {
  const part = perimeterSegments(PATH, 50).segments;
  expect([part[0]?.opacities[0], part.at(-1)?.opacities[1]]).toEqual([0, 1]);
  const full = perimeterSegments(PATH, 100).segments;
  expect([full[0]?.opacities[0], full.at(-1)?.colours[1]]).toEqual([1, full[0]?.colours[0]]);
});
