import { type RefObject, useEffect } from "react";
import { isApplePlatform, keyCharacter } from "./shortcuts";

/**
 * The user goes on writing, whatever the mouse does meanwhile:
 * - A press on a button or a scrollbar leaves the focus in the text field. `keepsFocus` has the exceptions.
 * - A click elsewhere takes the focus, and keys are for what was clicked. The next letter goes to the field again.
 */

/** Tabs, trees and grids: the arrow keys go on from where one has clicked. */
const ARROW_ITEMS = "[role='tab'],[role='treeitem'],[role='grid'] *";
export const LINK = "a[href],span[role='button']";
/** Dragging begins with the press, so it isn't prevented. */
const BUTTON = `button:not(${ARROW_ITEMS},[draggable='true']),summary`;
/** Files are opened from there. */
const FILES = `.context-panel,.output-popover,.user-file-attachment-pill,.attachment-open,${LINK}`;
/** Fields for text. Not those for a number or an address: losing the focus is what confirms these. */
const TEXT_FIELD = ":read-write:not([type='number'],[inputmode='url'])";
/** They take what is typed there: fields, web pages, cards, menus, dialogs, a panel that opens or covers all. */
const OWN_LETTERS =
  ":read-write,select,webview,shell-guest,.prompt,.question-dock,[role='menu'],[role='dialog']," +
  "[data-shortcut-overlay='true'],:is(.context-panel,.context-aside,.office-frame)[tabindex]";
/** Searches, terminals, web pages and their addresses: a text begun before waits for the user to come back. */
const ASIDE = ".search *,.xterm *,webview,shell-guest,[inputmode='url']";
/** What answers a question, not what only turns its pages. */
const ANSWERS = ".question-panel :is(.choices,.actions)";
/** A conversation with its cards and its composer. */
const THREAD_VIEW = "[data-testid='thread-view']";
export const COMPOSER = "[data-testid='composer-input']";
/** What "Select all" may mean. A tab stands for its panel. */
const SELECTABLE = "[tabindex]:not([role='tab']),[data-testid='context-aside']";

let isMouse = false;
/** What the mouse was pressed on last, until the user goes on from there with Tab, or in a list with the arrows. */
let pressed: Element | undefined;
/** Whether the last click or key was in `FILES`. It may have removed the place since. */
let wasAtFiles = false;
/** The field that a click or the Tab key has left. */
let left: HTMLElement | undefined;
/** The empty field that was clicked last, until something is written. */
let entered: Element | undefined;

/** The user's last press was one of the mouse. */
export const isByMouse = (): boolean => isMouse;

/** A file that comes into view now was opened by the user. */
export const hasOpenedFile = (): boolean => wasAtFiles;

export const isTextField = (element: { matches?(selector: string): boolean } | null | undefined): boolean =>
  element?.matches?.(TEXT_FIELD) === true;

/** Words stand in the field, and may not be finished. */
export function hasWords(field: Element | null | undefined): boolean {
  const text =
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field.value : field?.textContent;
  return isTextField(field) && text?.trim() !== "";
}

/** What takes letters itself, if the focus is in it. */
export const findLetterTaker = () => document.activeElement?.closest(OWN_LETTERS);

/** Also while they are empty: after a commit or a command the next words are for the agent, but never a password. */
const ALWAYS_IN_USE = `${COMPOSER},[type='password']`;

/** The user has begun there, or is about to. */
const isInUse = (field: Element): boolean => hasWords(field) || field === entered || field.matches(ALWAYS_IN_USE);

/** Where the next letter goes: the field with the focus, or the one that was left. */
export function findWriter(): HTMLElement | undefined {
  const { activeElement: focus } = document;
  if (focus instanceof HTMLElement && isTextField(focus)) return focus;
  const canGoOn = left?.checkVisibility() && !left.closest("[inert]") && isInUse(left);
  const taker = findLetterTaker();
  return canGoOn && (!taker || taker.contains(left ?? null)) ? left : undefined;
}

/** Focuses what a click has brought up or leads to, unless the user is writing in a field. */
export function leadFocus(to: HTMLElement | null | undefined): void {
  if (!isTextField(document.activeElement)) to?.focus({ preventScroll: true });
}

/**
 * While a view covers what has the focus, the view has it: Enter would send text that can't be seen. Afterwards it goes
 * back.
 */
export function useCover(isCovering: boolean, ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const cover = ref.current;
    const { activeElement: covered } = document;
    if (!isCovering || !cover || !(covered instanceof HTMLElement) || cover.contains(covered)) return;
    cover.focus({ preventScroll: true });
    return () => {
      const { activeElement: focus, body } = document;
      // Unless the user is writing in the view that covered it.
      const isFree = focus === body || (cover.contains(focus) && !focus?.matches(":read-write"));
      if (isFree) covered.focus({ preventScroll: true });
    };
  }, [isCovering, ref]);
}

