import { Check, ChevronRight, CloudSun, Palette } from "lucide-react";
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { loadSettings, onSettingsChange, updateSettings } from "../../state/settings";
import { recordManualThemeChoice } from "../../state/theme";
import { loadWeatherPrefs, saveWeatherPrefs, WEATHER_PREFS_STORAGE_KEY } from "../../state/weather";
import { MenuCheck } from "../../ui/Menu";
import { sendPageEvent } from "../../util/pageEvents";
import { onStorageChange } from "../../util/storage";
import type { ThemeSetting } from "../../util/themes";
import { THEME_CHOICES, ThemePreview } from "../appearance/ThemePreview";

const readAppearance = () => ({ theme: loadSettings().theme, fx: loadWeatherPrefs().fx });

/** Theme and weather effects inside the account menu; they apply at once and the menu stays open. */
export function AccountAppearanceGroup() {
  const [isOpen, setOpen] = useState(false);
  const [{ theme, fx }, setAppearance] = useState(readAppearance);

  useEffect(() => {
    const read = () => setAppearance(readAppearance());
    const stops = [
      onSettingsChange(read),
      onStorageChange((key) => {
        if (key === WEATHER_PREFS_STORAGE_KEY) read();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  const chooseTheme = (next: ThemeSetting) => {
    recordManualThemeChoice(next);
    updateSettings(undefined, { theme: next });
  };
  const toggleWeather = () => {
    const prefs = loadWeatherPrefs();
    saveWeatherPrefs({ ...prefs, fx: !prefs.fx });
    sendPageEvent("ostrel:settings-changed");
  };

  return (
    <>
      <button type="button" role="menuitem" className="item" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <Palette className="i" />
        <span className="grow">{translate("settings.categoryAppearance")}</span>
        <ChevronRight className="i i-s appearance-chevron" />
      </button>
      {isOpen && (
        <div role="group" className="appearance-group" aria-label={translate("settings.categoryAppearance")}>
          {THEME_CHOICES.map(({ value, label }) => (
            <button
              key={value}
              type="button"
              role="menuitemradio"
              className="item"
              aria-checked={theme === value}
              data-theme-choice={value}
              onClick={() => chooseTheme(value)}
            >
              <ThemePreview theme={value === "system" ? undefined : value} />
              <span className="grow">{translate(label)}</span>
              {theme === value && <Check className="i i-s" />}
            </button>
          ))}
          <MenuCheck
            tabIndex={0}
            icon={<CloudSun className="i" />}
            hint={translate("settings.weatherAnimated")}
            aria-label={translate("settings.weatherFx")}
            checked={fx}
            onChange={toggleWeather}
          >
            {translate("settings.weatherFx")}
          </MenuCheck>
        </div>
      )}
    </>
  );
}
