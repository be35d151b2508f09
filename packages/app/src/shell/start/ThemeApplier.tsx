import { useEffect } from "react";
import { loadSettings, SETTINGS_STORAGE_KEY } from "../../state/settings";
import { AUTO_THEME_STORAGE_KEY, resolveAutoTheme } from "../../state/theme";
import { conversationFontSizePx, resolveThemeName, uiFontSizePx } from "../../util/autoTheme";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import { onStorageChange } from "../../util/storage";
import { watchMediaQuery } from "../../util/visibility";

/** Day and night change the theme by themselves. */
const THEME_CHECK_MS = 60_000;

const prefersDark = watchMediaQuery("(prefers-color-scheme: dark)");

function applyTheme(): void {
  const settings = loadSettings();
  const theme = resolveAutoTheme() ?? resolveThemeName(settings.theme, prefersDark.getSnapshot(), settings);
  const root = document.documentElement;
  const isNew = root.dataset["theme"] !== theme;
  root.dataset["theme"] = theme;
  root.style.setProperty("--ui-font-size", `${uiFontSizePx(settings)}px`);
  root.style.setProperty("--conversation-font-size", `${conversationFontSizePx(settings)}px`);
  if (isNew) sendPageEvent("ostrel:theme-resolved");
}

/** Keeps the document's theme and text sizes as the user wants them. */
export function ThemeApplier() {
  useEffect(() => {
    applyTheme();
    const timer = setInterval(applyTheme, THEME_CHECK_MS);
    window.addEventListener("focus", applyTheme);
    document.addEventListener("visibilitychange", applyTheme);
    const stops = [
      prefersDark.subscribe(applyTheme),
      onPageEvent("ostrel:settings-changed", applyTheme),
      onStorageChange((key) => {
        if (key === null || key === SETTINGS_STORAGE_KEY || key === AUTO_THEME_STORAGE_KEY) applyTheme();
      }),
    ];
    return () => {
      clearInterval(timer);
      window.removeEventListener("focus", applyTheme);
      document.removeEventListener("visibilitychange", applyTheme);
      for (const stop of stops) stop();
    };
  }, []);
  return null;
}
