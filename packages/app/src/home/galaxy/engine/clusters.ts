import type { ProjectGalaxyDocument } from "../../../state/projectGroups";
import { compareText } from "../../../util/text";
import { fnvToUnit } from "./geometry";
import {
  COLLAPSED_CHIP_HEIGHT,
  clamp,
  DEFAULT_LABEL_HEIGHT,
  GALAXY_ASPECT_STRETCH,
  GALAXY_HUB_RADIUS,
  GALAXY_LABEL_WIDTH,
  GALAXY_MARGIN,
  type GalaxyCluster,
  type GalaxyLayout,
  HUB_AREA,
  isGroupCluster,
  type LayoutProject,
  PLANET_LABEL_GAP,
  type Point,
  roundHundredths,
} from "./model";
import { placeClustersAroundHub } from "./overviewPlacement";
import { backboneEdge, roundPoint } from "./spokes";

/** A cluster before it has a place. */
export type ClusterSeed = Pick<GalaxyCluster, "id" | "label" | "manual" | "projectIds">;

/** A cluster around (0, 0); `positions` are those of the drawn members. */
export interface ClusterShape extends ClusterSeed {
  readonly rx: number;
  readonly ry: number;
  readonly visibleIds: readonly string[];
  readonly positions: readonly Point[];
  readonly collapsedCount: number;
  readonly entry: Point;
}

const ORIGIN: Point = { x: 0, y: 0 };

/** For each free project: the one whose directory holds it. Circles are broken at their smallest id. */
function linkParents(free: ReadonlyMap<string, LayoutProject>): ReadonlyMap<string, string> {
  const links = new Map<string, string>();
  for (const { id, parentId } of free.values())
    if (parentId !== undefined && free.has(parentId)) links.set(id, parentId);
  const met = new Set<string>();
  for (const start of free.keys()) {
    const walk: string[] = [];
    for (let at: string | undefined = start; at !== undefined && !met.has(at); at = links.get(at)) {
      const first = walk.indexOf(at);
      if (first >= 0) {
        const [smallest] = walk.slice(first).sort(compareText);
        if (smallest !== undefined) links.delete(smallest);
        break;
      }
      walk.push(at);
    }
    for (const id of walk) met.add(id);
  }
  return links;
}

/** The user's groups, and one family for each directory that holds others. */
export function groupProjectsIntoClusters(
  projects: readonly LayoutProject[],
  galaxy: ProjectGalaxyDocument,
): readonly ClusterSeed[] {
  const sorted = [...projects].sort(
    (a, b) => compareText(a.id, b.id) || compareText(a.parentId ?? "", b.parentId ?? ""),
  );
  const groups = new Map<string, { id: string; label: string; manual: boolean; projectIds: string[] }>();
  for (const { id, name } of [...galaxy.groups].sort((a, b) => compareText(a.id, b.id))) {
    if (!groups.has(id)) groups.set(id, { id: `group:${id}`, label: name, manual: true, projectIds: [] });
  }
  const free = new Map<string, LayoutProject>();
  const seen = new Set<string>();
  for (const project of sorted) {
    if (seen.has(project.id)) continue;
    seen.add(project.id);
    const assigned = Object.hasOwn(galaxy.assignments, project.id) ? galaxy.assignments[project.id] : undefined;
    const group = assigned === undefined ? undefined : groups.get(assigned);
    if (group) group.projectIds.push(project.id);
    else free.set(project.id, project);
  }
  const links = linkParents(free);
  const families = new Map<string, string[]>();
  for (const id of free.keys()) {
    let root = id;
    for (let above = links.get(root); above !== undefined; above = links.get(root)) root = above;
    families.set(root, [...(families.get(root) ?? []), id]);
  }
  const automatic = [...families].map(([root, members]) => ({
    id: `auto:${root}`,
    label: free.get(root)?.label ?? root,
    manual: false,
    projectIds: [root, ...members.filter((id) => id !== root)],
  }));
  return [...groups.values(), ...automatic].sort((a, b) => compareText(a.id, b.id));
}

/** By number of drawn members. */
const MEMBER_TEMPLATES: readonly (readonly (readonly [x: number, y: number])[])[] = [
  [],
  [[0, -15]],
  [
    [-82, -15],
    [82, -15],
  ],
  [
    [-18, -64],
    [-92, 34],
    [76, 48],
  ],
  [
    [-82, -62],
    [82, -42],
    [-92, 36],
    [72, 58],
  ],
];
const TEMPLATE_HEIGHT = 94;
const CLUSTER_RX = [94, 96, 194, 214, 214] as const;
const CLUSTER_MIN_RY = 68;
const BELOW_PLANET = PLANET_LABEL_GAP + DEFAULT_LABEL_HEIGHT;

