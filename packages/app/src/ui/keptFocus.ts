import { isTabStop, listControls } from "./layers";
import { isTextEntryElement } from "./shortcuts";

/**
 * A button that goes away takes the focus along, and what is typed next is lost. So the nearest control that is left gets
 * it, in the same part of the window; inside the composer the field does. Where the whole part has gone, the view that
 * takes its place decides.
 */

const PARTS = "[data-keeps-focus],[role='dialog'],.composer,header,aside,main";
/** Who goes on here writes. */
const FIELD = "[data-testid='composer-input']";
/** Cards that ask place the focus themselves, and get it from nobody. */
const CARDS = ".prompt,.question-dock";
/** So long a press was meant for the control that has gone. */
export const SETTLE_MS = 400;

let moved: { readonly to: HTMLElement; readonly at: number } | undefined;

/** Gives the focus to an element that nobody has chosen: a key that is still held, or pressed again at once, doesn't count. */
export function moveFocus(to: HTMLElement): void {
  to.focus({ preventScroll: true });
  moved = { to, at: performance.now() };
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.target !== moved?.to) return;
  const isField = isTextEntryElement(moved.to.tagName, moved.to.isContentEditable);
  const isAnswer = event.key === "Enter" || event.key === (isField ? "Escape" : " ");
  const isMeant = !event.repeat && !(isAnswer && performance.now() - moved.at < SETTLE_MS);
  if (isMeant) moved = undefined;
  else {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

/** Rows that the conversation takes out of the page stand far outside the window: their reader has gone on. */
function isInWindow(element: HTMLElement): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  return bottom >= 0 && top <= innerHeight;
}

/** The parts of the window that an element stands in, the innermost first. */
function partsAround(element: HTMLElement): HTMLElement[] {
  const part = element.closest<HTMLElement>(PARTS);
  return part ? [part, ...(part.parentElement ? partsAround(part.parentElement) : [])] : [];
}

function onFocusOut({ target: left, relatedTarget }: FocusEvent): void {
  // The browser tells it before the element is out of the page, when its neighbours can still be found.
  if (relatedTarget || !document.hasFocus() || !(left instanceof HTMLElement)) return;
  const parts = partsAround(left);
  const outermost = parts.at(-1);
  if (!outermost || left.closest(CARDS) || !isInWindow(left)) return;
  const controls = listControls(outermost);
  // Whoever has a reason to place the focus does it until then.
  requestAnimationFrame(() => {
    const remaining = parts.filter((part) => part.isConnected);
    const [part] = remaining;
    const isFree = () => document.activeElement === document.body || document.activeElement === part;
    if (!part || !isFree()) return;
    if (!left.isConnected || !left.checkVisibility({ visibilityProperty: true })) {
      for (const place of remaining) {
        const next = place.matches(".composer")
          ? place.querySelector<HTMLElement>(FIELD)
          : findNext(controls, left, place);
        if (next) return moveFocus(next);
      }
      part.focus({ preventScroll: true });
    } else if (left.matches(":disabled")) {
      part.focus({ preventScroll: true });
      const changes = new MutationObserver(() => {
        changes.disconnect();
        if (isFree()) left.focus({ preventScroll: true });
      });
      changes.observe(left, { attributeFilter: ["disabled"] });
    }
  });
}

/** The next control of this part that is left, else the one before. */
function findNext(controls: readonly HTMLElement[], gone: HTMLElement, part: HTMLElement): HTMLElement | undefined {
  const at = controls.indexOf(gone);
  const isNext = (control: HTMLElement) => part.contains(control) && !control.closest(CARDS) && isTabStop(control);
  return controls.slice(at + 1).find(isNext) ?? controls.slice(0, Math.max(0, at)).findLast(isNext);
}

/** Watches over the focus of the whole window. */
export function keepFocus(): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener("keydown", onKeyDown, options);
  window.addEventListener("focusout", onFocusOut, options);
  return () => listening.abort();
}
