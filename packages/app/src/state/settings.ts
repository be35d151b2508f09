import {
  cloneDelegationPreferences,
  type DelegationPreferences,
  isValidDelegationPreferences,
} from "@ostrel/protocol/delegation";
import {
  asDarkTheme,
  asLightTheme,
  clampFontSizePx,
  conversationFontSizePx,
  type FontSizeName,
} from "../util/autoTheme";
import { onPageEvent, type PageEventName, sendPageEvent } from "../util/pageEvents";
import { hasSettingsCore, type PermissionLevel } from "../util/settingsCore";
import { type KeyValueStorage, localPageStorage, onStorageChange } from "../util/storage";
import type { DarkThemeName, LightThemeName, ThemeSetting } from "../util/themes";
import {
  type KnowledgeServiceTarget,
  normalizeKnowledgeServiceTarget,
  normalizeWorkspaceKnowledgeBindings,
  type WorkspaceKnowledgeBinding,
} from "./knowledgeBindings";
import { normalizeProjectGalaxy, type ProjectGalaxyDocument } from "./projectGroups";
import { readStoredJson } from "./storedJson";

export const SETTINGS_STORAGE_KEY = "ostrel.settings";

/**
 * The user's preferences: one document that all windows share. Views read it with `loadSettings` and hear of changes by
 * `onSettingsChange`. Keys that aren't named here are carried along.
 */
export interface SettingsDocument {
  readonly version: 1;
  readonly theme: ThemeSetting;
  readonly fontSize: FontSizeName;
  /** The conversation follows the streaming answer. */
  readonly autoScroll: boolean;
  readonly notifications: boolean;
  readonly composerModel?: string | undefined;
  readonly composerVariant?: string | undefined;
  readonly composerPermissionLevel?: PermissionLevel | undefined;
  readonly showSidebarQuota?: boolean | undefined;
  readonly galaxyStyle?: "custom" | "classic" | undefined;
  readonly preferredLightTheme?: LightThemeName | undefined;
  readonly preferredDarkTheme?: DarkThemeName | undefined;
  /** Pixels; takes precedence over `fontSize`. */
  readonly customFontSize?: number | undefined;
  readonly conversationFontSize?: number | undefined;
  readonly homeProjectView?: "grid" | "graph" | undefined;
  readonly delegationPreferences?: DelegationPreferences | undefined;
  readonly projectGalaxy?: ProjectGalaxyDocument | undefined;
  readonly workspaceKnowledge?: Readonly<Record<string, WorkspaceKnowledgeBinding>> | undefined;
  readonly knowledgeNexilTarget?: KnowledgeServiceTarget | undefined;
  readonly cloudRailCollapsed?: unknown;
}

export type SettingsPatch = Partial<Omit<SettingsDocument, "version">>;

export const DEFAULT_SETTINGS: SettingsDocument = Object.freeze({
  version: 1,
  theme: "white",
  fontSize: "medium",
  autoScroll: true,
  notifications: true,
  showSidebarQuota: false,
  galaxyStyle: "custom",
  composerPermissionLevel: "manual",
});

/** Only the fields that make the whole document invalid; the others are repaired one by one. */
function isSettingsDocument(value: unknown): value is SettingsDocument {
  return hasSettingsCore(value);
}

export function homeProjectViewOf(settings: { readonly homeProjectView?: unknown }): "grid" | "graph" {
  return settings.homeProjectView === "grid" ? "grid" : "graph";
}

export function resolveSettingsStorage(storage?: KeyValueStorage): KeyValueStorage | undefined {
  return storage ?? localPageStorage();
}

/** Calls back when this window sends the page event, or when another one changes the settings. */
export function onSettingsChange(listener: () => void, event: PageEventName = "ostrel:settings-changed"): () => void {
  const stopEvent = onPageEvent(event, listener);
  const stopStorage = onStorageChange((key) => {
    if (key === null || key === SETTINGS_STORAGE_KEY) listener();
  });
  return () => {
    stopEvent();
    stopStorage();
  };
}

/** The stored settings with everything invalid repaired; the defaults when there are none. Never fails. */
export function loadSettings(storage?: KeyValueStorage): SettingsDocument {
  const stored = readStoredJson(SETTINGS_STORAGE_KEY, storage);
  return isSettingsDocument(stored) ? repairSettings({ ...DEFAULT_SETTINGS, ...stored }) : { ...DEFAULT_SETTINGS };
}