export function overviewClusterShape(seed: ClusterSeed, cap: number, planetRadius: number): ClusterShape {
  const visibleIds = seed.projectIds.slice(0, cap);
  const count = visibleIds.length;
  const collapsedCount = seed.projectIds.length - count;
  const stretch = (2 * planetRadius + BELOW_PLANET + 16) / TEMPLATE_HEIGHT;
  const positions = (MEMBER_TEMPLATES[count] ?? []).map(([x, y]) => ({ x, y: y * stretch }));
  const rx = CLUSTER_RX[count] ?? 214;
  const bottoms = positions.map(({ y }) => y + planetRadius + BELOW_PLANET);
  let ry = CLUSTER_MIN_RY;
  for (const { x, y } of positions) {
    const height = Math.max(Math.abs(y - planetRadius), Math.abs(y + planetRadius + BELOW_PLANET));
    ry = Math.max(ry, height / Math.sqrt(1 - ((Math.abs(x) + 70) / rx) ** 2) + 8);
  }
  const chip = { x: 0, y: count < 3 ? 0 : Math.max(...bottoms) + 26 };
  if (collapsedCount > 0) {
    ry = Math.max(ry, (chip.y + COLLAPSED_CHIP_HEIGHT / 2 + 4) / Math.sqrt(1 - (70 / rx) ** 2));
  }
  const entry = collapsedCount > 0 ? chip : count === 0 ? ORIGIN : { x: 0, y: ry - 12 };
  return { ...seed, rx, ry, visibleIds, positions, collapsedCount, entry };
}

/** All members of one cluster, on rings. */
export function focusClusterShape(seed: ClusterSeed, planetRadius: number): ClusterShape {
  const { projectIds } = seed;
  if (projectIds.length <= 4) return { ...overviewClusterShape(seed, 4, planetRadius), collapsedCount: 0 };
  const cell = { width: 156, height: 2 * planetRadius + 46 };
  const positions = createGridPacker(cell.width, cell.height);
  for (let ring = 0; positions.taken.length < projectIds.length; ring += 1) {
    const radius = 158 + 142 * ring;
    const count = Math.max(8, Math.floor((2 * Math.PI * radius) / 145));
    for (let slot = 0; slot < count && positions.taken.length < projectIds.length; slot += 1) {
      const angle = -Math.PI / 2 + (2 * Math.PI * slot) / count + 0.19 * ring;
      positions.offer({
        x: roundHundredths(1.4 * radius * Math.cos(angle)),
        y: roundHundredths(radius * Math.sin(angle)),
      });
    }
  }
  const { taken } = positions;
  const a = Math.max(110, ...taken.map(({ x }) => Math.abs(x) + 100));
  const b = Math.max(
    90,
    ...taken.flatMap(({ y }) => [Math.abs(y - planetRadius) + 30, Math.abs(y + planetRadius + 30) + 30]),
  );
  const factor = Math.max(
    1,
    ...taken.flatMap(({ x, y }) =>
      [x - 70, x + 70].flatMap((cx) =>
        [y - planetRadius, y + planetRadius + 30].map((cy) => Math.hypot(cx / a, cy / b)),
      ),
    ),
  );
  const shape = { rx: a * factor, ry: b * factor, visibleIds: projectIds, positions: taken };
  return { ...seed, ...shape, collapsedCount: 0, entry: ORIGIN };
}

/** Takes points that keep a cell's width or height from all taken ones. */
export function createGridPacker(width: number, height: number) {
  const taken: Point[] = [];
  const cells = new Map<string, Point[]>();
  return {
    taken,
    offer(point: Point): boolean {
      const column = Math.floor(point.x / width);
      const row = Math.floor(point.y / height);
      for (let x = column - 1; x <= column + 1; x += 1) {
        for (let y = row - 1; y <= row + 1; y += 1) {
          const isClose = cells
            .get(`${x}:${y}`)
            ?.some((each) => Math.abs(each.x - point.x) < width && Math.abs(each.y - point.y) < height);
          if (isClose) return false;
        }
      }
      const key = `${column}:${row}`;
      const cell = cells.get(key);
      if (cell) cell.push(point);
      else cells.set(key, [point]);
      taken.push(point);
      return true;
    },
  };
}

// The overview

export interface OverviewOptions {
  /** Shows this cluster alone, with all its members. */
  readonly focusClusterId?: string | undefined;
  /** Members that a cluster shows: 3 or 4. */
  readonly cap?: number | undefined;
  readonly aspectRatio?: number | undefined;
}

