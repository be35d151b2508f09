import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createOrbitAnimator, createSheenClock, SHEEN_GRADIENT_STOPS, sheenFrame } from "./orbitMotion";
import { calibrateRingCarrier, RING_CARRIER, RING_PERSPECTIVE } from "./ringCarrier";
import { BRAND_RING_GEOMETRY, TAU } from "./ringGeometry";
import { RING_PATHS } from "./ringPaths";
import { drawStillMark } from "./stillMark";

test("the ring's outline gives the ellipse and the widths that the mark is drawn with", () => {
  const round = (values: readonly number[], digits = 3) => values.map((value) => Number(value.toFixed(digits)));
  expect(round(RING_CARRIER.projectedCenter)).toEqual([543.546, 509.093]);
  expect(round(RING_CARRIER.projectedBasis)).toEqual([412.266, -84.695, -59.48, 225.894]);
  expect(round([RING_CARRIER.major, RING_CARRIER.minor], 2)).toEqual([448.14, 367.42]);
  expect(RING_CARRIER.residual.radialRms).toBeLessThan(0.004);
  const { openingStart, openingEnd, gapAngle, nearWidth, farWidth } = RING_PERSPECTIVE;
  expect(round([openingStart, openingEnd, gapAngle], 5)).toEqual([0.53771, 5.63008, 1.19081]);
  expect(round([nearWidth, farWidth])).toEqual([81.424, 26.844]);
  expect(RING_PERSPECTIVE).toMatchObject({ sourceSamples: 227, nearSamples: 47, farSamples: 74 });
  expect(round(RING_PATHS.widthProbes.filter((_, index) => index % 6 === 0).map(({ width }) => width))).toEqual([
    81.424, 54.134, 26.844, 54.134,
  ]);
});

test("a ribbon that is no ellipse is refused", () => {
  const at = (x: number, y: number) => ({ inner: [x, y] as const, outer: [x, y] as const });
  expect(() => calibrateRingCarrier([])).toThrow("requires a nonempty ribbon");
  expect(() => calibrateRingCarrier([at(1, 0), at(2, 0), at(3, 0)])).toThrow("singular");
  const hyperbola = [-2, -1.5, -1, 1, 1.5, 2].flatMap((x) => [at(x, 1 / x), at(x, 1 / x + 0.01 * x)]);
  expect(() => calibrateRingCarrier(hyperbola)).toThrow("must be an ellipse");
});

test("the ring fades in, turns, winds back to the nearest rest and fades out", () => {
  const orbit = createOrbitAnimator();
  orbit.setActive(true);
  expect(orbit.advance(90)).toMatchObject({ state: "entering", material: 0.75 });
  expect(orbit.setActive(false)).toMatchObject({ state: "leaving", material: 0.75 });
  expect(orbit.advance(60)).toMatchObject({ state: "leaving", material: 0.25 });
  orbit.setActive(true);
  expect(orbit.advance(90)).toMatchObject({ state: "orbiting", material: 1 });

  orbit.reset();
  orbit.setActive(true);
  expect(orbit.advance(200).pose.spin).toBeCloseTo((80 / 6000) * TAU);
  orbit.advance(0.7 * 6000 - 80);
  orbit.setActive(false);
  const halfway = orbit.advance(120);
  expect(halfway.state).toBe("returning");
  expect(halfway.pose.spin).toBeCloseTo(0.85 * TAU);
  // Busy again: it goes on from where it stands.
  expect(orbit.setActive(true)).toMatchObject({ state: "orbiting", pose: halfway.pose });
  orbit.setActive(false);
  expect(orbit.advance(240)).toMatchObject({ state: "leaving", material: 1 });
  expect(orbit.advance(500).state).toBe("idle");
  expect(orbit.running).toBe(false);
  for (const elapsed of [-1, Number.NaN]) expect(() => orbit.advance(elapsed)).toThrow(RangeError);
});

test("the sheen crosses the ribbon once a period and keeps its place while it fades", () => {
  expect(sheenFrame(0)).toEqual({ x: -512, opacity: 0 });
  expect(sheenFrame(930)).toEqual({ x: 512, opacity: 0.68 });
  expect(sheenFrame(2000).opacity).toBe(0);
  const sheen = createSheenClock();
  expect(sheen.advance(930, "orbiting")).toEqual({ x: 512, opacity: 0.68 });
  const fading = sheen.advance(60, "returning");
  expect(fading).toEqual({ x: 512, opacity: 0.34 });
  expect(sheen.advance(60, "returning").opacity).toBe(0);
  expect(SHEEN_GRADIENT_STOPS.map(({ opacity }) => Number(opacity.toFixed(4))).slice(5, 9)).toEqual([
    0.321, 0.5953, 0.8774, 1,
  ]);
});

test("the still picture is drawn from the same outlines as the moving one", () => {
  const picture = (name: string) => readFileSync(join(import.meta.dirname, name), "utf8");
  expect(picture("mark-glyph.svg")).toBe(drawStillMark(picture("ring-material.svg"), picture("mark-star.svg")));
  expect(Object.isFrozen(BRAND_RING_GEOMETRY.samples)).toBe(true);
});
