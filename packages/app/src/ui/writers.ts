import { type RefObject, useEffect } from "react";
import { isApplePlatform, keyCharacter } from "./shortcuts";

/**
 * Keeps the focus in the text field in which the user writes, whatever is clicked meanwhile:
 * - A press on a button doesn't take it.
 * - After a click into a text the field gets it back at once. Keys that scroll, mark or close still go to the text.
 * - After a click on a tab, a tree, a grid or a document, or when the click has selected text, the field gets it back
 *   with the next letter.
 */

/** Tabs, trees and grids: after a click on one the arrow keys go on from there, so it keeps the focus. */
const ARROW_ITEMS = "[role='tab'],[role='treeitem'],[role='grid'] *";
export const LINK = "a[href],span[role='button']";
/** Dragging and selecting begin with the press, so it isn't prevented. The field gets the focus back afterwards. */
const DRAGGABLE = `[draggable='true'],${LINK}`;
/** Files are opened from there. */
const FILES = `.context-panel,.output-popover,.user-file-attachment-pill,.attachment-open,${LINK}`;
const BUTTON = `button:not(${ARROW_ITEMS},${DRAGGABLE}),summary`;
/** Fields for text. Not those for a number or an address: losing the focus is what confirms these. */
const TEXT_FIELD = ":read-write:not([type='number'],[inputmode='url'])";
/** What is typed there is meant for them: fields, web pages, cards, menus, dialogs, a panel that opens or covers all. */
const OWN_LETTERS =
  ":read-write,select,webview,shell-guest,.prompt,.question-dock," +
  ":is(.context-panel,.context-aside,.office-frame)[tabindex],[role='menu'],[role='dialog'],[data-shortcut-overlay='true']";
/** What a click has chosen there would be lost with the focus. */
const KEEPS_FOCUS = "[role='treeitem'],[role='grid'] *,iframe";
/** Areas that the space bar scrolls by a page. */
const PAGEABLE = "[role='region'],[role='region'] pre,iframe";
/** Search fields: nobody leaves one in mid-sentence. */
const IN_SEARCH = ".search *";
/** Its messages, what asks in it, and the composer with its buttons. */
const CONVERSATION = "[data-testid='thread-view']";
const COMPOSER = "[data-testid='composer-input']";
/** What "Select all" may mean. A tab stands for its panel. */
const SELECTABLE = "[tabindex]:not([role='tab']),[data-testid='context-aside']";
/** Looks like a part of the field. */
const COMPOSER_EDGE = "[data-testid='composer-shell']";

let isMouse = false;
/** What the mouse was pressed on last. */
let pressed: Element | undefined;
/** Whether the last click or key was there. It may have removed the place since. */
let wasAtFiles = false;
/** The field that had the focus when the mouse was pressed. */
let writer: HTMLElement | undefined;
/** The empty field that was clicked last, until something is written. */
let entered: Element | undefined;
/** What was clicked since, and where in its text. The field has got the focus back. */
let clicked: { readonly element: HTMLElement; readonly node: Node | null; readonly offset: number } | undefined;
/** The text that was opened since. It gets the keys that scroll, though it hasn't got the focus. */
let opened: HTMLElement | undefined;

/** The user's last press was one of the mouse. */
export const isByMouse = (): boolean => isMouse;

export const isTextField = (element: { matches?(selector: string): boolean } | null | undefined): boolean =>
  element?.matches?.(TEXT_FIELD) === true;

/** Words stand in the field, and may not be finished. */
export function hasWords(field: Element | null | undefined): boolean {
  const text =
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field.value : field?.textContent;
  return isTextField(field) && text?.trim() !== "";
}

/** Gets the caret back after a click. Not a terminal: the next words would run as a command. */
const keepsCaret = (field: Element | undefined): boolean => hasWords(field) || field?.closest(".xterm") === null;

/** What takes letters itself, if the focus is in it. */
export const findLetterTaker = () => document.activeElement?.closest(OWN_LETTERS);

