import { fnv1a32, mix32 } from "../../../util/hash";
import {
  type ClusterBoundary,
  COLLAPSED_CHIP_HEIGHT,
  DEFAULT_LABEL_HEIGHT,
  type GalaxyCluster,
  type GalaxyLayout,
  type GalaxyNode,
  isGroupCluster,
  type LabelMetrics,
  PLANET_LABEL_GAP,
  type Point,
} from "./model";

const UINT32_RANGE = 2 ** 32;

/** 0 to 1, the same for the same text. */
export const fnvToUnit = (text: string): number => fnv1a32(text) / UINT32_RANGE;
/** Also 0 to 1, but similar texts get unrelated numbers. */
export const hashToUnit = (text: string): number => mix32(fnv1a32(text)) / UINT32_RANGE;

/** The colour family that a planet has before its galaxy gives it one. */
export const planetFamilyFor = (projectId: string): number => fnv1a32(projectId) % 4;

/** An ellipse or, with `box`, a rectangle, by its half extents. */
export interface GalaxyShape extends Point {
  readonly rx: number;
  readonly ry: number;
  /** In radians. */
  readonly angle: number;
  readonly box?: boolean;
}

const DIRECTIONS: readonly Point[] = Array.from({ length: 64 }, (_, k) => {
  const angle = (k * Math.PI) / 64;
  return { x: Math.cos(angle), y: Math.sin(angle) };
});

/** Half the width of a shape as seen along a direction. */
export function shapeExtentAlong({ rx, ry, angle, box }: GalaxyShape, ux: number, uy: number): number {
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  const p = (ux * cos + uy * sin) * rx;
  const q = (uy * cos - ux * sin) * ry;
  return box ? Math.abs(p) + Math.abs(q) : Math.sqrt(p * p + q * q);
}

export function shapesOverlap(a: GalaxyShape, b: GalaxyShape, gap = 6): boolean {
  const dx = b.x - a.x;
  const dy = b.y - a.y;
  return !DIRECTIONS.some(
    ({ x, y }) => Math.abs(dx * x + dy * y) >= shapeExtentAlong(a, x, y) + shapeExtentAlong(b, x, y) + gap - 0.000001,
  );
}

/** The direction from a to b along which they are furthest apart. */
export function separatingNormal(a: GalaxyShape, b: GalaxyShape): Point {
  let best = Number.NEGATIVE_INFINITY;
  let normal: Point = { x: 1, y: 0 };
  for (const { x, y } of DIRECTIONS) {
    const distance = (b.x - a.x) * x + (b.y - a.y) * y;
    const room = Math.abs(distance) - shapeExtentAlong(a, x, y) - shapeExtentAlong(b, x, y);
    if (room <= best) continue;
    best = room;
    normal = distance < 0 ? { x: -x, y: -y } : { x, y };
  }
  return normal;
}

export function clusterBoundary({ boundary, rx, ry }: GalaxyCluster): ClusterBoundary {
  return boundary ?? { cx: 0, cy: 0, rx, ry, tilt: 0 };
}

function clusterBoundaryShape(cluster: GalaxyCluster): GalaxyShape {
  const { cx, cy, rx, ry, tilt } = clusterBoundary(cluster);
  return { x: cluster.x + cx, y: cluster.y + cy, rx, ry, angle: (tilt * Math.PI) / 180 };
}

export interface Extents extends Point {
  readonly rx: number;
  readonly ry: number;
}

export function clusterExtents(cluster: GalaxyCluster): Extents {
  const shape = clusterBoundaryShape(cluster);
  return { x: shape.x, y: shape.y, rx: shapeExtentAlong(shape, 1, 0), ry: shapeExtentAlong(shape, 0, 1) };
}

/** Covers a planet and the label below it. */
export function nodeLabelBox({ id, x, y, r, labelWidth }: GalaxyNode, heights?: LabelMetrics): GalaxyShape {
  const below = (PLANET_LABEL_GAP + (heights?.get(id) ?? DEFAULT_LABEL_HEIGHT)) / 2;
  return { x, y: y + below, rx: Math.max(70, labelWidth / 2, r), ry: r + below, angle: 0, box: true };
}

