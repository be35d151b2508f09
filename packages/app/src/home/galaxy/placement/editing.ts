import {
  fitClusterBoundary,
  hashToUnit,
  nodeLabelBox,
  nodesOf,
  shapesOverlap,
  translateClusters,
} from "../engine/geometry";
import type { GalaxyCluster, GalaxyLayout, GalaxyNode, Point } from "../engine/model";
import { resolveOverlap, settleGalaxyLayout } from "../engine/settling";
import {
  anchorsFromCheckpoint,
  applyAnchors,
  captureLayout,
  clusterPlaceOf,
  type GalaxyCheckpoint,
  rebaseOnNaturalLayout,
  toClusterId,
} from "./anchoring";
import { type GalaxyAnchors, isGalaxyPoint, placementFailure } from "./scenes";

/** What an edit by hand comes to. Nothing is stored here. */
export type GalaxyPlan =
  | { readonly ok: true; readonly layout: GalaxyLayout; readonly anchors: GalaxyAnchors }
  | { readonly ok: false; readonly reason: string };

const GAP = 10;
const SEARCH_STEPS = 192;

function settled(anchors: GalaxyAnchors, layout: GalaxyLayout, anchorClusterId: string): GalaxyPlan {
  // A folded layout isn't settled: that would make room for planets that aren't drawn.
  const next = layout.isFolded ? layout : settleGalaxyLayout(layout, anchorClusterId);
  return { ok: true, layout: next, anchors: captureLayout(anchors, next) };
}

const withEntry = <T>(entries: ReadonlyMap<string, T>, key: string, value: T): ReadonlyMap<string, T> =>
  new Map([...entries, [key, value] as const]);

/**
 * Moves a planet: with a target into that cluster, with null out into a family of its own, else inside its cluster.
 */
export function planStarMove(
  planetId: string,
  point: Point,
  checkpoint: GalaxyCheckpoint,
  target?: string | null,
): GalaxyPlan {
  if (checkpoint.naturalLayout) {
    const rebased = rebaseOnNaturalLayout(checkpoint, planetId, point, target);
    return planStarMove(planetId, rebased.point, rebased.checkpoint, target);
  }
  const { layout } = checkpoint;
  const planet = layout.nodes.find(({ id }) => id === planetId);
  if (!planet || !isGalaxyPoint(point)) return placementFailure("shell.placementInvalid");
  let anchors = anchorsFromCheckpoint(checkpoint);
  const ownRoot = `auto:${planetId}`;
  const clusterId = target === undefined ? planet.clusterId : target === null ? ownRoot : toClusterId(target);

  const isLeavingFamily =
    target !== undefined && planet.clusterId === ownRoot && (target === null || clusterId !== ownRoot);
  const family = isLeavingFamily ? nodesOf(layout, ownRoot).filter(({ id }) => id !== planetId) : [];
  const [heir] = family.map(({ id }) => id).sort((a, b) => a.localeCompare(b));
  if (heir !== undefined) {
    const root = `auto:${heir}`;
    anchors = {
      ...anchors,
      centers: withEntry(anchors.centers, root, anchors.centers.get(clusterId) ?? point),
      membership: new Map([...anchors.membership, ...family.map(({ id }) => [id, root] as const)]),
    };
  }
  anchors = {
    ...anchors,
    nodes: withEntry(anchors.nodes, planetId, { ...point, clusterId }),
    membership: target === undefined ? anchors.membership : withEntry(anchors.membership, planetId, clusterId),
    centers: anchors.centers.has(clusterId) ? anchors.centers : withEntry(anchors.centers, clusterId, { ...point }),
  };
  const moved = applyAnchors(layout, anchors);
  const members = nodesOf(moved, clusterId);
  const own = members.find(({ id }) => id === planetId);
  const isCrowded =
    own && members.some((other) => other !== own && shapesOverlap(nodeLabelBox(own), nodeLabelBox(other), GAP));
  if (!isCrowded) return settled(anchors, moved, clusterId);
  const ids = members.map(({ id }) => id);
  return planGroupPlacement(clusterId, planetId, point, { ...checkpoint, anchors, layout: moved }, ids);
}

export function planGroupMove(reference: string, delta: Point, checkpoint: GalaxyCheckpoint): GalaxyPlan {
  const layout = checkpoint.naturalLayout ?? checkpoint.layout;
  const clusterId = toClusterId(reference);
  if (!isGalaxyPoint(delta) || !layout.clusters.some(({ id }) => id === clusterId)) {
    return placementFailure("shell.clusterMoveInvalid");
  }
  return settled(
    anchorsFromCheckpoint(checkpoint),
    translateClusters(layout, new Map([[clusterId, delta]])),
    clusterId,
  );
}

