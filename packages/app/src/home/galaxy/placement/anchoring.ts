import { clusterBoundary, fitClusterBoundary, nodesOf, translateClusters } from "../engine/geometry";
import {
  type GalaxyCamera,
  type GalaxyCluster,
  type GalaxyLayout,
  type GalaxyNode,
  isGroupCluster,
  type Point,
} from "../engine/model";
import type { ClusterPlace, GalaxyAnchors, GalaxyTopology } from "./scenes";

/** A scene as it was when an edit began: what the edit starts from, and what undoing returns to. */
export interface GalaxyCheckpoint {
  readonly scene: string;
  /** The very record that the store held. */
  readonly anchors: GalaxyAnchors | undefined;
  /** The layout as it is shown: at a small zoom, planets make room for their labels. */
  readonly layout: GalaxyLayout;
  /** The layout as it is stored, where that differs from the shown one. */
  readonly naturalLayout?: GalaxyLayout | undefined;
  readonly camera: GalaxyCamera;
  readonly fitScale: number;
  readonly topology: GalaxyTopology;
}

/** A reference that isn't a cluster's id is that of a group. */
export const toClusterId = (reference: string): string =>
  /^(?:group|auto):/.test(reference) ? reference : `group:${reference}`;

const pointOf = ({ x, y }: Point): Point => ({ x, y });
export const clusterPlaceOf = (cluster: GalaxyCluster): ClusterPlace => ({
  rx: cluster.rx,
  ry: cluster.ry,
  boundary: clusterBoundary(cluster),
});

/** The record with a layout written into it. Entries of other projects and clusters stay. */
export function captureLayout(anchors: GalaxyAnchors, { hub, clusters, nodes }: GalaxyLayout): GalaxyAnchors {
  return {
    ...anchors,
    hub: pointOf(hub),
    centers: new Map([...anchors.centers, ...clusters.map((each) => [each.id, pointOf(each)] as const)]),
    shapes: new Map([...anchors.shapes, ...clusters.map((each) => [each.id, clusterPlaceOf(each)] as const)]),
    nodes: new Map([...anchors.nodes, ...nodes.map(({ id, x, y, clusterId }) => [id, { x, y, clusterId }] as const)]),
  };
}

export function anchorsFromCheckpoint(checkpoint: GalaxyCheckpoint): GalaxyAnchors {
  const { scene, anchors, camera, fitScale, naturalLayout, layout } = checkpoint;
  const shown = naturalLayout ?? layout;
  const base: GalaxyAnchors = {
    scene,
    hub: pointOf(shown.hub),
    defaultCamera: { ...camera },
    fitScale,
    centers: anchors?.centers ?? new Map(),
    shapes: anchors?.shapes ?? new Map(),
    nodes: anchors?.nodes ?? new Map(),
    membership: new Map(),
  };
  return captureLayout(base, shown);
}

const move = ({ x, y }: Point, delta: Point): Point => ({ x: x + delta.x, y: y + delta.y });

/** A cluster that an edit makes, before it has its shape. */
const newCluster = (id: string, at: Point): GalaxyCluster => ({
  ...at,
  id,
  label: id.replace(/^(?:group|auto):/, ""),
  manual: id.startsWith("group:"),
  projectIds: [],
  visibleIds: [],
  rx: 140,
  ry: 100,
  collapsedCount: 0,
  entry: at,
});

export interface ApplyOptions {
  readonly focusClusterId?: string | undefined;
  /** Moves planets to the clusters that the record's edit gives them. */
  readonly useMembership?: boolean;
}

