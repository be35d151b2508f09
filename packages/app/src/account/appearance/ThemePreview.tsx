import type { MessageKey } from "../../i18n/catalogue";
import { THEMES, type ThemeName, type ThemeSetting } from "../../util/themes";
import "./ThemePreview.css";

/** In the order in which they are offered. */
export const THEME_CHOICES = [
  { value: "system", label: "theme.system" },
  ...THEMES.map(({ name, label }) => ({ value: name, label })),
] as const satisfies readonly { readonly value: ThemeSetting; readonly label: MessageKey }[];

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
