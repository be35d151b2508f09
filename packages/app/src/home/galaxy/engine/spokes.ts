import { labelHeightsAt } from "./geometry";
import {
  DEFAULT_LABEL_HEIGHT,
  GALAXY_LABEL_WIDTH,
  type GalaxyCluster,
  type GalaxyEdge,
  type GalaxyLayout,
  type GalaxyNode,
  HUB_ELLIPSE,
  type LabelMetrics,
  PLANET_LABEL_GAP,
  type Point,
  type Rect,
  roundHundredths,
} from "./model";

/** Plain lines from the hub, and what they keep clear of. */

/** Words keep their size on the screen: the smaller the scale, the more of the layout they cover. */
export interface WordsOnScreen {
  readonly scale?: number | undefined;
  /** The brand, from the hub's place, in screen pixels. */
  readonly brand?: Rect | undefined;
  readonly labels?: LabelMetrics | undefined;
}

export const roundPoint = ({ x, y }: Point): Point => ({ x: roundHundredths(x), y: roundHundredths(y) });

/** A line that bends a little to its left. */
function bulgedCurvePath(a: Point, b: Point, bulge: number): string {
  const vx = b.x - a.x;
  const vy = b.y - a.y;
  const length = Math.hypot(vx, vy) || 1;
  const control = roundPoint({
    x: (a.x + b.x) / 2 - (bulge * vy) / length,
    y: (a.y + b.y) / 2 + (bulge * vx) / length,
  });
  return `M ${a.x} ${a.y} Q ${control.x} ${control.y} ${b.x} ${b.y}`;
}

/** How far a line from the middle of a disc runs until it has left the disc and the words below it. */
function wayOut(direction: Point, radius: number, words: { readonly halfWidth: number; readonly bottom: number }) {
  if (direction.y <= 0) return radius;
  return Math.max(radius, Math.min(words.halfWidth / Math.abs(direction.x), words.bottom / direction.y));
}

/** Around the middle of the brand's mark. */
const HUB_CORE = 56;

function wayOutOfHub(direction: Point, { scale = 1, brand }: WordsOnScreen): number {
  const words = { halfWidth: (brand?.width ?? 0) / 2 / scale, bottom: hubDepth({ scale, brand }) };
  return wayOut(direction, HUB_CORE / Math.min(1, scale), words);
}

/** How far the hub reaches down. */
export const hubDepth = ({ scale = 1, brand }: WordsOnScreen): number =>
  brand ? (brand.y + brand.height) / scale : HUB_ELLIPSE.ry;

const PLANET_GAP = 6;
/** The least room that a line needs between the hub's box and a planet's. */
const SPOKE_ROOM = 24;

/** The straight line to a planet that stands so close to the hub that nothing has room between their boxes. */
export function spokeAtHub(
  hub: Point,
  node: Pick<GalaxyNode, "x" | "y" | "r">,
  words: WordsOnScreen,
  labelHeight = DEFAULT_LABEL_HEIGHT,
): Pick<GalaxyEdge, "d" | "start" | "end"> | undefined {
  const [dx, dy] = [node.x - hub.x, node.y - hub.y];
  const label = { halfWidth: GALAXY_LABEL_WIDTH / 2, bottom: node.r + PLANET_LABEL_GAP + labelHeight + PLANET_GAP };
  const hubHeight = dy > 0 ? Math.max(HUB_ELLIPSE.ry, hubDepth(words)) : HUB_ELLIPSE.ry;
  const isBeside = Math.abs(dx) > HUB_ELLIPSE.rx + label.halfWidth + SPOKE_ROOM;
  const isAboveOrBelow = Math.abs(dy) > hubHeight + label.bottom + SPOKE_ROOM;
  if (isBeside || isAboveOrBelow) return undefined;
  const length = Math.hypot(dx, dy) || 1;
  const [x, y] = [dx / length, dy / length];
  const along = (distance: number) => roundPoint({ x: hub.x + x * distance, y: hub.y + y * distance });
  const from = Math.min(length, wayOutOfHub({ x, y }, words));
  const to = Math.max(from, length - wayOut({ x: -x, y: -y }, node.r + PLANET_GAP, label));
  const [start, end] = [along(from), along(to)];
  return { start, end, d: `M ${start.x} ${start.y} L ${end.x} ${end.y}` };
}

export function backboneEdge(
  hub: Point,
  cluster: Pick<GalaxyCluster, "id" | "x" | "y" | "rx" | "ry">,
  node?: Pick<GalaxyNode, "id">,
  words: WordsOnScreen = {},
): GalaxyEdge {
  const distance = Math.hypot(cluster.x - hub.x, cluster.y - hub.y) || 1;
  const ux = (cluster.x - hub.x) / distance;
  const uy = (cluster.y - hub.y) / distance;
  const ellipse = 1 / Math.hypot(ux / HUB_ELLIPSE.rx, uy / HUB_ELLIPSE.ry);
  const leave = words.brand ? Math.max(ellipse, wayOutOfHub({ x: ux, y: uy }, words)) : ellipse;
  const reach = 1 / Math.hypot(ux / cluster.rx, uy / cluster.ry) + 4;
  const start = roundPoint({ x: hub.x + ux * leave, y: hub.y + uy * leave });
  const end = roundPoint({ x: cluster.x - ux * reach, y: cluster.y - uy * reach });
  const length = Math.hypot(end.x - start.x, end.y - start.y);
  return {
    id: `backbone:${cluster.id}`,
    clusterId: cluster.id,
    from: "@root",
    to: node?.id ?? cluster.id,
    d: bulgedCurvePath(start, end, Math.min(14, 0.08 * length)),
    start,
    end,
  };
}

export function backboneEdges(layout: GalaxyLayout, words: WordsOnScreen = {}): readonly GalaxyEdge[] {
  const { hub, clusters, nodes, edges } = layout;
  const heights = labelHeightsAt(layout, words.scale ?? 1, words.labels);
  return edges.flatMap((edge) => {
    const cluster = clusters.find(({ id }) => id === edge.clusterId);
    if (!cluster) return [];
    const node = nodes.find(({ id }) => id === edge.to);
    return {
      ...backboneEdge(hub, cluster, node, words),
      ...(node && spokeAtHub(hub, node, words, heights.get(node.id))),
    };
  });
}
