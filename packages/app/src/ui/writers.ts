import { type RefObject, useEffect, useLayoutEffect, useState } from "react";

/**
 * Who writes goes on writing: no click on a button takes the focus from a text field, whatever the button does, what is
 * typed after a look around with the mouse goes on in the field, and what comes by itself waits for a pause.
 */

/** Tabs, trees and grids are walked through with the arrows, from where one has clicked. */
const WALKED = "[role='tab'],[role='treeitem'],[role='grid'] *";
/** What can be dragged or selected needs the press. The field gets the focus back afterwards. */
const DRAGGED = "[draggable='true'],a[href],span[role='button']";
const BUTTON = `button:not(${WALKED},${DRAGGED}),summary`;
/** A number or an address is done when its field loses the focus. */
const WRITTEN = ":read-write:not([type='number'],[inputmode='url'])";
/** What is typed there is meant for them: fields, web pages, cards that ask, menus, dialogs, a panel that is opening. */
const OWN_LETTERS =
  ":read-write,select,webview,shell-guest,.prompt,.question-dock,.context-panel[tabindex]," +
  "[role='menu'],[role='dialog'],[data-shortcut-overlay='true']";
/** With the focus there a blank leads to the next page. */
const PAGED = "[role='region'],[role='region'] pre,iframe";
const WRITING_MS = 1_000;
const LOOK_MS = 100;

let typed: { readonly into: Element; readonly at: number; readonly isComposing: boolean } | undefined;
let isMouse = false;
/** Where somebody was writing when the mouse was pressed. */
let writer: HTMLElement | undefined;
/** The last field that was left in the middle of its words, with the mouse alone. */
let left: HTMLElement | undefined;

/** Somebody may be writing there. */
export const isWritten = (element: { matches?(selector: string): boolean } | null | undefined): boolean =>
  element?.matches?.(WRITTEN) === true;

/** Words stand in the field, and may not be finished. */
export function hasWords(field: Element | null): boolean {
  const text =
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field.value : field?.textContent;
  return isWritten(field) && text?.trim() !== "";
}

/** Where the next letter goes: the field with the focus, or the one that was left for a look around. */
export function findWriter(): HTMLElement | undefined {
  const { activeElement: focus } = document;
  if (focus instanceof HTMLElement && isWritten(focus)) return focus;
  const canGoOn = left?.checkVisibility() && !left.closest("[inert]") && hasWords(left);
  return canGoOn && !focus?.closest(OWN_LETTERS) ? left : undefined;
}

/** What the letters of the last second went into, or a word that is being composed: the page itself, if they were lost. */
export function typedInto(): Element | undefined {
  if (!typed) return undefined;
  const { into, at, isComposing } = typed;
  // A field that has gone never tells the word's end.
  return performance.now() - at < WRITING_MS || (isComposing && into.isConnected) ? into : undefined;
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

/** The user's last press was one of the mouse. */
export const isByMouse = (): boolean => isMouse;

/** Puts the focus on a button that a click has brought, or leads on to, but takes nobody away from writing. */
export function leadFocus(to: HTMLElement | null | undefined): void {
  if (!isWritten(document.activeElement)) to?.focus({ preventScroll: true });
}

/** What covers the field in which somebody writes has the focus meanwhile: Enter would send words that nobody sees. */
export function useCover(isCovering: boolean, ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const cover = ref.current;
    const field = isCovering ? findWriter() : undefined;
    if (!cover || !field || cover.contains(field)) return;
    left = undefined;
    if (!cover.contains(document.activeElement)) cover.focus({ preventScroll: true });
    return () => {
      const { activeElement: focus, body } = document;
      // Who writes in there goes on.
      const isFree = focus === body || (cover.contains(focus) && !focus?.matches(":read-write"));
      if (isFree) field.focus({ preventScroll: true });
    };
  }, [isCovering, ref]);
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
  writer = findWriter();
  // What is searched for is complete.
  if (hasWords(document.activeElement) && !writer?.matches(".search *")) left = writer;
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

/** A character, the beginning of one that an input method makes, or the key that pastes. */
const isText = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  /^(.|Process)$/u.test(key) && !altKey && (/^v$/i.test(key) || !(ctrlKey || metaKey));

function onKey(event: KeyboardEvent): void {
  const { key, isComposing } = event;
  const { activeElement: focus } = document;
  if (isText(event) && !(key === " " && focus?.matches(PAGED))) {
    const field = findWriter();
    if (field && field !== focus) {
      field.focus({ preventScroll: true });
      // Nobody else has a use for it, such as a tree for its blanks or the window for its digits.
      event.stopImmediatePropagation();
    }
    left = undefined;
  }
  // Who walks on from where they have clicked, or works in another field, has left this one.
  if (/^(Tab|Arrow)/.test(key) || isWritten(focus)) left = undefined;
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
  if (target instanceof Element && !isAnswered) noteTyping(target, isComposing);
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
