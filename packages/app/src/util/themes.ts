/**
 * The themes: a row here, its colours in `ui/tokens.css` and its name in `i18n/catalogue/settings.ts`. Keep this file
 * free of imports, the script before the first paint uses it.
 */
export const THEMES = [
  { name: "light", scheme: "light", label: "theme.light", key: "1" },
  { name: "white", scheme: "light", label: "theme.white", key: "2" },
  { name: "cream", scheme: "light", label: "theme.cream", key: "3" },
  { name: "green", scheme: "light", label: "theme.green", key: "4" },
  { name: "dark", scheme: "dark", label: "theme.dark", key: "5" },
  { name: "mono", scheme: "dark", label: "theme.mono", key: undefined },
] as const;

export const LIGHT_THEMES = THEMES.flatMap((theme) => (theme.scheme === "light" ? theme.name : []));
export const DARK_THEMES = THEMES.flatMap((theme) => (theme.scheme === "dark" ? theme.name : []));

export type LightThemeName = (typeof LIGHT_THEMES)[number];
export type DarkThemeName = (typeof DARK_THEMES)[number];
export type ThemeName = LightThemeName | DarkThemeName;
/** "system" follows the operating system. */
export type ThemeSetting = ThemeName | "system";

/** Whether the page shows a light or a dark theme now. */
export function pageColorScheme(): "light" | "dark" {
  const shown = globalThis.document?.documentElement.dataset["theme"];
  return THEMES.find(({ name }) => name === shown)?.scheme ?? "light";
}