/** A field that is invalid gets its default, or no value. */
function repairSettings(settings: SettingsDocument): SettingsDocument {
  const { homeProjectView, delegationPreferences, projectGalaxy } = settings;
  return {
    ...settings,
    showSidebarQuota: settings.showSidebarQuota === true,
    galaxyStyle: settings.galaxyStyle === "classic" ? "classic" : "custom",
    preferredLightTheme: asLightTheme(settings.preferredLightTheme),
    preferredDarkTheme: asDarkTheme(settings.preferredDarkTheme),
    customFontSize: clampFontSizePx(settings.customFontSize),
    conversationFontSize: clampFontSizePx(settings.conversationFontSize),
    homeProjectView: homeProjectView === undefined ? undefined : homeProjectViewOf(settings),
    delegationPreferences: isValidDelegationPreferences(delegationPreferences)
      ? cloneDelegationPreferences(delegationPreferences)
      : undefined,
    projectGalaxy: projectGalaxy === undefined ? undefined : normalizeProjectGalaxy(projectGalaxy),
    workspaceKnowledge: normalizeWorkspaceKnowledgeBindings(settings.workspaceKnowledge),
    knowledgeNexilTarget: normalizeKnowledgeServiceTarget(settings.knowledgeNexilTarget),
  };
}

let isAnnounced = false;

/** One event for all that is saved in one go: views see the whole change, or nothing of one that is taken back. */
function announceChange(): void {
  if (isAnnounced) return;
  isAnnounced = true;
  queueMicrotask(() => {
    isAnnounced = false;
    sendPageEvent("ostrel:settings-changed");
  });
}

/** Left out of a document that is saved, these keep their stored value. */
const KEPT = [
  "showSidebarQuota",
  "galaxyStyle",
  "preferredLightTheme",
  "preferredDarkTheme",
  "customFontSize",
  "conversationFontSize",
  "workspaceKnowledge",
  "cloudRailCollapsed",
] as const;

/**
 * Writes a whole document. A field that the caller left out keeps its stored value, so that two windows don't undo each
 * other's changes. Giving a field without a value removes it, except for the project groups, the home view and the
 * delegation preferences: these can only be replaced. False when the document is invalid or can't be written.
 */
export function saveSettings(storage: KeyValueStorage | undefined, document: SettingsDocument): boolean {
  const { delegationPreferences } = document;
  if (!storage || !isSettingsDocument(document)) return false;
  if (delegationPreferences !== undefined && !isValidDelegationPreferences(delegationPreferences)) return false;
  try {
    const stored = loadSettings(storage);
    const next = repairSettings({
      ...Object.fromEntries(KEPT.map((key) => [key, stored[key]])),
      ...document,
      projectGalaxy: document.projectGalaxy ?? stored.projectGalaxy,
      homeProjectView: document.homeProjectView ?? stored.homeProjectView,
      delegationPreferences: delegationPreferences ?? stored.delegationPreferences,
    });
    storage.setItem(SETTINGS_STORAGE_KEY, JSON.stringify(next));
    announceChange();
    return true;
  } catch {
    // Full or refused: the stored text is as it was.
    return false;
  }
}

/** Changes some fields and gives the result, also when it couldn't be stored: then it holds for the view on show. */
export function updateSettings(storage: KeyValueStorage | undefined, patch: SettingsPatch): SettingsDocument {
  const target = resolveSettingsStorage(storage);
  const current = loadSettings(target);
  const next: SettingsDocument = {
    ...current,
    // Fixed at the size in effect, so that a later change of the interface's size leaves the conversation alone.
    conversationFontSize: conversationFontSizePx(current),
    ...patch,
    version: 1,
    knowledgeNexilTarget: normalizeKnowledgeServiceTarget(patch.knowledgeNexilTarget) ?? current.knowledgeNexilTarget,
  };
  if (!isSettingsDocument(next)) return current;
  saveSettings(target, next);
  return repairSettings(next);
}

/** Whether a patch would change what the user sees; the settings dialog writes only then. */
export function settingsPatchChanges(current: SettingsDocument, patch: SettingsPatch): boolean {
  const before = new Map<string, unknown>(Object.entries(current));
  return Object.entries(patch).some(([key, value]) => {
    const known = before.get(key);
    if (key === "customFontSize" || key === "conversationFontSize") {
      return clampFontSizePx(value) !== clampFontSizePx(known);
    }
    if (key === "homeProjectView") return homeProjectViewOf(patch) !== homeProjectViewOf(current);
    return value !== known;
  });
}

/** True only when the stored copy reads back as it was written. */
export function saveDelegationPreferences(preferences: DelegationPreferences, storage?: KeyValueStorage): boolean {
  const target = resolveSettingsStorage(storage);
  if (!target || !isValidDelegationPreferences(preferences)) return false;
  const delegationPreferences = cloneDelegationPreferences(preferences);
  if (!saveSettings(target, { ...loadSettings(target), delegationPreferences })) return false;
  const stored = loadSettings(target).delegationPreferences;
  return stored !== undefined && JSON.stringify(stored) === JSON.stringify(delegationPreferences);
}
