import { deepFreeze } from "@ostrel/protocol/records";

export type Point = readonly [x: number, y: number];
/** Column by column: x' = a x + c y, y' = b x + d y. */
export type Matrix2 = readonly [a: number, b: number, c: number, d: number];

export interface RingSample {
  readonly inner: Point;
  readonly outer: Point;
}

export interface GradientStop {
  readonly offset: number;
  readonly color: string;
  readonly opacity: number;
}

export interface LinearGradient {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
  readonly gradientTransform: string;
}

export const TAU = 2 * Math.PI;
export const toRadians = (degrees: number): number => (degrees * Math.PI) / 180;

export const add = ([ax, ay]: Point, [bx, by]: Point, scale = 1): Point => [ax + bx * scale, ay + by * scale];
export const dot = ([ax, ay]: Point, [bx, by]: Point): number => ax * bx + ay * by;
export const onCircle = (angle: number): Point => [Math.cos(angle), Math.sin(angle)];

export function apply([a, b, c, d]: Matrix2, [x, y]: Point): Point {
  return [a * x + c * y, b * x + d * y];
}

export function multiply(left: Matrix2, right: Matrix2): Matrix2 {
  const [a, b] = apply(left, [right[0], right[1]]);
  const [c, d] = apply(left, [right[2], right[3]]);
  return [a, b, c, d];
}

export function invert([a, b, c, d]: Matrix2): Matrix2 {
  const determinant = a * d - b * c;
  return [d / determinant, -b / determinant, -c / determinant, a / determinant];
}

export interface OrbitPose {
  readonly spin: number;
  readonly tilt: number;
  readonly bank: number;
}

export const IDENTITY_POSE: OrbitPose = Object.freeze({ spin: 0, tilt: 0, bank: 0 });

const CENTER: Point = [462, 514];
const REST_TILT = -25;
const PROJECTION_RATIO = 0.535;

/** The ring plane as the picture shows it at rest: foreshortened, then tilted. */
export const REST_PLACEMENT: Matrix2 = (() => {
  const tilt = toRadians(REST_TILT);
  return [
    Math.cos(tilt),
    Math.sin(tilt),
    -Math.sin(tilt) * PROJECTION_RATIO,
    Math.cos(tilt) * PROJECTION_RATIO,
  ] as const;
})();

/** The ellipse that the ribbon's middle follows, in plane units, and its width in the picture. */
const RIBBON = {
  center: [76.0002, 56.1593],
  major: 448.1783,
  minor: 367.4148,
  angle: 0.4195626,
  nearWidth: 81.3701,
  farWidth: 26.8454,
  capAngle: 0.25462,
} as const;

/** Where along the ellipse the stations stand; between two of these rows they are evenly spaced. */
const STATIONS: readonly (readonly [index: number, angle: number])[] = [
  [0, 0.53771],
  [1, 0.55442],
  [13.5, 0.79233],
  [60.5, 1.8689],
  [128, 3.03242],
  [148.5, 3.4197],
  [222.5, 5.0105],
  [240.5, 5.37546],
  [254, 5.62482],
  [255, 5.63008],
];
const SAMPLE_COUNT = 256;

/** Stations measured on the drawing itself: both pointed ends and the turn at the left. */
const MEASURED: ReadonlyMap<number, RingSample> = new Map([
  [0, { inner: [350.233885, 383.44105], outer: [350.233885, 383.44105] }],
  [1, { inner: [337.731562, 378.756324], outer: [347.297385, 389.484122] }],
  [128, { inner: [-320.927098, -81.80138], outer: [-375.92673, -95.820283] }],
  [254, { inner: [492.528365, -5.455374], outer: [493.989978, -5.471563] }],
  [255, { inner: [494.17111, -3.502461], outer: [494.17111, -3.502461] }],
]);

function stationAngle(index: number): number {
  const next = STATIONS.findIndex(([at]) => at >= index);
  const [toIndex, toAngle] = STATIONS[next] ?? [0, 0];
  const [fromIndex, fromAngle] = STATIONS[next - 1] ?? [0, toAngle];
  return toIndex === fromIndex
    ? toAngle
    : fromAngle + ((toAngle - fromAngle) * (index - fromIndex)) / (toIndex - fromIndex);
}

