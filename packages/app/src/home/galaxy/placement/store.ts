import { createEmitter } from "@ostrel/protocol/collections";
import { isPlainRecord } from "@ostrel/protocol/records";
import { useSyncExternalStore } from "react";
import type { ProjectGalaxyDocument } from "../../../state/projectGroups";
import { loadSettings, SETTINGS_STORAGE_KEY } from "../../../state/settings";
import { onPageEvent } from "../../../util/pageEvents";
import { isFilesystemRootPath } from "../../../util/paths";
import { onStorageChange, type PageStorage, pageStorage } from "../../../util/storage";
import { compareText } from "../../../util/text";
import { groupProjectsIntoClusters } from "../engine/clusters";
import type { GalaxyLayout, GalaxyStyle, LayoutProject } from "../engine/model";
import {
  dropVanished,
  type GalaxyInhabitants,
  type GalaxyPlacements,
  isTooLarge,
  keepLastScenes,
  parseGalaxyPlacements,
  serializeGalaxyPlacements,
} from "./document";
import {
  type GalaxyAnchors,
  type GalaxyTopology,
  type PlacementResult,
  placementFailure,
  rootOfCluster,
  sceneStyle,
} from "./scenes";

export const GALAXY_LAYOUT_STORAGE_KEY = "ostrel.galaxy-layout.v1";

export interface GalaxyPlacementStore {
  readAnchors(scene: string): GalaxyAnchors | undefined;
  readTopology(): GalaxyTopology;
  /** Grows with each save, and when another window has changed something. */
  getPlacementRevision(): number;
  /** Grows when families or groups change. */
  getTopologyRevision(): number;
  subscribe(listener: () => void): () => void;
  /** Without anchors the scene is forgotten. */
  save(scene: string, anchors: GalaxyAnchors | undefined, topology?: GalaxyTopology): PlacementResult;
  /** Saves an edit; planets that changed their family do so in all scenes. */
  commitScene(anchors: GalaxyAnchors, layout: GalaxyLayout): PlacementResult;
  /** Ends the families of projects that the user has put into a group; gives all projects that are in one. */
  reconcile(galaxy: ProjectGalaxyDocument): ReadonlySet<string>;
  /** The projects with the family that each belongs to now as its parent. */
  resolveProjects(projects: readonly LayoutProject[], galaxy: ProjectGalaxyDocument): readonly LayoutProject[];
  reset(): void;
}

/** The projects that stand in a group of the user. */
function groupedProjects({ groups, assignments }: ProjectGalaxyDocument): ReadonlySet<string> {
  const ids = new Set(groups.map(({ id }) => id));
  return new Set(Object.entries(assignments).flatMap(([project, group]) => (ids.has(group) ? project : [])));
}

function groupSignature({ groups, assignments }: ProjectGalaxyDocument): string {
  const ids = groups.map(({ id }) => id).sort(compareText);
  return JSON.stringify([ids, Object.entries(assignments).sort(([a], [b]) => a.localeCompare(b))]);
}

/** Follows a project's links to their end; nothing when they run in a circle or lead out of the list. */
function followLinks(links: ReadonlyMap<string, string>, project: string): string | undefined {
  const seen = new Set<string>();
  let at = project;
  for (;;) {
    const next = links.get(at);
    if (next === undefined || seen.has(at)) return undefined;
    if (next === at) return at;
    seen.add(at);
    at = next;
  }
}

