import { type AutoThemePrefs, asDarkTheme, asLightTheme, autoThemeAt, readAutoThemePrefs } from "../util/autoTheme";
import { localDayKey } from "../util/day";
import type { KeyValueStorage } from "../util/storage";
import type { ThemeName, ThemeSetting } from "../util/themes";
import { loadSettings } from "./settings";
import { readStoredJson, writeStoredJson } from "./storedJson";
import { cachedSunTimes, loadWeatherPrefs } from "./weather";

export const AUTO_THEME_STORAGE_KEY = "ostrel.theme.auto.v1";

export function loadAutoThemePrefs(storage?: KeyValueStorage): AutoThemePrefs {
  return readAutoThemePrefs(readStoredJson(AUTO_THEME_STORAGE_KEY, storage));
}

export function saveAutoThemePrefs(prefs: AutoThemePrefs, storage?: KeyValueStorage): void {
  writeStoredJson(AUTO_THEME_STORAGE_KEY, prefs, storage);
}

/** The theme of the automatic day and night switch, or nothing when it doesn't apply. */
export function resolveAutoTheme(time = new Date(), storage?: KeyValueStorage): ThemeName | undefined {
  const settings = loadSettings(storage);
  const weather = loadWeatherPrefs(storage);
  // With the weather switched off the times are fixed, even if an old forecast is still stored.
  const sun = weather.info || weather.fx ? cachedSunTimes(storage) : {};
  return autoThemeAt(time, settings.theme, settings, loadAutoThemePrefs(storage), sun);
}

/** A theme picked by hand stays for the rest of the day. "system" switches the automatic theme off. */
export function recordManualThemeChoice(theme: ThemeSetting, time = new Date(), storage?: KeyValueStorage): void {
  const prefs = loadAutoThemePrefs(storage);
  saveAutoThemePrefs(
    {
      enabled: prefs.enabled && theme !== "system",
      lastLight: asLightTheme(theme) ?? prefs.lastLight,
      lastDark: asDarkTheme(theme) ?? prefs.lastDark,
      overrideDay: localDayKey(time),
    },
    storage,
  );
}
