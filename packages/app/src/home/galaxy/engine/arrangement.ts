import { once } from "../../../util/once";
import { compareText } from "../../../util/text";
import { clusterExtents, hashToUnit, moveCluster } from "./geometry";
import { type ClusterPlacement, placeClusterMembers, projectPlanetRadius } from "./members";
import {
  clamp,
  GALAXY_MARGIN,
  type GalaxyLayout,
  type GalaxyLayoutOptions,
  HUB_AREA,
  isGroupCluster,
  isHubShown,
  NO_USAGE,
  type Point,
  type UsageLedger,
} from "./model";
import { type PlacedBox, searchStage } from "./stageSearch";

const DEFAULT_ASPECT = 1.4;
/** How far a cluster may stand from its point of the cloud. */
const MAX_JITTER = 10;

/** Places for clusters: dense near the hub, thinner outwards, nearest first. */
const cloudPoints = once((): readonly Point[] =>
  Array.from({ length: 8192 }, (_, j) => {
    const angle = hashToUnit(`cloud-angle:${j}`) * 2 * Math.PI;
    const radius = 22 * Math.sqrt(j + 1) * (0.55 + 0.75 * hashToUnit(`cloud-radius:${j}`));
    return { x: 1.35 * radius * Math.cos(angle), y: radius * Math.sin(angle) };
  }).sort((a, b) => Math.hypot(a.x, a.y) - Math.hypot(b.x, b.y)),
);

const finiteOr = (value: number | undefined, min: number, max: number, fallback: number) =>
  value !== undefined && Number.isFinite(value) ? clamp(value, min, max) : fallback;

/** Whether two boxes keep the gap in at least one direction. */
const isBoxClear = (a: PlacedBox, b: PlacedBox, gap: number) =>
  Math.abs(a.x - b.x) >= a.rx + b.rx + gap || Math.abs(a.y - b.y) >= a.ry + b.ry + gap;

/** Each cluster takes the first free place of the cloud. */
function placeOnCloud(
  placements: readonly ClusterPlacement[],
  options: GalaxyLayoutOptions,
  isFocus: boolean,
): ReadonlyMap<string, PlacedBox> {
  const spacing = finiteOr(options.spacing, 0.8, 1.4, 1);
  const gap = 12 + ((spacing - 0.8) / 0.6) * 80;
  const aspect = finiteOr(options.aspectRatio, 0.65, 1.65, DEFAULT_ASPECT);
  const stretch = aspect >= 1 ? Math.max(1.25, aspect) : aspect;
  const hasFamily = placements.some(({ cluster }) => cluster.projectIds.length > 1);
  const cloud = cloudPoints();
  const wide = hasFamily
    ? cloud.toSorted((a, b) => Math.hypot(a.x / stretch, a.y) - Math.hypot(b.x / stretch, b.y))
    : cloud;
  const placed: PlacedBox[] = isFocus ? [] : [{ x: 0, y: 0, ...HUB_AREA }];
  const boxes = new Map<string, PlacedBox>();
  const smallest = {
    rx: Math.min(...placements.map(({ cluster }) => cluster.rx)),
    ry: Math.min(...placements.map(({ cluster }) => cluster.ry)),
  };
  /** Leaves out the places on which not even the smallest cluster could stand any more. */
  const withoutTaken = (points: readonly Point[], { x, y, rx, ry }: PlacedBox) =>
    points.filter(
      (point) =>
        Math.abs(point.x - x) >= rx + smallest.rx + gap - MAX_JITTER ||
        Math.abs(point.y - y) >= ry + smallest.ry + gap - MAX_JITTER,
    );
  let forPlanets = cloud;
  let forGroups = wide;
  placements.forEach(({ cluster }, index) => {
    const isGroup = isGroupCluster(cluster);
    const size = { rx: cluster.rx + (isGroup ? 30 : 0), ry: cluster.ry + (isGroup ? GALAXY_MARGIN : 0) };
    const jitter = {
      x: (hashToUnit(`slot:${index}`) - 0.5) * 2 * MAX_JITTER,
      y: (hashToUnit(`slot:${index}:y`) - 0.5) * 2 * MAX_JITTER,
    };
    const free = (isGroup ? forGroups : forPlanets).find((point) => {
      const box = { ...size, x: point.x + jitter.x, y: point.y + jitter.y };
      return placed.every((other) => isBoxClear(box, other, gap));
    });
    const right = Math.max(0, ...placed.map(({ x, rx }) => x + rx));
    const beside = { x: right + size.rx + gap, y: jitter.y };
    const at = isFocus ? { x: 0, y: 0 } : free ? { x: free.x + jitter.x, y: free.y + jitter.y } : beside;
    const box = { ...size, ...at };
    placed.push(box);
    boxes.set(cluster.id, box);
    forPlanets = withoutTaken(forPlanets, box);
    if (isGroup) forGroups = withoutTaken(forGroups, box);
  });
  return boxes;
}

