import type { MessageKey } from "../../../i18n/catalogue";
import {
  isSameGroupName,
  normalizeProjectGroupName,
  type ProjectGalaxyDocument,
  type ProjectGroup,
} from "../../../state/projectGroups";
import { searchable } from "../../../util/text";

export interface ManagedProject {
  readonly id: string;
  readonly label: string;
}

export type GalaxyProjectFilter =
  | { readonly kind: "all" | "automatic" }
  /** The members, or with `candidates` all that could become members. */
  | { readonly kind: "group"; readonly id: string; readonly candidates: boolean };

export const groupOfProject = ({ groups, assignments }: ProjectGalaxyDocument, id: string): ProjectGroup | undefined =>
  Object.hasOwn(assignments, id) ? groups.find((group) => group.id === assignments[id]) : undefined;

const comparable = (text: string) => searchable(text).replaceAll("\\", "/");

export interface FilteredProjects {
  readonly visible: readonly ManagedProject[];
  readonly groupCounts: ReadonlyMap<string, number>;
  readonly automaticCount: number;
  readonly activeGroup: ProjectGroup | undefined;
}

export function filterGalaxyProjects(
  projects: readonly ManagedProject[],
  galaxy: ProjectGalaxyDocument,
  query: string,
  filter: GalaxyProjectFilter,
): FilteredProjects {
  const activeGroup = filter.kind === "group" ? galaxy.groups.find(({ id }) => id === filter.id) : undefined;
  const words = comparable(query).trim().split(/\s+/).filter(Boolean);
  const groupCounts = new Map<string, number>();
  let automaticCount = 0;
  const visible = projects.filter(({ id, label }) => {
    const group = groupOfProject(galaxy, id);
    if (group) groupCounts.set(group.id, (groupCounts.get(group.id) ?? 0) + 1);
    else automaticCount += 1;
    if (filter.kind === "automatic" && group) return false;
    if (activeGroup && filter.kind === "group" && (group?.id === activeGroup.id) === filter.candidates) return false;
    const text = comparable(`${label} ${id}`);
    return words.every((word) => text.includes(word));
  });
  return { visible, groupCounts, automaticCount, activeGroup };
}

/** What is wrong with a name; nothing when it can be used. */
export function validateGroupName(
  name: string,
  galaxy: ProjectGalaxyDocument,
  exceptId?: string,
): MessageKey | undefined {
  const wanted = normalizeProjectGroupName(name);
  if (wanted === null) return "home.galaxy.nameInvalid";
  const isTaken = galaxy.groups.some((group) => group.id !== exceptId && isSameGroupName(group.name, wanted));
  return isTaken ? "home.galaxy.nameDuplicate" : undefined;
}
