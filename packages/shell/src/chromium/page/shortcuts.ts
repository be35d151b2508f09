import type { FromPage, Shortcut } from "./channel";

/** What Chromium does with these keys is of use in an application's window: editing, zoom and full screen. */
const KEPT = /^(Insert|Delete|Backspace|Home|End|PageUp|PageDown|Tab|Arrow\w+|[-+=0])$/;
const KEPT_WITH_CONTROL = /^[acvxyz]$/i;
const KEPT_WITH_SHIFT = /^[vz]$/i;

/** What the keys with other signs write on an American keyboard, alone and with Shift. */
const SIGNS: Readonly<Record<string, string>> = { Backquote: "`~", Comma: ",<", Slash: "/?" };

/** What a key writes; on a keyboard of another script, what an American one writes at its place: Ctrl+С is Ctrl+C. */
export function keyCharacter({ key, code, shiftKey }: KeyboardEvent): string {
  if (!/[^\p{scx=Latin}\p{scx=Common}]/u.test(key)) return key;
  return SIGNS[code]?.[Number(shiftKey)] ?? /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? key;
}

const matches = (event: KeyboardEvent, { key, control, meta, alt, shift }: Shortcut) =>
  event.ctrlKey === control &&
  event.metaKey === meta &&
  event.altKey === alt &&
  event.shiftKey === shift &&
  keyCharacter(event).toLowerCase() === key;

const isMenuBarKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) =>
  key === "F10" && !ctrlKey && !metaKey && !altKey && !shiftKey;

export interface PageShortcuts {
  set(shortcuts: readonly Shortcut[]): void;
  has(event: KeyboardEvent): boolean;
  /** Called with a key that the page has left alone */
  take(event: KeyboardEvent): void;
}

export function createPageShortcuts(say: (...message: FromPage) => void): PageShortcuts {
  let shortcuts: readonly Shortcut[] = [];
  return {
    set(next) {
      shortcuts = next;
    },
    has: (event) => isMenuBarKey(event) || shortcuts.some((shortcut) => matches(event, shortcut)),
    take(event) {
      const shortcut = shortcuts.find((candidate) => matches(event, candidate));
      if (shortcut) say("shortcut", shortcut.item);
      else if (isMenuBarKey(event)) say("menu-bar");
      else if (!isBrowserShortcut(event)) return;
      event.preventDefault();
    },
  };
}

/** New tabs, printing, developer tools and the like: an application's window has none of them. */
function isBrowserShortcut(event: KeyboardEvent): boolean {
  const key = keyCharacter(event);
  // Shift+F10 opens the right-click menu.
  if (/^F\d+$/.test(key)) return key !== "F11" && !(key === "F4" && event.altKey) && !(key === "F10" && event.shiftKey);
  if (event.getModifierState("AltGraph")) return false;
  if (event.altKey && !event.ctrlKey && !event.metaKey) return /^(Arrow(Left|Right)|Home|[a-z])$/i.test(event.key);
  if (!event.ctrlKey && !event.metaKey) return false;
  if (KEPT.test(key)) return false;
  return !(event.shiftKey ? KEPT_WITH_SHIFT : KEPT_WITH_CONTROL).test(key);
}
