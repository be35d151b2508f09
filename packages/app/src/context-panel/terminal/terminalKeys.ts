import type { Terminal } from "@xterm/xterm";
import { isComposingKey } from "../../ui/layers";
import { isApplePlatform, keyCharacter } from "../../ui/shortcuts";

const SIGN = /^[\p{P}\p{S}]$/u;
/** A word back, a word on */
const WORD_KEYS: Partial<Record<string, string>> = { ArrowLeft: "\u001bb", ArrowRight: "\u001bf" };
/** As far as the wheel moves earlier output: three lines a notch. */
const WHEEL_PX_PER_LINE = 40;

/** What keys and the wheel do otherwise than in the emulator. */
export function handleKeys(terminal: Terminal, isWindows: boolean): void {
  // The emulator sends a composed word a moment after its end. The sign that ended it, as in "nihao,", comes behind it.
  let isWordDue = false;
  terminal.textarea?.addEventListener("compositionend", () => {
    isWordDue = true;
    setTimeout(() => {
      isWordDue = false;
    });
  });
  terminal.attachCustomKeyEventHandler((event) => {
    const { type, ctrlKey, shiftKey, altKey, metaKey } = event;
    const field = terminal.textarea;
    const isForInputMethod = isComposingKey(event);
    // The emulator cuts off as much of an input method's next word as its field holds: blanks, and on Linux what was marked
    // with the mouse, which then stands selected there.
    if (type === "keypress") event.preventDefault();
    if (type === "keypress" && isWordDue) {
      setTimeout(() => terminal.input(String.fromCharCode(event.charCode)));
      return false;
    }
    if (isForInputMethod && !event.isComposing && field && field.selectionStart !== field.selectionEnd)
      field.value = "";
    if (type !== "keydown") return true;
    if (!ctrlKey && !metaKey && !isForInputMethod) {
      // Only the browser knows whether an input method makes "，" of ",". The emulator leaves it keys without a name.
      if (!altKey && SIGN.test(event.key)) Object.defineProperty(event, "key", { value: "" });
      // For ⌥ and an arrow the emulator sends what macOS' shells don't know: they would write "D" or "C".
      const wordKey = altKey && !shiftKey && isApplePlatform() && WORD_KEYS[event.key];
      if (wordKey) {
        event.preventDefault();
        terminal.input(wordKey);
        return false;
      }
    }
    // Ctrl+Shift+C copies, since Ctrl+C goes to the program. On Windows, Ctrl+V pastes and Ctrl+C copies what is selected.
    if (!ctrlKey || altKey) return true;
    const key = keyCharacter(event).toLowerCase();
    if (isWindows && !shiftKey && key === "v") return false; // the browser pastes
    if (key !== "c" || !(shiftKey || (isWindows && terminal.hasSelection()))) return true;
    event.preventDefault();
    // This can't fail: a page with the focus may always write to the clipboard.
    if (terminal.hasSelection()) navigator.clipboard.writeText(terminal.getSelection()).catch(() => {});
    if (!shiftKey) terminal.clearSelection();
    return false;
  });
  // In `less` and the like the wheel presses arrow keys. The emulator presses one an event, however far the wheel turned.
  let turned = 0;
  terminal.attachCustomWheelEventHandler((event) => {
    const { mouseTrackingMode, applicationCursorKeysMode } = terminal.modes;
    const isPager = terminal.buffer.active.type === "alternate" && mouseTrackingMode === "none";
    if (!isPager || event.shiftKey) return true;
    event.preventDefault();
    turned += event.deltaY;
    const lines = Math.trunc(turned / WHEEL_PX_PER_LINE);
    turned %= WHEEL_PX_PER_LINE;
    const arrow = `\u001b${applicationCursorKeysMode ? "O" : "["}${lines < 0 ? "A" : "B"}`;
    if (lines !== 0) terminal.input(arrow.repeat(Math.abs(lines)));
    return false;
  });
}
