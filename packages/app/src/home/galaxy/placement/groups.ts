import {
  EMPTY_PROJECT_GALAXY,
  isSafeProjectKey,
  type ProjectGalaxyDocument,
  pruneVacatedProjectGroups,
} from "../../../state/projectGroups";
import { loadSettings, resolveSettingsStorage, SETTINGS_STORAGE_KEY, saveSettings } from "../../../state/settings";
import { sendPageEvent } from "../../../util/pageEvents";
import { clusterBoundary } from "../engine/geometry";
import type { GalaxyCluster, GalaxyLayout, Point } from "../engine/model";

/** Groups of the user, as dragging reads and changes them. Messages are translated where they are shown. */

/** A text that is the same for two documents with the same groups and members. */
export const galaxySignature = ({ groups, assignments }: ProjectGalaxyDocument): string =>
  JSON.stringify({ groups, assignments: Object.entries(assignments).sort(([a], [b]) => a.localeCompare(b)) });

/** Throws when the settings can't be read: the defaults would drop all groups. */
export function readStoredGroups(): ProjectGalaxyDocument {
  const storage = resolveSettingsStorage();
  JSON.parse(storage?.getItem(SETTINGS_STORAGE_KEY) ?? "null");
  return loadSettings(storage).projectGalaxy ?? EMPTY_PROJECT_GALAXY;
}

export function writeStoredGroups(projectGalaxy: ProjectGalaxyDocument): void {
  const storage = resolveSettingsStorage();
  if (!saveSettings(storage, { ...loadSettings(storage), projectGalaxy })) throw new Error("星群未能保存，请重试");
  // The settings announce the change only later. Until then the old groups would be drawn with the new places, and
  // would count as another edit.
  sendPageEvent("ostrel:settings-changed");
}

export function assignProject(
  galaxy: ProjectGalaxyDocument,
  project: string,
  group: string | undefined,
): ProjectGalaxyDocument {
  const others = Object.entries(galaxy.assignments).filter(([id]) => id !== project);
  const entries = group === undefined ? others : [...others, [project, group] as const];
  return { ...galaxy, assignments: Object.fromEntries(entries) };
}

function freeGroupName(galaxy: ProjectGalaxyDocument): string {
  const names = new Set(galaxy.groups.map(({ name }) => name));
  let name = "新星群";
  for (let number = 2; names.has(name); number += 1) name = `新星群 ${number}`;
  return name;
}

/** Puts a project beside another one: into its group, or both into a new one. Nothing when that changes nothing. */
export function pairIntoGroup(
  galaxy: ProjectGalaxyDocument,
  projectIDs: readonly string[],
  source: string,
  target: string,
  createId: () => string = () => crypto.randomUUID(),
): ProjectGalaxyDocument | undefined {
  const isPair = source !== target && [source, target].every((id) => projectIDs.includes(id) && isSafeProjectKey(id));
  if (!isPair) return undefined;
  const ids = new Set(galaxy.groups.map(({ id }) => id));
  const groupOf = (project: string) => {
    const group = Object.hasOwn(galaxy.assignments, project) ? galaxy.assignments[project] : undefined;
    return group !== undefined && ids.has(group) ? group : undefined;
  };
  const known = groupOf(target);
  if (known !== undefined && groupOf(source) === known) return undefined;
  const id = known ?? createId();
  if (known === undefined && (!isSafeProjectKey(id) || ids.has(id))) throw new Error("无法创建星群，请重试");
  const groups = known === undefined ? [...galaxy.groups, { id, name: freeGroupName(galaxy) }] : galaxy.groups;
  const next = assignProject(assignProject({ ...galaxy, groups }, source, id), target, id);
  return pruneVacatedProjectGroups(galaxy, next);
}

/** The planet near a point, with more room around small ones. */
export function nearestPlanetAt(
  { nodes }: Pick<GalaxyLayout, "nodes">,
  excludedId: string,
  point: Point,
  scale: number,
): string | undefined {
  const near = nodes
    .map(({ id, x, y, r }) => ({ id, r, distance: Math.hypot(x - point.x, y - point.y) }))
    .filter(({ id, r, distance }) => id !== excludedId && distance <= Math.max(r + 12, 24 / Math.max(scale, 0.1)));
  return near.sort((a, b) => a.distance - b.distance)[0]?.id;
}

export function insideClusterBoundary(cluster: GalaxyCluster, { x, y }: Point): boolean {
  const { cx, cy, rx, ry, tilt } = clusterBoundary(cluster);
  const angle = (tilt * Math.PI) / 180;
  const dx = x - cluster.x - cx;
  const dy = y - cluster.y - cy;
  const along = (dx * Math.cos(angle) + dy * Math.sin(angle)) / rx;
  const across = (dy * Math.cos(angle) - dx * Math.sin(angle)) / ry;
  return along ** 2 + across ** 2 <= 1;
}
