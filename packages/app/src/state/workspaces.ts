import { isNonBlankText } from "@ostrel/protocol/records";
import { nameAmong, pathBaseName } from "../util/paths";
import { type KeyValueStorage, localPageStorage } from "../util/storage";
import type { WorkspaceMode } from "./activeSession";
import { readStoredJson } from "./storedJson";

/**
 * The workspaces that the user works with, in records that all windows share. Reading never fails. Writing may throw:
 * the caller treats it as a failed step of its action. Each record stands under several keys, all written alike.
 */

const LIST_KEYS = ["ostrel.workspaces", "ostrel.workspaces.code.v1", "ostrel.workspaces.doc.v1"] as const;
const ACTIVE_KEY = "ostrel.activeWorkspace.v1";
const ACTIVE_MODE_KEYS: Readonly<Record<WorkspaceMode, string>> = {
  code: "ostrel.activeWorkspace.code.v1",
  doc: "ostrel.activeWorkspace.doc.v1",
};
const ACTIVE_KEYS = [ACTIVE_KEY, ACTIVE_MODE_KEYS.code, ACTIVE_MODE_KEYS.doc];
const PINS_KEY = "ostrel.workspacePins.v1";
const CLAIMS_KEY = "ostrel.bootstrapWorkspaceClaims.v1";
const TAB_KEYS = ["ostrel.projectTabs.v1", "ostrel.projectTabs.doc.v1"] as const;
/** What all windows show of the projects: their list, the pinned ones and the open tabs. */
export const SHARED_WORKSPACE_KEYS: ReadonlySet<string> = new Set([...LIST_KEYS, PINS_KEY, ...TAB_KEYS]);

function readText(storage: KeyValueStorage, key: string): string | null {
  try {
    return storage.getItem(key);
  } catch {
    // A storage that can't be read holds nothing.
    return null;
  }
}

/** The texts of a stored list, or nothing when there is no list. */
function readList(storage: KeyValueStorage, key: string): string[] | undefined {
  const value = readStoredJson(key, storage);
  return Array.isArray(value) ? value.filter(isNonBlankText) : undefined;
}

function readJoinedLists(storage: KeyValueStorage, keys: readonly string[]): string[] | undefined {
  const lists = keys.map((key) => readList(storage, key)).filter((list) => list !== undefined);
  return lists.length === 0 ? undefined : [...new Set(lists.flat())];
}

function writeList(storage: KeyValueStorage, keys: readonly string[], list: readonly string[]): void {
  const text = JSON.stringify(list);
  for (const key of keys) storage.setItem(key, text);
}

// The workspace list

/** Nothing when no list was ever stored; that differs from an empty one. */
export function readStoredWorkspaceList(storage: KeyValueStorage): string[] | undefined {
  return readJoinedLists(storage, LIST_KEYS);
}

export function readWorkspaceList(storage: KeyValueStorage, directory?: string, mode?: WorkspaceMode): string[] {
  const stored = readStoredWorkspaceList(storage);
  if (!stored) return directory ? [directory] : [];
  const isNew = mode && directory && stored.length > 0 && !stored.includes(directory);
  const list = isNew && readText(storage, ACTIVE_KEY) === null ? [directory, ...stored] : stored;
  return sortPinnedWorkspacesFirst(storage, list);
}

/** The names of the projects in one stored list: they are asked for with each event. */
let names = { list: "", known: new Map<string, string>() };

/** What a project is called: its folder's name, led by the folders above where others end alike. */
export function projectName(directory: string, storage = localPageStorage()): string {
  if (!storage) return pathBaseName(directory);
  const list = LIST_KEYS.map((key) => readText(storage, key)).join("\n");
  if (names.list !== list) names = { list, known: new Map() };
  const name = names.known.get(directory) ?? nameAmong(readStoredWorkspaceList(storage) ?? [], directory);
  names.known.set(directory, name);
  return name;
}

export function writeWorkspaceList(storage: KeyValueStorage, list: readonly string[]): void {
  writeList(storage, LIST_KEYS, list);
}

export function addWorkspace(storage: KeyValueStorage, directory: string): void {
  const list = readStoredWorkspaceList(storage) ?? [];
  writeWorkspaceList(storage, list.includes(directory) ? list : [...list, directory]);
  setActiveWorkspace(storage, directory);
}

/** Forgets a workspace with its pin and claim; gives the remaining list. */
export function removeWorkspace(storage: KeyValueStorage, directory: string, list: readonly string[]): string[] {
  const remaining = list.filter((entry) => entry !== directory);
  writeWorkspaceList(storage, remaining);
  for (const key of [PINS_KEY, CLAIMS_KEY]) {
    const others = (readList(storage, key) ?? []).filter((entry) => entry !== directory);
    if (others.length > 0) writeList(storage, [key], others);
    else storage.removeItem(key);
  }
  for (const key of ACTIVE_KEYS) if (readText(storage, key) === directory) storage.removeItem(key);
  return remaining;
}

export function forgetWorkspace(storage: KeyValueStorage, directory: string): void {
  removeWorkspace(storage, directory, readWorkspaceList(storage));
}

// The active workspace

function setActiveWorkspace(storage: KeyValueStorage, directory: string): void {
  for (const key of ACTIVE_KEYS) storage.setItem(key, directory);
}

