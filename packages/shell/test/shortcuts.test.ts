import { expect, test, vi } from "vitest";
import { createPageShortcuts } from "../src/chromium/page/shortcuts";

test.each([
  ["q", "KeyQ", "quits"],
  ["й", "KeyQ", "quits"], // Russian
  ["a", "KeyQ", "is the page's"], // French: it selects all
  ["q", "KeyA", "quits"],
  ["с", "KeyC", "is the page's"], // Russian: it copies
  ["۰", "Digit0", "is the page's"], // Persian: it undoes a zoom
  ["p", "KeyP", "does nothing"], // no page to print
])("Ctrl+%s at the place of %s %s", (key, code, effect) => {
  const say = vi.fn();
  const preventDefault = vi.fn();
  const shortcuts = createPageShortcuts(say);
  shortcuts.set([{ item: 1, key: "q", control: true, meta: false, alt: false, shift: false }]);
  const event = { key, code, ctrlKey: true, metaKey: false, altKey: false, shiftKey: false, preventDefault };
  shortcuts.take({ ...event, getModifierState: () => false } as unknown as KeyboardEvent);
  expect([say.mock.calls.length, preventDefault.mock.calls.length]).toEqual(
    effect === "quits" ? [1, 1] : effect === "does nothing" ? [0, 1] : [0, 0],
  );
});
