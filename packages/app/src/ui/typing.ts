import { useLayoutEffect, useState } from "react";
import { isComposingKey } from "./layers";

/** When and where the user types: views that open by themselves wait for a pause. And what a second Escape means. */

const PAUSE_MS = 1_000;
const LOOK_MS = 100;
const DOUBLE_PRESS_MS = 400;

let typed: { readonly into: Element; readonly at: number; readonly isComposing: boolean } | undefined;

/**
 * What got the letters of the last second, or gets a word that an input method is composing. `document.body` for
 * letters that went nowhere.
 */
export function typedInto(): Element | undefined {
  if (!typed) return undefined;
  const { into, at, isComposing } = typed;
  // A field that has gone never tells the word's end.
  return performance.now() - at < PAUSE_MS || (isComposing && into.isConnected) ? into : undefined;
}

/** The last words went there, however long ago, and neither Enter, Escape nor a click has ended them. */
export const isBegun = (field: Element): boolean => typed?.into === field;

export function noteTyping(into: Element, isComposing = false): void {
  typed = { into, at: performance.now(), isComposing };
}

/** The user has done something else. */
export function endTyping(): void {
  typed = undefined;
}

/** For views that open by themselves: true once nobody has typed for a second, then as long as they are wanted. */
export function useQuiet(isWanted: boolean): boolean {
  const [isShown, setShown] = useState(false);
  useLayoutEffect(() => {
    const look = () => setShown((isShown) => isWanted && (isShown || !typedInto()));
    look();
    const timer = isWanted ? setInterval(look, LOOK_MS) : undefined;
    return () => clearInterval(timer);
  }, [isWanted]);
  return isWanted && isShown;
}

interface Input {
  readonly target: EventTarget | null;
  readonly isComposing?: boolean;
  readonly inputType?: string;
}

/** Not by keys: an input method or a dictation presses no letters. */
function onInput({ target, isComposing = false, inputType }: Input): void {
  const isAnswered = target instanceof HTMLInputElement && inputType === "insertLineBreak";
  if (target instanceof Element && !isAnswered) noteTyping(target, isComposing);
}

/**
 * If Enter has made a line break, the `beforeinput` that follows notes the typing again. The composer makes its own,
 * with Shift, and sends none.
 */
function onKey({ key, shiftKey, isComposing }: KeyboardEvent): void {
  if (!isComposing && ((key === "Enter" && !shiftKey) || key === "Escape")) endTyping();
}

/** When Escape last gave up an input method's letters. */
let givenUpAt = -DOUBLE_PRESS_MS;
/** When it was last pressed. */
let pressedAt = -DOUBLE_PRESS_MS;
let isRepeated = false;

/** Pressed twice to give up an input method's letters, Escape does nothing else: no work stops, and no text is lost. */
function onEscape(event: KeyboardEvent): void {
  // An input method hides which key it is, but not where. Caps Lock may be set to be Escape.
  if ((isComposingKey(event) ? event.code : event.key) !== "Escape") return;
  // A busy page hears the key late, so its own time counts. But fcitx on Linux may repeat that of an earlier Escape.
  const time = event.timeStamp > pressedAt ? event.timeStamp : performance.now();
  isRepeated = time - pressedAt < DOUBLE_PRESS_MS;
  pressedAt = time;
  if (isComposingKey(event)) {
    givenUpAt = time;
    // On macOS the browser would also empty a search field.
    event.preventDefault();
  } else if (time - givenUpAt < DOUBLE_PRESS_MS) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

/** Pressed several times to close a menu or a dialog, Escape isn't meant for the work below it. */
export const isRepeatedEscape = (): boolean => isRepeated;

export function watchTyping(signal: AbortSignal): void {
  const options = { capture: true, signal };
  for (const type of ["pointerdown", "mousedown"]) window.addEventListener(type, endTyping, options);
  for (const type of ["beforeinput", "compositionend"]) window.addEventListener(type, onInput, options);
  window.addEventListener("keydown", onEscape, options);
  window.addEventListener("keydown", onKey, options);
}
