import { getLocale, translate } from "../../i18n/translate";
import { homeProjectViewOf } from "../../state/settings";
import { recordManualThemeChoice } from "../../state/theme";
import {
  localizedWeatherCityName,
  WEATHER_CITY_AUTO,
  WEATHER_CITY_LIST,
  WEATHER_CITY_TIMEZONE,
} from "../../state/weather";
import { useStoreValue } from "../../ui/hooks";
import {
  conversationFontSizePx,
  preferredDarkThemeOf,
  preferredLightThemeOf,
  resolveThemeName,
  uiFontSizePx,
} from "../../util/autoTheme";
import { sendPageEvent } from "../../util/pageEvents";
import { DARK_THEMES, LIGHT_THEMES, type ThemeName, type ThemeSetting } from "../../util/themes";
import { watchMediaQuery } from "../../util/visibility";
import { THEME_CHOICES, ThemePreview } from "../appearance/ThemePreview";
import { FontSizeControl } from "./FontSizeControl";
import { SelectRow, SwitchRow } from "./SettingRow";
import type { SettingsRecords, SettingsWriters } from "./useSettingsRecords";

const systemDark = watchMediaQuery("(prefers-color-scheme: dark)");

const themeOptions = (themes: readonly ThemeName[]) =>
  themes.map((theme) => ({
    value: theme,
    label: translate(`theme.${theme}`),
    icon: <ThemePreview theme={theme} />,
  }));

export interface SettingsSectionProps {
  readonly records: SettingsRecords;
  readonly writers: SettingsWriters;
}

export function AppearanceSettings({ records, writers }: SettingsSectionProps) {
  const { settings, autoTheme } = records;
  const { write } = writers;
  const isSystem = settings.theme === "system";
  return (
    <>
      <h4 className="settings-group">{translate("settings.groupTheme")}</h4>
      <ThemeSwatches records={records} writers={writers} />
      <p className="muted">{translate("settings.themeHint")}</p>
      <SelectRow
        id="settings-preferred-light-theme"
        label={translate("settings.preferredLightTheme")}
        hint={translate("settings.preferredLightThemeHint")}
        value={preferredLightThemeOf(settings)}
        options={themeOptions(LIGHT_THEMES)}
        onChange={(value) => write({ preferredLightTheme: LIGHT_THEMES.find((theme) => theme === value) })}
      />
      <SelectRow
        id="settings-preferred-dark-theme"
        label={translate("settings.preferredDarkTheme")}
        hint={translate("settings.preferredDarkThemeHint")}
        value={preferredDarkThemeOf(settings)}
        options={themeOptions(DARK_THEMES)}
        onChange={(value) => write({ preferredDarkTheme: DARK_THEMES.find((theme) => theme === value) })}
      />
      <SwitchRow
        label={translate("settings.autoTheme")}
        hint={translate(isSystem ? "settings.autoThemeSystemHint" : "settings.autoThemeHint")}
        checked={!isSystem && autoTheme}
        disabled={isSystem}
        onChange={writers.writeAutoTheme}
      />
      <h4 className="settings-group">{translate("settings.groupTypography")}</h4>
      <FontSizeControl
        id="settings-font"
        label={translate("settings.interfaceFont")}
        hint={translate("settings.interfaceFontHint")}
        value={uiFontSizePx(settings)}
        onChange={(customFontSize) => write({ customFontSize })}
      />
      <FontSizeControl
        id="settings-conversation-font"
        label={translate("settings.conversationFont")}
        hint={translate("settings.conversationFontHint")}
        value={conversationFontSizePx(settings)}
        onChange={(conversationFontSize) => write({ conversationFontSize })}
      />
      <h4 className="settings-group">{translate("settings.groupProjects")}</h4>
      <SelectRow
        label={translate("settings.homeProjectView")}
        hint={translate("settings.homeProjectViewHint")}
        value={homeProjectViewOf(settings)}
        options={[
          { value: "graph", label: translate("home.projectViewGraph") },
          { value: "grid", label: translate("home.projectViewGrid") },
        ]}
        onChange={(value) => write({ homeProjectView: value === "grid" ? "grid" : "graph" })}
      />
      <SelectRow
        label={translate("settings.galaxyStyle")}
        hint={translate("settings.galaxyStyleHint")}
        value={settings.galaxyStyle ?? "custom"}
        options={[
          { value: "custom", label: translate("settings.galaxyStyleCustom") },
          { value: "classic", label: translate("settings.galaxyStyleClassic") },
        ]}
        onChange={(value) => write({ galaxyStyle: value === "classic" ? "classic" : "custom" })}
      />
      <h4 className="settings-group">{translate("settings.groupWeather")}</h4>
      <WeatherSettings records={records} writers={writers} />
    </>
  );
}

function ThemeSwatches({ records, writers }: SettingsSectionProps) {
  const { settings } = records;
  const isDark = useStoreValue(systemDark);
  const choose = (theme: ThemeSetting) => {
    recordManualThemeChoice(theme);
    const hasChanged = writers.write({ theme });
    // The choice for today may be new even if the setting is the same: the theme must be applied again.
    if (!hasChanged) sendPageEvent("ostrel:settings-changed");
    writers.reload();
  };
  return (
    <div className="swatches" role="radiogroup" aria-label={translate("settings.theme")}>
      {THEME_CHOICES.map(({ value, label }) => (
        <label key={value} className="swatch" data-checked={settings.theme === value || undefined}>
          <input
            type="radio"
            name="theme"
            className="sr"
            value={value}
            checked={settings.theme === value}
            onChange={() => choose(value)}
            // A click on the chosen theme causes no change event, but counts as a choice for today.
            onClick={() => settings.theme === value && choose(value)}
          />
          <ThemePreview theme={value === "system" ? resolveThemeName(value, isDark, settings) : value} />
          <span>{translate(label)}</span>
        </label>
      ))}
    </div>
  );
}

function WeatherSettings({ records, writers }: SettingsSectionProps) {
  const { info, fx, cityOverride } = records.weather;
  const places = [
    { value: WEATHER_CITY_AUTO, label: translate("settings.weatherCityAuto") },
    { value: WEATHER_CITY_TIMEZONE, label: translate("settings.weatherCityTimezone") },
    ...WEATHER_CITY_LIST.map(({ city }) => ({ value: city, label: localizedWeatherCityName(city) })).sort((a, b) =>
      a.label.localeCompare(b.label, getLocale()),
    ),
  ];
  return (
    <>
      <SwitchRow
        label={translate("settings.weatherInfo")}
        hint={translate("settings.weatherInfoHint")}
        checked={info}
        onChange={(next) => writers.writeWeather({ info: next })}
      />
      {info && (
        <SelectRow
          label={translate("settings.weatherCity")}
          hint={translate("settings.weatherCityHint")}
          value={cityOverride}
          options={places}
          onChange={(next) => writers.writeWeather({ cityOverride: next })}
        />
      )}
      <SwitchRow
        label={translate("settings.weatherFx")}
        hint={translate("settings.weatherFxHint")}
        checked={fx}
        onChange={(next) => writers.writeWeather({ fx: next })}
      />
    </>
  );
}
