/** Runs before the first paint, so that a dark profile never flashes white. The rules are those of the application. */
import { isPlainRecord } from "@ostrel/protocol/records";
import {
  autoThemeAt,
  conversationFontSizePx,
  readAutoThemePrefs,
  resolveThemeName,
  type SunTimes,
  uiFontSizePx,
} from "../../util/autoTheme";
import { hasSettingsCore, type SettingsCore } from "../../util/settingsCore";

const FALLBACK: SettingsCore = {
  version: 1,
  theme: "white",
  fontSize: "medium",
  autoScroll: true,
  notifications: true,
};

export interface PaintFacts {
  /** A stored document, parsed; undefined when it is missing or can't be read. */
  readonly read: (key: string) => unknown;
  readonly systemPrefersDark: boolean;
  readonly now: Date;
}

export interface FirstPaint {
  readonly theme: string;
  readonly uiFontSizePx: number;
  readonly conversationFontSizePx: number;
}

export function firstPaint({ read, systemPrefersDark, now }: PaintFacts): FirstPaint {
  const stored = read("ostrel.settings");
  const settings = hasSettingsCore(stored) ? stored : FALLBACK;
  const automatic = () =>
    autoThemeAt(now, settings.theme, settings, readAutoThemePrefs(read("ostrel.theme.auto.v1")), sunTimes(read));
  return {
    theme: attempt(automatic) ?? resolveThemeName(settings.theme, systemPrefersDark, settings),
    uiFontSizePx: uiFontSizePx(settings),
    conversationFontSizePx: conversationFontSizePx(settings),
  };
}

/** Sunrise and sunset from the stored forecast, unless the weather is switched off. */
function sunTimes(read: PaintFacts["read"]): SunTimes {
  const forecast = read("ostrel.weather.v1");
  if (!isWeatherOn(read("ostrel.weather.prefs.v1")) || !isPlainRecord(forecast)) return {};
  const { sunrise, sunset, timeZone } = forecast;
  if (typeof sunrise !== "string" || typeof sunset !== "string") return {};
  return { sunrise, sunset, timeZone: typeof timeZone === "string" && timeZone !== "" ? timeZone : undefined };
}

function isWeatherOn(preferences: unknown): boolean {
  if (!isPlainRecord(preferences)) return true;
  const { info, enabled, fx } = preferences;
  if (fx === true) return true;
  return typeof info === "boolean" ? info : enabled !== false;
}

export function paintTheme(): void {
  attempt(() => {
    const paint = firstPaint({
      read: (key) => attempt(() => JSON.parse(localStorage.getItem(key) ?? "null")),
      systemPrefersDark: attempt(() => matchMedia("(prefers-color-scheme: dark)").matches) ?? false,
      now: new Date(),
    });
    const { dataset, style } = document.documentElement;
    dataset["theme"] = paint.theme;
    style.setProperty("--ui-font-size", `${paint.uiFontSizePx}px`);
    style.setProperty("--conversation-font-size", `${paint.conversationFontSizePx}px`);
  });
}

/** The document goes on without a theme rather than not at all. */
function attempt<T>(run: () => T): T | undefined {
  try {
    return run();
  } catch {
    return undefined;
  }
}
