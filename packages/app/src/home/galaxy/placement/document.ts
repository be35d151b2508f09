import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { ClusterBoundary, Point } from "../engine/model";
import {
  type ClusterPlace,
  type GalaxyAnchors,
  type GalaxyTopology,
  homeSceneKey,
  rootOfCluster,
  sceneStyle,
} from "./scenes";

/** The stored placements as text and back. What is invalid is left out, entry by entry. */

/** Of opened clusters; the overviews are always kept. */
const MAX_SCENES = 8;
const MAX_ENTRIES = 1024;

export interface GalaxyPlacements {
  /** By scene key, the one that was saved last at the end. */
  readonly scenes: ReadonlyMap<string, GalaxyAnchors>;
  readonly topology: GalaxyTopology;
}

/** The overviews, and of the other scenes those that were saved last. */
export function keepLastScenes<T>(scenes: readonly (readonly [key: string, T])[]): readonly (readonly [string, T])[] {
  const isOverview = ([key]: readonly [string, T]) => key === homeSceneKey() || key === homeSceneKey("", "classic");
  const others = scenes.filter((scene) => !isOverview(scene)).slice(-MAX_SCENES);
  return scenes.filter((scene) => isOverview(scene) || others.includes(scene));
}

const NO_PLACEMENTS: GalaxyPlacements = Object.freeze({ scenes: new Map(), topology: new Map() });

const isFinitePositive = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value > 0;
const isFiniteNumber = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);

function readPoint(value: unknown): Point | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { x, y } = value;
  return isFiniteNumber(x) && isFiniteNumber(y) ? { x, y } : undefined;
}

function readEllipse(value: unknown): ClusterBoundary | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { cx, cy, rx, ry, tilt } = value;
  const isValid = isFiniteNumber(cx) && isFiniteNumber(cy) && isFiniteNumber(tilt);
  return isValid && isFinitePositive(rx) && isFinitePositive(ry) ? { cx, cy, rx, ry, tilt } : undefined;
}

/** Older documents hold rings, of which the outermost is the boundary. */
function normalizeClusterShape(value: unknown): ClusterPlace | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { rx, ry, rings } = value;
  if (!isFinitePositive(rx) || !isFinitePositive(ry)) return undefined;
  const readBoundary = () => {
    if (Object.hasOwn(value, "boundary")) return readEllipse(value["boundary"]);
    if (!Array.isArray(rings) || rings.length > 6) return undefined;
    const ellipses = rings.map(readEllipse);
    if (ellipses.includes(undefined)) return undefined;
    return ellipses.at(-1) ?? { cx: 0, cy: 0, rx, ry, tilt: 0 };
  };
  const boundary = readBoundary();
  return boundary && { rx, ry, boundary };
}

function readEntries<T>(list: unknown, read: (value: unknown) => T | undefined): Map<string, T> {
  const entries = new Map<string, T>();
  for (const entry of Array.isArray(list) ? list.slice(0, MAX_ENTRIES) : []) {
    if (!Array.isArray(entry) || typeof entry[0] !== "string") continue;
    const value = read(entry[1]);
    if (value !== undefined) entries.set(entry[0], value);
  }
  return entries;
}

const readText = (value: unknown) => (typeof value === "string" ? value : undefined);

function readScene(scene: string, record: unknown): GalaxyAnchors | undefined {
  if (!isPlainRecord(record)) return undefined;
  const hub = readPoint(record["hub"]);
  const camera = record["defaultCamera"];
  const place = readPoint(camera);
  const zoom = isPlainRecord(camera) ? camera["zoom"] : undefined;
  const { fitScale, detached, sight } = record;
  if (!hub || !place || !isFinitePositive(zoom) || !isFinitePositive(fitScale)) return undefined;
  return {
    scene,
    hub,
    defaultCamera: { ...place, zoom },
    fitScale,
    ...(record["refit"] === true && { refit: true }),
    ...(typeof sight === "string" && { sight }),
    ...(record["isFolded"] === true && { isFolded: true }),
    centers: readEntries(record["centers"], readPoint),
    shapes: readEntries(record["shapes"], normalizeClusterShape),
    nodes: readEntries(record["nodes"], (value) => {
      const point = readPoint(value);
      const clusterId = isPlainRecord(value) ? readText(value["clusterId"]) : undefined;
      return point && clusterId !== undefined ? { ...point, clusterId } : undefined;
    }),
    membership: readEntries(record["membership"], readText),
    detached: (Array.isArray(detached) ? detached.slice(0, MAX_ENTRIES) : []).filter((id) => typeof id === "string"),
  };
}

