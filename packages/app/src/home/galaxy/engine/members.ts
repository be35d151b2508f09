import { compareText } from "../../../util/text";
import { createGridPacker } from "./clusters";
import { fitClusterBoundary, hashToUnit } from "./geometry";
import {
  clamp,
  GALAXY_LABEL_WIDTH,
  type GalaxyCluster,
  type GalaxyLayoutOptions,
  type GalaxyNode,
  type GalaxyStyle,
  PLANET_LABEL_GAP,
  type Point,
  type UsageLedger,
} from "./model";

const DAY_MS = 86_400_000;
/** The largest planet of any style, for which room is kept. */
export const RADIUS_RESERVE = 34;
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5));
const MIN_ROUNDNESS = 0.12;
const RETRIES = 7;
const POINTS_PER_MEMBER = 192;

/** Planets grow with recent use; atoms are all of one size. */
type RadiusModel = "last-opened" | "project-count";
const RADIUS_MODELS: Readonly<Record<GalaxyStyle, RadiusModel>> = { custom: "last-opened", classic: "project-count" };

export interface PlanetUse {
  readonly r: number;
  /** Missing for a project that was never opened. */
  readonly lastOpened?: number;
}

/** From 32 for a project opened just now towards 19 for an old one. */
export function projectPlanetRadius(
  projectId: string,
  usage: UsageLedger,
  now: number,
  { sizeByOpened }: Pick<GalaxyLayoutOptions, "sizeByOpened">,
): PlanetUse {
  const last = usage.get(projectId)?.last ?? 0;
  const isKnown = Number.isFinite(now) && Number.isFinite(last) && last > 0 && last <= now;
  const opened = isKnown ? { lastOpened: last } : {};
  if (sizeByOpened === false) return { r: 26, ...opened };
  if (!isKnown) return { r: 23 };
  const days = (now - last) / DAY_MS;
  return { r: clamp(19 + 13 / (1 + days / 14), 19, 32), ...opened };
}

const overviewPlanetRadius = (projectCount: number): number => 30 + 4 * clamp((projectCount - 3) / 5, 0, 1);

/** 0 for points on a line, 1 for points spread alike to all sides. */
function spreadRoundness(points: readonly Point[]): number {
  if (points.length < 3) return 0;
  const mean = (read: (point: Point) => number) => points.reduce((sum, each) => sum + read(each), 0) / points.length;
  const centre = { x: mean(({ x }) => x), y: mean(({ y }) => y) };
  let [xx, yy, xy] = [0, 0, 0];
  for (const { x, y } of points) {
    xx += (x - centre.x) ** 2;
    yy += (y - centre.y) ** 2;
    xy += (x - centre.x) * (y - centre.y);
  }
  const total = xx + yy;
  const difference = Math.sqrt((xx - yy) ** 2 + 4 * xy * xy);
  return total < 1 ? 0 : (total - difference) / 2 / Math.max(1, (total + difference) / 2);
}

/** Points on rings of radius 1, 2 and so on; the n-th ring holds up to 6n. */
function ringPoints(count: number, withCentre: boolean): Point[] {
  const points: Point[] = withCentre ? [{ x: 0, y: 0 }] : [];
  for (let ring = 1; points.length < count; ring += 1) {
    const size = Math.min(6 * ring, count - points.length);
    const start = size <= 2 ? 0 : -Math.PI / 2;
    for (let slot = 0; slot < size; slot += 1) {
      const angle = start + (2 * Math.PI * slot) / size;
      points.push({ x: ring * Math.cos(angle), y: ring * Math.sin(angle) });
    }
  }
  return points;
}

/** The factor by which all points must be moved apart to keep a cell's width or height. */
function spreadFactor(points: readonly Point[], width: number, height: number, least: number): number {
  let factor = least;
  points.forEach((a, index) => {
    for (const b of points.slice(0, index)) {
      factor = Math.max(factor, 1 / Math.max(Math.abs(a.x - b.x) / width, Math.abs(a.y - b.y) / height));
    }
  });
  return factor;
}

export function hexRingOffsets(count: number, width: number, height: number): readonly Point[] {
  const points = ringPoints(count, true);
  const factor = spreadFactor(points, 1, 1, 1);
  return points.map(({ x, y }) => ({ x: x * width * factor, y: y * height * factor }));
}

function classicRingOffsets(count: number, width: number, height: number, withCentre: boolean): readonly Point[] {
  const points = ringPoints(count, withCentre || count === 1);
  const factor = spreadFactor(points, width, height, Math.max(width, height));
  return points.map(({ x, y }) => ({ x: x * factor, y: y * factor }));
}

export interface PlacementContext {
  readonly options: GalaxyLayoutOptions;
  readonly usage: UsageLedger;
  readonly now: number;
  /** At least 1. */
  readonly spacing: number;
  /** Of the whole galaxy. */
  readonly projectCount: number;
}

export interface ClusterPlacement {
  /** Around the cluster's own centre. */
  readonly nodes: readonly GalaxyNode[];
  readonly cluster: GalaxyCluster;
}

