import { fitGalaxyToStage } from "./camera";
import { overviewClusterShape } from "./clusters";
import {
  clusterExtents,
  clusterLabelShape,
  fitClusterBoundary,
  type GalaxyShape,
  labelHeightsAt,
  nodesOf,
  translateClusters,
} from "./geometry";
import { RADIUS_RESERVE } from "./members";
import {
  GALAXY_MARGIN,
  GALAXY_READABLE_SCALE,
  type GalaxyCluster,
  type GalaxyLayout,
  type GalaxyNode,
  type GalaxyStage,
  HUB_AREA,
  isGroupCluster,
  type LabelMetrics,
  MIN_FIT_SCALE,
  type Point,
  type Rect,
} from "./model";
import { brandShape, displayGalaxyAt, PANEL_MARGIN } from "./zoomed";

const GAP_PX = 8;
/** The distance between two places that are tried. */
const STEP_PX = 10;
const SHRINK = 0.88;
/** The share of the free room that boxes may fill: with more, they never find places for all. */
const MAX_FILL = 0.7;

type Box = Pick<GalaxyShape, "x" | "y" | "rx" | "ry">;

const isClear = (a: Box, b: Box, gap: number) =>
  Math.abs(a.x - b.x) >= a.rx + b.rx + gap || Math.abs(a.y - b.y) >= a.ry + b.ry + gap;

/** A cluster's body from its middle, and how far its title reaches beyond it, on the side away from the hub. */
interface Body {
  readonly at: Point;
  readonly rx: number;
  readonly ry: number;
  readonly title: number;
}

function bodyOf(layout: GalaxyLayout, cluster: GalaxyCluster, scale: number, heights: LabelMetrics): Body {
  const { x, y, rx, ry } = clusterLabelShape(layout, cluster, scale, heights);
  if (!isGroupCluster(cluster)) return { at: { x, y }, rx, ry, title: 0 };
  const extents = clusterExtents(cluster);
  return { at: extents, rx, ry: extents.ry, title: 2 * (ry - extents.ry) };
}

const boxAt = ({ rx, ry, title }: Body, { x, y }: Point, hub: Point): Box => ({
  x,
  y: y + (y >= hub.y ? title : -title) / 2,
  rx,
  ry: ry + title / 2,
});

type Way = "apart" | "together";

const gatherAt = (layout: GalaxyLayout, stage: GalaxyStage, scale: number, way: Way): GalaxyLayout | undefined => {
  const gathered = packStage(layout, stage, scale, way);
  return gathered && fitGalaxyToStage(gathered, stage) ? gathered : undefined;
};

/** All of a layout on the stage, as small as it can still be read; nothing where the page has no room for it. */
const gatherSmallest = (layout: GalaxyLayout, stage: GalaxyStage): GalaxyLayout | undefined =>
  gatherAt(layout, stage, MIN_FIT_SCALE, "apart") ?? gatherAt(layout, stage, MIN_FIT_SCALE, "together");

function gatherWhole(layout: GalaxyLayout, stage: GalaxyStage): GalaxyLayout | undefined {
  const fit = fitGalaxyToStage(layout, stage);
  for (let scale = GALAXY_READABLE_SCALE; scale > (fit?.scale ?? MIN_FIT_SCALE); scale *= SHRINK) {
    const gathered = gatherAt(layout, stage, scale, "apart");
    if (gathered) return gathered;
  }
  // What the panels push aside stays there, also when the page gets wider.
  return fit ? moveAlong(layout, layout, fit.displayed) : gatherSmallest(layout, stage);
}

const MAX_SHOWN = 4;
const isLarge = ({ projectIds }: GalaxyCluster) => projectIds.length > MAX_SHOWN;

/**
 * The layout with nothing out of sight or below the page's panels when it is seen whole, and as large as can be read if
 * there is room. What stands well stays, all else goes to the nearest free place; where that leaves too many gaps, all
 * move together. Without room for that, places are found for folded groups, and then on the next stage. Where even those
 * have none, they only come as close as they can: the rest is reached by panning.
 */
export function gatherOnStage(layout: GalaxyLayout, ...stages: readonly GalaxyStage[]): GalaxyLayout {
  const canFold = layout.clusters.some(isLarge);
  const folded = canFold ? foldGroups({ ...layout, isFolded: true }) : layout;
  for (const stage of stages) {
    const whole = gatherWhole(layout, stage);
    if (whole) return whole;
    const gathered = canFold ? gatherWhole(folded, stage) : undefined;
    if (gathered) return { ...moveAlong(layout, folded, gathered), isFolded: true };
  }
  return canFold ? { ...moveAlong(layout, folded, drawTogether(folded)), isFolded: true } : layout;
}

/** Moves each cluster of a layout by as much as it has moved from `before` to `after`. */
function moveAlong(layout: GalaxyLayout, before: GalaxyLayout, after: GalaxyLayout): GalaxyLayout {
  const deltas = before.clusters.flatMap(({ id, x, y }) => {
    const to = after.clusters.find((cluster) => cluster.id === id);
    return to ? [[id, { x: to.x - x, y: to.y - y }] as const] : [];
  });
  return translateClusters(layout, new Map(deltas));
}

/** Everything as near to the hub as it can stand without touching anything else. */
function drawTogether(layout: GalaxyLayout): GalaxyLayout {
  const { hub, clusters } = layout;
  const deltasAt = (share: number) =>
    new Map(clusters.map(({ id, x, y }) => [id, { x: (share - 1) * (x - hub.x), y: (share - 1) * (y - hub.y) }]));
  for (let share = 0.2; share < 1; share += 0.05) {
    const near = translateClusters(layout, deltasAt(share));
    const boxes: readonly Box[] = [
      { x: hub.x, y: hub.y, ...HUB_AREA },
      ...near.clusters.map((cluster) => ({
        ...clusterExtents(cluster),
        ...(isGroupCluster(cluster) && { ry: cluster.ry + GALAXY_MARGIN }),
      })),
    ];
    const isFree = boxes.every((box, index) => boxes.slice(0, index).every((other) => isClear(box, other, 0)));
    if (isFree) return near;
  }
  return layout;
}