function readTopology(document: PlainRecord, scenes: readonly GalaxyAnchors[]): GalaxyTopology {
  const topology = new Map<string, string>();
  if (Object.hasOwn(document, "topology")) {
    const list = document["topology"];
    if (!Array.isArray(list) || list.length > MAX_ENTRIES) return topology;
    for (const entry of list) {
      const isLink =
        Array.isArray(entry) && entry.length === 2 && entry.every((each) => typeof each === "string" && each);
      if (isLink) topology.set(entry[0], entry[1]);
    }
    return topology;
  }
  // Before there was a topology of all scenes, each scene had its own.
  for (const { scene, membership, detached = [] } of scenes) {
    if (!sceneStyle(scene)) continue;
    for (const [project, clusterId] of membership) {
      const root = rootOfCluster(clusterId);
      if (root) topology.set(project, root);
    }
    for (const project of detached) topology.set(project, project);
  }
  return topology.size > MAX_ENTRIES ? new Map() : topology;
}

export function parseGalaxyPlacements(text: string | undefined): GalaxyPlacements {
  try {
    const document: unknown = JSON.parse(text ?? "null");
    if (!isPlainRecord(document) || document["version"] !== 1 || !Array.isArray(document["scenes"]))
      return NO_PLACEMENTS;
    const entries = document["scenes"].flatMap((entry: unknown) =>
      Array.isArray(entry) && typeof entry[0] === "string" ? [[entry[0], entry[1] as unknown] as const] : [],
    );
    const stored = keepLastScenes(entries).flatMap(([key, record]) => readScene(key, record) ?? []);
    return {
      scenes: new Map(stored.map((anchors) => [anchors.scene, anchors])),
      topology: readTopology(document, stored),
    };
  } catch {
    // Unreadable: the galaxy starts from its own layout.
    return NO_PLACEMENTS;
  }
}

export function serializeGalaxyPlacements({ scenes, topology }: GalaxyPlacements): string {
  return JSON.stringify({
    version: 1,
    topology: [...topology],
    scenes: [...scenes].map(([key, { centers, shapes, nodes, membership, ...anchors }]) => [
      key,
      {
        ...anchors,
        centers: [...centers],
        shapes: [...shapes],
        nodes: [...nodes],
        membership: [...membership],
      },
    ]),
  });
}

/** What exists now: all projects, and the ids of all clusters that they can stand in. */
export interface GalaxyInhabitants {
  readonly projects: ReadonlySet<string>;
  readonly clusters: ReadonlySet<string>;
}

/** Makes room where a list is full: entries of what no longer exists go, oldest first. */
export function dropVanished(
  { scenes, topology }: GalaxyPlacements,
  { projects, clusters }: GalaxyInhabitants,
): GalaxyPlacements {
  const trim = <T>(entries: ReadonlyMap<string, T>, existing: ReadonlySet<string>): ReadonlyMap<string, T> => {
    const surplus = entries.size - MAX_ENTRIES;
    if (surplus <= 0) return entries;
    const vanished = new Set([...entries.keys()].filter((id) => !existing.has(id)).slice(0, surplus));
    return new Map([...entries].filter(([id]) => !vanished.has(id)));
  };
  return {
    topology: trim(topology, projects),
    scenes: new Map(
      [...scenes].map(([key, anchors]) => [
        key,
        {
          ...anchors,
          centers: trim(anchors.centers, clusters),
          shapes: trim(anchors.shapes, clusters),
          nodes: trim(anchors.nodes, projects),
          membership: trim(anchors.membership, projects),
        },
      ]),
    ),
  };
}

export const isTooLarge = ({ scenes, topology }: GalaxyPlacements): boolean =>
  topology.size > MAX_ENTRIES ||
  [...scenes.values()].some(({ centers, shapes, nodes, membership }) =>
    [centers, shapes, nodes, membership].some(({ size }) => size > MAX_ENTRIES),
  );
