import { isPlainRecord } from "@ostrel/protocol/records";
import { type FontSizeName, isFontSizeName } from "./autoTheme";
import { THEMES, type ThemeSetting } from "./themes";

/** How far the agent may go by itself, the strictest first. */
export const PERMISSION_LEVELS = ["manual", "auto", "trust"] as const;
export type PermissionLevel = (typeof PERMISSION_LEVELS)[number];

/** The fields without which a settings document is invalid as a whole. */
export interface SettingsCore {
  version: 1;
  theme: ThemeSetting;
  fontSize: FontSizeName;
  autoScroll: boolean;
  notifications: boolean;
  composerModel?: string;
  composerVariant?: string;
  composerPermissionLevel?: PermissionLevel;
}

export function hasSettingsCore(value: unknown): value is SettingsCore {
  if (!isPlainRecord(value)) return false;
  const { theme, fontSize, composerModel, composerVariant, composerPermissionLevel } = value;
  const isTextOrAbsent = (field: unknown) => field === undefined || typeof field === "string";
  return (
    value["version"] === 1 &&
    (theme === "system" || THEMES.some(({ name }) => name === theme)) &&
    isFontSizeName(fontSize) &&
    typeof value["autoScroll"] === "boolean" &&
    typeof value["notifications"] === "boolean" &&
    isTextOrAbsent(composerModel) &&
    isTextOrAbsent(composerVariant) &&
    (composerPermissionLevel === undefined || isPermissionLevel(composerPermissionLevel))
  );
}

export function isPermissionLevel(value: unknown): value is PermissionLevel {
  return PERMISSION_LEVELS.some((level) => level === value);
}
