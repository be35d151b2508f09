import type { MessageKey } from "../../i18n/catalogue";
import type { ThemeName, ThemeSetting } from "../../util/autoTheme";
import "./ThemePreview.css";

/** In the order in which they are offered. */
export const THEME_CHOICES: readonly { readonly value: ThemeSetting; readonly label: MessageKey }[] = [
  { value: "system", label: "theme.system" },
  { value: "light", label: "theme.light" },
  { value: "white", label: "theme.white" },
  { value: "cream", label: "theme.cream" },
  { value: "green", label: "theme.green" },
  { value: "dark", label: "theme.dark" },
  { value: "mono", label: "theme.mono" },
];

/** A small window in its own theme: frame, sheet, a line of text, the accent. Without a theme it has the page's. */
export function ThemePreview({ theme }: { readonly theme?: ThemeName | undefined }) {
  return (
    <span className="theme-preview" data-theme={theme} aria-hidden="true">
      <i />
      <b />
      <u />
    </span>
  );
}