/**
 * Places all planets anew. With a stage the clusters find the places where the whole picture sits best on the page; that
 * takes long, so it runs in a worker. Where the page has no room for all of them, they stand as without a stage.
 */
export function arrangeGalaxy(
  layout: GalaxyLayout,
  options: GalaxyLayoutOptions,
  usage: UsageLedger = NO_USAGE,
  now: number = Date.now(),
): GalaxyLayout {
  if (layout.clusters.length === 0) return layout;
  const { hub } = layout;
  const isFocus = !isHubShown(layout);
  const projectCount = new Set(layout.clusters.flatMap(({ projectIds }) => projectIds)).size;
  const spacing = Math.max(1, finiteOr(options.spacing, 0.8, 1.4, 1));
  const context = { options, usage, now, spacing, projectCount };
  const placements = layout.clusters.map((cluster) => placeClusterMembers(cluster, context));

  const lastOpened = ({ cluster }: ClusterPlacement) =>
    projectPlanetRadius(cluster.projectIds[0] ?? "", usage, now, options).lastOpened ?? Number.NEGATIVE_INFINITY;
  const compare = (a: ClusterPlacement, b: ClusterPlacement): number => {
    const [groupA, groupB] = [isGroupCluster(a.cluster), isGroupCluster(b.cluster)];
    if (groupA !== groupB) return groupA ? -1 : 1;
    if (groupA) return b.cluster.rx * b.cluster.ry - a.cluster.rx * a.cluster.ry;
    const [openedA, openedB] = [lastOpened(a), lastOpened(b)];
    return options.centerByOpened === false || openedA === openedB ? 0 : openedB - openedA;
  };
  const ordered = placements.toSorted((a, b) => compare(a, b) || compareText(a.cluster.id, b.cluster.id));

  const stage = isFocus || options.draft ? undefined : options.stage;
  const onStage = stage && searchStage(layout, ordered, stage);
  const boxes = onStage ?? placeOnCloud(ordered, options, isFocus);
  const offsetOf = ({ cluster }: ClusterPlacement): Point => {
    const box = boxes.get(cluster.id) ?? { x: 0, y: 0 };
    // On the stage it is the ellipse that stands on the chosen point.
    const extents = onStage ? clusterExtents(cluster) : { x: 0, y: 0 };
    return { x: box.x - extents.x, y: box.y - extents.y };
  };

  let bounds = isFocus
    ? { left: 0, right: 0, top: 0, bottom: 0 }
    : { left: -HUB_AREA.rx, right: HUB_AREA.rx, top: -HUB_AREA.ry, bottom: HUB_AREA.ry };
  for (const placement of placements) {
    const { x, y } = offsetOf(placement);
    const { rx, ry } = boxes.get(placement.cluster.id) ?? { rx: 0, ry: 0 };
    bounds = {
      left: Math.min(bounds.left, x - rx - GALAXY_MARGIN),
      right: Math.max(bounds.right, x + rx + GALAXY_MARGIN),
      top: Math.min(bounds.top, y - ry - GALAXY_MARGIN),
      bottom: Math.max(bounds.bottom, y + ry + GALAXY_MARGIN),
    };
  }
  const origin = { x: -bounds.left, y: -bounds.top };
  const placed = placements.map((placement) => {
    const offset = offsetOf(placement);
    const at = { x: origin.x + offset.x, y: origin.y + offset.y };
    return {
      cluster: moveCluster(placement.cluster, at),
      nodes: placement.nodes.map((node) => ({ ...node, x: node.x + at.x, y: node.y + at.y })),
    };
  });
  const clusters = placed.map(({ cluster }) => cluster);
  return {
    width: Math.ceil(bounds.right - bounds.left),
    height: Math.ceil(bounds.bottom - bounds.top),
    hub: { ...hub, ...origin },
    clusters,
    nodes: placed.flatMap(({ nodes }) => nodes),
    edges: layout.edges.flatMap((edge) => {
      const cluster = clusters.find(({ id }) => id === edge.clusterId);
      if (!cluster) return [];
      const end = { x: cluster.x, y: cluster.y };
      return { ...edge, start: origin, end, d: `M ${origin.x} ${origin.y} L ${end.x} ${end.y}` };
    }),
  };
}
