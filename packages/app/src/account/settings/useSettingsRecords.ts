import { useCallback, useEffect, useState } from "react";
import {
  loadNotificationPreferences,
  NOTIFICATION_PREFERENCES_KEY,
  type NotificationPreferences,
  saveNotificationPreferences,
} from "../../session/notices/preferences";
import {
  loadSettings,
  SETTINGS_STORAGE_KEY,
  type SettingsDocument,
  type SettingsPatch,
  settingsPatchChanges,
  updateSettings,
} from "../../state/settings";
import { AUTO_THEME_STORAGE_KEY, loadAutoThemePrefs, saveAutoThemePrefs } from "../../state/theme";
import { loadWeatherPrefs, saveWeatherPrefs, WEATHER_PREFS_STORAGE_KEY, type WeatherPrefs } from "../../state/weather";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import { onStorageChange } from "../../util/storage";

export interface SettingsRecords {
  readonly settings: SettingsDocument;
  readonly weather: WeatherPrefs;
  readonly autoTheme: boolean;
  readonly notifications: NotificationPreferences;
}

/** Each writes at once, only the given fields, into what is stored now; other windows may have changed the rest. */
export interface SettingsWriters {
  /** False when it changed nothing. */
  write(patch: SettingsPatch): boolean;
  writeWeather(patch: Partial<WeatherPrefs>): void;
  writeNotifications(patch: Partial<Omit<NotificationPreferences, "version">>): void;
  writeAutoTheme(enabled: boolean): void;
  /** Shows what is stored now. */
  reload(): void;
}

const RECORD_KEYS: ReadonlySet<string> = new Set([
  SETTINGS_STORAGE_KEY,
  WEATHER_PREFS_STORAGE_KEY,
  AUTO_THEME_STORAGE_KEY,
  NOTIFICATION_PREFERENCES_KEY,
]);

const readRecords = (): SettingsRecords => ({
  settings: loadSettings(),
  weather: loadWeatherPrefs(),
  autoTheme: loadAutoThemePrefs().enabled,
  notifications: loadNotificationPreferences(),
});

const announce = () => sendPageEvent("ostrel:settings-changed");

/** The records that the settings dialog shows and changes. */
export function useSettingsRecords(): readonly [SettingsRecords, SettingsWriters] {
  const [records, setRecords] = useState(readRecords);
  const patchRecords = useCallback(
    (patch: Partial<SettingsRecords>) => setRecords((current) => ({ ...current, ...patch })),
    [],
  );

  useEffect(() => {
    const read = () => setRecords(readRecords());
    const stops = [
      onPageEvent("ostrel:settings-changed", read),
      // Another window may show its settings too.
      onStorageChange((key) => {
        if (key === null || RECORD_KEYS.has(key)) read();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  const [writers] = useState(
    (): SettingsWriters => ({
      write(patch) {
        const changes = settingsPatchChanges(loadSettings(), patch);
        if (changes) updateSettings(undefined, patch);
        patchRecords({ settings: loadSettings() });
        return changes;
      },
      writeWeather(patch) {
        saveWeatherPrefs({ ...loadWeatherPrefs(), ...patch });
        patchRecords({ weather: loadWeatherPrefs() });
        announce();
      },
      writeNotifications(patch) {
        patchRecords({ notifications: saveNotificationPreferences(patch) });
        announce();
      },
      writeAutoTheme(enabled) {
        if (loadSettings().theme === "system") return;
        saveAutoThemePrefs({ ...loadAutoThemePrefs(), enabled });
        patchRecords({ autoTheme: enabled });
        announce();
      },
      reload: () => setRecords(readRecords()),
    }),
  );
  return [records, writers];
}
