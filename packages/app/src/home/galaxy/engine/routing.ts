import { clusterExtents, labelHeightsAt } from "./geometry";
import {
  type GalaxyCluster,
  type GalaxyEdge,
  type GalaxyLayout,
  type GalaxyNode,
  HUB_ELLIPSE,
  isGroupCluster,
  type LabelMetrics,
  PLANET_LABEL_GAP,
  type Point,
} from "./model";
import { hubDepth, spokeAtHub, type WordsOnScreen } from "./spokes";

/** Lines from the hub that lead around planets and titles. */

interface RouteBox {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
  readonly isHub?: boolean;
  readonly clusterId?: string;
}

export interface RelationRouteOptions extends WordsOnScreen {
  /** Room around each obstacle. */
  readonly padding?: number;
  /** Gentle curves only: no search for a way round many corners. */
  readonly isQuick?: boolean;
}

const MAX_DEPTH = 12;

const grow = (box: RouteBox, by: number): RouteBox => ({
  ...box,
  left: box.left - by,
  right: box.right + by,
  top: box.top - by,
  bottom: box.bottom + by,
});
const isInside = ({ x, y }: Point, { left, right, top, bottom }: RouteBox) =>
  x > left && x < right && y > top && y < bottom;
const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
const middle = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });

/** Whether a straight line passes through the inside of a box. Touching it isn't passing, whatever rounding says. */
function segmentCrossesBox(p: Point, q: Point, { left, right, top, bottom }: RouteBox): boolean {
  if (Math.max(p.x, q.x) <= left || Math.min(p.x, q.x) >= right) return false;
  if (Math.max(p.y, q.y) <= top || Math.min(p.y, q.y) >= bottom) return false;
  const [dx, dy] = [q.x - p.x, q.y - p.y];
  const fromMiddle = dx * ((top + bottom) / 2 - p.y) - dy * ((left + right) / 2 - p.x);
  const reach = (Math.abs(dx) * (bottom - top) + Math.abs(dy) * (right - left)) / 2;
  return Math.abs(fromMiddle) < reach - 1e-6;
}

/** Whether a quadratic curve touches no box. */
function curveClearOfBoxes(p0: Point, p1: Point, p2: Point, boxes: readonly RouteBox[], depth = 0): boolean {
  const [left, right] = [Math.min(p0.x, p1.x, p2.x), Math.max(p0.x, p1.x, p2.x)];
  const [top, bottom] = [Math.min(p0.y, p1.y, p2.y), Math.max(p0.y, p1.y, p2.y)];
  const near = boxes.filter((box) => box.left < right && box.right > left && box.top < bottom && box.bottom > top);
  if (near.length === 0) return true;
  if (depth === MAX_DEPTH) return false;
  const a = middle(p0, p1);
  const b = middle(p1, p2);
  const half = middle(a, b);
  return curveClearOfBoxes(p0, a, half, near, depth + 1) && curveClearOfBoxes(half, b, p2, near, depth + 1);
}

/** Where the ray from inside a box leaves it. */
function boxExitPoint(from: Point, towards: Point, box: RouteBox): Point {
  const dx = towards.x - from.x;
  const dy = towards.y - from.y;
  if (dx === 0 && dy === 0) return { x: box.right, y: from.y };
  const tx = dx === 0 ? Number.POSITIVE_INFINITY : ((dx > 0 ? box.right : box.left) - from.x) / dx;
  const ty = dy === 0 ? Number.POSITIVE_INFINITY : ((dy > 0 ? box.bottom : box.top) - from.y) / dy;
  const t = Math.min(tx, ty);
  return { x: from.x + dx * t, y: from.y + dy * t };
}

/** Points on the four sides of a box that no obstacle covers. */
function boxSidePoints(box: RouteBox, boxes: readonly RouteBox[]): readonly Point[] {
  const along = (from: number, to: number, sides: readonly number[]) => {
    const stops = [...new Set([from, to, ...sides.filter((side) => side > from && side < to)])].sort((a, b) => a - b);
    return stops.flatMap((stop, index) => {
      const next = stops[index + 1];
      return next === undefined ? stop : [stop, (stop + next) / 2];
    });
  };
  const xs = along(
    box.left,
    box.right,
    boxes.flatMap(({ left, right }) => [left, right]),
  );
  const ys = along(
    box.top,
    box.bottom,
    boxes.flatMap(({ top, bottom }) => [top, bottom]),
  );
  const points = [
    ...xs.flatMap((x) => [
      { x, y: box.top },
      { x, y: box.bottom },
    ]),
    ...ys.flatMap((y) => [
      { x: box.left, y },
      { x: box.right, y },
    ]),
  ];
  return points.filter((point) => !boxes.some((each) => isInside(point, each)));
}

