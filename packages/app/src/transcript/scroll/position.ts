/** The view follows new words while it is at most this far from the end. */
export const FOLLOW_THRESHOLD_PX = 80;
export const SCROLLED_THRESHOLD_PX = 8;
const PROGRAMMATIC_TOLERANCE_PX = 1;
/** Shorter distances aren't scrolled. */
export const SCROLL_EPSILON_PX = 0.5;
const NEAR_TOP_MIN_PX = 1200;
const NEAR_TOP_MAX_PX = 4000;

export interface ScrollBox {
  readonly scrollTop: number;
  readonly scrollHeight: number;
  readonly clientHeight: number;
}

export interface ScrollPosition {
  /** The view's own scrolling, or the reader's. */
  readonly kind: "programmatic" | "user";
  readonly pinned: boolean;
  readonly scrolled: boolean;
}

export function distanceToEnd({ scrollTop, scrollHeight, clientHeight }: ScrollBox): number {
  return scrollHeight - scrollTop - clientHeight;
}

/** When the conversation gets shorter, the browser moves the view to its end before anybody can correct that. */
export function isCutShort({ scrollHeight, clientHeight }: ScrollBox, lastTop: number): boolean {
  return lastTop > scrollHeight - clientHeight + 1;
}

export function readScrollPosition(box: ScrollBox, programmaticTop: number | undefined): ScrollPosition {
  const isOwn = programmaticTop !== undefined && Math.abs(box.scrollTop - programmaticTop) <= PROGRAMMATIC_TOLERANCE_PX;
  return {
    kind: isOwn ? "programmatic" : "user",
    pinned: distanceToEnd(box) < FOLLOW_THRESHOLD_PX,
    scrolled: box.scrollTop > SCROLLED_THRESHOLD_PX,
  };
}

/** Close enough to the beginning of what is loaded to ask for more. */
export function isNearTop(scrollTop: number, clientHeight: number, pinned: boolean): boolean {
  if (pinned || !Number.isFinite(scrollTop) || !Number.isFinite(clientHeight) || clientHeight <= 0) return false;
  return scrollTop >= 0 && scrollTop <= Math.max(NEAR_TOP_MIN_PX, Math.min(NEAR_TOP_MAX_PX, 4 * clientHeight));
}
