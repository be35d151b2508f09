import { isTextEntryElement } from "../../ui/shortcuts";
import { distanceToEnd, isCutShort, readScrollPosition } from "./position";

/** What counts as the reader's own scrolling: the wheel, a finger, the scroll bar, and keys that scroll or move the focus. */

const UPWARD_KEYS: ReadonlySet<string> = new Set(["ArrowUp", "PageUp", "Home"]);
const DOWNWARD_KEYS: ReadonlySet<string> = new Set(["ArrowDown", "PageDown", "End"]);
const CONTROL_SELECTOR = 'button, a, [role="button"], [role="menuitem"], [role="option"]';
const NESTED_SELECTOR = '[data-testid="turn-tool-batch-viewport"]';

/**
 * Returns the way in which an input scrolls the conversation, "unknown" if the input doesn't tell, and nothing if it
 * doesn't scroll. `lastTop` is the conversation's `scrollTop` before the input.
 */
export function createScrollIntentReader() {
  let fingerY = 0;
  return (container: HTMLElement, event: Event, lastTop: number): "up" | "down" | "unknown" | undefined => {
    const moved = event instanceof TouchEvent ? (event.touches[0]?.clientY ?? fingerY) - fingerY : 0;
    fingerY = event instanceof PointerEvent ? event.clientY : fingerY + moved;
    if (event instanceof FocusEvent) {
      // The browser has already scrolled to what got the focus. Without a `relatedTarget` nothing had the focus before:
      // a card took it by itself, and the reader stays where he is. So he does when the conversation has got shorter.
      const hasScrolled = readScrollPosition(container, lastTop).kind === "user" && !isCutShort(container, lastTop);
      return event.relatedTarget !== null && hasScrolled ? "up" : undefined;
    }
    if (event instanceof KeyboardEvent && !isScrollKey(event)) return undefined;
    const nested = event.target instanceof Element ? event.target.closest(NESTED_SELECTOR) : null;
    if (nested && isTakenBy(nested, event)) return undefined;
    if (event instanceof KeyboardEvent) {
      return UPWARD_KEYS.has(event.key) || (event.key === " " && event.shiftKey) ? "up" : "down";
    }
    // A finger that moves down scrolls up.
    const way = event instanceof WheelEvent ? event.deltaY : -moved;
    return way === 0 ? "unknown" : way < 0 ? "up" : "down";
  };
}

/** A key that scrolls, and isn't meant for a field or a button. */
function isScrollKey(event: KeyboardEvent): boolean {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return false;
  if (event.key !== " " && !UPWARD_KEYS.has(event.key) && !DOWNWARD_KEYS.has(event.key)) return false;
  const { target } = event;
  if (!(target instanceof HTMLElement)) return true;
  return !isTextEntryElement(target.tagName, target.isContentEditable) && !target.closest(CONTROL_SELECTOR);
}

/** A press on the scroll bar itself, not on what scrolls. */
export function isScrollBarPress(event: Event, container: HTMLElement): boolean {
  return event instanceof PointerEvent && event.target === container && event.offsetX >= container.clientWidth;
}

/** A press of the mouse that may begin to select words. */
export function isPressOnWords(event: Event): boolean {
  const isMain = event instanceof PointerEvent && event.pointerType === "mouse" && event.button === 0;
  return isMain && event.target instanceof Element && !event.target.closest(`${CONTROL_SELECTOR}, summary, img`);
}

/** A region within the conversation scrolls by this input itself. At its end the wheel moves the conversation. */
function isTakenBy(region: Element, event: Event): boolean {
  if (region.scrollHeight <= region.clientHeight + 1) return false;
  if (!(event instanceof WheelEvent)) return true;
  return event.deltaY < 0 ? region.scrollTop > 0 : distanceToEnd(region) > 1;
}
