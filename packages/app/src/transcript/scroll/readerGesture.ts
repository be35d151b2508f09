import { distanceToEnd, isDownwardKey, type ScrollBox } from "./position";

const SCROLL_INTENT_WINDOW_MS = 700;

/** Tells whether the reader comes back to the end by an own movement, or only because the conversation got shorter. */
export interface ReaderGesture {
  /** Where the view stands now. The browser may scroll before it tells of the wheel. */
  noteScroll(box: ScrollBox): void;
  /** Where it stood when that was last noted. */
  readonly lastTop: number;
  /** After an upward turn of the wheel only a downward gesture leads back to following. */
  leaveUpwards(): void;
  /** No upward turn of the wheel is remembered. */
  isFree(): boolean;
  begin(isDownward: boolean): void;
  /** Asked after each scrolling of the reader. */
  leadsToEnd(box: ScrollBox): boolean;
  forget(): void;
}

export function createReaderGesture(now: () => number): ReaderGesture {
  let hasLeftUpwards = false;
  let seen = { top: 0, height: 0 };
  let downward: { readonly top: number; readonly height: number; readonly until: number } | undefined;
  return {
    noteScroll({ scrollTop: top, scrollHeight: height }) {
      seen = { top, height };
    },
    get lastTop() {
      return seen.top;
    },
    leaveUpwards() {
      hasLeftUpwards = true;
      downward = undefined;
    },
    isFree: () => !hasLeftUpwards,
    begin(isDownward) {
      downward = isDownward ? { ...seen, until: now() + SCROLL_INTENT_WINDOW_MS } : undefined;
    },
    leadsToEnd(box) {
      if (!hasLeftUpwards) return true;
      if (!downward || now() > downward.until) return false;
      const { scrollTop: top, scrollHeight: height } = box;
      if (top - downward.top <= Math.max(0, height - downward.height)) return false;
      downward = { top, height, until: now() + SCROLL_INTENT_WINDOW_MS };
      if (distanceToEnd(box) <= 1) hasLeftUpwards = false;
      return true;
    },
    forget() {
      hasLeftUpwards = false;
      downward = undefined;
    },
  };
}

/** A press on the scroll bar itself, not on what scrolls. */
export function isScrollBarPress(event: Event, container: HTMLElement): boolean {
  return event instanceof PointerEvent && event.target === container && event.offsetX >= container.clientWidth;
}

/** A region within the conversation scrolls by this input itself. At its end the wheel moves the conversation. */
export function isTakenBy(region: Element, event: Event): boolean {
  if (region.scrollHeight <= region.clientHeight + 1) return false;
  if (!(event instanceof WheelEvent)) return true;
  return event.deltaY < 0 ? region.scrollTop > 0 : distanceToEnd(region) > 1;
}

/** An input that may lead further down. Of a finger nobody knows before it has moved. */
export function isDownwardInput(event: Event): boolean {
  if (event instanceof WheelEvent) return event.deltaY > 0;
  if (event instanceof KeyboardEvent) return isDownwardKey(event);
  return event.type === "touchmove";
}
