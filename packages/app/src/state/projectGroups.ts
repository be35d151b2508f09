import { deepFreeze, emptyRecord, isPlainRecord, RESERVED_OBJECT_KEYS } from "@ostrel/protocol/records";

/** The groups into which the user gathers projects, and the rules of that document. */
export interface ProjectGalaxyDocument {
  readonly version: 1;
  readonly groups: readonly ProjectGroup[];
  /** Workspace directory to group id. Has no inherited keys. */
  readonly assignments: Readonly<Record<string, string>>;
}

export interface ProjectGroup {
  readonly id: string;
  readonly name: string;
}

/** Counted in code points. */
const PROJECT_GROUP_NAME_MAX = 40;

export const EMPTY_PROJECT_GALAXY: ProjectGalaxyDocument = deepFreeze({
  version: 1,
  groups: [],
  assignments: emptyRecord<string>(),
});

export function normalizeProjectGroupName(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const name = value.trim();
  if (name === "" || /[\u0000-\u001f\u007f]/.test(name)) return null;
  return [...name].length <= PROJECT_GROUP_NAME_MAX ? name : null;
}

export function isSafeProjectKey(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "" && !value.includes("\0") && !RESERVED_OBJECT_KEYS.has(value);
}

export function isSameGroupName(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase();
}

/** Keeps what is valid of a stored document. Of two groups with one id or name, the first stays. */
export function normalizeProjectGalaxy(value: unknown): ProjectGalaxyDocument {
  if (!isPlainRecord(value) || value["version"] !== 1 || !Array.isArray(value["groups"])) return EMPTY_PROJECT_GALAXY;
  const groups: ProjectGroup[] = [];
  for (const entry of value["groups"]) {
    if (!isPlainRecord(entry)) continue;
    const { id } = entry;
    const name = normalizeProjectGroupName(entry["name"]);
    if (typeof id !== "string" || id.trim() === "" || RESERVED_OBJECT_KEYS.has(id) || name === null) continue;
    if (groups.some((group) => group.id === id || isSameGroupName(group.name, name))) continue;
    groups.push({ id, name });
  }
  if (groups.length === 0) return EMPTY_PROJECT_GALAXY;
  const assignments = emptyRecord<string>();
  const stored = isPlainRecord(value["assignments"]) ? value["assignments"] : {};
  for (const [directory, groupID] of Object.entries(stored)) {
    const group = groups.find(({ id }) => id === groupID);
    if (group && isSafeProjectKey(directory)) assignments[directory] = group.id;
  }
  return { version: 1, groups, assignments };
}

export function copyProjectGroupAssignments(document: ProjectGalaxyDocument): Record<string, string> {
  return Object.assign(emptyRecord<string>(), document.assignments);
}

/** Equal for two documents exactly when their assignments are. */
export function projectGroupAssignmentsKey(document: ProjectGalaxyDocument): string {
  return JSON.stringify(Object.entries(document.assignments).sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0)));
}

/** Drops the groups that lost their last project between the two documents. */
export function pruneVacatedProjectGroups(
  previous: ProjectGalaxyDocument,
  next: ProjectGalaxyDocument,
): ProjectGalaxyDocument {
  const before = new Set(Object.values(previous.assignments));
  const after = new Set(Object.values(next.assignments));
  const groups = next.groups.filter(({ id }) => !before.has(id) || after.has(id));
  return groups.length === next.groups.length ? next : { ...next, groups };
}
