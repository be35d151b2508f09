/** Which sections of a long feed of files are rendered. The rest is room of the right height. */
export interface FeedWindow {
  readonly start: number;
  /** One past the last. */
  readonly end: number;
}

const FEED_FULL_RENDER_LIMIT = 30;
const FEED_WINDOW_SIZE = 20;
const FEED_OVERSCAN = 4;
export const FEED_SECTION_HEIGHT_ESTIMATE = 220;

function wholeCount(value: number): number {
  return Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;
}

/** A third of the window stands before the index, so that scrolling up finds something too. */
function windowAround(index: number, total: number): FeedWindow {
  const start = Math.max(0, Math.min(index - Math.floor(FEED_WINDOW_SIZE / 3), total - FEED_WINDOW_SIZE));
  return { start, end: Math.min(total, start + FEED_WINDOW_SIZE) };
}

export function initialFeedWindow(count: number, activeIndex: number): FeedWindow {
  const total = wholeCount(count);
  if (total <= FEED_FULL_RENDER_LIMIT) return { start: 0, end: total };
  return windowAround(Math.min(total - 1, Math.max(0, activeIndex)), total);
}

/** Moves the window only when the active section lies outside it. Its size stays the same. */
export function followActiveFeedWindow(
  window: FeedWindow,
  { total: count, activeIndex }: { readonly total: number; readonly activeIndex: number },
): FeedWindow {
  const total = wholeCount(count);
  if (total <= FEED_FULL_RENDER_LIMIT) return { start: 0, end: total };
  const start = Math.min(window.start, total - FEED_WINDOW_SIZE);
  const end = start + FEED_WINDOW_SIZE;
  const isActiveOutside = activeIndex >= 0 && activeIndex < total && (activeIndex < start || activeIndex >= end);
  return isActiveOutside ? windowAround(activeIndex, total) : { start, end };
}

export interface FeedScroll {
  readonly total: number;
  readonly scrollTop: number;
  readonly viewportHeight: number;
  heightAt(index: number): number;
  readonly overscanSections?: number;
}

export function computeFeedWindow(scroll: FeedScroll): FeedWindow {
  const { heightAt, overscanSections = FEED_OVERSCAN } = scroll;
  const total = wholeCount(scroll.total);
  if (total <= FEED_FULL_RENDER_LIMIT) return { start: 0, end: total };
  const length = (value: number) => (Number.isFinite(value) ? Math.max(0, value) : 0);
  const top = length(scroll.scrollTop);
  const bottom = top + length(scroll.viewportHeight);
  let first: number | undefined;
  let last: number | undefined;
  let offset = 0;
  for (let index = 0; index < total && last === undefined; index += 1) {
    if (first !== undefined && offset >= bottom) break;
    const end = offset + Math.max(1, heightAt(index));
    if (first === undefined && end > top) first = index;
    if (first !== undefined && end >= bottom) last = index;
    offset = end;
  }
  if (first === undefined) return { start: Math.max(0, total - FEED_WINDOW_SIZE), end: total };
  const start = Math.max(0, first - overscanSections);
  const end = Math.min(total, (last ?? total - 1) + 1 + overscanSections);
  const excess = end - start - FEED_WINDOW_SIZE;
  if (excess <= 0) return { start, end };
  const moved = start + Math.min(first - start, Math.floor(excess / 2));
  return { start: moved, end: Math.min(total, Math.max(moved + 1, moved + FEED_WINDOW_SIZE)) };
}
