/** Where a card stands: whether it can be seen, and whether it has stood there long enough to be what was aimed at. */

/** Nobody reads a card and answers it in less. */
export const SETTLE_MS = 400;
/** A line of text that grows above a card is no move. */
const MOVE_PX = 24;
const SHARES = Array.from({ length: 21 }, (_, index) => index / 20);

const timers = new WeakMap<HTMLElement, ReturnType<typeof setTimeout>>();

/** A click was aimed at what stood there a moment ago: so long, a card with this mark takes none. */
export function unsettle(frame: HTMLElement): void {
  clearTimeout(timers.get(frame));
  frame.dataset["unsettled"] = "true";
  timers.set(
    frame,
    setTimeout(() => delete frame.dataset["unsettled"], SETTLE_MS),
  );
}

/** Unsettles a card that has come, and again when it moves. */
export function watchPlace(frame: HTMLElement): () => void {
  let observer: IntersectionObserver | undefined;

  function hold(): void {
    unsettle(frame);
    observe(true);
  }

  /** Observes the place where the card stands; for a card out of sight, the whole window. */
  function observe(isSeen: boolean): void {
    observer?.disconnect();
    const { top, right, bottom, left } = frame.getBoundingClientRect();
    const insets = isSeen ? [top, innerWidth - right, innerHeight - bottom, left] : [0, 0, 0, 0];
    const rootMargin = insets.map((inset) => `${-Math.round(inset)}px`).join(" ");
    const onChange = ([entry]: IntersectionObserverEntry[]) => {
      if (!entry) return;
      const { boundingClientRect: now, isIntersecting } = entry;
      if (!isIntersecting) return isSeen ? observe(false) : undefined;
      const hasMoved = Math.abs(now.top - top) > MOVE_PX || Math.abs(now.left - left) > MOVE_PX;
      if (!isSeen || hasMoved) hold();
    };
    observer = new IntersectionObserver(onChange, { root: document, rootMargin, threshold: SHARES });
    observer.observe(frame);
  }

  hold();
  return () => observer?.disconnect();
}

const EDGE_PX = 6;
/** Of a card that is higher than its conversation, this much of the conversation must be filled by it. */
const TALL_CARD_SHARE = 0.7;

const findConversation = (frame: HTMLElement) => frame.closest("[data-testid='transcript']");
export const isInConversation = (frame: HTMLElement) => findConversation(frame) !== null;

/** The whole card is inside the visible part of its conversation, as far as it fits there, and nothing lies over it. */
export function isInView(frame: HTMLElement): boolean {
  const { top, right, bottom, left, height } = frame.getBoundingClientRect();
  const view = findConversation(frame)?.getBoundingClientRect();
  const from = Math.max(top, view?.top ?? 0, 0);
  const to = Math.min(bottom, view?.bottom ?? innerHeight, innerHeight);
  const room = view?.height ?? innerHeight;
  if (to - from < Math.min(height - EDGE_PX, room * TALL_CARD_SHARE)) return false;
  const xs = [left + EDGE_PX, (left + right) / 2, right - EDGE_PX];
  const ys = [from + EDGE_PX, (from + to) / 2, to - EDGE_PX];
  return xs.every((x) => ys.every((y) => frame.contains(document.elementFromPoint(x, y))));
}