const MAX_BULGE = 14;

/**
 * Whether a box is in the way of each curve that `findCurve` would try: none goes further from the straight line than half
 * its bulge. Most lines that are blocked are so by the same box as the last one.
 */
function createBlockedTest(boxes: readonly RouteBox[]): (p: Point, q: Point) => boolean {
  const cores = boxes
    .map((box) => grow(box, -MAX_BULGE / 2))
    .filter(({ left, right, top, bottom }) => left < right && top < bottom);
  let blocker: RouteBox | undefined;
  return (p, q) => {
    if (!blocker || !segmentCrossesBox(p, q, blocker)) blocker = cores.find((core) => segmentCrossesBox(p, q, core));
    return blocker !== undefined;
  };
}

/** A gentle curve to either side, or the straight line; the first that is clear. */
function findCurve(p: Point, q: Point, boxes: readonly RouteBox[]): string | undefined {
  const length = distance(p, q);
  if (length === 0) return undefined;
  const bulge = Math.min(MAX_BULGE, 0.08 * length);
  const centre = middle(p, q);
  for (const side of [1, -1, 0]) {
    const control = {
      x: centre.x - (bulge * side * (q.y - p.y)) / length,
      y: centre.y + (bulge * side * (q.x - p.x)) / length,
    };
    if (curveClearOfBoxes(p, control, q, boxes)) return `M ${p.x} ${p.y} Q ${control.x} ${control.y} ${q.x} ${q.y}`;
  }
  return undefined;
}

type PathFinder = (start: Point, end: Point) => readonly Point[] | undefined;

/** The shortest way along the corners of the obstacles. The network is built when it is first needed. */
function createPathFinder(boxes: readonly RouteBox[]): PathFinder {
  const sees = (a: Point, b: Point) => !boxes.some((box) => segmentCrossesBox(a, b, box));
  let network: { readonly points: readonly Point[]; readonly links: readonly (readonly number[])[] } | undefined;
  const build = () => {
    const corners = boxes.flatMap(({ left, right, top, bottom }) =>
      [left, right].flatMap((x) => [top, bottom].map((y) => ({ x, y }))),
    );
    const crossings = boxes.flatMap((a) =>
      boxes.flatMap((b) =>
        [a.left, a.right].flatMap((x) =>
          [b.top, b.bottom].flatMap((y) => (x > b.left && x < b.right && y > a.top && y < a.bottom ? { x, y } : [])),
        ),
      ),
    );
    const points = [...corners, ...crossings].filter((point) => !boxes.some((box) => isInside(point, box)));
    const links = points.map((a, index) => points.flatMap((b, other) => (other !== index && sees(a, b) ? other : [])));
    return { points, links };
  };
  return (start, end) => {
    network ??= build();
    const points = [...network.points, start, end];
    const [startIndex, endIndex] = [points.length - 2, points.length - 1];
    const toStart = new Set(network.points.flatMap((point, index) => (sees(start, point) ? index : [])));
    const toEnd = new Set(network.points.flatMap((point, index) => (sees(end, point) ? index : [])));
    const linksOf = (index: number): readonly number[] => {
      if (index === startIndex) return sees(start, end) ? [...toStart, endIndex] : [...toStart];
      const own = network?.links[index] ?? [];
      return toEnd.has(index) ? [...own, endIndex] : own;
    };
    const best = points.map(() => Number.POSITIVE_INFINITY);
    const previous = new Map<number, number>();
    const open = new Set(points.keys());
    best[startIndex] = 0;
    while (open.size > 0) {
      let at = -1;
      for (const index of open) if (at < 0 || (best[index] ?? 0) < (best[at] ?? 0)) at = index;
      const reached = best[at] ?? Number.POSITIVE_INFINITY;
      const here = points[at];
      if (!here || !Number.isFinite(reached)) return undefined;
      if (at === endIndex) break;
      open.delete(at);
      for (const next of linksOf(at)) {
        const point = points[next];
        const length = point ? reached + distance(here, point) : Number.POSITIVE_INFINITY;
        if (!open.has(next) || length >= (best[next] ?? 0)) continue;
        best[next] = length;
        previous.set(next, at);
      }
    }
    const path: Point[] = [end];
    for (let at = previous.get(endIndex); at !== undefined; at = previous.get(at)) {
      const point = points[at];
      if (point) path.unshift(point);
    }
    return path;
  };
}

