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

/**
 * The browser copies text in its colours: from a dark page, a mail or document would get black boxes and pale letters. So
 * the text stands on white meanwhile, and its code has no colours. The next frame undoes that before it is painted.
 */
function copyOnWhite(event: ClipboardEvent): void {
  const selection = document.getSelection();
  if (event.defaultPrevented || !selection || selection.isCollapsed) return;
  const { commonAncestorContainer: around } = selection.getRangeAt(0);
  const paper = (around instanceof Element ? around : around.parentElement)?.closest("div");
  if (!paper || getComputedStyle(paper).colorScheme !== "dark") return;
  const tokens = paper.querySelectorAll<HTMLElement>("[style^='color']");
  const styles = [paper, ...tokens].map((each) => [each, each.getAttribute("style") ?? ""] as const);
  for (const { style } of tokens) style.color = "";
  paper.dataset["theme"] = "white";
  Object.assign(paper.style, { background: "var(--surface)", color: "var(--text)" });
  requestAnimationFrame(() => {
    delete paper.dataset["theme"];
    for (const [each, style] of styles) each.setAttribute("style", style);
    if (!paper.getAttribute("style")) paper.removeAttribute("style");
  });
}

/** Keeps the document's theme and text sizes as the user wants them. */
export function ThemeApplier() {
  useEffect(() => {
    applyTheme();
    const timer = setInterval(applyTheme, THEME_CHECK_MS);
    window.addEventListener("focus", applyTheme);
    document.addEventListener("visibilitychange", applyTheme);
    document.addEventListener("copy", copyOnWhite);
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
      document.removeEventListener("copy", copyOnWhite);
      for (const stop of stops) stop();
    };
  }, []);
  return null;
}