/** Puts a planet among the members of a group, or makes a group of the members. */
export function planGroupPlacement(
  reference: string,
  planetId: string,
  point: Point,
  checkpoint: GalaxyCheckpoint,
  given?: readonly string[],
): GalaxyPlan {
  const clusterId = toClusterId(reference);
  if (checkpoint.naturalLayout) {
    const { clusters, nodes } = checkpoint.layout;
    const isShown = clusters.some(({ id }) => id === clusterId);
    const distance = ({ x, y }: Point) => Math.hypot(x - point.x, y - point.y);
    const [nearest] = nodes
      .filter(({ id }) => id !== planetId && given?.includes(id))
      .sort((a, b) => distance(a) - distance(b) || a.id.localeCompare(b.id));
    const rebased = isShown
      ? rebaseOnNaturalLayout(checkpoint, planetId, point, reference)
      : rebaseOnNaturalLayout(checkpoint, planetId, point, undefined, nearest?.id ?? planetId);
    return planGroupPlacement(reference, planetId, rebased.point, rebased.checkpoint, given);
  }
  const { layout } = checkpoint;
  const cluster = layout.clusters.find(({ id }) => id === clusterId);
  const members = [...new Set(given ?? [...(cluster?.projectIds ?? []), planetId])].sort();
  const nodes = members.flatMap((member) => layout.nodes.find(({ id }) => id === member) ?? []);
  const isComplete = members.includes(planetId) && nodes.length === members.length;
  if (!isGalaxyPoint(point) || !isComplete || (!cluster && members.length < 2)) {
    return placementFailure("shell.pairIncomplete");
  }
  const centre: Point = cluster ? { x: cluster.x, y: cluster.y } : { x: point.x, y: point.y };
  const isPair = !cluster && nodes.length === 2;
  const placed = isPair
    ? placePair(clusterId, nodes, centre)
    : placeAround(
        clusterId,
        nodes,
        point,
        (node) => cluster !== undefined && node.clusterId === clusterId && node.id !== planetId,
      );

  const base = anchorsFromCheckpoint(checkpoint);
  const anchors: GalaxyAnchors = {
    ...base,
    centers: withEntry(base.centers, clusterId, centre),
    membership: new Map(members.map((member) => [member, clusterId])),
    nodes: new Map([...base.nodes, ...placed.map(({ id, x, y }) => [id, { x, y, clusterId }] as const)]),
  };
  const template =
    cluster ?? layout.clusters.find(({ id }) => id === nodes.find((node) => node.id === planetId)?.clusterId);
  const group = template && groupOf(template, clusterId, centre, members, placed, cluster !== undefined);
  if (!group) return placementFailure("shell.pairIncomplete");
  const withGroup = { ...layout, clusters: [...layout.clusters.filter(({ id }) => id !== clusterId), group] };
  const shaped = { ...anchors, shapes: withEntry(anchors.shapes, clusterId, clusterPlaceOf(group)) };
  return settled(shaped, applyAnchors(withGroup, shaped, { focusClusterId: clusterId }), clusterId);
}

function groupOf(
  template: GalaxyCluster,
  id: string,
  centre: Point,
  members: readonly string[],
  nodes: readonly GalaxyNode[],
  isKnown: boolean,
): GalaxyCluster {
  const group: GalaxyCluster = {
    ...template,
    ...centre,
    id,
    manual: id.startsWith("group:"),
    projectIds: members,
    visibleIds: members,
    collapsedCount: 0,
    entry: centre,
    rx: Math.max(isKnown ? template.rx : 140, ...nodes.map(({ x }) => Math.abs(x - centre.x) + 100)),
    ry: Math.max(isKnown ? template.ry : 100, ...nodes.map(({ y, r }) => Math.abs(y - centre.y) + r + 50)),
  };
  return fitClusterBoundary(group, nodes, true);
}

/** Two planets side by side, slightly turned, with 20 between their labels. */
function placePair(clusterId: string, nodes: readonly GalaxyNode[], centre: Point): readonly GalaxyNode[] {
  const [first, second] = nodes.map((node) => nodeLabelBox(node));
  if (!first || !second) return nodes;
  const angle = ((hashToUnit(`${clusterId}:pair`) - 0.5) * Math.PI) / 6;
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  const distance = Math.min(
    (first.rx + second.rx + 20) / Math.abs(cos),
    sin === 0 ? Number.POSITIVE_INFINITY : (first.ry + second.ry + 20) / Math.abs(sin),
  );
  return nodes.map((node, index) => ({
    ...node,
    x: centre.x + (index - 0.5) * distance * cos,
    y: centre.y + (index - 0.5) * distance * sin,
  }));
}

/** Each newcomer finds a free place near the point, where the group stays round. */
function placeAround(
  clusterId: string,
  nodes: readonly GalaxyNode[],
  point: Point,
  isMember: (node: GalaxyNode) => boolean,
): readonly GalaxyNode[] {
  const placed = nodes.filter(isMember);
  const hasGroup = placed.length > 0;
  for (const node of nodes) {
    if (isMember(node)) continue;
    const boxes = placed.map((each) => nodeLabelBox(each));
    let best: Point | undefined;
    let bestCost = Number.POSITIVE_INFINITY;
    for (let k = 0; k < SEARCH_STEPS; k += 1) {
      const seed = `${clusterId}:${node.id}:${k}`;
      const angle = hashToUnit(`${seed}:angle`) * 2 * Math.PI;
      const isDrop = k === 0 && hasGroup;
      const radius = isDrop ? 0 : 24 * Math.sqrt(k + 1) * (0.8 + hashToUnit(`${seed}:radius`));
      const at = { x: point.x + radius * Math.cos(angle), y: point.y + radius * Math.sin(angle) };
      const box = nodeLabelBox({ ...node, ...at });
      if (boxes.some((other) => shapesOverlap(box, other, GAP))) continue;
      const all = [...boxes, box];
      const width = Math.max(...all.map(({ x, rx }) => x + rx)) - Math.min(...all.map(({ x, rx }) => x - rx));
      const height = Math.max(...all.map(({ y, ry }) => y + ry)) - Math.min(...all.map(({ y, ry }) => y - ry));
      const cost = width * height + Math.max(0, height - width) ** 2 + 0.12 * radius ** 2;
      if (cost >= bestCost) continue;
      best = at;
      bestCost = cost;
    }
    if (!best) {
      const free = resolveOverlap(nodeLabelBox({ ...node, ...point }), boxes);
      best = { x: free.x, y: free.y - 15 };
    }
    placed.push({ ...node, ...best });
  }
  return placed;
}
