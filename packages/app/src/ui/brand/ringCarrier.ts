import {
  add,
  apply,
  BRAND_RING_GEOMETRY,
  dot,
  type Matrix2,
  multiply,
  onCircle,
  type Point,
  REST_PLACEMENT,
  type RingSample,
  TAU,
} from "./ringGeometry";

export interface RingCarrier {
  readonly center: Point;
  readonly basis: Matrix2;
  readonly inverseBasis: Matrix2;
  readonly projectedCenter: Point;
  readonly projectedBasis: Matrix2;
  readonly major: number;
  readonly minor: number;
  readonly angle: number;
  readonly residual: {
    readonly samples: number;
    readonly minRadius: number;
    readonly maxRadius: number;
    readonly meanRadius: number;
    readonly radialRms: number;
    readonly radialStandardDeviation: number;
  };
}

export interface RingPerspective {
  readonly nearWidth: number;
  readonly farWidth: number;
  readonly openingStart: number;
  readonly openingEnd: number;
  readonly openingSpan: number;
  readonly gapAngle: number;
  readonly capAngle: number;
  readonly sourceSamples: number;
  readonly nearSamples: number;
  readonly farSamples: number;
  readonly capTrimFraction: number;
  readonly excludedCapAngle: number;
}

const CAP_TRIM_FRACTION = 0.05;

const middleOf = ({ inner, outer }: RingSample): Point => [(inner[0] + outer[0]) / 2, (inner[1] + outer[1]) / 2];

/** Solves a small linear system whose rows end with their right-hand side. */
function solve(rows: number[][]): number[] {
  const at = (row: number, column: number): number => rows[row]?.[column] ?? Number.NaN;
  for (let column = 0; column < rows.length; column += 1) {
    let pivot = column;
    for (let row = column + 1; row < rows.length; row += 1) {
      if (Math.abs(at(row, column)) > Math.abs(at(pivot, column))) pivot = row;
    }
    const size = at(pivot, column);
    if (!(Math.abs(size) >= 1e-12)) throw new Error("Carrier calibration is singular");
    const pivotRow = (rows[pivot] ?? []).map((value) => value / size);
    rows[pivot] = rows[column] ?? [];
    rows[column] = pivotRow;
    for (let row = 0; row < rows.length; row += 1) {
      if (row === column) continue;
      const factor = at(row, column);
      rows[row] = (rows[row] ?? []).map((value, index) => value - factor * (pivotRow[index] ?? 0));
    }
  }
  return rows.map((row) => row.at(-1) ?? Number.NaN);
}

/** Fits the ellipse that the middle of the ribbon follows. */
export function calibrateRingCarrier(samples: readonly RingSample[]): RingCarrier {
  const middles = samples.map(middleOf);
  const scale = Math.max(0, ...middles.map((point) => Math.hypot(...point)));
  if (!(scale > 0)) throw new Error("Carrier calibration requires a nonempty ribbon");

  const equations = Array.from({ length: 5 }, () => [0, 0, 0, 0, 0, 0]);
  for (const [px, py] of middles) {
    const [x, y] = [px / scale, py / scale];
    const terms = [x * x, x * y, y * y, x, y];
    for (const [row, equation] of equations.entries()) {
      const factor = terms[row] ?? 0;
      for (const [column, term] of [...terms, 1].entries()) equation[column] = (equation[column] ?? 0) + factor * term;
    }
  }
  const [a = Number.NaN, b = Number.NaN, c = Number.NaN, d = Number.NaN, e = Number.NaN] = solve(equations);
  if (![a, b, c, d, e].every(Number.isFinite)) throw new Error("Invalid carrier calibration coefficient");
  const q = 4 * a * c - b * b;
  if (!(q > 0)) throw new Error("Carrier calibration must be an ellipse");

  const x0 = (b * e - 2 * c * d) / q;
  const y0 = (b * d - 2 * a * e) / q;
  const k = 1 - (a * x0 * x0 + b * x0 * y0 + c * y0 * y0 + d * x0 + e * y0);
  const r = Math.hypot(a - c, b);
  const smaller = (a + c - r) / 2;
  const larger = (a + c + r) / 2;
  if (!(k > 0 && smaller > 0 && larger > 0)) throw new Error("Carrier calibration must have positive axes");

  const major = scale * Math.sqrt(k / smaller);
  const minor = scale * Math.sqrt(k / larger);
  const turned = Math.atan2(b, a - c) / 2 + Math.PI / 2;
  const angle = turned > Math.PI / 2 ? turned - Math.PI : turned;
  const center: Point = [x0 * scale, y0 * scale];
  const [co, si] = onCircle(angle);
  const basis: Matrix2 = [co * major, si * major, -si * minor, co * minor];
  const inverseBasis: Matrix2 = [co / major, -si / minor, si / major, co / minor];

  const radii = middles.map((point) => Math.hypot(...apply(inverseBasis, add(point, center, -1))));
  const mean = (values: number[]): number => values.reduce((sum, value) => sum + value, 0) / values.length;
  const meanRadius = mean(radii);
  return {
    center,
    basis,
    inverseBasis,
    projectedCenter: add(BRAND_RING_GEOMETRY.center, apply(REST_PLACEMENT, center)),
    projectedBasis: multiply(REST_PLACEMENT, basis),
    major,
    minor,
    angle,
    residual: {
      samples: radii.length,
      minRadius: Math.min(...radii),
      maxRadius: Math.max(...radii),
      meanRadius,
      radialRms: Math.sqrt(mean(radii.map((radius) => (radius - 1) ** 2))),
      radialStandardDeviation: Math.sqrt(mean(radii.map((radius) => (radius - meanRadius) ** 2))),
    },
  };
}

