/*
 * Turns a resting layout into the one shown at a given scale, where labels take more room in
 * layout units. `displayGalaxyAt` first moves planets up and down within their clusters and refits
 * the boundaries, then pushes whole clusters apart from each other, the hub and the panels. Both
 * stages use the same method: repeated sweeps over pairwise constraints with multipliers that
 * can't go below zero. What doesn't depend on the scale is cached per layout object, so a layout
 * must not be changed in place once it was shown. Clusters are handled in the order of their ids,
 * and their indices must agree across shapes, normals and offsets.
 */
import {
  boundsOf,
  boxCorners,
  clusterBoundary,
  clusterContent,
  clusterLabelShape,
  fitClusterBoundary,
  type GalaxyShape,
  hubShape,
  labelFactorAt,
  labelHeightsAt,
  labelMetricsDigest,
  nodeLabelBox,
  nodesOf,
  separatingNormal,
  shapeExtentAlong,
  translateClusters,
  withBoundary,
} from "./geometry";
import {
  clamp,
  type GalaxyCluster,
  type GalaxyLayout,
  type GalaxyNode,
  isHubShown,
  type LabelMetrics,
  type Point,
  type Rect,
} from "./model";
import { straightenEdges } from "./settling";

/**
 * Upper bound for both solvers; they usually leave their loops earlier, when a sweep changes
 * nothing of note.
 */
const MAX_SWEEPS = 256;
const GAP = 10;
const MAX_APPROACH = 320;
/** The room around the page's panels, on the screen: planets don't hang on them. */
export const PANEL_MARGIN: Point = { x: 12, y: 30 };

interface LabelConstraint {
  readonly upper: number;
  readonly lower: number;
  /** The lower one must move down by at least this more than the upper one. */
  readonly need: number;
}

/** Moves planets up and down until their labels, which have grown, keep the room that they had. */
function separateClusterLabels(
  nodes: readonly GalaxyNode[],
  heights: LabelMetrics,
  neutralHeights: LabelMetrics,
): readonly GalaxyNode[] {
  // A single planet has nothing to make room for.
  if (nodes.length <= 1) return nodes;
  const sides = ({ y, ry }: GalaxyShape) => ({ top: y - ry, bottom: y + ry });
  const boxes = nodes.map((node, index) => {
    // Who is above whom, and which labels share a column, is read from the neutral boxes. It
    // therefore stays the same however far the labels grow.
    const neutral = nodeLabelBox(node, neutralHeights);
    return { index, neutral, at: sides(neutral), now: sides(nodeLabelBox(node, heights)) };
  });
  const byLeft = boxes.toSorted((a, b) => a.neutral.x - a.neutral.rx - (b.neutral.x - b.neutral.rx));
  const constraints: LabelConstraint[] = [];
  byLeft.forEach((a, position) => {
    for (const b of byLeft.slice(position + 1)) {
      // The list is sorted by left side, so once one box starts right of `a`, the remaining ones
      // do too.
      if (b.neutral.x - b.neutral.rx >= a.neutral.x + a.neutral.rx) break;
      const [upper, lower] = b.neutral.y < a.neutral.y ? [b, a] : [a, b];
      // Room that was there is kept up to `GAP`: 4 stays 4, 30 asks for only 10, and labels that
      // overlapped at rest need only touch.
      const kept = clamp(lower.at.top - upper.at.bottom, 0, GAP);
      // A negative need is spare room. If the upper label now ends at 50, the lower one starts at
      // 45 and 4 is to be kept, the need is 9.
      constraints.push({ upper: upper.index, lower: lower.index, need: upper.now.bottom + kept - lower.now.top });
    }
  });
  if (constraints.length === 0) return nodes;

  const shifts = nodes.map(() => 0);
  const shift = (index: number) => shifts[index] ?? 0;
  const multipliers = constraints.map(() => 0);
  for (let sweep = 0; sweep < MAX_SWEEPS; sweep += 1) {
    let largest = 0;
    constraints.forEach(({ upper, lower, need }, index) => {
      const last = multipliers[index] ?? 0;
      // Half of the shortfall goes to each side: a need of 9 moves the upper one up by 4.5 and the
      // lower one down by 4.5. The multiplier remembers the total push, so a later sweep can take
      // back what other pairs have made needless, but can't pull two planets together.
      const next = Math.max(0, last + (need - shift(lower) + shift(upper)) * 0.5);
      const change = next - last;
      multipliers[index] = next;
      shifts[upper] = shift(upper) - change;
      shifts[lower] = shift(lower) + change;
      largest = Math.max(largest, Math.abs(change));
    });
    if (largest < 1e-9) break;
  }
  // The sweeps may stop with a small remainder. This pass goes from top to bottom and only pushes
  // down, so a planet is settled before those below it are measured against it.
  for (const { index } of boxes.toSorted((a, b) => a.neutral.y - b.neutral.y || a.index - b.index)) {
    const needs = constraints.filter(({ lower }) => lower === index).map(({ upper, need }) => shift(upper) + need);
    shifts[index] = Math.max(shift(index), ...needs);
  }
  // Taking off the mean leaves the average height of the planets where it was.
  const mean = shifts.reduce((sum, each) => sum + each, 0) / shifts.length;
  return nodes.map((node, index) => ({ ...node, y: node.y + shift(index) - mean }));
}

