import { expect, test } from "vitest";
import {
  formatShortcutLabel,
  keyCharacter,
  listShortcuts,
  matchShortcut,
  type ShortcutKeyPress,
  shortcutMatchesFilter,
} from "./shortcuts";

function press(key: string, held: Partial<ShortcutKeyPress> = {}): string | undefined {
  return matchShortcut({
    key,
    metaKey: false,
    ctrlKey: false,
    altKey: false,
    shiftKey: false,
    isComposing: false,
    defaultPrevented: false,
    repeat: false,
    targetTagName: "DIV",
    targetContentEditable: false,
    overlayOpen: false,
    ...held,
  })?.id;
}

test("keys lead to their commands", () => {
  const cases: [key: string, held: Partial<ShortcutKeyPress>, id: string | undefined][] = [
    ["k", { ctrlKey: true }, "command-palette"],
    ["k", { metaKey: true }, "command-palette"],
    ["K", { ctrlKey: true, shiftKey: true }, "session-search"],
    [",", { ctrlKey: true }, "settings"],
    ["?", {}, "shortcut-help"],
    ["?", { shiftKey: true }, "shortcut-help"],
    ["?", { ctrlKey: true }, undefined],
    ["k", {}, undefined],
    ["k", { ctrlKey: true, altKey: true }, undefined],
    ["n", { ctrlKey: true, repeat: true }, undefined],
    ["?", { targetTagName: "textarea" }, undefined],
    ["?", { targetContentEditable: true }, undefined],
    ["j", { ctrlKey: true, overlayOpen: true }, undefined],
    ["j", { ctrlKey: true, isComposing: true }, undefined],
  ];
  for (const [key, held, id] of cases) expect(press(key, held), `${key} ${JSON.stringify(held)}`).toBe(id);
});

test.each([
  ["л", "KeyK", "k"], // Russian
  ["б", "Comma", ","],
  ["ё", "Backquote", "`"],
  ["؟", "Slash", "?"], // Arabic, with Shift
  ["۵", "Digit5", "5"], // Persian
  ["a", "KeyQ", "a"], // French
  ["é", "Digit2", "é"],
  [",", "KeyW", ","], // Dvorak
])("%s at the place of %s counts as %s", (key, code, character) => {
  expect(keyCharacter({ key, code, shiftKey: character === "?" })).toBe(character);
});

test("labels and the filter of the help", () => {
  const labels = (apple: boolean) => listShortcuts().map((one) => formatShortcutLabel(one, apple));
  expect(labels(false)).toEqual(["Ctrl+K", "Ctrl+Shift+K", "Ctrl+N", "Ctrl+B", "Ctrl+J", "Ctrl+F", "Ctrl+,", "?"]);
  expect(labels(true)[1]).toBe("⌘+Shift+K");
  expect(shortcutMatchesFilter(" CTRL + k", "打开命令面板", "Ctrl+K")).toBe(true);
  expect(shortcutMatchesFilter("ctrl+k", "搜索会话", "Ctrl+Shift+K")).toBe(false);
  expect(shortcutMatchesFilter("搜索", "搜索会话", "Ctrl+Shift+K")).toBe(true);
  expect(shortcutMatchesFilter("", "a", "b")).toBe(true);
});