/** Normal of the carrier in the picture; it points away from the centre. */
export function normalAt({ projectedBasis: [a, b, c, d] }: RingCarrier, angle: number): Point {
  const [co, si] = onCircle(angle);
  const tangent: Point = [-a * si + c * co, -b * si + d * co];
  const length = Math.hypot(...tangent);
  return [tangent[1] / length, -tangent[0] / length];
}

function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const half = sorted.length / 2;
  return ((sorted[Math.ceil(half) - 1] ?? Number.NaN) + (sorted[Math.floor(half)] ?? Number.NaN)) / 2;
}

/** How wide the ribbon is in front and behind, and where it is open. */
function measureRingPerspective(samples: readonly RingSample[], carrier: RingCarrier): RingPerspective {
  const { basis, center, inverseBasis } = carrier;
  const depthExtent = Math.hypot(basis[1], basis[3]);
  let last = Number.NEGATIVE_INFINITY;
  const stations = samples.map((sample) => {
    const offset = add(middleOf(sample), center, -1);
    const [x, y] = apply(inverseBasis, offset);
    let angle = Math.atan2(y, x);
    while (angle < last) angle += TAU;
    last = angle;
    const across = apply(REST_PLACEMENT, add(sample.outer, sample.inner, -1));
    return { angle, width: dot(across, normalAt(carrier, angle)), depth: offset[1] / depthExtent };
  });
  const openingStart = stations[0]?.angle;
  const openingEnd = stations.at(-1)?.angle;
  if (openingStart === undefined || openingEnd === undefined) {
    throw new Error("Perspective opening requires the actual source end caps");
  }
  const openingSpan = openingEnd - openingStart;
  if (!(openingSpan > 0 && openingSpan < TAU)) throw new Error("Perspective source must have one ordered opening");

  const capAngle = CAP_TRIM_FRACTION * openingSpan;
  const inside = stations.filter(({ angle }) => angle > openingStart + capAngle && angle < openingEnd - capAngle);
  const near = inside.filter(({ depth }) => depth > 0.7).map(({ width }) => width);
  const far = inside.filter(({ depth }) => depth < -0.7).map(({ width }) => width);
  if (near.length === 0 || far.length === 0) {
    throw new Error("Perspective width requires source samples on both depth sides");
  }
  const nearWidth = median(near);
  const farWidth = median(far);
  if (!(nearWidth > farWidth && farWidth > 0)) {
    throw new Error("Source perspective must be wider in front than behind");
  }
  return {
    nearWidth,
    farWidth,
    openingStart,
    openingEnd,
    openingSpan,
    gapAngle: TAU - openingSpan,
    capAngle,
    sourceSamples: inside.length,
    nearSamples: near.length,
    farSamples: far.length,
    capTrimFraction: CAP_TRIM_FRACTION,
    excludedCapAngle: capAngle,
  };
}

export const RING_CARRIER = Object.freeze(calibrateRingCarrier(BRAND_RING_GEOMETRY.samples));
export const RING_PERSPECTIVE = Object.freeze(measureRingPerspective(BRAND_RING_GEOMETRY.samples, RING_CARRIER));
