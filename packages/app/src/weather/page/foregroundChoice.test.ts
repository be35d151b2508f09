import { expect, test } from "vitest";
import { chooseAdaptiveForeground } from "./foregroundChoice";

const WHITE = [1, 1, 1];
const BLACK = [0, 0, 0];
// A relative luminance of 0.18.
const GREY = Array<number>(3).fill(1.055 * 0.18 ** (1 / 2.4) - 0.055);
const light = { ink: "light", alpha: 1, minimumContrast: 4.5, meetsContrast: true } as const;

test.each([
  [
    "a white ground",
    [WHITE],
    "primary",
    undefined,
    { ink: "dark", alpha: 1, minimumContrast: 21, meetsContrast: true },
  ],
  ["a black ground", [BLACK], "primary", undefined, { ink: "light", minimumContrast: 21 }],
  ["both at once", [WHITE, BLACK], "primary", undefined, { ink: "light", minimumContrast: 1, meetsContrast: false }],
  ["a middle grey", [GREY], "primary", undefined, { ink: "dark" }],
  ["a middle grey under light ink", [GREY], "primary", light, { ink: "light" }],
  ["white under light ink", [WHITE], "primary", light, { ink: "dark" }],
  [
    "nothing known",
    [
      [2, 0, 0],
      [Number.NaN, 0, 0],
    ],
    "secondary",
    undefined,
    { ink: "light", minimumContrast: 0 },
  ],
  ["a faded text on black", [BLACK], "secondary", undefined, { ink: "light", alpha: 0.78 }],
] as const)("%s", (_name, samples, role, previous, choice) => {
  expect(chooseAdaptiveForeground(samples, role, previous)).toMatchObject(choice);
});

test("fades a secondary text only as far as it stays readable", () => {
  expect(chooseAdaptiveForeground([BLACK], "secondary").minimumContrast).toBeCloseTo(12.41, 2);
  expect(chooseAdaptiveForeground([WHITE], "secondary").minimumContrast).toBeCloseTo(11.708, 2);
  const { alpha, minimumContrast } = chooseAdaptiveForeground([[0.4, 0.4, 0.4]], "secondary");
  expect(alpha).toBeGreaterThan(0.78);
  expect(alpha).toBeLessThan(1);
  expect(minimumContrast).toBeGreaterThanOrEqual(4.7);
  expect(minimumContrast).toBeLessThan(4.72);
});
