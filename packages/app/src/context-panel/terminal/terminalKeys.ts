import type { Terminal } from "@xterm/xterm";
import { isComposingKey } from "../../ui/layers";
import { isApplePlatform, keyCharacter } from "../../ui/shortcuts";

const SIGN = /^[\p{P}\p{S}]$/u;
/** A word back, a word on */
const WORD_KEYS: Partial<Record<string, string>> = { ArrowLeft: "\u001bb", ArrowRight: "\u001bf" };
/** As far as the wheel moves earlier output: three lines a notch. */
const WHEEL_PX_PER_LINE = 40;
/** No hand lets go of a key so soon. */
const HAND_MS = 40;

/**
 * What an input method writes goes to the program as it comes. The emulator waits a moment for a word, and takes other text
 * only if no key is held: it would come behind the sign that ended it, or not at all.
 */
function sendWrittenText(terminal: Terminal): void {
  const field = terminal.textarea;
  if (!field) return;
  field.addEventListener("beforeinput", (event) => {
    if (event.inputType !== "insertText") return;
    event.preventDefault();
    if (event.data) terminal.input(event.data);
  });
  // The emulator sends what it finds in its field: the word once more, or what was marked with the mouse.
  const onComposition = ({ type, data }: CompositionEvent) => {
    field.value = "";
    if (type === "compositionend" && data) terminal.input(data);
  };
  field.addEventListener("compositionstart", onComposition, true);
  field.addEventListener("compositionend", onComposition, true);
}

/** What keys and the wheel do otherwise than in the emulator. */
export function handleKeys(terminal: Terminal, isWindows: boolean): void {
  sendWrittenText(terminal);
  /** When Ctrl+C has copied; set until a key is let go. */
  let copiedAt: number | undefined;
  terminal.attachCustomKeyEventHandler((event) => {
    const { type, timeStamp, ctrlKey, shiftKey, altKey, metaKey } = event;
    // The emulator sends the letter; the browser would write it into the field as well.
    if (type === "keypress") event.preventDefault();
    if (type === "keyup" && copiedAt !== undefined) {
      // A program that translates marked text presses Ctrl+C to read it. If the marking were gone, the user's own Ctrl+C
      // would end what runs there. So would one that is held down.
      if (timeStamp - copiedAt > HAND_MS) terminal.clearSelection();
      copiedAt = undefined;
    }
    if (type !== "keydown") return true;
    // Only Ctrl+C and the like go to the program while a word is being composed.
    if (isComposingKey(event) && !ctrlKey) {
      terminal.scrollToBottom();
      return false;
    }
    // The emulator would send the letters, and later the word as well.
    if (event.isComposing && event.key.length === 1 && terminal.textarea) terminal.textarea.value = "";
    if (!ctrlKey && !metaKey) {
      // Only the browser knows whether an input method makes "，" of "," or "我" of "1". The emulator leaves it keys without a
      // name. macOS may repeat a held letter as a key only.
      const isWritten = isApplePlatform() ? SIGN.test(event.key) : event.key.length === 1;
      if (!altKey && isWritten) Object.defineProperty(event, "key", { value: "" });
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
    if (!shiftKey && !event.repeat) copiedAt = timeStamp;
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
