/**
 * Which theme and text size apply, from plain values. The script before the first paint uses these rules too, so that
 * the first frame looks like the next one: keep this file free of storage and heavy imports.
 */
import { isPlainRecord } from "@ostrel/protocol/records";
import { isNightAt, localDayKey, zonedNow } from "./day";
import {
  DARK_THEMES,
  type DarkThemeName,
  LIGHT_THEMES,
  type LightThemeName,
  type ThemeName,
  type ThemeSetting,
} from "./themes";

const FONT_SIZES = { small: 13, medium: 14, large: 16, xlarge: 18, xxlarge: 20 } as const;
export type FontSizeName = keyof typeof FONT_SIZES;
export const FONT_SIZE_MIN_PX = 12;
export const FONT_SIZE_MAX_PX = 20;

/** The settings' fields that decide about the look; each may be missing or invalid. */
export interface AppearanceSettings {
  readonly fontSize?: unknown;
  readonly customFontSize?: unknown;
  readonly conversationFontSize?: unknown;
  readonly preferredLightTheme?: unknown;
  readonly preferredDarkTheme?: unknown;
}

export function asLightTheme(value: unknown): LightThemeName | undefined {
  return LIGHT_THEMES.find((theme) => theme === value);
}

export function asDarkTheme(value: unknown): DarkThemeName | undefined {
  return DARK_THEMES.find((theme) => theme === value);
}

export function preferredLightThemeOf(settings: AppearanceSettings): LightThemeName {
  return asLightTheme(settings.preferredLightTheme) ?? "white";
}

export function preferredDarkThemeOf(settings: AppearanceSettings): DarkThemeName {
  return asDarkTheme(settings.preferredDarkTheme) ?? "dark";
}

export function resolveThemeName(
  theme: ThemeSetting,
  systemPrefersDark: boolean,
  settings: AppearanceSettings = {},
): ThemeName {
  if (theme !== "system") return theme;
  return systemPrefersDark ? preferredDarkThemeOf(settings) : preferredLightThemeOf(settings);
}

/** The automatic day and night theme. */
export interface AutoThemePrefs {
  enabled: boolean;
  /** The themes last picked by hand. */
  lastLight: LightThemeName;
  lastDark: DarkThemeName;
  /** The day on which a theme was picked by hand: nothing switches on that day. */
  overrideDay: string | null;
}

/** Preferences from a stored value; each invalid field gets its default. */
export function readAutoThemePrefs(value: unknown): AutoThemePrefs {
  const { enabled, lastLight, lastDark, overrideDay } = isPlainRecord(value) ? value : {};
  return {
    enabled: enabled === true,
    lastLight: asLightTheme(lastLight) ?? "white",
    lastDark: asDarkTheme(lastDark) ?? "dark",
    overrideDay: typeof overrideDay === "string" ? overrideDay : null,
  };
}

export interface SunTimes {
  readonly sunrise?: string | undefined;
  readonly sunset?: string | undefined;
  /** The zone of the two times. */
  readonly timeZone?: string | undefined;
}

/** The theme that the automatic switch gives for a moment, or nothing when it doesn't apply. */
export function autoThemeAt(
  time: Date,
  theme: ThemeSetting,
  settings: AppearanceSettings,
  prefs: AutoThemePrefs,
  sun: SunTimes = {},
): ThemeName | undefined {
  if (theme === "system" || !prefs.enabled || prefs.overrideDay === localDayKey(time)) return undefined;
  return isNightAt(zonedNow(time, sun.timeZone), sun.sunrise, sun.sunset)
    ? (asDarkTheme(settings.preferredDarkTheme) ?? prefs.lastDark)
    : (asLightTheme(settings.preferredLightTheme) ?? prefs.lastLight);
}

export function clampFontSizePx(value: unknown): number | undefined {
  if (typeof value !== "number" || !Number.isFinite(value)) return undefined;
  return Math.min(FONT_SIZE_MAX_PX, Math.max(FONT_SIZE_MIN_PX, Math.round(value)));
}

function namedFontSizePx(fontSize: unknown): number {
  return isFontSizeName(fontSize) ? FONT_SIZES[fontSize] : FONT_SIZES.medium;
}

export function uiFontSizePx(settings: AppearanceSettings): number {
  return clampFontSizePx(settings.customFontSize) ?? namedFontSizePx(settings.fontSize);
}

export function conversationFontSizePx(settings: AppearanceSettings): number {
  return clampFontSizePx(settings.conversationFontSize) ?? uiFontSizePx(settings);
}

export function isFontSizeName(value: unknown): value is FontSizeName {
  return typeof value === "string" && Object.hasOwn(FONT_SIZES, value);
}
