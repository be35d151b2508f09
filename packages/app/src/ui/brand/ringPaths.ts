import { normalAt, RING_CARRIER, RING_PERSPECTIVE } from "./ringCarrier";
import {
  add,
  apply,
  BRAND_RING_GEOMETRY,
  dot,
  IDENTITY_POSE,
  invert,
  type Matrix2,
  type OrbitPose,
  onCircle,
  type Point,
  TAU,
  toRadians,
} from "./ringGeometry";

export interface WidthProbe {
  readonly angle: number;
  readonly point: Point;
  readonly normal: Point;
  readonly depth: number;
  readonly width: number;
}

const { center: CENTER, projectionRatio, restTilt } = BRAND_RING_GEOMETRY;
const PROBE_COUNT = 24;
const LOOP_SEGMENTS = 96;

const clamp = (value: number): number => Math.min(1, Math.max(0, value));

const { nearWidth, farWidth, openingStart, openingEnd, capAngle } = RING_PERSPECTIVE;
const DEPTH_AXIS: Point = (() => {
  const { basis } = RING_CARRIER;
  const extent = Math.hypot(basis[1], basis[3]);
  return [basis[1] / extent, basis[3] / extent] as const;
})();

const depthAt = (angle: number): number => dot(DEPTH_AXIS, onCircle(angle));
const carrierPoint = (angle: number): Point =>
  add(RING_CARRIER.projectedCenter, apply(RING_CARRIER.projectedBasis, onCircle(angle)));

function perspectiveWidthAt(angle: number): number {
  const u = clamp((depthAt(angle) + 1) / 2);
  return farWidth + (nearWidth - farWidth) * u ** 3 * (u * (6 * u - 15) + 10);
}

type Curve = (angle: number) => Point;

const offsetCurve =
  (fraction: number, offset: Point = [0, 0]): Curve =>
  (angle) =>
    add(add(carrierPoint(angle), normalAt(RING_CARRIER, angle), perspectiveWidthAt(angle) * fraction), offset);

function pathOf(start: Point, cubics: readonly (readonly Point[])[], digits: number): string {
  const write = ([x, y]: Point): string => `${Number(x.toFixed(digits))} ${Number(y.toFixed(digits))}`;
  return `M${write(start)}${cubics.map((points) => `C${points.map(write).join(" ")}`).join("")}Z`;
}

function loop(curve: Curve, reversed = false): string {
  const step = ((reversed ? -1 : 1) * TAU) / LOOP_SEGMENTS;
  const first = reversed ? TAU : 0;
  const slopeAt = (angle: number): Point => {
    const [x, y] = add(curve(angle + 1e-5), curve(angle - 1e-5), -1);
    return [x / 2e-5, y / 2e-5];
  };
  const cubics = Array.from({ length: LOOP_SEGMENTS }, (_, index) => {
    const from = first + step * index;
    const to = from + step;
    return [add(curve(from), slopeAt(from), step / 3), add(curve(to), slopeAt(to), -step / 3), curve(to)];
  });
  return pathOf(curve(first), cubics, 4);
}

/** Two loops of opposite winding: their middle stays open. */
const band = (outer: number, inner: number, offset?: Point): string =>
  loop(offsetCurve(outer, offset)) + loop(offsetCurve(inner, offset), true);

const WALL_OFFSET: Point = (() => {
  const tilt = toRadians(restTilt);
  const length = BRAND_RING_GEOMETRY.material.sidewallDepth * Math.sqrt(1 - projectionRatio ** 2);
  return [-Math.sin(tilt) * length, Math.cos(tilt) * length] as const;
})();

