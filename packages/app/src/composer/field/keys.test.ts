import { describe, expect, test } from "vitest";
import { type ComposerKeyTarget, composerKeyAction } from "./keys";

const IDLE: ComposerKeyTarget = {
  isCompleting: false,
  canComplete: false,
  isBusy: false,
  isBareSpecSwitch: false,
  isRecalling: false,
};
const COMPLETING = { isCompleting: true, canComplete: true };

/** "apple Meta+Enter", "held ArrowUp" */
function press(keys: string, target: Partial<ComposerKeyTarget> = {}, isComposing = false) {
  const apple = keys.startsWith("apple ");
  const parts = keys.replace(/^(apple|held) /, "").split("+");
  const has = (name: string) => parts.slice(0, -1).includes(name);
  const event = { shiftKey: has("Shift"), altKey: has("Alt"), ctrlKey: has("Control"), metaKey: has("Meta") };
  const key = { key: parts.at(-1) ?? "", repeat: keys.startsWith("held "), isComposing, apple, ...event };
  return composerKeyAction(key, { ...IDLE, ...target });
}

describe("a key in the text field", () => {
  test.each([
    ["Enter", {}, "submit"],
    ["Shift+Enter", {}, undefined],
    ["Control+Enter", {}, "ignore"],
    ["Alt+Enter", {}, "ignore"],
    ["apple Alt+Enter", {}, "insert-line-break"],
    ["apple Meta+Enter", {}, "insert-line-break"],
    ["apple Control+Alt+Enter", {}, "ignore"],
    ["Enter", COMPLETING, "insert-completion"],
    ["Tab", COMPLETING, "insert-completion"],
    ["Tab", { isCompleting: true }, "ignore"],
    ["Shift+Tab", { isCompleting: true }, undefined],
    ["ArrowUp", COMPLETING, "previous-completion"],
    ["Enter", { isCompleting: true }, "submit"],
    ["Escape", { ...COMPLETING, isBusy: true }, "close-completion"],
    ["Escape", { isCompleting: true, isBusy: true }, "close-completion"],
    ["Escape", { isBusy: true, isRecalling: true }, "stop"],
    ["Escape", { isRecalling: true }, "restore-draft"],
    ["Escape", {}, undefined],
    ["Enter", { ...COMPLETING, isBareSpecSwitch: true }, "submit"],
    ["Shift+Enter", { ...COMPLETING, isBareSpecSwitch: true }, undefined],
    ["ArrowUp", {}, "recall-previous"],
    ["held ArrowUp", {}, undefined],
    ["held ArrowUp", { isRecalling: true }, "recall-previous"],
    ["a", { isRecalling: true }, "end-recall"],
    ["a", {}, undefined],
  ] as const)("%s with %o: %s", (keys, target, action) => {
    expect(press(keys, target)).toBe(action);
  });

  test("belongs to the input method while it composes", () => {
    for (const key of ["Enter", "Escape", "ArrowUp", "Tab"]) expect(press(key, COMPLETING, true)).toBeUndefined();
  });
});
