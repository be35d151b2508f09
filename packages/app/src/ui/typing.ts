import type { Timers } from "@ostrel/protocol/async";
import { useLayoutEffect, useState } from "react";

/** When and where the user types: views that open by themselves wait for a pause. */

const PAUSE_MS = 1_000;
const LOOK_MS = 100;

let typed: { readonly into: Element; readonly at: number; readonly isComposing: boolean } | undefined;
/** When the user last typed or clicked. */
let actedAt = 0;
/** When an input method last composed. */
let composedAt = 0;

/**
 * What got the letters of the last second, or gets a word that an input method is composing. `document.body` for letters
 * that went nowhere.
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
  actedAt = performance.now();
  typed = { into, at: actedAt, isComposing };
}

/** The user has done something else. */
export function endTyping(): void {
  typed = undefined;
  actedAt = performance.now();
}

/**
 * Before another field gets the focus: an input method loses the letters that are typed while that happens. If words have
 * been composed since the given time, this waits until the user pauses, turns away or leaves the page.
 */
export function whenFocusCanMove(since: number, isStillThere: () => boolean, timers: Timers): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      const isTyping = typedInto() !== undefined || performance.now() - actedAt < PAUSE_MS;
      if (composedAt > since && isTyping && isStillThere()) timers.after(LOOK_MS, look);
      else resolve();
    };
    look();
    window.addEventListener("pagehide", () => resolve(), { once: true });
  });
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
  if (!(target instanceof Element) || isAnswered) return;
  noteTyping(target, isComposing);
  if (isComposing) composedAt = actedAt;
}

/** If Enter has made a line break, the `beforeinput` that follows notes the typing again. */
function onKey({ key, isComposing }: KeyboardEvent): void {
  if (!isComposing && (key === "Enter" || key === "Escape")) endTyping();
}

export function watchTyping(signal: AbortSignal): void {
  const options = { capture: true, signal };
  for (const type of ["pointerdown", "mousedown"]) window.addEventListener(type, endTyping, options);
  for (const type of ["beforeinput", "compositionend"]) window.addEventListener(type, onInput, options);
  window.addEventListener("keydown", onKey, options);
}
