import { isTabStop, listControls } from "./layers";
import { watchPlainFields } from "./plainFields";
import { isTextEntryElement } from "./shortcuts";
import { isBegun, typedInto, watchTyping } from "./typing";
import { COMPOSER, hasOpenedFile, isByMouse, LINK, watchWriters } from "./writers";

/**
 * A button that goes away takes the focus along, and what is typed next is lost. So after a key the nearest control
 * that is left gets it, in the same part of the window; inside the composer the field does. Where the whole part has
 * gone, the view that takes its place gets it, unless that places the focus itself. After a click, and when a field
 * goes away in mid-sentence, no other button gets it, which the next key would press: the part itself does.
 */

const PARTS = "[data-keeps-focus],[role='dialog'],.composer,header,aside,main";
/** Cards that ask the user: the focus is moved neither into one nor out of one, only back to the card itself. */
const CARD = ".prompt,.question-dock";
/** What is read, not pressed: when it goes, nothing beside it is meant next. */
const TEXT = "section,[role='region'],[role='document']";
/** Tabs of files, and links to them: after a click they leave the focus to the file. */
const OPENER = `[role='tab'],${LINK}`;
/** A key that is pressed so soon after the focus has moved was meant for the control that has gone. */
export const SETTLE_MS = 400;
/** A control that can't be used for a while. It gets the focus back. */
const HELD = ":disabled,[inert] *";
/** How often such a control is looked at. */
const HELD_STEP_MS = 100;
/** How long a new view may take to come and still get the focus. */
const NEW_VIEW_MS = 10_000;

let moved: { readonly to: HTMLElement; readonly settledAt: number } | undefined;

/** Focuses an element that the user hasn't chosen: it ignores a key that is still held or pressed again at once. */
export function moveFocus(to: HTMLElement, settleMs = SETTLE_MS): void {
  to.focus({ preventScroll: true });
  moved = { to, settledAt: performance.now() + settleMs };
}

/**
 * Gives the keys that scroll to a text that the user has just opened. What else has the focus keeps it: a question that
 * has come, or the tree in which the arrow keys go on.
 */
export function leadIntoText(text: HTMLElement | null): void {
  const focus = document.activeElement ?? document.body;
  if (!text || !hasOpenedFile()) return;
  if (isFocusFree() || isGone(focus) || (isByMouse() && focus.matches(OPENER))) moveFocus(text, 0);
}

