import {
  clusterBodyShape,
  fitClusterBoundary,
  type GalaxyShape,
  hubShape,
  nodeLabelBox,
  nodesOf,
  shapeExtentAlong,
  shapesOverlap,
  translateClusters,
} from "./geometry";
import {
  GALAXY_MARGIN,
  type GalaxyLayout,
  type GalaxyNode,
  HUB_AREA,
  isHubShown,
  type LabelMetrics,
  type Point,
} from "./model";

const GAP = 10;
const MAX_OBSTACLES = 16;
const AXES: readonly Point[] = [
  { x: 1, y: 0 },
  { x: -1, y: 0 },
  { x: 0, y: 1 },
  { x: 0, y: -1 },
];

const moveShape = (shape: GalaxyShape, dx: number, dy: number): GalaxyShape => ({
  ...shape,
  x: shape.x + dx,
  y: shape.y + dy,
});

/** The shortest way out of one obstacle that is accepted, in whole steps. */
function separationOffset(
  obstacle: GalaxyShape,
  shape: GalaxyShape,
  accept: (offset: Point) => boolean,
): Point | undefined {
  const dx = shape.x - obstacle.x;
  const dy = shape.y - obstacle.y;
  const distance = Math.hypot(dx, dy);
  const away = distance > 0 ? [{ x: dx / distance, y: dy / distance }] : [];
  const span = (each: GalaxyShape) => 2 * Math.max(each.rx, each.ry);
  let best: Point | undefined;
  let bestDistance = Number.POSITIVE_INFINITY;
  for (const { x, y } of [...away, ...AXES]) {
    let low = 0;
    let high = distance + span(obstacle) + span(shape) + 32;
    for (let step = 0; step < 20; step += 1) {
      const middle = (low + high) / 2;
      if (shapesOverlap(obstacle, moveShape(shape, x * middle, y * middle))) low = middle;
      else high = middle;
    }
    const offset = { x: Math.round(x * (high + 6)), y: Math.round(y * (high + 6)) };
    if (high >= bestDistance || !accept(offset)) continue;
    best = offset;
    bestDistance = high;
  }
  return best;
}

/** Where a shape must stand to keep clear of all placed ones. */
export function resolveOverlap(shape: GalaxyShape, placed: readonly GalaxyShape[]): Point {
  const isClear = (dx: number, dy: number) => {
    const moved = moveShape(shape, dx, dy);
    return !placed.some((each) => shapesOverlap(each, moved, GAP));
  };
  if (isClear(0, 0)) return { x: shape.x, y: shape.y };
  let best: Point | undefined;
  for (const obstacle of placed.filter((each) => shapesOverlap(each, shape, GAP)).slice(0, MAX_OBSTACLES)) {
    const offset = separationOffset(obstacle, shape, ({ x, y }) => isClear(x, y));
    if (offset && (!best || Math.hypot(offset.x, offset.y) < Math.hypot(best.x, best.y))) best = offset;
  }
  if (best) return { x: shape.x + best.x, y: shape.y + best.y };
  // There is no free place nearby: the shape goes to the right of all others.
  const right = Math.max(shape.x, ...placed.map((each) => each.x + shapeExtentAlong(each, 1, 0)));
  return { x: shape.x + Math.ceil(right + shapeExtentAlong(shape, 1, 0) + 12 - shape.x), y: shape.y };
}

/** Draws each line straight to its target, and lets the layout's size hold everything. */
export function straightenEdges(layout: GalaxyLayout): GalaxyLayout {
  const { hub, clusters, nodes } = layout;
  const edges = layout.edges.flatMap((edge) => {
    const target = nodes.find(({ id }) => id === edge.to) ?? clusters.find(({ id }) => id === edge.clusterId);
    if (!target) return [];
    const start = { x: hub.x, y: hub.y };
    const end = { x: target.x, y: target.y };
    return { ...edge, start, end, d: `M ${start.x} ${start.y} L ${end.x} ${end.y}` };
  });
  return {
    ...layout,
    edges,
    width: Math.max(layout.width, hub.x + HUB_AREA.rx, ...clusters.map(({ x, rx }) => x + rx + GALAXY_MARGIN)),
    height: Math.max(layout.height, hub.y + HUB_AREA.ry, ...clusters.map(({ y, ry }) => y + ry + 70)),
  };
}

export type PinnedNodes = ReadonlyMap<string, { readonly clusterId: string }>;

/**
 * Makes a layout tidy again after a change, with the least movement: planets make room inside their clusters, then hub
 * and clusters step aside for the one that the user has just moved, nearest first.
 */
export function settleGalaxyLayout(
  layout: GalaxyLayout,
  anchorClusterId: string,
  pinned: PinnedNodes = new Map(),
  heights?: LabelMetrics,
): GalaxyLayout {
  const isPinned = ({ id }: GalaxyNode) => pinned.has(id);
  const moved = new Map<string, GalaxyNode>();
  for (const { id } of layout.clusters) {
    const placed: GalaxyShape[] = [];
    const nodes = nodesOf(layout, id).toSorted(
      (a, b) => Number(isPinned(b)) - Number(isPinned(a)) || a.id.localeCompare(b.id),
    );
    for (const node of nodes) {
      const box = nodeLabelBox(node, heights);
      const { x, y } = resolveOverlap(box, placed);
      placed.push({ ...box, x, y });
      if (x !== box.x || y !== box.y) moved.set(node.id, { ...node, x, y: node.y + y - box.y });
    }
  }
  const nodes = layout.nodes.map((node) => moved.get(node.id) ?? node);
  let next: GalaxyLayout = {
    ...layout,
    nodes,
    clusters: layout.clusters.map((cluster) =>
      fitClusterBoundary(cluster, nodesOf({ nodes }, cluster.id), true, heights),
    ),
  };

  const anchor = next.clusters.find(({ id }) => id === anchorClusterId);
  const placed = anchor ? [clusterBodyShape(next, anchor, heights)] : [];
  if (isHubShown(next)) {
    const { x, y } = resolveOverlap(hubShape(next), placed);
    next = { ...next, hub: { ...next.hub, x, y } };
    placed.push(hubShape(next));
  }
  const centre = anchor ?? next.hub;
  const holding = new Set([...pinned.values()].map(({ clusterId }) => clusterId));
  const distance = ({ x, y }: Point) => Math.hypot(x - centre.x, y - centre.y);
  const others = next.clusters
    .filter((cluster) => cluster !== anchor)
    .sort(
      (a, b) =>
        Number(holding.has(b.id)) - Number(holding.has(a.id)) || distance(a) - distance(b) || a.id.localeCompare(b.id),
    );
  const deltas = new Map<string, Point>();
  for (const cluster of others) {
    const shape = clusterBodyShape(next, cluster, heights);
    const { x, y } = resolveOverlap(shape, placed);
    placed.push({ ...shape, x, y });
    if (x !== shape.x || y !== shape.y) deltas.set(cluster.id, { x: x - shape.x, y: y - shape.y });
  }
  return straightenEdges(translateClusters(next, deltas));
}
