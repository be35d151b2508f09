import { createEmitter } from "@ostrel/protocol/collections";
import { RESERVED_OBJECT_KEYS } from "@ostrel/protocol/records";
import { useSyncExternalStore } from "react";
import type { MessageKey } from "../i18n/catalogue";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { type KeyValueStorage, localPageStorage } from "../util/storage";
import {
  copyProjectGroupAssignments,
  EMPTY_PROJECT_GALAXY,
  isSafeProjectKey,
  isSameGroupName,
  normalizeProjectGroupName,
  type ProjectGalaxyDocument,
  type ProjectGroup,
  projectGroupAssignmentsKey,
  pruneVacatedProjectGroups,
} from "./projectGroups";
import { loadSettings, onSettingsChange, SETTINGS_STORAGE_KEY, type SettingsDocument, saveSettings } from "./settings";

interface ProjectGroupsSnapshot {
  readonly galaxy: ProjectGalaxyDocument;
  readonly canUndo: boolean;
  /** In the page's current language. */
  readonly error: string | undefined;
}

export interface ProjectGroupStore {
  read(): ProjectGroupsSnapshot;
  /** Rises with each change of the snapshot. */
  getRevision(): number;
  subscribe(listener: () => void): () => void;
  /** The new group's id, or nothing when it failed. */
  createGroup(name: string): string | undefined;
  renameGroup(id: string, name: string): boolean;
  dissolveGroup(id: string): void;
  /** Without a group the project leaves its group. */
  assignProject(directory: string, groupID: string | undefined, undoable?: boolean): boolean;
  undo(): void;
}

/** The last assignment, as long as nothing else touched what it changed. */
interface UndoRecord {
  readonly directory: string;
  readonly from: string | undefined;
  readonly to: string | undefined;
  /** The assignments right after the change. */
  readonly assignments: string;
  /** The group that lost its last project by it, and the order of the groups before. */
  readonly dissolved?: { readonly group: ProjectGroup; readonly order: readonly string[] };
}

type ErrorKey = Extract<MessageKey, `shell.galaxy${string}` | "shell.projectUnknown">;

function isUndoValid(undo: UndoRecord, { groups, assignments }: ProjectGalaxyDocument, key: string): boolean {
  const exists = (id: string | undefined) => id === undefined || groups.some((group) => group.id === id);
  if (key !== undo.assignments || assignments[undo.directory] !== undo.to || !exists(undo.to)) return false;
  const { dissolved } = undo;
  if (!dissolved) return exists(undo.from);
  return !groups.some(({ id, name }) => id === dissolved.group.id || isSameGroupName(name, dissolved.group.name));
}

/** Puts a dissolved group back between its old neighbours, as far as they still exist. */
function restoreGroup(
  groups: readonly ProjectGroup[],
  { group, order }: NonNullable<UndoRecord["dissolved"]>,
): ProjectGroup[] {
  const oldIndex = order.indexOf(group.id);
  const indexOf = (id: string) => groups.findIndex((other) => other.id === id);
  const next = order.slice(oldIndex + 1).find((id) => indexOf(id) >= 0);
  const previous = order.slice(0, oldIndex).findLast((id) => indexOf(id) >= 0);
  let index = Math.min(oldIndex, groups.length);
  if (next !== undefined) index = indexOf(next);
  else if (previous !== undefined) index = indexOf(previous) + 1;
  return groups.toSpliced(index, 0, group);
}