/** In a folded layout, large groups show four of their planets and a chip that stands for the others. */
export function foldGroups(layout: GalaxyLayout): GalaxyLayout {
  if (!layout.isFolded) return layout;
  const folded = layout.clusters.filter(isLarge).map((cluster) => fold(cluster, nodesOf(layout, cluster.id)));
  const clusters = new Map(folded.map(({ cluster }) => [cluster.id, cluster]));
  return {
    ...layout,
    clusters: layout.clusters.map((cluster) => clusters.get(cluster.id) ?? cluster),
    nodes: [
      ...layout.nodes.filter(({ clusterId }) => !clusters.has(clusterId)),
      ...folded.flatMap(({ nodes }) => nodes),
    ],
  };
}

function fold(cluster: GalaxyCluster, members: readonly GalaxyNode[]) {
  // The members stand around the cluster's own position: the middle of its ellipse moves with each planet that comes or
  // goes.
  const { x, y } = cluster;
  const { visibleIds, positions, collapsedCount } = overviewClusterShape(cluster, MAX_SHOWN, RADIUS_RESERVE);
  const nodes = members.flatMap((node) => {
    const place = positions[visibleIds.indexOf(node.id)];
    return place ? { ...node, x: x + place.x, y: y + place.y } : [];
  });
  return { nodes, cluster: fitClusterBoundary({ ...cluster, visibleIds, collapsedCount }, nodes, true) };
}

function packStage(layout: GalaxyLayout, stage: GalaxyStage, scale: number, way: Way): GalaxyLayout | undefined {
  const { hub } = layout;
  const { target, brand, labels } = stage;
  const origin = { x: target.x - brand.x - brand.width / 2, y: target.y - brand.y - brand.height / 2 };
  const toBox = ({ x, y, width, height }: Rect, margin: Point): Box => ({
    x: hub.x + (x + width / 2 - origin.x) / scale,
    y: hub.y + (y + height / 2 - origin.y) / scale,
    rx: (width / 2 + margin.x) / scale,
    ry: (height / 2 + margin.y) / scale,
  });
  const sight = toBox({ x: 0, y: 0, width: stage.width, height: stage.height }, { x: -GAP_PX, y: -GAP_PX });
  const taken = [brandShape(layout, brand, scale), ...stage.obstacles.map((rect) => toBox(rect, PANEL_MARGIN))];
  const gap = GAP_PX / scale;
  const isFree = (box: Box) =>
    Math.abs(box.x - sight.x) + box.rx <= sight.rx &&
    Math.abs(box.y - sight.y) + box.ry <= sight.ry &&
    taken.every((other) => isClear(box, other, gap));

  const areaOf = (boxes: readonly Box[]) => boxes.reduce((sum, { rx, ry }) => sum + (rx + gap / 2) * (ry + gap / 2), 0);
  const heights = labelHeightsAt(layout, scale, labels);
  const needed = areaOf(layout.clusters.map((cluster) => clusterLabelShape(layout, cluster, scale, heights)));
  if (needed > MAX_FILL * (areaOf([sight]) - areaOf(taken))) return undefined;

  const shown = displayGalaxyAt(layout, scale, labels, brand);
  const distance = ({ at }: Body) => Math.hypot(at.x - hub.x, at.y - hub.y);
  const items = shown.clusters
    .map((cluster, index) => ({
      ...bodyOf(shown, cluster, scale, heights),
      cluster,
      from: layout.clusters[index] ?? cluster,
    }))
    .sort((a, b) => b.rx * b.ry - a.rx * a.ry || distance(a) - distance(b));
  const deltas = new Map<string, Point>();
  const stand = (item: (typeof items)[number], place: Point) => {
    const { cluster, from, at } = item;
    taken.push(boxAt(item, place, hub));
    deltas.set(cluster.id, { x: cluster.x - from.x + place.x - at.x, y: cluster.y - from.y + place.y - at.y });
  };
  /** Large clusters in the corners leave the others the most room around the hub. */
  const aimOf = ({ at, title }: Body): Point => {
    if (way === "apart") return at;
    if (title === 0) return hub;
    return { x: sight.x + Math.sign(at.x - hub.x) * sight.rx, y: sight.y + Math.sign(at.y - hub.y) * sight.ry };
  };
  const homeless = items.filter((item) => {
    const stands = way === "apart" && isFree(boxAt(item, item.at, hub));
    if (stands) stand(item, item.at);
    return !stands;
  });
  for (const item of homeless) {
    const isFreeAt = (place: Point) => isFree(boxAt(item, place, hub));
    const place = nearestFreePlace(aimOf(item), sight, STEP_PX / scale, isFreeAt);
    if (!place) return undefined;
    stand(item, place);
  }
  return translateClusters(layout, deltas);
}

function nearestFreePlace(
  to: Point,
  { x: middleX, y: middleY, rx, ry }: Box,
  step: number,
  isFree: (place: Point) => boolean,
): Point | undefined {
  let nearest: Point | undefined;
  let shortest = Number.POSITIVE_INFINITY;
  for (let x = middleX - rx; x <= middleX + rx; x += step) {
    for (let y = middleY - ry; y <= middleY + ry; y += step) {
      const distance = Math.hypot(x - to.x, y - to.y);
      if (distance >= shortest || !isFree({ x, y })) continue;
      nearest = { x, y };
      shortest = distance;
    }
  }
  return nearest;
}