/** The smallest ellipse around the moved planets that isn't smaller than it was. */
function refitClusterBoundary(
  cluster: GalaxyCluster,
  nodes: readonly GalaxyNode[],
  heights: LabelMetrics,
): GalaxyCluster {
  if (nodes.length === 0) return cluster;
  const { boxes, chip } = clusterContent(cluster, nodes, heights);
  const { left, right, top, bottom } = boundsOf(boxes);
  const centre = { x: (left + right) / 2, y: (top + bottom) / 2 };
  const corners = boxes.flatMap(boxCorners);
  const neutral = clusterBoundary(cluster);
  // `t` trades width for height at equal area before the ellipse is scaled up to reach the
  // farthest corner. Content of 200 by 100 with a box in its corner gives, at t = 0, radii 100 and
  // 50 times 1.414 plus 8: about 149 and 79. Neither radius falls below the neutral one.
  const radiiAt = (t: number) => {
    const a = Math.max(1, (right - left) / 2) * Math.exp(t);
    const b = Math.max(1, (bottom - top) / 2) / Math.exp(t);
    const factor = Math.max(1, ...corners.map(({ x, y }) => Math.hypot((x - centre.x) / a, (y - centre.y) / b)));
    return { rx: Math.max(neutral.rx, a * factor + 8), ry: Math.max(neutral.ry, b * factor + 8) };
  };
  const area = (t: number) => {
    const { rx, ry } = radiiAt(t);
    return rx * ry;
  };
  // A search by thirds: each step drops the third next to the worse probe, so 36 steps narrow the
  // range of 1.2 to less than a millionth. The factor pi is left out of the area, as it doesn't
  // alter the comparison.
  let low = -0.6;
  let high = 0.6;
  for (let step = 0; step < 36; step += 1) {
    const third = (high - low) / 3;
    if (area(low + third) <= area(high - third)) high -= third;
    else low += third;
  }
  return withBoundary(cluster, centre, radiiAt((low + high) / 2), neutral.tilt, chip);
}

/** Whether growing labels could bring two shapes together. Those further apart are kept so by what is between them. */
const isNear = (a: GalaxyShape, b: GalaxyShape): boolean =>
  Math.hypot(a.x - b.x, a.y - b.y) < Math.hypot(a.rx, a.ry) + Math.hypot(b.rx, b.ry) + MAX_APPROACH;

interface SeparatedLayout {
  readonly factor: number;
  readonly heights: LabelMetrics;
  readonly layout: GalaxyLayout;
}

/** All that doesn't depend on the scale. */
interface DisplayBasis {
  readonly digest: string;
  readonly ordered: readonly GalaxyCluster[];
  readonly members: ReadonlyMap<string, readonly GalaxyNode[]>;
  readonly neutral: readonly GalaxyCluster[];
  readonly neutralHeights: LabelMetrics;
  /** The clusters at rest, then the hub if it is shown. */
  readonly originals: readonly GalaxyShape[];
  /**
   * `a` and `b` are indices into `originals`, and `a` is a cluster in each case.
   */
  readonly normals: readonly (Point & { readonly a: number; readonly b: number })[];
  /**
   * Holds the result for the last label factor only; another factor replaces it.
   */
  separated?: SeparatedLayout;
}

/**
 * Keyed by the layout object itself, so an entry can go when its layout is no longer used.
 */
const bases = new WeakMap<GalaxyLayout, DisplayBasis>();

