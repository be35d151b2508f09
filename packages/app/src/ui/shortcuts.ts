import type { MessageKey } from "../i18n/catalogue";

export type ShortcutId =
  | "command-palette"
  | "session-search"
  | "new-session"
  | "toggle-left"
  | "toggle-right"
  | "conversation-find"
  | "settings"
  | "shortcut-help";

export interface KeyboardShortcut {
  readonly id: ShortcutId;
  readonly key: string;
  /** "mod" is the command key on Apple platforms and Ctrl elsewhere; both count when a press is matched. */
  readonly modifiers: readonly ("mod" | "shift")[];
  readonly labelKey: MessageKey;
}

export interface ShortcutKeyPress {
  key: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  isComposing: boolean;
  defaultPrevented: boolean;
  repeat: boolean;
  targetTagName: string;
  targetContentEditable: boolean;
  overlayOpen: boolean;
}

/** What the keys with other signs write on an American keyboard, alone and with Shift. */
const SIGNS: Readonly<Record<string, string>> = { Backquote: "`~", Comma: ",<", Slash: "/?" };

/** What a key writes; on a keyboard of another script, what an American one writes at its place: Ctrl+С is Ctrl+C. */
export function keyCharacter(event: Pick<KeyboardEvent, "key" | "code" | "shiftKey">): string {
  const { key, code, shiftKey } = event;
  if (!/[^\p{scx=Latin}\p{scx=Common}]/u.test(key)) return key;
  return SIGNS[code]?.[Number(shiftKey)] ?? /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? key;
}

function shortcut(
  id: ShortcutId,
  key: string,
  modifiers: KeyboardShortcut["modifiers"],
  labelKey: MessageKey,
): KeyboardShortcut {
  return Object.freeze({ id, key, modifiers: Object.freeze(modifiers), labelKey });
}

export const KEYBOARD_SHORTCUTS: readonly KeyboardShortcut[] = Object.freeze([
  shortcut("command-palette", "k", ["mod"], "shortcuts.commandPalette"),
  shortcut("session-search", "k", ["mod", "shift"], "shortcuts.sessionSearch"),
  shortcut("new-session", "n", ["mod"], "shortcuts.newSession"),
  shortcut("toggle-left", "b", ["mod"], "shortcuts.toggleLeft"),
  shortcut("toggle-right", "j", ["mod"], "shortcuts.toggleRight"),
  shortcut("conversation-find", "f", ["mod"], "shortcuts.conversationFind"),
  shortcut("settings", ",", ["mod"], "shortcuts.settings"),
  shortcut("shortcut-help", "?", [], "shortcuts.help"),
]);

export function listShortcuts(): readonly KeyboardShortcut[] {
  return KEYBOARD_SHORTCUTS;
}

export function isTextEntryElement(tagName: string, contentEditable: boolean): boolean {
  return contentEditable || ["INPUT", "TEXTAREA", "SELECT"].includes(tagName.toUpperCase());
}

/** True when no shortcut may act: another listener has taken the key, a menu or dialog is open, or the user types. */
export function isShortcutSuppressed(press: ShortcutKeyPress): boolean {
  return (
    press.defaultPrevented ||
    press.isComposing ||
    press.altKey ||
    press.repeat ||
    press.overlayOpen ||
    isTextEntryElement(press.targetTagName, press.targetContentEditable)
  );
}

export function matchShortcut(press: ShortcutKeyPress): KeyboardShortcut | undefined {
  if (isShortcutSuppressed(press)) return undefined;
  const key = press.key.toLowerCase();
  const mod = press.metaKey || press.ctrlKey;
  return KEYBOARD_SHORTCUTS.find((one) => {
    if (one.key.toLowerCase() !== key || one.modifiers.includes("mod") !== mod) return false;
    // Without "mod" Shift doesn't matter: on many keyboards "?" needs it.
    return !mod || one.modifiers.includes("shift") === press.shiftKey;
  });
}

/** What the shell does with a match. The browser never gets the key: its own search would open. */
export function shortcutDecision(id: ShortcutId, sessionOpen: boolean): { preventDefault: true; run: boolean } {
  return { preventDefault: true, run: id !== "conversation-find" || sessionOpen };
}

export function isApplePlatform(platform = globalThis.navigator?.platform ?? ""): boolean {
  return /Mac|iPhone|iPad|iPod/.test(platform);
}

export function formatShortcutLabel(
  { key, modifiers }: Pick<KeyboardShortcut, "key" | "modifiers">,
  apple = isApplePlatform(),
): string {
  const keyLabel = key.length === 1 && key !== "," ? key.toUpperCase() : key;
  if (!modifiers.includes("mod")) return keyLabel;
  return `${apple ? "⌘" : "Ctrl"}+${modifiers.includes("shift") ? "Shift+" : ""}${keyLabel}`;
}

/** Filter of the shortcut help; white space and letter case don't count. */
export function shortcutMatchesFilter(query: string, label: string, keysLabel: string): boolean {
  const plain = (text: string): string => text.replace(/\s+/g, "").toLowerCase();
  const wanted = plain(query);
  return plain(label).includes(wanted) || plain(keysLabel).includes(wanted);
}

/** Menus, popovers and dialogs mark themselves, so that the page's shortcuts leave them the keys. */
export function isShortcutOverlayOpen(): boolean {
  return document.querySelector('[data-shortcut-overlay="true"]') !== null;
}
