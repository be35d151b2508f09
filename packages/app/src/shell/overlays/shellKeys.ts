import type { WorkbenchPane } from "../../context-panel/panel/requests";
import { isShortcutSuppressed, matchShortcut, type ShortcutId, type ShortcutKeyPress } from "../../ui/shortcuts";
import { THEMES, type ThemeName } from "../../util/themes";

export type ShellCommand =
  | { readonly kind: "shortcut"; readonly id: ShortcutId }
  | { readonly kind: "pane"; readonly pane: WorkbenchPane }
  | { readonly kind: "theme"; readonly theme: ThemeName }
  | { readonly kind: "open-folder" | "show-work" | "go-home" | "toggle-project-view" };

/** Keys that aren't in the shortcut help. `homePage` is the page of the home view, if that is on show. */
function fixedCommand(press: ShortcutKeyPress, homePage: string | undefined): ShellCommand | undefined {
  const { metaKey, ctrlKey, shiftKey } = press;
  const key = press.key.toLowerCase();
  const isMod = metaKey || ctrlKey;
  const isHome = homePage !== undefined;
  if (isMod && !shiftKey) {
    if (key === "o") return { kind: "open-folder" };
    if (key === "0" && !isHome) return { kind: "show-work" };
  }
  if (isMod && shiftKey) {
    if (key === "h") return { kind: "go-home" };
    if (key === "d" && !isHome) return { kind: "pane", pane: "diff" };
    if (key === "b" && !isHome) return { kind: "pane", pane: "browser" };
  }
  if (!isMod && !shiftKey) {
    const theme = THEMES.find((each) => each.key === key);
    if (theme) return { kind: "theme", theme: theme.name };
    if (key === "g" && (homePage === "graph" || homePage === "grid")) return { kind: "toggle-project-view" };
  }
  if (key === "`" && ctrlKey && !metaKey && !isHome) return { kind: "pane", pane: "terminal" };
  return undefined;
}

/** What a key press asks of the shell. */
export function shellCommandOf(press: ShortcutKeyPress, homePage: string | undefined): ShellCommand | undefined {
  if (isShortcutSuppressed(press)) return undefined;
  const fixed = fixedCommand(press, homePage);
  if (fixed) return fixed;
  const shortcut = matchShortcut(press);
  return shortcut && { kind: "shortcut", id: shortcut.id };
}