function ribbonSample(index: number): RingSample {
  const measured = MEASURED.get(index);
  if (measured) return measured;
  const { center, major, minor, angle, nearWidth, farWidth, capAngle } = RIBBON;
  const [co, si] = [Math.cos(angle), Math.sin(angle)];
  const basis: Matrix2 = [co * major, si * major, -si * minor, co * minor];
  const t = stationAngle(index);
  const offset = apply(basis, onCircle(t));
  const middle: Point = [center[0] + offset[0], center[1] + offset[1]];

  // Wide in front, narrow behind, pointed at both ends.
  const depth = offset[1] / Math.hypot(basis[1], basis[3]);
  const forward = Math.min(1, Math.max(0, (depth + 0.7) / 1.4));
  const swell = 1 + 0.14 * (1.335 - t) * forward;
  const width = (farWidth + (nearWidth - farWidth) * (1 - (1 - forward) ** 2.353)) * swell;
  const fromEnd = Math.min(t - (STATIONS[0]?.[1] ?? 0), (STATIONS.at(-1)?.[1] ?? 0) - t);
  const taper = Math.sin((Math.PI / 2) * Math.min(1, fromEnd / capAngle));

  // A station lies on a ray from the plane's origin; its width is measured across the ribbon in the picture.
  const distance = Math.hypot(...middle);
  const ray: Point = [middle[0] / distance, middle[1] / distance];
  const tangent = apply(multiply(REST_PLACEMENT, basis), [-Math.sin(t), Math.cos(t)]);
  const shownRay = apply(REST_PLACEMENT, ray);
  const across = (shownRay[0] * tangent[1] - shownRay[1] * tangent[0]) / Math.hypot(...tangent);
  const half = (width * taper) / across / 2;
  return {
    inner: [middle[0] - ray[0] * half, middle[1] - ray[1] * half],
    outer: [middle[0] + ray[0] * half, middle[1] + ray[1] * half],
  };
}

const stop = (offset: number, color: string, opacity: number): GradientStop => ({ offset, color, opacity });

/**
 * Everything that the drawing of the ring is derived from, in units of a 1024 by 1024 picture. Marked as pure, so that the
 * built pages leave it out: they have what follows from it.
 */
export const BRAND_RING_GEOMETRY = /* @__PURE__ */ deepFreeze({
  center: CENTER,
  restTilt: REST_TILT,
  projectionRatio: PROJECTION_RATIO,
  samples: /* @__PURE__ */ Array.from({ length: SAMPLE_COUNT }, (_, index) => ribbonSample(index)),
  material: { sidewallDepth: 6.72 },
  palette: {
    sidewall: [
      stop(0, "#0A48D7", 1),
      stop(0.24, "#083BB8", 1),
      stop(0.5, "#062D92", 1),
      stop(0.76, "#041C62", 1),
      stop(1, "#010B37", 1),
    ],
    sidewallAttrs: {
      x1: -390,
      y1: 120,
      x2: 330,
      y2: 290,
      gradientTransform: "matrix(1.12 0 0 1.12 544.519219 515.920012)",
    },
    edge: [
      stop(0, "#FFFFFF", 0),
      stop(0.28, "#FFFFFF", 0),
      stop(0.4, "#C9F8FF", 0.055),
      stop(0.48, "#FFFFFF", 0.23),
      stop(0.56, "#C9F8FF", 0.12),
      stop(0.66, "#C9F8FF", 0.04),
      stop(0.76, "#FFFFFF", 0),
      stop(1, "#FFFFFF", 0),
    ],
    edgeAttrs: {
      x1: -390,
      y1: -220,
      x2: 340,
      y2: 255,
      gradientTransform: "matrix(1.12 0 0 1.12 544.519219 509.200012)",
    },
  },
  materialTexture: { viewBox: "0 0 1024 1024" },
  starTexture: { preserveAspectRatio: "none" },
});

/** The visible area of the mark inside its square. */
export const BRAND_MARK_VIEW_BOX = "55.4 56.1 897.7 959.2";

/** A plain ellipse in a box of 100, for small line drawings of the ring. */
export const BRAND_RING_ELLIPSE = Object.freeze({ cx: 48.75, cy: 52.01, rx: 44.77, ry: 26.96, tilt: -25 });