export function rememberActiveWorkspace(storage: KeyValueStorage, directory: string, list: readonly string[]): void {
  if (list.includes(directory)) setActiveWorkspace(storage, directory);
}

/** The workspace to show: the one remembered as active, if it is still listed. */
export function chooseActiveWorkspace(
  storage: KeyValueStorage,
  current: string,
  list: readonly string[],
  keepCurrent = false,
  mode?: WorkspaceMode,
): string {
  if (keepCurrent) return current;
  const modeKeys = mode ? [ACTIVE_MODE_KEYS[mode], ACTIVE_MODE_KEYS[mode === "code" ? "doc" : "code"]] : [];
  const remembered = [ACTIVE_KEY, ...modeKeys]
    .map((key) => readText(storage, key))
    .find((directory) => directory !== null && list.includes(directory));
  if (remembered) return remembered;
  return list.includes(current) ? current : (list[0] ?? current);
}

export type ActiveWorkspaceSnapshot = ReadonlyMap<string, string | null>;

/** Taken before a removal, so that a failed one can be undone. */
export function snapshotActiveWorkspaceKeys(storage: KeyValueStorage): ActiveWorkspaceSnapshot {
  return new Map(ACTIVE_KEYS.map((key) => [key, readText(storage, key)]));
}

export function restoreActiveWorkspaceKeys(storage: KeyValueStorage, snapshot: ActiveWorkspaceSnapshot): void {
  for (const [key, value] of snapshot) {
    if (value === null) storage.removeItem(key);
    else storage.setItem(key, value);
  }
}

// Pins

function readWorkspacePins(storage: KeyValueStorage): string[] {
  return readList(storage, PINS_KEY) ?? [];
}

export function isWorkspacePinned(storage: KeyValueStorage, directory: string): boolean {
  return readWorkspacePins(storage).includes(directory);
}

/** Tells whether the workspace is pinned now. */
export function toggleWorkspacePin(storage: KeyValueStorage, directory: string): boolean {
  const pins = readWorkspacePins(storage);
  const pinned = !pins.includes(directory);
  writeList(storage, [PINS_KEY], pinned ? [...pins, directory] : pins.filter((entry) => entry !== directory));
  return pinned;
}

function sortPinnedWorkspacesFirst(storage: KeyValueStorage, list: readonly string[]): string[] {
  const pins = new Set(readWorkspacePins(storage));
  return [...list.filter((entry) => pins.has(entry)), ...list.filter((entry) => !pins.has(entry))];
}

// Claims: the host proposes a start directory. It joins the list only once the user has opened it as a project.

function readBootstrapClaims(storage: KeyValueStorage): string[] {
  return readList(storage, CLAIMS_KEY) ?? [];
}

export function isBootstrapWorkspaceClaimed(storage: KeyValueStorage, directory: string): boolean {
  return readBootstrapClaims(storage).includes(directory);
}

export function claimBootstrapWorkspace(storage: KeyValueStorage, directory: string): void {
  const claims = readBootstrapClaims(storage);
  writeList(storage, [CLAIMS_KEY], claims.includes(directory) ? claims : [...claims, directory]);
}

// Open project tabs. A tab that can't be stored still shows until the window closes.

export function readOpenProjectTabs(storage: KeyValueStorage): string[] {
  return sortPinnedWorkspacesFirst(storage, readJoinedLists(storage, TAB_KEYS) ?? []);
}

export function writeOpenProjectTabs(storage: KeyValueStorage, list: readonly string[]): void {
  try {
    writeList(storage, TAB_KEYS, list);
  } catch {
    // The tabs then still show until the window closes.
  }
}

export function openProjectTab(storage: KeyValueStorage, directory: string): string[] {
  const tabs = readOpenProjectTabs(storage);
  const next = tabs.includes(directory) ? tabs : [...tabs, directory];
  writeOpenProjectTabs(storage, next);
  return next;
}

/** Drops the tabs of workspaces that are gone. */
export function retainProjectTabs(
  storage: KeyValueStorage,
  keep: readonly string[],
  directory: string,
  includeDirectory: boolean,
): string[] {
  const kept = readOpenProjectTabs(storage).filter(
    (entry) => keep.includes(entry) || (includeDirectory && entry === directory),
  );
  const next = includeDirectory && !kept.includes(directory) ? [...kept, directory] : kept;
  writeOpenProjectTabs(storage, next);
  return sortPinnedWorkspacesFirst(storage, next);
}

/** The fallback takes the closed tab's place on the screen. */
export function closeProjectTab(storage: KeyValueStorage, directory: string): { open: string[]; fallback?: string } {
  const tabs = readOpenProjectTabs(storage);
  const index = tabs.indexOf(directory);
  const open = tabs.filter((entry) => entry !== directory);
  if (index >= 0) writeOpenProjectTabs(storage, open);
  const fallback = index < 0 ? open[0] : (open[index] ?? open.at(-1));
  return fallback === undefined ? { open } : { open, fallback };
}

/** The moved tab takes the other's place; those between shift by one. */
export function moveProjectTab(storage: KeyValueStorage, from: string, to: string): string[] {
  const tabs = readOpenProjectTabs(storage);
  const target = tabs.indexOf(to);
  if (from === to || target < 0 || !tabs.includes(from)) return tabs;
  const next = tabs.filter((entry) => entry !== from);
  next.splice(target, 0, from);
  writeOpenProjectTabs(storage, next);
  return next;
}