/** The field that a click has left, unless what has the focus now takes letters itself. */
function findLeftField(): HTMLElement | undefined {
  const taker = findLetterTaker();
  const canGoOn = writer?.checkVisibility() && !writer.closest("[inert]") && (!taker || taker.contains(writer));
  return canGoOn ? writer : undefined;
}

/** Where the next letter goes: the field with the focus, or the one that a click has left. */
export function findWriter(): HTMLElement | undefined {
  const { activeElement: focus } = document;
  if (focus instanceof HTMLElement && isTextField(focus)) return focus;
  const left = findLeftField();
  return keepsCaret(left) ? left : undefined;
}

/** Focuses what a click has brought up or leads to, unless the user is writing in a field. */
export function leadFocus(to: HTMLElement | null | undefined): void {
  if (!isTextField(document.activeElement)) to?.focus({ preventScroll: true });
}

/** A file that comes into view now was opened by the user. */
export const hasOpenedFile = (): boolean => wasAtFiles;

const isEmptyComposer = (field: Element | undefined): boolean => field?.matches(COMPOSER) === true && !hasWords(field);

/**
 * What has the focus for cards. After a click elsewhere an empty composer has it only because an input method needs it
 * before the first letter.
 */
export function findFocus(): Element {
  const focus = document.activeElement ?? document.body;
  return clicked && focus === writer && isEmptyComposer(writer) ? clicked.element : focus;
}

/** Lends the keys that scroll to a text that the user has opened. False if no field has the focus or will get it back. */
export function lendScrollKeys(text: HTMLElement): boolean {
  const field = findWriter();
  field?.focus({ preventScroll: true });
  opened = text;
  return field !== undefined;
}

/**
 * While a view covers the field in which the user writes, the view has the focus: Enter would send text that can't be
 * seen. Afterwards the field gets it back.
 */
export function useCover(isCovering: boolean, ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const cover = ref.current;
    const field = isCovering ? findWriter() : undefined;
    if (!cover || !field || cover.contains(field)) return;
    writer = undefined;
    const text = opened && cover.contains(opened) ? opened : cover;
    if (!cover.contains(document.activeElement)) text.focus({ preventScroll: true });
    return () => {
      const { activeElement: focus, body } = document;
      // Unless the user is writing in the view that covered it.
      const isFree = focus === body || (cover.contains(focus) && !focus?.matches(":read-write"));
      if (isFree) field.focus({ preventScroll: true });
    };
  }, [isCovering, ref]);
}

function onPress(event: MouseEvent): void {
  isMouse = true;
  const { activeElement: focus } = document;
  pressed = event.target instanceof Element ? event.target : undefined;
  wasAtFiles = Boolean(pressed?.closest(FILES));
  if (focus instanceof HTMLElement && isTextField(focus)) writer = focus.matches(IN_SEARCH) ? writer : focus;
  else if (!keepsCaret(writer)) writer = undefined;
  // After a commit, a side question or a command a click into the conversation leads on to the next prompt.
  const left = findLeftField();
  const isDone = !keepsCaret(left) || (!hasWords(left) && left !== entered && !left?.closest(CONVERSATION));
  if (left && isDone && pressed?.closest(CONVERSATION)) {
    // A question may cover the composer, which can't take the focus then.
    left.blur();
    writer = document.querySelector<HTMLElement>(COMPOSER) ?? undefined;
    writer?.focus({ preventScroll: true });
  }
  const button = pressed?.closest(BUTTON);
  // A disabled button gets a `pointerdown`, but no `mousedown`.
  const isTold = event.type === (button?.matches(":disabled") ? "pointerdown" : "mousedown");
  const field = findWriter();
  // After a click on an answer Enter is meant for the question: it must not send the begun prompt.
  const isAnswer = field?.matches(COMPOSER) && button?.closest(".question-panel");
  // The buttons beside it, such as those that zoom, leave it the keys.
  if (!button?.closest(".context-panel")?.contains(opened ?? null)) opened = undefined;
  if (button && isTold && (field || focus === opened) && !isAnswer) event.preventDefault();
  // Shift and a click select from the last click on: its place was lost when the field got the focus back.
  if (clicked && event.shiftKey) getSelection()?.collapse(clicked.node, clicked.offset);
  clicked = undefined;
  if (isTextField(pressed) && !hasWords(pressed)) entered = pressed;
}