export function createGalaxyPlacementStore(storage: PageStorage = pageStorage): GalaxyPlacementStore {
  const changes = createEmitter();
  let loaded: GalaxyPlacements | undefined;
  let placementRevision = 0;
  let topologyRevision = 0;
  let lastGroups = "";
  /** Projects that are in a group now: their families count no more, whether or not that could be stored. */
  let pending = new Set<string>();
  let inhabitants: GalaxyInhabitants | undefined;

  const read = (): GalaxyPlacements => {
    loaded ??= parseGalaxyPlacements(storage.read(GALAXY_LAYOUT_STORAGE_KEY));
    return loaded;
  };
  const validLinks = () =>
    [...read().topology].filter(([project, root]) => !pending.has(project) && !pending.has(root));

  function save(
    scene: string,
    anchors: GalaxyAnchors | undefined,
    topology: GalaxyTopology = read().topology,
  ): PlacementResult {
    const current = read();
    const kept = [...current.scenes].filter(([key]) => key !== scene);
    const scenes = new Map(keepLastScenes(anchors ? [...kept, [scene, anchors] as const] : kept));
    const wanted = { scenes, topology };
    const next = inhabitants && isTooLarge(wanted) ? dropVanished(wanted, inhabitants) : wanted;
    if (isTooLarge(next)) return placementFailure("shell.placementLimit");
    if (!storage.write(GALAXY_LAYOUT_STORAGE_KEY, serializeGalaxyPlacements(next))) {
      return placementFailure("shell.placementSave");
    }
    const isSameTopology =
      next.topology.size === current.topology.size &&
      [...next.topology].every(([project, root]) => current.topology.get(project) === root);
    if (!isSameTopology) topologyRevision += 1;
    loaded = next;
    placementRevision += 1;
    changes.emit();
    return { ok: true };
  }

  function reconcile(galaxy: ProjectGalaxyDocument): ReadonlySet<string> {
    const signature = groupSignature(galaxy);
    if (signature !== lastGroups) {
      lastGroups = signature;
      topologyRevision += 1;
    }
    const grouped = groupedProjects(galaxy);
    for (const [project, root] of read().topology) {
      if (grouped.has(project) || grouped.has(root)) pending.add(project);
    }
    const links = validLinks();
    if (links.length < read().topology.size && save("", undefined, new Map(links)).ok) pending = new Set();
    return grouped;
  }

  /** Scenes whose clusters hold planets that have moved away since are fitted anew. */
  function dropStaleClusters(grouped: ReadonlySet<string>, rootOf: (project: string) => string | undefined): void {
    const current = read();
    const scenes = new Map(current.scenes);
    for (const [key, anchors] of current.scenes) {
      if (!sceneStyle(key)) continue;
      const stale = new Set(
        [...anchors.nodes].flatMap(([project, { clusterId }]) => {
          const root = rootOfCluster(clusterId);
          if (root === undefined || !isFilesystemRootPath(root)) return [];
          const now = rootOf(project);
          return grouped.has(project) || (now !== undefined && now !== root) ? clusterId : [];
        }),
      );
      if (stale.size === 0) continue;
      const without = <T>(entries: ReadonlyMap<string, T>) => new Map([...entries].filter(([id]) => !stale.has(id)));
      scenes.set(key, {
        ...anchors,
        refit: true,
        centers: without(anchors.centers),
        shapes: without(anchors.shapes),
        nodes: new Map([...anchors.nodes].filter(([, { clusterId }]) => !stale.has(clusterId))),
      });
      loaded = { ...current, scenes };
    }
  }

  return {
    readAnchors: (scene) => read().scenes.get(scene),
    readTopology: () => read().topology,
    getPlacementRevision: () => placementRevision,
    getTopologyRevision: () => topologyRevision,
    subscribe: changes.on,
    save,
    reconcile,
    commitScene(anchors, layout) {
      const topology = new Map(validLinks());
      const moves = [
        ...layout.nodes.flatMap(({ id }) => {
          const clusterId = anchors.nodes.get(id)?.clusterId;
          return clusterId !== undefined && rootOfCluster(clusterId) !== undefined ? [[id, clusterId] as const] : [];
        }),
        ...anchors.membership,
      ];
      for (const [project, clusterId] of moves) {
        const root = rootOfCluster(clusterId);
        if (root === undefined) topology.delete(project);
        else topology.set(project, root);
      }
      const result = save(anchors.scene, { ...anchors, membership: new Map() }, topology);
      if (result.ok) pending = new Set();
      return result;
    },
    resolveProjects(projects, galaxy) {
      inhabitants = {
        projects: new Set(projects.map(({ id }) => id)),
        clusters: new Set([...projects.map(({ id }) => `auto:${id}`), ...galaxy.groups.map(({ id }) => `group:${id}`)]),
      };
      const grouped = reconcile(galaxy);
      const nested = projects.map(({ parentId, ...project }) =>
        parentId === undefined || isFilesystemRootPath(parentId) ? project : { ...project, parentId },
      );
      const natural = new Map(
        groupProjectsIntoClusters(nested, galaxy).flatMap(({ id, projectIds }) => {
          const root = rootOfCluster(id);
          return root === undefined ? [] : projectIds.map((project) => [project, root] as const);
        }),
      );
      const links = new Map([
        ...natural,
        ...validLinks().filter(([project, root]) => natural.has(project) && natural.has(root)),
      ]);
      const rootOf = (project: string) => followLinks(links, project) ?? natural.get(project);
      dropStaleClusters(grouped, rootOf);
      return projects.map(({ parentId: _, ...project }) => {
        const root = grouped.has(project.id) ? undefined : rootOf(project.id);
        const hasParent = root !== undefined && root !== project.id && rootOf(root) === root;
        return hasParent ? { ...project, parentId: root } : project;
      });
    },
    reset() {
      loaded = undefined;
      placementRevision += 1;
      topologyRevision += 1;
      changes.emit();
    },
  };
}

/** The page's placements; other windows change them too. */
export const galaxyPlacements: GalaxyPlacementStore = createGalaxyPlacementStore();

/** Follows what other windows and the settings change. Returns the function that ends it. */
export function followGalaxyPlacements(store: GalaxyPlacementStore = galaxyPlacements): () => void {
  const readGroups = () => {
    const { projectGalaxy } = loadSettings();
    if (projectGalaxy) store.reconcile(projectGalaxy);
  };
  const stops = [
    onPageEvent("ostrel:settings-changed", readGroups),
    onStorageChange((key) => {
      if (key === SETTINGS_STORAGE_KEY) readGroups();
      else if (key === null || key === GALAXY_LAYOUT_STORAGE_KEY) store.reset();
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

export const usePlacementRevision = (store: GalaxyPlacementStore = galaxyPlacements): number =>
  useSyncExternalStore(store.subscribe, store.getPlacementRevision);

/** Takes a change of style back, unless another window has changed it again. */
export function restoreGalaxyStyle(
  expected: GalaxyStyle,
  previous: GalaxyStyle,
  storage: PageStorage = pageStorage,
): PlacementResult {
  try {
    const settings: unknown = JSON.parse(storage.read(SETTINGS_STORAGE_KEY) ?? "null");
    if (!isPlainRecord(settings) || settings["galaxyStyle"] !== expected) {
      return placementFailure("shell.galaxyStyleChanged");
    }
    const isStored = storage.write(SETTINGS_STORAGE_KEY, JSON.stringify({ ...settings, galaxyStyle: previous }));
    return isStored ? { ok: true } : placementFailure("shell.galaxyStyleRestore");
  } catch {
    return placementFailure("shell.galaxyStyleRestore");
  }
}