/** Beside the text that scrolls, and still in its frame. An inline element has no such place. */
const isOnScrollbar = ({ target, offsetX, offsetY }: MouseEvent): boolean =>
  target instanceof HTMLElement &&
  target.clientWidth > 0 &&
  ((offsetX >= target.clientWidth && offsetX < target.offsetWidth) ||
    (offsetY >= target.clientHeight && offsetY < target.offsetHeight));

/** Whether the focus stays where it is when the user presses this button, or a scrollbar, in mid-sentence. */
function keepsFocus(button: Element | null | undefined): boolean {
  const { activeElement: focus, body } = document;
  const field = findWriter();
  // Enter would press a button that has the focus, not the one just clicked: with "Send" half a prompt would go.
  if (!field || focus === body || focus?.matches(BUTTON)) return false;
  // After a click on an answer Enter is meant for the question: it must not send or commit what was begun.
  if (button?.closest(ANSWERS)) return false;
  // In a conversation only a field in use keeps the focus. If a text did, Enter would answer the card that waits.
  return !button?.closest(THREAD_VIEW) || (field === focus && isInUse(field));
}

/** The user may leave the field that has the focus. */
function noteField(): void {
  const { activeElement: focus } = document;
  if (focus instanceof HTMLElement && isTextField(focus) && !focus.matches(ASIDE)) left = focus;
}

/** Moves the focus as a click on `to` does: the next letter goes to the field that has been left. */
export function leaveFor(to: HTMLElement | null): void {
  noteField();
  to?.focus({ preventScroll: true });
}

/** In the field with the focus: the next letter goes behind what was selected, and doesn't replace it. */
export function endSelection(): void {
  if (`${getSelection()}`) getSelection()?.modify("move", "forward", "character");
}

function onPress(event: MouseEvent): void {
  isMouse = true;
  pressed = event.target instanceof Element ? event.target : undefined;
  wasAtFiles = Boolean(pressed?.closest(FILES));
  noteField();
  const button = pressed?.closest(BUTTON);
  // A disabled button gets a `pointerdown`, but no `mousedown`.
  const isPress = event.type === (button?.matches(":disabled") ? "pointerdown" : "mousedown");
  // On Linux the middle button would paste into the field.
  const isHeld = (button || isOnScrollbar(event)) && event.button !== 1 && keepsFocus(button);
  if (isPress && isHeld) event.preventDefault();
  if (isTextField(pressed) && !hasWords(pressed)) entered = pressed;
}

/** A character, the beginning of one that an input method makes, or the key that pastes. */
export const isText = (event: KeyboardEvent): boolean =>
  /^(.|Process)$/u.test(event.key) &&
  (!event.altKey || isApplePlatform()) &&
  (/^v$/i.test(keyCharacter(event)) || !(event.ctrlKey || event.metaKey));

function onKey(event: KeyboardEvent): void {
  const { key } = event;
  const { activeElement: focus } = document;
  if (/^(Shift|Control|Alt|Meta)$/.test(key)) return;
  isMouse = false;
  wasAtFiles = Boolean(focus?.closest(FILES));
  const field = findWriter();
  // Nobody begins with a blank: it ticks or scrolls what was clicked. And it presses what keys have led to.
  const isPress = key === " " && !(pressed && hasWords(field));
  // An empty composer gets only what no card takes: `prompts/focus.ts` sees to that.
  const isInPlace = isPress || focus?.matches(ASIDE) || (!hasWords(field) && field?.matches(COMPOSER));
  if (isText(event) && !isInPlace) {
    if (field && field !== focus) {
      field.focus({ preventScroll: true });
      // What was selected there is out of sight: only what is pasted takes its place.
      if (!event.ctrlKey && !event.metaKey) endSelection();
      // No other listener may act on it: a tree opens its rows with the space bar, the window has shortcuts on digits.
      event.stopImmediatePropagation();
    }
    left = undefined;
  }
  if (key === "Tab" || (key.startsWith("Arrow") && focus?.matches(ARROW_ITEMS))) {
    pressed = undefined;
    noteField();
    // An empty field is left for good: digits are for the window again. So is a begun answer, since they choose another one.
    if (!hasWords(left) || left?.closest(".question-panel")) left = undefined;
  }
}

/** "Select all" means the text that was clicked. The browser would take all others along, and the draft. */
function onSelectStart(event: Event): void {
  const { activeElement: focus, body } = document;
  const region = (focus === body ? pressed : focus)?.closest(SELECTABLE);
  if (event.target !== body || !region) return;
  event.preventDefault();
  getSelection()?.selectAllChildren(region);
}

function onInput(): void {
  entered = undefined;
}

export function watchWriters(signal: AbortSignal): void {
  const options = { capture: true, signal };
  window.addEventListener("pointerdown", onPress, options);
  window.addEventListener("mousedown", onPress, options);
  window.addEventListener("selectstart", onSelectStart, options);
  window.addEventListener("input", onInput, options);
  window.addEventListener("keydown", onKey, options);
}