function prepareDisplayBasis(layout: GalaxyLayout, metrics: LabelMetrics): DisplayBasis {
  const digest = labelMetricsDigest(metrics);
  const known = bases.get(layout);
  // Other label metrics make the whole basis stale, including the separated layout stored in it.
  if (known?.digest === digest) return known;
  const neutralHeights = labelHeightsAt(layout, 1, metrics);
  // Sorting by id makes the order of the constraints, and so the course of the sweeps, independent
  // of the order in the layout. `inOrderOf` restores that order at the end.
  const ordered = layout.clusters.toSorted((a, b) => a.id.localeCompare(b.id));
  const members = new Map(
    ordered.map(({ id }) => [id, nodesOf(layout, id).toSorted((a, b) => a.id.localeCompare(b.id))]),
  );
  const neutral = ordered.map((cluster) =>
    fitClusterBoundary(cluster, members.get(cluster.id) ?? [], true, neutralHeights),
  );
  const originals = neutral.map((cluster) => clusterLabelShape(layout, cluster, 1, neutralHeights));
  if (isHubShown(layout)) originals.push(hubShape(layout));
  // Each pair is taken once, with the hub last as a partner. The directions are fixed at rest, so
  // that clusters are pushed the same way at neighbouring scales.
  const normals = neutral.flatMap((_, a) =>
    originals.slice(a + 1).flatMap((shape, offset) => {
      const own = originals[a] ?? shape;
      return isNear(own, shape) ? { a, b: a + 1 + offset, ...separatingNormal(own, shape) } : [];
    }),
  );
  const basis = { digest, ordered, members, neutral, neutralHeights, originals, normals };
  bases.set(layout, basis);
  return basis;
}

/** The layout with its labels at their size for that scale. All larger scales share one. */
function separateLabels(layout: GalaxyLayout, basis: DisplayBasis, scale: number, metrics: LabelMetrics) {
  const factor = labelFactorAt(scale);
  if (basis.separated?.factor === factor) return basis.separated;
  const heights = labelHeightsAt(layout, scale, metrics);
  const moved = new Map<string, GalaxyNode>();
  const clusters = basis.neutral.map((cluster) => {
    const members = basis.members.get(cluster.id) ?? [];
    // The planet that an automatic cluster is named after, provided it still stands exactly at the
    // cluster's centre.
    const root = members.find(
      ({ id, x, y }) => !cluster.manual && cluster.id === `auto:${id}` && x === cluster.x && y === cluster.y,
    );
    let nodes = separateClusterLabels(members, heights, basis.neutralHeights);
    // Separation may have moved the root. Shifting all planets back by the same amount returns it
    // to its height and leaves the distances between labels as they are.
    const rootShift = root ? root.y - (nodes.find(({ id }) => id === root.id)?.y ?? root.y) : 0;
    if (rootShift !== 0) nodes = nodes.map((node) => ({ ...node, y: node.y + rootShift }));
    for (const node of nodes) moved.set(node.id, node);
    return refitClusterBoundary(cluster, nodes, heights);
  });
  const nodes = layout.nodes.map((node) => moved.get(node.id) ?? node);
  basis.separated = { factor, heights, layout: { ...layout, nodes, clusters } };
  return basis.separated;
}

/** The axis along which two boxes are apart already: they may stay as they are. */
function clearAxis(a: GalaxyShape, b: GalaxyShape): Point | undefined {
  // Only for two boxes: with an ellipse, the half extents alone don't give the best direction.
  if (!a.box || !b.box) return undefined;
  if (Math.abs(b.x - a.x) >= a.rx + b.rx + GAP) return { x: Math.sign(b.x - a.x), y: 0 };
  if (Math.abs(b.y - a.y) >= a.ry + b.ry + GAP) return { x: 0, y: Math.sign(b.y - a.y) };
  return undefined;
}

interface ClusterConstraint extends Point {
  readonly a: number;
  readonly b: number;
  readonly gap: number;
}

/**
 * The layout as it is shown at a scale: labels stay readable, so what is near each other moves apart. The hub stays.
 * The brand is given from the hub's place in screen pixels, obstacles in layout units.
 */
