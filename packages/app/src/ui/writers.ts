import { useLayoutEffect, useState } from "react";

/**
 * Who writes goes on writing: no click on a button takes the focus from a text field, whatever the button does, and what
 * comes by itself waits for a pause.
 */

/** Tabs, trees and grids are walked through with the arrows, from where one has clicked. */
const WALKED = "[role='tab'],[role='treeitem'],[role='grid'] *";
/** What can be dragged or selected needs the press. The field gets the focus back afterwards. */
const DRAGGED = "[draggable='true'],a[href],span[role='button']";
const BUTTON = `button:not(${WALKED},${DRAGGED}),summary`;
/** A number or an address is done when its field loses the focus. */
const WRITTEN = ":read-write:not([type='number'],[inputmode='url'])";
const WRITING_MS = 1_000;
const LOOK_MS = 100;

let typed: { readonly into: Element; readonly at: number } | undefined;
let isMouse = false;
/** The field that had the focus when the mouse was pressed. */
let writer: HTMLElement | undefined;

/** Somebody may be writing there. */
export const isWritten = (element: { matches?(selector: string): boolean } | null | undefined): boolean =>
  element?.matches?.(WRITTEN) === true;

/** Words stand in the field, and may not be finished. */
export function hasWords(field: Element | null): boolean {
  const text =
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field.value : field?.textContent;
  return isWritten(field) && text?.trim() !== "";
}

/** What the letters of the last second went into: the page itself, if they were lost. */
export const typedInto = (): Element | undefined =>
  typed && performance.now() - typed.at < WRITING_MS ? typed.into : undefined;

/** The last words went there, however long ago, and neither Enter, Escape nor a click has ended them. */
export const isBegun = (field: Element): boolean => typed?.into === field;

export function noteTyping(into: Element, at = performance.now()): void {
  typed = { into, at };
}

/** The user has done something else. */
export function endTyping(): void {
  typed = undefined;
}

/** The user's last press was one of the mouse. */
export const isByMouse = (): boolean => isMouse;

/** Puts the focus on a button that a click has brought, or leads on to, but takes nobody away from writing. */
export function leadFocus(to: HTMLElement | null | undefined): void {
  if (!isWritten(document.activeElement)) to?.focus({ preventScroll: true });
}

/** What comes by itself shows once nobody has typed for a second, and then stays. */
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

function onPress(event: MouseEvent): void {
  isMouse = true;
  endTyping();
  const { activeElement } = document;
  writer = activeElement instanceof HTMLElement && isWritten(activeElement) ? activeElement : undefined;
  const button = event.target instanceof Element ? event.target.closest(BUTTON) : null;
  // A disabled one tells only of the pointer.
  const isTold = event.type === (button?.matches(":disabled") ? "pointerdown" : "mousedown");
  if (button && isTold && writer) event.preventDefault();
}

/** The press is over, as a click, a drag or a menu. Only a click on a tab or a tree leads there. */
function onRelease({ type, target }: Event): void {
  const focus = document.activeElement;
  const isPressed = target instanceof Node && focus?.contains(target) && focus.matches(`${WALKED},${DRAGGED}`);
  const isLedThere = type === "click" && focus?.matches(WALKED);
  if (isPressed && !isLedThere && writer?.isConnected) writer.focus({ preventScroll: true });
}

function onKey({ key, isComposing }: KeyboardEvent): void {
  isMouse = false;
  writer = undefined;
  // A line break is told as an input, after this.
  if (!isComposing && (key === "Enter" || key === "Escape")) endTyping();
}

interface Input {
  readonly target: EventTarget | null;
  readonly isComposing?: boolean;
  readonly inputType?: string;
}

/** However the words come: an input method or a dictation presses no letters. */
function onInput({ target, isComposing = false, inputType }: Input): void {
  const isAnswered = target instanceof HTMLInputElement && inputType === "insertLineBreak";
  if (target instanceof Element && !isAnswered) noteTyping(target, isComposing ? Number.POSITIVE_INFINITY : undefined);
}

export function watchWriters(signal: AbortSignal): void {
  const options = { capture: true, signal };
  window.addEventListener("pointerdown", onPress, options);
  window.addEventListener("mousedown", onPress, options);
  for (const type of ["click", "auxclick", "contextmenu", "dragend"]) window.addEventListener(type, onRelease, options);
  window.addEventListener("beforeinput", onInput, options);
  window.addEventListener("compositionend", onInput, options);
  window.addEventListener("keydown", onKey, options);
}