/** The press has ended, as a click, a menu or a drag. */
function onRelease(event: MouseEvent): void {
  const { type, button, target } = event;
  const { activeElement: focus } = document;
  // On Linux the middle button pastes into the field with the focus, wherever the mouse is.
  const takesPaste =
    target instanceof Element && (target.closest(":read-write,.xterm") ?? target.matches(COMPOSER_EDGE));
  if (button === 1 && !takesPaste) event.preventDefault();
  const selection = getSelection();
  const field = findWriter();
  if (!(focus instanceof HTMLElement) || (type === "mouseup" && focus.matches(KEEPS_FOCUS))) return;
  // The menu offers to copy what is selected.
  if (type === "contextmenu" && !selection?.isCollapsed) return;
  if (type !== "mouseup" && focus.matches(`${ARROW_ITEMS},${DRAGGABLE}`))
    findLeftField()?.focus({ preventScroll: true });
  // After a right click into a text "Select all" is meant for that text.
  else if (button !== 2 && selection?.isCollapsed && field && field !== focus) {
    clicked = { element: focus, node: selection.anchorNode, offset: selection.anchorOffset };
    field.focus({ preventScroll: true });
  }
}

const isCommand = ({ ctrlKey, metaKey }: KeyboardEvent): boolean => ctrlKey || metaKey;

/** A character, the beginning of one that an input method makes, or the key that pastes. */
export const isText = (event: KeyboardEvent): boolean =>
  /^(.|Process)$/u.test(event.key) &&
  (!event.altKey || isApplePlatform()) &&
  (/^v$/i.test(keyCharacter(event)) || !isCommand(event));

/** Keys that scroll, mark or close, and the window's shortcuts. */
function isForClicked(event: KeyboardEvent, field: Element | undefined): boolean {
  const { key } = event;
  // Nobody begins with a blank: it ticks or scrolls what was clicked.
  if (key === " ") return !hasWords(field) || clicked?.element.matches(PAGEABLE) === true;
  if (isEmptyComposer(field) && /^(\?|Tab)$/.test(key)) return true;
  if (clicked?.element.matches(ARROW_ITEMS) && (hasWords(field) ? key.startsWith("Arrow") : !isText(event)))
    return true;
  const isShortcut = /^[^\scvxyz]$/i.test(keyCharacter(event)) && !event.altKey && isCommand(event);
  return isShortcut || /^(Arrow(Up|Down)|Page(Up|Down)|Home|End|Escape)$/.test(key);
}

/** What was clicked gets the key, and has the focus until the key is up. */
function handOver(event: KeyboardEvent, element: HTMLElement): void {
  writer?.blur();
  // No frame flashes around the text at each key that scrolls it.
  const options: FocusOptions & { focusVisible: boolean } = { preventScroll: true, focusVisible: false };
  element.focus(options);
  // The page itself, if the element has gone meanwhile.
  const target = document.activeElement ?? document.body;
  const isUnused = target.dispatchEvent(new KeyboardEvent(event.type, event));
  if (!isUnused) event.preventDefault();
  // Commands that the page leaves alone, but "Select all", may be the application's menu's, which needs this event.
  if (!isUnused || !isCommand(event) || /^a$/i.test(keyCharacter(event))) event.stopImmediatePropagation();
}

/** How far the keys scroll, in pages, as the browser does it. */
const PAGES: Readonly<Record<string, number>> = { PageUp: -0.875, PageDown: 0.875, " ": 0.875, Home: -1e6, End: 1e6 };