/** The clusters around the hub, before their members are arranged. */
export function buildGalaxyOverview(
  projects: readonly LayoutProject[],
  galaxy: ProjectGalaxyDocument,
  { focusClusterId, cap: wantedCap = 4, aspectRatio }: OverviewOptions = {},
): GalaxyLayout {
  const cap = Number.isFinite(wantedCap) ? clamp(Math.floor(wantedCap), 3, 4) : 4;
  const hasAspect = aspectRatio !== undefined && Number.isFinite(aspectRatio);
  const stretch = hasAspect ? clamp(aspectRatio, 0.65, 1.65) : GALAXY_ASPECT_STRETCH;
  const seeds = groupProjectsIntoClusters(projects, galaxy);
  const total = seeds.reduce((sum, { projectIds }) => sum + projectIds.length, 0);
  const density = clamp((total - 3) / 5, 0, 1);
  const planetRadius = 30 + 4 * density;
  const focus = seeds.find(({ id }) => id === focusClusterId);

  const shapes = focus
    ? [focusClusterShape(focus, planetRadius)]
    : seeds.map((seed) => overviewClusterShape(seed, cap, planetRadius));
  const [only] = shapes;
  if (focus && only) {
    const width = Math.ceil(Math.max(900, 2 * (only.rx + GALAXY_MARGIN)));
    const height = Math.ceil(Math.max(700, 2 * (only.ry + GALAXY_MARGIN)));
    const hub = { x: width / 2, y: height / 2, r: GALAXY_HUB_RADIUS };
    return { width, height, hub, ...placeShapes(hub, shapes, [ORIGIN], planetRadius), edges: [] };
  }

  const offsets = placeClustersAroundHub(shapes, {
    stretch,
    aspectRatio: hasAspect ? aspectRatio : undefined,
    ringGap: 56 - 32 * density,
    clusterGap: 44 - 20 * density,
    jitter: fnvToUnit,
  });
  const baseWidth = hasAspect ? clamp(760 * stretch, 520, 1000) : 1000;
  let bounds = shapes.length > 0 ? hubBounds() : { left: 0, right: 0, top: 0, bottom: 0 };
  shapes.forEach(({ manual, rx, ry }, index) => {
    const { x, y } = offsets[index] ?? ORIGIN;
    const halfWidth = Math.max(rx, manual ? 110 : 0) + GALAXY_MARGIN;
    const halfHeight = ry + GALAXY_MARGIN;
    bounds = {
      left: Math.min(bounds.left, x - halfWidth),
      right: Math.max(bounds.right, x + halfWidth),
      top: Math.min(bounds.top, y - halfHeight),
      bottom: Math.max(bounds.bottom, y + halfHeight),
    };
  });
  const width = Math.ceil(Math.max(baseWidth, bounds.right - bounds.left));
  const height = Math.ceil(Math.max(760, bounds.bottom - bounds.top));
  const hub = {
    x: (width - bounds.right - bounds.left) / 2,
    y: (height - bounds.bottom - bounds.top) / 2,
    r: GALAXY_HUB_RADIUS,
  };
  const { clusters, nodes } = placeShapes(hub, shapes, offsets, planetRadius);
  const edges = clusters.map((cluster) => {
    const node = isGroupCluster(cluster) ? undefined : nodes.find(({ clusterId }) => clusterId === cluster.id);
    return backboneEdge(hub, cluster, node);
  });
  return { width, height, hub, clusters, nodes, edges };
}

const hubBounds = () => ({ left: -HUB_AREA.rx, right: HUB_AREA.rx, top: -HUB_AREA.ry, bottom: HUB_AREA.ry });

function placeShapes(
  hub: Point,
  shapes: readonly ClusterShape[],
  offsets: readonly Point[],
  r: number,
): Pick<GalaxyLayout, "clusters" | "nodes"> {
  const placed = shapes.map((shape, index) => {
    const offset = offsets[index] ?? ORIGIN;
    return { shape, at: roundPoint({ x: hub.x + offset.x, y: hub.y + offset.y }) };
  });
  return {
    clusters: placed.map(({ shape: { positions: _, ...shape }, at }) => ({
      ...shape,
      ...at,
      rx: roundHundredths(shape.rx),
      ry: roundHundredths(shape.ry),
      entry: { x: at.x + shape.entry.x, y: at.y + shape.entry.y },
    })),
    nodes: placed.flatMap(({ shape, at }) =>
      shape.positions.flatMap(({ x, y }, index) => {
        const id = shape.visibleIds[index];
        const place = { clusterId: shape.id, x: at.x + x, y: at.y + y, r, labelWidth: GALAXY_LABEL_WIDTH };
        return id === undefined ? [] : { id, ...place };
      }),
    ),
  };
}