/** Puts everything where the record says; what it doesn't know moves along with the hub or its cluster. */
export function applyAnchors(
  layout: GalaxyLayout,
  anchors: GalaxyAnchors,
  { focusClusterId, useMembership = true }: ApplyOptions = {},
): GalaxyLayout {
  const hubDelta = { x: anchors.hub.x - layout.hub.x, y: anchors.hub.y - layout.hub.y };
  const clusters = new Map(layout.clusters.map((cluster) => [cluster.id, cluster]));

  const clusterOf = (node: GalaxyNode): string => {
    const moved = useMembership ? anchors.membership.get(node.id) : undefined;
    const exists = moved !== undefined && (!moved.startsWith("group:") || clusters.has(moved));
    return exists ? moved : node.clusterId;
  };
  const placeNode = (node: GalaxyNode): GalaxyNode => {
    const clusterId = clusterOf(node);
    const stored = anchors.nodes.get(node.id);
    const cluster = clusters.get(clusterId);
    const centre = anchors.centers.get(clusterId);
    const delta = centre && cluster ? { x: centre.x - cluster.x, y: centre.y - cluster.y } : hubDelta;
    const isKept = stored !== undefined && (useMembership || stored.clusterId === clusterId);
    return { ...node, clusterId, ...(isKept ? pointOf(stored) : move(node, delta)) };
  };
  const nodes = layout.nodes.map((node) => {
    const placed = placeNode(node);
    if (!clusters.has(placed.clusterId)) clusters.set(placed.clusterId, newCluster(placed.clusterId, pointOf(placed)));
    return placed;
  });

  return {
    ...layout,
    hub: { ...layout.hub, ...pointOf(anchors.hub) },
    nodes,
    clusters: [...clusters.values()].flatMap((cluster) => {
      const members = nodesOf({ nodes }, cluster.id);
      const isEmptyGroup = cluster.manual && cluster.projectIds.length === 0;
      if (members.length === 0 && !isEmptyGroup) return [];
      const ids = members.map(({ id }) => id);
      const centre = anchors.centers.get(cluster.id);
      const at = centre ?? move(cluster, hubDelta);
      const whole = { ...cluster, ...pointOf(at), projectIds: ids, visibleIds: ids, collapsedCount: 0 };
      return fitClusterBoundary(whole, members, centre !== undefined || cluster.id === focusClusterId);
    }),
  };
}

/**
 * Gives single planets that the record doesn't know the layout's free places: where one of them was laid out, a known one
 * may stand by now.
 */
export function seatNewcomers(layout: GalaxyLayout, { hub, centers }: GalaxyAnchors): GalaxyLayout {
  const singles = layout.clusters.filter((cluster) => !isGroupCluster(cluster));
  const newcomers = singles.filter(({ id }) => !centers.has(id));
  const free = new Map(singles.map(({ id, x, y }) => [id, { x, y }]));
  for (const { id } of singles) {
    const known = centers.get(id);
    if (!known) continue;
    const at = move(known, { x: layout.hub.x - hub.x, y: layout.hub.y - hub.y });
    const distance = (place: Point) => Math.hypot(place.x - at.x, place.y - at.y);
    const [nearest] = [...free].reduce((best, next) => (distance(next[1]) < distance(best[1]) ? next : best));
    free.delete(nearest);
  }
  const displaced = newcomers.filter(({ id }) => !free.has(id));
  for (const { id } of newcomers) free.delete(id);
  const places = [...free.values()];
  const deltas = displaced.flatMap((cluster, index) => {
    const place = places[index];
    return place ? [[cluster.id, { x: place.x - cluster.x, y: place.y - cluster.y }] as const] : [];
  });
  return translateClusters(layout, new Map(deltas));
}

/** Converts a point of the shown layout into one of the stored layout. */
export function rebaseOnNaturalLayout(
  checkpoint: GalaxyCheckpoint,
  planetId: string,
  point: Point,
  target?: string | null,
  referenceId: string = planetId,
): { readonly checkpoint: GalaxyCheckpoint; readonly point: Point } {
  const { layout, naturalLayout, ...rest } = checkpoint;
  if (!naturalLayout) return { checkpoint, point };
  // On free ground nothing was moved aside: the planet stands where it was dropped.
  if (target === null) return { checkpoint: { ...rest, layout: naturalLayout }, point };
  const find = ({ clusters, nodes }: GalaxyLayout): Point | undefined =>
    (target ? clusters.find(({ id }) => id === toClusterId(target)) : undefined) ??
    nodes.find(({ id }) => id === referenceId);
  const [shown, natural] = [find(layout), find(naturalLayout)];
  const delta = shown && natural ? { x: natural.x - shown.x, y: natural.y - shown.y } : { x: 0, y: 0 };
  return { checkpoint: { ...rest, layout: naturalLayout }, point: move(point, delta) };
}