/** Straight parts with rounded corners, where there is room for them. */
function pathText(points: readonly Point[], boxes: readonly RouteBox[]): string {
  const [first, ...rest] = points;
  if (!first) return "";
  let text = `M ${first.x} ${first.y}`;
  let last = first;
  rest.forEach((corner, index) => {
    const next = rest[index + 1];
    const radius = next ? Math.min(8, distance(last, corner) / 4, distance(corner, next) / 4) : 0;
    const towards = (to: Point) => {
      const length = distance(corner, to) || 1;
      return {
        x: corner.x + ((to.x - corner.x) * radius) / length,
        y: corner.y + ((to.y - corner.y) * radius) / length,
      };
    };
    const before = towards(last);
    const after = next && towards(next);
    if (after && curveClearOfBoxes(before, corner, after, boxes)) {
      text += ` L ${before.x} ${before.y} Q ${corner.x} ${corner.y} ${after.x} ${after.y}`;
      last = after;
    } else {
      text += ` L ${corner.x} ${corner.y}`;
      last = corner;
    }
  });
  return text;
}

function listObstacles(
  { hub, clusters, nodes }: GalaxyLayout,
  words: WordsOnScreen,
  heights: LabelMetrics,
  padding: number,
): readonly RouteBox[] {
  const { scale = 1, brand } = words;
  const lastWord = (brand?.width ?? 0) / 4 / scale;
  const titleHeight = Math.max(18, 1.25 * Math.max(12, 10.5 / scale)) + 8;
  const halfWidth = Math.max(HUB_ELLIPSE.rx, hub.r, 1.8 * lastWord);
  const boxes: RouteBox[] = [
    {
      left: hub.x - halfWidth,
      right: hub.x + halfWidth,
      top: hub.y - Math.max(HUB_ELLIPSE.ry, hub.r),
      bottom: hub.y + Math.max(HUB_ELLIPSE.ry, hub.r),
      isHub: true,
    },
    // Of the brand's words only the last one reaches further down, and it is short.
    { left: hub.x - lastWord, right: hub.x + lastWord, top: hub.y, bottom: hub.y + hubDepth(words) },
    ...nodes.map(({ id, clusterId, x, y, r, labelWidth }) => {
      const half = Math.max(r, labelWidth / 2);
      const bottom = y + r + PLANET_LABEL_GAP + (heights.get(id) ?? 0);
      return { clusterId, left: x - half, right: x + half, top: y - r, bottom };
    }),
    ...clusters.filter(isGroupCluster).map(({ id, x, y, ry }) => {
      const edge =
        y >= hub.y
          ? { top: y + ry + 30 - titleHeight, bottom: y + ry + 30 }
          : { top: y - ry - 30, bottom: y - ry - 30 + titleHeight };
      return { clusterId: id, left: x - 110, right: x + 110, ...edge };
    }),
  ];
  return boxes.map((box) => grow(box, padding));
}

interface Target extends Point {
  readonly cluster: GalaxyCluster;
  readonly node: GalaxyNode | undefined;
  readonly box: RouteBox;
}

function findTarget(layout: GalaxyLayout, cluster: GalaxyCluster, boxes: readonly RouteBox[]): Target {
  const members = layout.nodes.filter(({ clusterId }) => clusterId === cluster.id);
  const node = !cluster.manual && members.length === 1 ? members[0] : undefined;
  const { x, y } = node ?? cluster;
  const half = node ? { rx: node.r + 6, ry: node.r + 6 } : { rx: cluster.rx + 6, ry: cluster.ry + 6 };
  const covered: RouteBox[] = [
    { left: x - half.rx, right: x + half.rx, top: y - half.ry, bottom: y + half.ry },
    ...members.map((member) => {
      const side = Math.max(member.r, member.labelWidth / 2) + 8;
      return {
        left: member.x - side,
        right: member.x + side,
        top: member.y - member.r - 8,
        bottom: member.y + member.r + 38,
      };
    }),
    ...boxes.filter(({ clusterId }) => clusterId === cluster.id),
  ];
  const box = {
    left: Math.min(...covered.map(({ left }) => left)),
    right: Math.max(...covered.map(({ right }) => right)),
    top: Math.min(...covered.map(({ top }) => top)),
    bottom: Math.max(...covered.map(({ bottom }) => bottom)),
  };
  return { x, y, cluster, node, box };
}

interface Route {
  readonly d: string;
  readonly start: Point;
  readonly end: Point;
}

const isFacing = (point: Point, from: Point, towards: Point) =>
  (point.x - from.x) * (towards.x - from.x) + (point.y - from.y) * (towards.y - from.y) > 0;

