import type { FromPage, Shortcut } from "./channel";

/** What Chromium does with these keys is of use in an application's window: editing, zoom and full screen. */
const KEPT = /^(Insert|Delete|Backspace|Home|End|PageUp|PageDown|Tab|Arrow\w+|[-+=0])$/;
const KEPT_WITH_CONTROL = /^[acvxyz]$/i;
const KEPT_WITH_SHIFT = /^[vz]$/i;

/**
 * The sign that a key writes; with a keyboard of another script the Latin letter at the key's place. Not always by
 * place: a French keyboard has the "A" where others have the "Q".
 */
export function keyCharacter({ key, code }: KeyboardEvent): string {
  const letter = /[^\0-\x7f]/.test(key) ? /^Key([A-Z])$/.exec(code)?.[1] : undefined;
  return letter?.toLowerCase() ?? key;
}

const matches = (event: KeyboardEvent, { key, control, meta, alt, shift }: Shortcut) =>
  event.ctrlKey === control &&
  event.metaKey === meta &&
  event.altKey === alt &&
  event.shiftKey === shift &&
  keyCharacter(event).toLowerCase() === key;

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
    has: (event) => event.key === "F10" || shortcuts.some((shortcut) => matches(event, shortcut)),
    take(event) {
      const shortcut = shortcuts.find((candidate) => matches(event, candidate));
      if (shortcut) say("shortcut", shortcut.item);
      else if (event.key === "F10" && !event.ctrlKey && !event.altKey && !event.metaKey) say("menu-bar");
      else if (!isBrowserShortcut(event)) return;
      event.preventDefault();
    },
  };
}

/** New tabs, printing, developer tools and the like: an application's window has none of them. */
function isBrowserShortcut(event: KeyboardEvent): boolean {
  const { key } = event;
  if (/^F\d+$/.test(key)) return key !== "F11" && !(key === "F4" && event.altKey);
  if (event.getModifierState("AltGraph")) return false;
  if (event.altKey && !event.ctrlKey && !event.metaKey) return /^(Arrow(Left|Right)|Home|[a-z])$/i.test(key);
  if (!event.ctrlKey && !event.metaKey) return false;
  if (KEPT.test(key)) return false;
  return !(event.shiftKey ? KEPT_WITH_SHIFT : KEPT_WITH_CONTROL).test(keyCharacter(event));
}