/** False if the key doesn't scroll, or the text is gone. */
function scrollOpened({ key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  const pages = PAGES[key];
  if (!opened?.checkVisibility() || !pages || shiftKey || altKey || ctrlKey || metaKey) return false;
  const frame = opened instanceof HTMLIFrameElement ? opened : undefined;
  const view = frame ? frame.contentDocument?.scrollingElement : opened;
  if (view) view.scrollBy({ top: pages * view.clientHeight });
  // A page that nobody can reach into scrolls by itself.
  else frame?.contentWindow?.postMessage({ scrollPages: pages }, "*");
  return true;
}

function onKeyUp(): void {
  const isOver = clicked?.element === document.activeElement && getSelection()?.isCollapsed;
  if (isOver) findWriter()?.focus({ preventScroll: true });
}

function onKey(event: KeyboardEvent): void {
  const { key } = event;
  const { activeElement: focus } = document;
  if (/^(Shift|Control|Alt|Meta)$/.test(key)) return;
  isMouse = false;
  wasAtFiles = Boolean(focus?.closest(FILES));
  const field = findWriter();
  const isOther = isForClicked(event, field);
  if ((key !== " " || isOther) && focus === (field ?? document.body) && scrollOpened(event)) {
    event.preventDefault();
    event.stopImmediatePropagation();
    return;
  }
  if (key !== " " && (focus !== opened || isText(event))) opened = undefined;
  if (isOther) {
    if (clicked && focus === writer) handOver(event, clicked.element);
  } else if (!isEmptyComposer(field)) clicked = undefined;
  // What is typed into a search field stays there, and the space bar scrolls what was clicked. An empty composer gets
  // only what no card takes.
  const isInPlace =
    isOther || isEmptyComposer(field) || focus?.matches(key === " " ? `${IN_SEARCH},${PAGEABLE}` : IN_SEARCH);
  if (isText(event) && !isInPlace) {
    if (field && field !== focus) {
      field.focus({ preventScroll: true });
      // No other listener may act on it: a tree opens its rows with the space bar, the window has shortcuts on digits.
      event.stopImmediatePropagation();
    }
    writer = undefined;
  }
  // With Tab, or the arrows in a list, the user goes on from what was clicked: the field is left for good.
  if (key === "Tab" || (key.startsWith("Arrow") && focus?.matches(ARROW_ITEMS))) writer = undefined;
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
  clicked = undefined;
}

/** Where the word that an input method is composing begins in a text area or a line. */
let begunAt: number | null = null;

/** A click ends the word, and some input methods have the caret before its letters. The composer sees to its own. */
function onCompose({ type, target, data }: CompositionEvent): void {
  if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return;
  if (type === "compositionstart") begunAt = target.selectionStart;
  else if (begunAt !== null && target.selectionEnd === begunAt) {
    target.setSelectionRange(begunAt + data.length, begunAt + data.length);
  }
}

/** React writes each letter into a text area's default value, too, and so makes it an undo step of its own. */
function onFocus({ target }: FocusEvent): void {
  if (target instanceof HTMLTextAreaElement) Object.defineProperty(target, "defaultValue", { writable: true });
}

export function watchWriters(signal: AbortSignal): void {
  const options = { capture: true, signal };
  window.addEventListener("pointerdown", onPress, options);
  window.addEventListener("mousedown", onPress, options);
  for (const type of ["mouseup", "contextmenu", "dragend"] as const) window.addEventListener(type, onRelease, options);
  window.addEventListener("selectstart", onSelectStart, options);
  window.addEventListener("input", onInput, options);
  window.addEventListener("focusin", onFocus, options);
  for (const type of ["compositionstart", "compositionend"] as const) window.addEventListener(type, onCompose, options);
  window.addEventListener("keydown", onKey, options);
  window.addEventListener("keyup", onKeyUp, options);
}