const sideMiddles = ({ left, right, top, bottom }: RouteBox, { x, y }: Point): readonly Point[] => [
  { x: left, y },
  { x: right, y },
  { x, y: top },
  { x, y: bottom },
];

function findRoute(
  hub: Point,
  hubBox: RouteBox,
  hubSides: readonly Point[],
  target: Target,
  boxes: readonly RouteBox[],
  findPath: PathFinder | undefined,
): Route | undefined {
  const start = boxExitPoint(hub, target, hubBox);
  const end = boxExitPoint(target, hub, target.box);
  const direct = findCurve(start, end, boxes);
  if (direct) return { d: direct, start, end };

  const targetSides = boxSidePoints(target.box, boxes);
  const leaving = hubSides.filter((point) => isFacing(point, hub, target));
  const arriving = targetSides.filter((point) => isFacing(point, target, hub));
  const isBlocked = createBlockedTest(boxes);
  let shortest = Number.POSITIVE_INFINITY;
  let curve: Route | undefined;
  for (const from of leaving) {
    for (const to of arriving) {
      const length = distance(from, to);
      if (length >= shortest || isBlocked(from, to)) continue;
      const d = findCurve(from, to, boxes);
      if (!d) continue;
      shortest = length;
      curve = { d, start: from, end: to };
    }
  }
  if (curve) return curve;
  if (!findPath) return undefined;

  const tryPaths = (starts: readonly Point[], ends: readonly Point[]): Route | undefined => {
    const isFree = (point: Point) => !boxes.some((box) => isInside(point, box));
    for (const from of starts.filter(isFree)) {
      for (const to of ends.filter(isFree)) {
        const path = distance(from, to) > 0 ? findPath(from, to) : undefined;
        if (!path) continue;
        const points = path.filter((point, index) => index === 0 || distance(point, path[index - 1] ?? point) > 1e-9);
        return { d: pathText(points, boxes), start: from, end: to };
      }
    }
    return undefined;
  };
  const starts = target.node ? leaving : sideMiddles(hubBox, hub);
  const ends = target.node ? arriving : sideMiddles(target.box, target);
  return tryPaths([start, ...starts], [end, ...ends]) ?? tryPaths(hubSides, targetSides);
}

/** Draws each line from the hub around everything that stands in its way. */
export function routeRelationPaths(layout: GalaxyLayout, options: RelationRouteOptions = {}): readonly GalaxyEdge[] {
  if (layout.edges.length === 0) return [];
  const { scale: wantedScale = 1, padding: wantedPadding = 6 } = options;
  const scale = Number.isFinite(wantedScale) && wantedScale > 0 ? wantedScale : 1;
  const padding = Number.isFinite(wantedPadding) ? Math.max(0, wantedPadding) : 6;
  const { hub } = layout;
  const words = { ...options, scale };
  const heights = labelHeightsAt(layout, scale, words.labels);
  const boxes = listObstacles(layout, words, heights, padding);
  const hubBox = boxes.find(({ isHub }) => isHub) ?? { left: hub.x, right: hub.x, top: hub.y, bottom: hub.y };
  const hubSides = boxSidePoints(hubBox, boxes);
  const findPath = options.isQuick ? undefined : createPathFinder(boxes);
  return layout.edges.flatMap((edge): GalaxyEdge | readonly GalaxyEdge[] => {
    const cluster = layout.clusters.find(({ id }) => id === edge.clusterId);
    if (!cluster) return [];
    const target = findTarget(layout, cluster, boxes);
    const close = target.node && spokeAtHub(hub, target.node, words, heights.get(target.node.id));
    if (close) return { ...edge, ...close, routing: "clear" };
    const route = findRoute(hub, hubBox, hubSides, target, boxes, findPath);
    if (route) return { ...edge, ...route, routing: "clear" };
    if (padding > 0 && !options.isQuick) {
      const narrow = routeRelationPaths({ ...layout, edges: [edge] }, { ...words, padding: 0 });
      return narrow.map((each) => ({ ...each, routing: each.routing === "occluded" ? "occluded" : "tight" }));
    }
    const start = boxExitPoint(hub, target, hubBox);
    const end = boxExitPoint(target, hub, target.box);
    const shown = distance(start, end) === 0 ? { ...end, x: end.x + 1 } : end;
    return { ...edge, start, end: shown, d: `M ${start.x} ${start.y} L ${shown.x} ${shown.y}`, routing: "occluded" };
  });
}

/** Puts each cluster where its ellipse is. */
export const withClusterExtents = (layout: GalaxyLayout): GalaxyLayout => ({
  ...layout,
  clusters: layout.clusters.map((cluster) => ({ ...cluster, ...clusterExtents(cluster) })),
});