/** The user's project groups: part of the settings, which every window and view may change. */
export function createProjectGroupStore({
  storage: givenStorage,
  onChange = onSettingsChange,
  createID = () => crypto.randomUUID(),
}: {
  storage?: KeyValueStorage;
  /** How the store hears of settings that others changed. */
  onChange?: (listener: () => void) => () => void;
  createID?: () => string;
} = {}): ProjectGroupStore {
  const openStorage = () => givenStorage ?? localPageStorage();
  const changes = createEmitter();
  let document = EMPTY_PROJECT_GALAXY;
  let errorKey: ErrorKey | undefined;
  let undo: UndoRecord | undefined;
  let revision = 0;
  let published = "";
  let snapshot = takeSnapshot();
  let stopListening: (() => void) | undefined;

  function takeSnapshot(): ProjectGroupsSnapshot {
    const key = errorKey;
    return {
      galaxy: document,
      canUndo: undo !== undefined,
      get error() {
        return key && translate(key);
      },
    };
  }

  function publish(next: ProjectGalaxyDocument, error?: ErrorKey): void {
    const fingerprint = JSON.stringify([next, error, undo !== undefined]);
    if (fingerprint === published) return;
    published = fingerprint;
    document = next;
    errorKey = error;
    snapshot = takeSnapshot();
    revision += 1;
    changes.emit();
  }

  function dropStaleUndo(next: ProjectGalaxyDocument): void {
    if (undo && !isUndoValid(undo, next, projectGroupAssignmentsKey(next))) undo = undefined;
  }

  /** The stored state at this moment; throws when the storage can't be read. */
  function readStored(): { storage: KeyValueStorage; settings: SettingsDocument; galaxy: ProjectGalaxyDocument } {
    const storage = openStorage();
    if (!storage) throw new Error(translate("shell.galaxyRead"));
    // Loading would take a refused storage for an empty one, and the next save would lose the groups.
    storage.getItem(SETTINGS_STORAGE_KEY);
    const settings = loadSettings(storage);
    const galaxy = settings.projectGalaxy ?? EMPTY_PROJECT_GALAXY;
    dropStaleUndo(galaxy);
    publish(galaxy);
    return { storage, settings, galaxy };
  }

  function refresh(): void {
    try {
      readStored();
    } catch {
      publish(document, "shell.galaxyRead");
    }
  }

  /** Runs one operation on the stored state; whatever fails in it is shown, never thrown. */
  function operate<T>(failure: T, run: (state: ReturnType<typeof readStored>) => T): T {
    try {
      return run(readStored());
    } catch {
      publish(document, "shell.galaxySave");
      return failure;
    }
  }

  function commit(
    { storage, settings, galaxy }: ReturnType<typeof readStored>,
    next: ProjectGalaxyDocument,
    nextUndo: UndoRecord | undefined,
  ): boolean {
    if (!saveSettings(storage, { ...settings, projectGalaxy: next })) {
      publish(galaxy, "shell.galaxySave");
      return false;
    }
    undo = nextUndo;
    dropStaleUndo(next);
    publish(next);
    return true;
  }

  function checkName(galaxy: ProjectGalaxyDocument, value: string, ignoredID?: string): string | undefined {
    const name = normalizeProjectGroupName(value);
    if (name === null) {
      publish(galaxy, "shell.galaxyName");
      return undefined;
    }
    if (galaxy.groups.some((group) => group.id !== ignoredID && isSameGroupName(group.name, name))) {
      publish(galaxy, "shell.galaxyDuplicate");
      return undefined;
    }
    return name;
  }

  if (openStorage()) refresh();

  return {
    read: () => snapshot,
    getRevision: () => revision,

    subscribe(listener) {
      const stop = changes.on(listener);
      if (!stopListening) {
        stopListening = onChange(refresh);
        refresh();
      }
      return () => {
        stop();
        if (changes.size > 0 || !stopListening) return;
        stopListening();
        stopListening = undefined;
        undo = undefined;
        publish(document, errorKey);
      };
    },

    createGroup: (value) =>
      operate(undefined, (state) => {
        const { galaxy } = state;
        const name = checkName(galaxy, value);
        if (name === undefined) return undefined;
        const id = createID();
        if (id === "" || RESERVED_OBJECT_KEYS.has(id) || galaxy.groups.some((group) => group.id === id)) {
          publish(galaxy, "shell.galaxySave");
          return undefined;
        }
        return commit(state, { ...galaxy, groups: [...galaxy.groups, { id, name }] }, undo) ? id : undefined;
      }),

    renameGroup: (id, value) =>
      operate(false, (state) => {
        const { galaxy } = state;
        if (!galaxy.groups.some((group) => group.id === id)) {
          publish(galaxy, "shell.galaxyMissing");
          return false;
        }
        const name = checkName(galaxy, value, id);
        if (name === undefined) return false;
        const groups = galaxy.groups.map((group) => (group.id === id ? { id, name } : group));
        return commit(state, { ...galaxy, groups }, undo);
      }),

    dissolveGroup: (id) =>
      operate(undefined, (state) => {
        const { galaxy } = state;
        const groups = galaxy.groups.filter((group) => group.id !== id);
        if (groups.length === galaxy.groups.length) {
          if (undo?.dissolved?.group.id !== id) return;
          undo = undefined;
          publish(galaxy);
          return;
        }
        const assignments = copyProjectGroupAssignments(galaxy);
        for (const [directory, groupID] of Object.entries(assignments)) {
          if (groupID === id) delete assignments[directory];
        }
        commit(state, { ...galaxy, groups, assignments }, undo);
      }),

    assignProject: (directory, groupID, undoable = true) =>
      operate(false, (state) => {
        const { galaxy } = state;
        if (!isSafeProjectKey(directory)) {
          publish(galaxy, "shell.projectUnknown");
          return false;
        }
        if (groupID !== undefined && !galaxy.groups.some((group) => group.id === groupID)) {
          publish(galaxy, "shell.galaxyTargetMissing");
          return false;
        }
        const from = galaxy.assignments[directory];
        if (from === groupID) {
          if (!undoable) {
            undo = undefined;
            publish(galaxy);
          }
          return false;
        }
        const assignments = copyProjectGroupAssignments(galaxy);
        if (groupID === undefined) delete assignments[directory];
        else assignments[directory] = groupID;
        const next = pruneVacatedProjectGroups(galaxy, { ...galaxy, assignments });
        if (!undoable) return commit(state, next, undefined);
        const dissolved = galaxy.groups.find((group) => group.id === from && !next.groups.includes(group));
        return commit(state, next, {
          directory,
          from,
          to: groupID,
          assignments: projectGroupAssignmentsKey(next),
          ...(dissolved && { dissolved: { group: { ...dissolved }, order: galaxy.groups.map(({ id }) => id) } }),
        });
      }),

    undo: () =>
      operate(undefined, (state) => {
        if (!undo) return;
        const { directory, from, dissolved } = undo;
        const assignments = copyProjectGroupAssignments(state.galaxy);
        if (from === undefined) delete assignments[directory];
        else assignments[directory] = from;
        const groups = dissolved ? restoreGroup(state.galaxy.groups, dissolved) : state.galaxy.groups;
        commit(state, { ...state.galaxy, groups, assignments }, undefined);
      }),
  };
}

export const projectGroupStore = createProjectGroupStore();

export function useProjectGroups(store: ProjectGroupStore = projectGroupStore) {
  useLocale();
  useSyncExternalStore(store.subscribe, store.getRevision, () => 0);
  const { galaxy, canUndo, error } = store.read();
  const { createGroup, renameGroup, dissolveGroup, assignProject, undo } = store;
  return { galaxy, canUndo, error, createGroup, renameGroup, dissolveGroup, assignProject, undo };
}