/** The visible arc of the ribbon on the carrier's unit circle, with pointed ends. */
function buildOpeningBand(): string {
  const [a, b, c, d] = RING_CARRIER.projectedBasis;
  const [v, j, k] = [a * a + c * c, b * b + d * d, a * b + c * d];
  const smallerStretch = Math.sqrt((v + j - Math.hypot(v - j, 2 * k)) / 2);
  const wall = Math.hypot(...apply(invert(RING_CARRIER.projectedBasis), WALL_OFFSET));
  const halfWidth = nearWidth / (2 * smallerStretch) + wall + 0.01;
  const inner = 1 - halfWidth;
  const outer = 1 + halfWidth;
  if (!(inner > 0)) throw new Error("Perspective mask must preserve the central opening");

  const polar = (radius: number, angle: number): Point => [radius * Math.cos(angle), radius * Math.sin(angle)];
  const radial = (point: Point, angle: number, length: number): Point => add(point, onCircle(angle), length);
  const tangential = (point: Point, angle: number, length: number): Point =>
    add(point, [-Math.sin(angle), Math.cos(angle)], length);
  const arc = (radius: number, from: number, to: number): Point[][] => {
    const pieces = Math.ceil(Math.abs(to - from) / (Math.PI / 4));
    const step = (to - from) / pieces;
    const handle = (4 / 3) * Math.tan(step / 4) * radius;
    return Array.from({ length: pieces }, (_, index) => {
      const start = from + step * index;
      const end = start + step;
      return [
        tangential(polar(radius, start), start, handle),
        tangential(polar(radius, end), end, -handle),
        polar(radius, end),
      ];
    });
  };

  const [s, e] = [openingStart, openingEnd];
  const [bodyStart, bodyEnd] = [s + capAngle, e - capAngle];
  const [tip, tail] = [polar(1, s), polar(1, e)];
  const reach = 0.55 * halfWidth;
  const [outerHandle, innerHandle] = [(outer * capAngle) / 3, (inner * capAngle) / 3];
  return pathOf(
    tip,
    [
      [radial(tip, s, reach), tangential(polar(outer, bodyStart), bodyStart, -outerHandle), polar(outer, bodyStart)],
      ...arc(outer, bodyStart, bodyEnd),
      [tangential(polar(outer, bodyEnd), bodyEnd, outerHandle), radial(tail, e, reach), tail],
      [radial(tail, e, -reach), tangential(polar(inner, bodyEnd), bodyEnd, innerHandle), polar(inner, bodyEnd)],
      ...arc(inner, bodyEnd, bodyStart),
      [tangential(polar(inner, bodyStart), bodyStart, -innerHandle), radial(tip, s, -reach), tip],
    ],
    7,
  );
}

/** The part of the picture where the ring is nearer than its centre. */
function projectRingPlane(pose: OrbitPose): string {
  if (![pose.spin, pose.tilt, pose.bank].every(Number.isFinite)) throw new Error("Orbit pose angles must be finite");
  const inclination = Math.acos(projectionRatio) + pose.tilt;
  const turn = toRadians(restTilt) + pose.bank;
  const cosine = Math.cos(inclination);
  if (Math.abs(cosine) < 1e-9) throw new Error("Orbit planar projection must be invertible");

  const { center, inverseBasis, major } = RING_CARRIER;
  const reach = Math.max(
    ...BRAND_RING_GEOMETRY.samples
      .flatMap(({ inner, outer }) => [inner, outer])
      .map((point) => Math.hypot(...apply(inverseBasis, add(point, center, -1)))),
  );
  const half = Math.hypot(Math.hypot(...center) + major * reach, BRAND_RING_GEOMETRY.material.sidewallDepth);
  const low = (value: number): number => Math.floor((value - half) * 1000) / 1000;
  const high = (value: number): number => Math.ceil((value + half) * 1000) / 1000;
  const [left, top, right, bottom] = [low(CENTER[0]), low(CENTER[1]), high(CENTER[0]), high(CENTER[1])];

  const plane: Matrix2 = [Math.cos(turn), Math.sin(turn), -Math.sin(turn) * cosine, Math.cos(turn) * cosine];
  const middle = add(CENTER, apply(plane, center));
  const depthOf = (point: Point): number =>
    (dot(add(point, middle, -1), [-Math.sin(turn), Math.cos(turn)]) * Math.sin(inclination)) / cosine;

  const corners: Point[] = [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ];
  const kept = corners.flatMap((corner, index): Point[] => {
    const before = corners.at(index - 1) ?? corner;
    const [a, b] = [depthOf(before), depthOf(corner)];
    const crossing = a >= 0 !== b >= 0 ? [add(before, add(corner, before, -1), a / (a - b))] : [];
    return b >= 0 ? [...crossing, corner] : crossing;
  });
  return `M${kept.map(([x, y]) => `${x} ${y}`).join("L")}Z`;
}

const FRONT_ANGLE = Math.atan2(DEPTH_AXIS[1], DEPTH_AXIS[0]);

/** Every path of the ring, worked out once; an animation only moves the opening. */
export const RING_PATHS = Object.freeze({
  face: band(0.5, -0.5),
  sidewall: band(0.5, -0.5, WALL_OFFSET),
  edge: band(0.44, 0.38),
  opening: buildOpeningBand(),
  nearClip: projectRingPlane(IDENTITY_POSE),
  nearWidth,
  farWidth,
  widthProbes: Array.from({ length: PROBE_COUNT }, (_, index): WidthProbe => {
    const angle = FRONT_ANGLE + (index * TAU) / PROBE_COUNT;
    return {
      angle,
      point: carrierPoint(angle),
      normal: normalAt(RING_CARRIER, angle),
      depth: depthAt(angle),
      width: perspectiveWidthAt(angle),
    };
  }),
});