/** Nothing has the focus, or an element that `moveFocus` gave it to and that the user hasn't used yet. */
export function isFocusFree(): boolean {
  const { activeElement, body } = document;
  return !activeElement || activeElement === body || activeElement === moved?.to;
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.target !== moved?.to) return;
  const isField = isTextEntryElement(moved.to.tagName, moved.to.isContentEditable);
  const isAnswer = event.key === "Enter" || event.key === (isField ? "Escape" : " ");
  const isMeant = !event.repeat && !(isAnswer && performance.now() < moved.settledAt);
  if (isMeant) moved = undefined;
  else {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

const isVisible = (element: Element) => element.checkVisibility({ visibilityProperty: true });

/** Can't be seen or used (any more), and so can't have the focus. */
export const isGone = (element: Element): boolean => !isVisible(element) || element.matches(HELD);

/** Watches whether what has the focus is in view. */
let sights: IntersectionObserver | undefined;
let sight: IntersectionObserverEntry | undefined;

function noteSight(entries: readonly IntersectionObserverEntry[] = []): void {
  sight = entries.at(-1) ?? sight;
}

function onFocusIn({ target }: FocusEvent): void {
  sights?.disconnect();
  if (target instanceof Element) sights?.observe(target);
}

/**
 * Rows that were scrolled out of view are removed. The user has left them: nothing gets their focus. Their place
 * doesn't tell by then, since those above them may have gone already.
 */
function isScrolledAway(element: HTMLElement): boolean {
  noteSight(sights?.takeRecords());
  return isVisible(element) && sight?.target === element && !sight.isIntersecting;
}

/** The parts of the window that an element stands in, the innermost first. */
function partsAround(element: HTMLElement): HTMLElement[] {
  const part = element.closest<HTMLElement>(PARTS);
  return part ? [part, ...(part.parentElement ? partsAround(part.parentElement) : [])] : [];
}

function takesFocus(part: HTMLElement): boolean {
  part.focus({ preventScroll: true });
  return document.activeElement === part;
}

/** A control that may have gone, what was around it, and where it stood. */
interface GoneControl {
  readonly control: HTMLElement;
  readonly controls: readonly HTMLElement[];
  readonly place: DOMRect;
}

/** The control from which a dialog was opened. If both have gone, the control nearest to its place gets the focus. */
let opener: GoneControl | undefined;
const DIALOG = "[role='dialog']";

function onFocusOut({ target: left, relatedTarget }: FocusEvent): void {
  // `focusout` comes while the element is still in the page, when its neighbours can be found.
  if (!document.hasFocus() || !(left instanceof HTMLElement)) return;
  const isInDialog = left.closest(DIALOG) !== null;
  const isOpening = !isInDialog && relatedTarget instanceof Element && relatedTarget.closest(DIALOG) !== null;
  if (relatedTarget && !isOpening) return;
  const card = left.closest<HTMLElement>(CARD);
  if (card) {
    requestAnimationFrame(() => {
      const isLost = document.activeElement === document.body && isGone(left);
      if (isLost && !typedInto()) card.focus({ preventScroll: true });
    });
    return;
  }
  const parts = partsAround(left);
  const outermost = parts.at(-1);
  if (!outermost || isScrolledAway(left)) return;
  const gone: GoneControl = { control: left, controls: listControls(outermost), place: left.getBoundingClientRect() };
  if (isOpening) {
    opener = gone;
    return;
  }
  // Read now: by the next frame the control may be usable again.
  const wasHeld = left.matches(HELD);
  const leadsToNext = !isByMouse() && !isBegun(left);
  const settle = () => {
    const remaining = parts.filter((part) => part.isConnected);
    const [part] = remaining;
    const { activeElement, body } = document;
    if (activeElement !== body && activeElement !== part) return;
    if (!part) {
      if (leadsToNext) takeOver((isInDialog && opener) || gone);
    } else if (!isVisible(left)) {
      const next =
        leadsToNext && !left.matches(TEXT)
          ? remaining.map((place) => findNext(gone, place)).find(Boolean)
          : part.closest(".composer")?.querySelector<HTMLElement>(COMPOSER);
      if (next) moveFocus(next);
      else remaining.some(takesFocus);
    } else if (left.matches(HELD)) {
      part.focus({ preventScroll: true });
      setTimeout(settle, HELD_STEP_MS);
    } else if (wasHeld) left.focus({ preventScroll: true });
  };
  // Code that has its own place for the focus sets it before the next frame.
  requestAnimationFrame(settle);
}

/** The whole view has gone: as soon as another one is there, its nearest control gets the focus. */
function takeOver(gone: GoneControl, since = performance.now()): void {
  if (document.activeElement !== document.body) return;
  const view = document.querySelector("main");
  const next = view && findNext(gone, view);
  if (next) moveFocus(next);
  else if (performance.now() - since < NEW_VIEW_MS) setTimeout(takeOver, HELD_STEP_MS, gone, since);
}

/**
 * Finds the same control if it was drawn anew, else the next one that is left, the one before, or the nearest new one.
 */
function findNext({ control: gone, controls, place }: GoneControl, part: HTMLElement): HTMLElement | undefined {
  if (part.matches(".composer")) return part.querySelector<HTMLElement>(COMPOSER) ?? undefined;
  const isNext = (control: HTMLElement) => part.contains(control) && !control.closest(CARD) && isTabStop(control);
  const isSame = ({ dataset }: HTMLElement) =>
    dataset["testid"] !== undefined && dataset["testid"] === gone.dataset["testid"];
  const isOnly = controls.filter(isSame).length === 1;
  const at = controls.indexOf(gone);
  const present = listControls(part).filter(isNext);
  const distanceOf = (control: HTMLElement) => {
    const { x, y, width, height } = control.getBoundingClientRect();
    return Math.hypot(x + width / 2 - place.x - place.width / 2, y + height / 2 - place.y - place.height / 2);
  };
  return (
    (isOnly && present.find(isSame)) ||
    (controls.slice(at + 1).find(isNext) ??
      controls.slice(0, Math.max(0, at)).findLast(isNext) ??
      present.sort((a, b) => distanceOf(a) - distanceOf(b))[0])
  );
}

/** A click or a letter shows that the user knows where the focus is: no key is held back any more. */
function accept(): void {
  moved = undefined;
}

/**
 * Watches over the focus of the whole window. A key is heard first by `typing.ts`, then by `writers.ts`, here, and by
 * `prompts/cardKeys.ts`.
 */
export function keepFocus(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  watchTyping(listening.signal);
  watchWriters(listening.signal);
  watchPlainFields(listening.signal);
  sights = new IntersectionObserver(noteSight);
  window.addEventListener("keydown", onKeyDown, options);
  window.addEventListener("focusin", onFocusIn, options);
  window.addEventListener("focusout", onFocusOut, options);
  for (const type of ["pointerdown", "beforeinput"]) window.addEventListener(type, accept, options);
  return () => listening.abort();
}