export const nodesOf = ({ nodes }: Pick<GalaxyLayout, "nodes">, clusterId: string): readonly GalaxyNode[] =>
  nodes.filter((node) => node.clusterId === clusterId);

export function clusterBodyShape(layout: GalaxyLayout, cluster: GalaxyCluster, heights?: LabelMetrics): GalaxyShape {
  const node = isGroupCluster(cluster) ? undefined : layout.nodes.find(({ clusterId }) => clusterId === cluster.id);
  return node ? nodeLabelBox(node, heights) : clusterBoundaryShape(cluster);
}

const TITLE_HEIGHT_PX = 30;

/** The body with the title, which stands on the side away from the hub. */
export function clusterLabelShape(
  layout: GalaxyLayout,
  cluster: GalaxyCluster,
  scale: number,
  heights?: LabelMetrics,
): GalaxyShape {
  if (!isGroupCluster(cluster)) return clusterBodyShape(layout, cluster, heights);
  const { x, y, rx, ry } = clusterExtents(cluster);
  const half = TITLE_HEIGHT_PX / scale / 2;
  return {
    x,
    y: y >= layout.hub.y ? y + half : y - half,
    rx: Math.max(rx, (7 * cluster.label.length + 40) / (2 * scale)),
    ry: ry + half,
    angle: 0,
    box: true,
  };
}

export function hubShape({ hub }: Pick<GalaxyLayout, "hub">): GalaxyShape {
  return { x: hub.x, y: hub.y, rx: Math.max(90, hub.r), ry: Math.max(120, hub.r), angle: 0 };
}

const move = <T extends Point>(point: T, { x, y }: Point): T => ({ ...point, x: point.x + x, y: point.y + y });

export function moveCluster(cluster: GalaxyCluster, delta: Point): GalaxyCluster {
  return { ...move(cluster, delta), entry: move(cluster.entry, delta) };
}

/** Moves clusters with all that is in them. */
export function translateClusters(layout: GalaxyLayout, deltas: ReadonlyMap<string, Point>): GalaxyLayout {
  return {
    ...layout,
    clusters: layout.clusters.map((cluster) => {
      const delta = deltas.get(cluster.id);
      return delta ? moveCluster(cluster, delta) : cluster;
    }),
    nodes: layout.nodes.map((node) => {
      const delta = deltas.get(node.clusterId);
      return delta ? move(node, delta) : node;
    }),
  };
}

// Labels, which stay readable when the view is zoomed out

const LABEL_FONT_PX = 14;
const MIN_LABEL_FONT_PX = 11.5;
const LINE_HEIGHT = 26;

/** By how much labels are larger than the layout at a scale. */
export const labelFactorAt = (scale: number): number =>
  Math.max(1, MIN_LABEL_FONT_PX / (LABEL_FONT_PX * Math.max(scale, 0.001)));

export function labelHeightsAt(
  layout: Pick<GalaxyLayout, "nodes">,
  scale: number,
  metrics?: LabelMetrics,
): LabelMetrics {
  const factor = labelFactorAt(scale);
  return new Map(
    layout.nodes.map(({ id }) => [id, Math.max(DEFAULT_LABEL_HEIGHT, (metrics?.get(id) ?? LINE_HEIGHT) * factor)]),
  );
}

const digests = new WeakMap<LabelMetrics, { readonly content: string; readonly digest: string }>();
let digestSerial = 0;

/** Stands for the content of the measured labels in the keys of caches. */
export function labelMetricsDigest(metrics: LabelMetrics): string {
  if (metrics.size === 0) return "";
  const content = [...metrics].map(([id, height]) => `${id}=${height}`).join("|");
  const known = digests.get(metrics);
  if (known?.content === content) return known.digest;
  digestSerial += 1;
  const digest = `map:${digestSerial}`;
  digests.set(metrics, { content, digest });
  return digest;
}

// Fitting a cluster's ellipse