export function displayGalaxyAt(
  layout: GalaxyLayout,
  scale: number,
  metrics: LabelMetrics = new Map(),
  brand?: Rect,
  obstacles: readonly Rect[] = [],
): GalaxyLayout {
  const basis = prepareDisplayBasis(layout, metrics);
  const { heights, layout: base } = separateLabels(layout, basis, scale, metrics);
  const count = base.clusters.length;
  const shapes: GalaxyShape[] = base.clusters.map((cluster) => clusterLabelShape(base, cluster, scale, heights));
  // The hub or brand must come right after the clusters, at the index that the stored normals use
  // for it.
  if (basis.originals.length > count) shapes.push(brand ? brandShape(layout, brand, scale) : hubShape(layout));
  const firstObstacle = shapes.length;
  for (const { x, y, width, height } of obstacles) {
    const centre = { x: x + width / 2, y: y + height / 2 };
    // The margin is in pixels, so it grows in layout units when zoomed out: at scale 0.5, 12
    // pixels become 24 units.
    shapes.push({
      ...centre,
      rx: width / 2 + PANEL_MARGIN.x / scale,
      ry: height / 2 + PANEL_MARGIN.y / scale,
      angle: 0,
      box: true,
    });
  }

  const constrain = (a: number, b: number, normal: Point): ClusterConstraint[] => {
    const [shapeA, shapeB] = [shapes[a], shapes[b]];
    if (!shapeA || !shapeB) return [];
    // For boxes already clear of each other this axis gives a gap of zero or less, so the pair
    // isn't moved by itself. The constraint stays, to stop other pushes from bringing them
    // together.
    const { x, y } = clearAxis(shapeA, shapeB) ?? normal;
    const room = shapeExtentAlong(shapeA, x, y) + shapeExtentAlong(shapeB, x, y) + GAP;
    // How much further apart the two must get along the normal. Extents of 60 and 50 need 120 with
    // `GAP`; at a distance of 100 the gap is 20. Zero or less is met already.
    return [{ a, b, x, y, gap: room - ((shapeB.x - shapeA.x) * x + (shapeB.y - shapeA.y) * y) }];
  };
  const constraints = [
    ...basis.normals.flatMap((normal) => constrain(normal.a, normal.b, normal)),
    ...base.clusters.flatMap((_, a) =>
      shapes.slice(firstObstacle).flatMap((obstacle, offset) => {
        // The direction away from a panel comes from the cluster at rest, while the room needed
        // comes from its present shape. Obstacles vary by call, so these normals can't be part of
        // the basis.
        const own = basis.originals[a];
        return own ? constrain(a, firstObstacle + offset, separatingNormal(own, obstacle)) : [];
      }),
    ),
  ];
  // Without any push the clusters need no translation, but edges still have to be straightened, as
  // planets may have moved inside them.
  const offsets = pushApart(constraints, shapes.length, count);
  if (!offsets) return straightenEdges(inOrderOf(layout, base));

  const moved = translateClusters(
    base,
    new Map(base.clusters.map(({ id }, index) => [id, offsets[index] ?? { x: 0, y: 0 }])),
  );
  return straightenEdges(inOrderOf(layout, moved));
}

/** The clusters in the order that the layout gives them. */
function inOrderOf({ clusters }: GalaxyLayout, layout: GalaxyLayout): GalaxyLayout {
  const byID = new Map(layout.clusters.map((cluster) => [cluster.id, cluster]));
  return { ...layout, clusters: clusters.map((cluster) => byID.get(cluster.id) ?? cluster) };
}

export function brandShape({ hub }: Pick<GalaxyLayout, "hub">, brand: Rect, scale: number): GalaxyShape {
  // The brand keeps its size in pixels, so it takes more of the layout when zoomed out: 200 pixels
  // at scale 0.5 have a half width of 200 units.
  return {
    x: hub.x + (brand.x + brand.width / 2) / scale,
    y: hub.y + (brand.y + brand.height / 2) / scale,
    rx: brand.width / (2 * scale),
    ry: brand.height / (2 * scale),
    angle: 0,
    box: true,
  };
}

/** The least movement that meets all constraints; only the first `movable` shapes move. Nothing when none must. */
function pushApart(
  constraints: readonly ClusterConstraint[],
  count: number,
  movable: number,
): readonly Point[] | undefined {
  const xs = new Float64Array(count);
  const ys = new Float64Array(count);
  const multipliers = new Float64Array(constraints.length);
  let hasMoved = false;
  for (let sweep = 0; sweep < MAX_SWEEPS; sweep += 1) {
    let hasChanged = false;
    constraints.forEach(({ a, b, x, y, gap }, index) => {
      // Shapes from `movable` on have no weight and stay at zero. At least one side of each
      // constraint must be movable, or the division below is by zero.
      const weightA = a < movable ? 1 : 0;
      const weightB = b < movable ? 1 : 0;
      const apart = ((xs[b] ?? 0) - (xs[a] ?? 0)) * x + ((ys[b] ?? 0) - (ys[a] ?? 0)) * y;
      const last = multipliers[index] ?? 0;
      // A gap of 20 between two clusters moves each by 10; against the hub or a panel the cluster
      // takes all 20. As with the labels, the kept multiplier lets a push shrink again when others
      // make it needless.
      const next = Math.max(0, last + (gap - apart) / (weightA + weightB));
      if (next === last) return;
      const change = next - last;
      multipliers[index] = next;
      xs[a] = (xs[a] ?? 0) - change * x * weightA;
      ys[a] = (ys[a] ?? 0) - change * y * weightA;
      xs[b] = (xs[b] ?? 0) + change * x * weightB;
      ys[b] = (ys[b] ?? 0) + change * y * weightB;
      hasChanged = true;
    });
    if (!hasChanged) break;
    hasMoved = true;
  }
  // Tells the caller that every constraint was met from the start, which differs from a list of
  // zero offsets.
  if (!hasMoved) return undefined;
  return Array.from({ length: movable }, (_, index) => ({ x: xs[index] ?? 0, y: ys[index] ?? 0 }));
}