/** Places a cluster's members around its centre: those opened last stand nearest to it. */
export function placeClusterMembers(cluster: GalaxyCluster, context: PlacementContext): ClusterPlacement {
  const { options, usage, now, spacing, projectCount } = context;
  const style = options.style ?? "custom";
  const members = [...new Set(cluster.projectIds)];
  const uses = new Map(members.map((id) => [id, projectPlanetRadius(id, usage, now, options)]));
  const lastOpened = (id: string) => uses.get(id)?.lastOpened ?? Number.NEGATIVE_INFINITY;
  const byUse = (a: string, b: string) => {
    if (options.centerByOpened === false || lastOpened(a) === lastOpened(b)) return 0;
    return lastOpened(b) - lastOpened(a);
  };
  const order = members.toSorted((a, b) => byUse(a, b) || compareText(a, b));
  const rootId = cluster.manual ? undefined : cluster.id.replace(/^auto:/, "");
  const root = members.find((id) => id === rootId);
  const sequence = root === undefined ? order : [root, ...order.filter((id) => id !== root)];
  const width = 150 * spacing;

  const positions = (): readonly Point[] => {
    if (style === "classic") return placeClassicMembers(cluster, sequence, root !== undefined, width, context);
    const height = (2 * RADIUS_RESERVE + 40) * spacing;
    if (root !== undefined && members.length > 1) return hexRingOffsets(sequence.length, width, height);
    return packSpiral(cluster.id, members.length, width, height, options.stage !== undefined);
  };
  const places = positions();
  const r = (id: string) =>
    RADIUS_MODELS[style] === "project-count" ? overviewPlanetRadius(projectCount) : (uses.get(id)?.r ?? 23);
  const nodes = sequence.map((id, index) => ({
    id,
    clusterId: cluster.id,
    x: places[index]?.x ?? 0,
    y: places[index]?.y ?? 0,
    r: r(id),
    labelWidth: GALAXY_LABEL_WIDTH,
  }));
  const whole = { ...cluster, x: 0, y: 0, projectIds: members, visibleIds: members, collapsedCount: 0 };
  return { nodes, cluster: fitClusterBoundary(whole, nodes, true) };
}

function placeClassicMembers(
  { id: clusterId }: GalaxyCluster,
  sequence: readonly string[],
  hasRoot: boolean,
  width: number,
  { options, spacing }: PlacementContext,
): readonly Point[] {
  const kept = options.pairLayouts?.get(clusterId);
  const pair = sequence.map((id) => kept?.find((each) => each.id === id));
  const isKept = <T extends Point>(point: T | undefined): point is T =>
    point !== undefined && Number.isFinite(point.x) && Number.isFinite(point.y);
  if (sequence.length === 2 && kept?.length === 2 && pair.every(isKept)) return pair;
  const labels = sequence.map((id) => options.stage?.labels.get(id) ?? 26);
  const height = (2 * RADIUS_RESERVE + PLANET_LABEL_GAP + Math.max(26, ...labels) + 10) * spacing;
  return classicRingOffsets(sequence.length, width, height, hasRoot);
}

/** One try to place all on a spiral; nothing when some don't fit. The first try is the plain one. */
function trySpiral(id: string, count: number, width: number, height: number, attempt: number) {
  const seeded = (what: string) => hashToUnit(`packing${what}:${id}:${attempt}`);
  const isPlain = attempt === 0;
  const phase = (isPlain ? hashToUnit(`packing:${id}`) : seeded("")) * 2 * Math.PI;
  const step = GOLDEN_ANGLE + (isPlain ? 0 : (seeded("-step") - 0.5) * 0.42);
  const stretch = isPlain ? { x: 1, y: 1 } : { x: 0.9 + 0.3 * seeded("-x"), y: 0.9 + 0.3 * seeded("-y") };
  const points = Array.from({ length: POINTS_PER_MEMBER * count + 1 }, (_, j) => {
    const density = isPlain ? 0.12 : 0.1 + 0.04 * hashToUnit(`packing-radius:${id}:${attempt}:${j}`);
    const radius = Math.sqrt(j) * density;
    const angle = j * step + phase;
    return {
      x: Math.cos(angle) * radius * width * stretch.x,
      y: Math.sin(angle) * radius * height * stretch.y,
    };
  });
  const distance = ({ x, y }: Point) => Math.hypot(x / width, y / height);
  const packer = createGridPacker(width, height);
  for (const point of points.sort((a, b) => distance(a) - distance(b))) {
    if (packer.taken.length >= count) break;
    packer.offer(point);
  }
  return packer.taken.length >= count ? packer.taken : undefined;
}

function packSpiral(id: string, count: number, width: number, height: number, wantsRound: boolean): readonly Point[] {
  if (count === 0) return [];
  let best = trySpiral(id, count, width, height, 0);
  if (!best) throw new Error("Galaxy position placement exceeded its bounded search");
  let roundness = spreadRoundness(best);
  if (!wantsRound || count < 3) return best;
  for (let attempt = 1; attempt <= RETRIES && roundness < MIN_ROUNDNESS; attempt += 1) {
    const points = trySpiral(id, count, width, height, attempt);
    const next = points ? spreadRoundness(points) : 0;
    if (!points || next <= roundness) continue;
    best = points;
    roundness = next;
  }
  return best;
}