interface Bounds {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

export function boundsOf(shapes: readonly GalaxyShape[]): Bounds {
  const sides = shapes.map((shape) => {
    const rx = shapeExtentAlong(shape, 1, 0);
    const ry = shapeExtentAlong(shape, 0, 1);
    return { left: shape.x - rx, right: shape.x + rx, top: shape.y - ry, bottom: shape.y + ry };
  });
  return {
    left: Math.min(...sides.map(({ left }) => left)),
    right: Math.max(...sides.map(({ right }) => right)),
    top: Math.min(...sides.map(({ top }) => top)),
    bottom: Math.max(...sides.map(({ bottom }) => bottom)),
  };
}

export const boxCorners = ({ x, y, rx, ry }: GalaxyShape): readonly Point[] => [
  { x: x - rx, y: y - ry },
  { x: x + rx, y: y - ry },
  { x: x - rx, y: y + ry },
  { x: x + rx, y: y + ry },
];

const ELLIPSE_MARGIN = 8;
const CHIP_GAP = 4;

/** What a cluster's ellipse must hold: its planets with their names and, below them, the chip of those not drawn. */
export function clusterContent(
  { collapsedCount }: GalaxyCluster,
  nodes: readonly GalaxyNode[],
  heights?: LabelMetrics,
): { readonly boxes: readonly GalaxyShape[]; readonly chip?: Point } {
  const boxes = nodes.map((node) => nodeLabelBox(node, heights));
  if (collapsedCount === 0 || boxes.length === 0) return { boxes };
  const { left, right, bottom } = boundsOf(boxes);
  // The chip's text grows with the names.
  const ry = Math.max(COLLAPSED_CHIP_HEIGHT, ...nodes.map(({ id }) => heights?.get(id) ?? 0)) / 2;
  const chip = { x: (left + right) / 2, y: bottom + CHIP_GAP + ry, rx: 70, ry, angle: 0, box: true };
  return { boxes: [...boxes, chip], chip };
}

/** Gives a cluster the smallest upright ellipse that holds all its planets with their labels. */
export function fitClusterBoundary(
  cluster: GalaxyCluster,
  nodes: readonly GalaxyNode[],
  keepPosition = false,
  heights?: LabelMetrics,
): GalaxyCluster {
  const { boxes, chip } = clusterContent(cluster, nodes, heights);
  const { left, right, top, bottom } =
    boxes.length > 0
      ? boundsOf(boxes)
      : { left: cluster.x - 56, right: cluster.x + 56, top: cluster.y - 40, bottom: cluster.y + 40 };
  const centre = { x: (left + right) / 2, y: (top + bottom) / 2 };
  const corners = boxes.flatMap(boxCorners).map(({ x, y }) => ({ x: x - centre.x, y: y - centre.y }));
  let radii = { rx: 56, ry: 40 };
  let area = Number.POSITIVE_INFINITY;
  for (let v = -16; v <= 16 && boxes.length > 0; v += 1) {
    const a = Math.max(1, (right - left) / 2) * Math.exp(v / 32);
    const b = Math.max(1, (bottom - top) / 2) / Math.exp(v / 32);
    const factor = Math.max(1, ...corners.map(({ x, y }) => Math.hypot(x / a, y / b)));
    const candidate = { rx: a * factor + ELLIPSE_MARGIN, ry: b * factor + ELLIPSE_MARGIN };
    if (candidate.rx * candidate.ry >= area) continue;
    area = candidate.rx * candidate.ry;
    radii = candidate;
  }
  const [node] = nodes;
  const isPlanet = !isGroupCluster(cluster) && nodes.length === 1 && node;
  const position = keepPosition ? cluster : isPlanet ? node : centre;
  return withBoundary({ ...cluster, x: position.x, y: position.y }, centre, radii, 0, chip);
}

export function withBoundary(
  cluster: GalaxyCluster,
  centre: Point,
  { rx, ry }: { readonly rx: number; readonly ry: number },
  tilt: number,
  chip: Point = centre,
): GalaxyCluster {
  const boundary = { cx: centre.x - cluster.x, cy: centre.y - cluster.y, rx, ry, tilt };
  return {
    ...cluster,
    boundary,
    rx: Math.abs(boundary.cx) + rx,
    ry: Math.abs(boundary.cy) + ry,
    entry: { x: chip.x, y: chip.y },
  };
}
