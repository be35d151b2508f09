/** Which rows of a long conversation are in the document: those around the reader. `end` isn't in the window. */
export interface VirtualWindow {
  readonly start: number;
  readonly end: number;
}

const INITIAL_ROWS = 30;
const STEP_ROWS = 30;
const MAX_WINDOW_ROWS = 100;

/** The newest rows. */
export function initialWindow(count: number): VirtualWindow {
  return { start: Math.max(0, count - INITIAL_ROWS), end: count };
}

/** The window itself when it holds the row, else one with the row in its middle. */
export function windowAround(window: VirtualWindow, count: number, index: number): VirtualWindow {
  const { start, end } = clampWindow(window, count);
  if (index >= start && index < end) return { start, end };
  const first = Math.max(0, Math.min(index - Math.floor(INITIAL_ROWS / 2), count - INITIAL_ROWS));
  return { start: first, end: Math.min(count, first + INITIAL_ROWS) };
}

export function growWindowOlder(window: VirtualWindow, count: number): VirtualWindow {
  const { start, end } = clampWindow(window, count);
  const first = Math.max(0, start - STEP_ROWS);
  return { start: first, end: Math.min(end, first + MAX_WINDOW_ROWS) };
}

export function growWindowNewer(window: VirtualWindow, count: number): VirtualWindow {
  const { start, end } = clampWindow(window, count);
  const last = Math.min(count, end + STEP_ROWS);
  return { start: Math.max(start, last - MAX_WINDOW_ROWS), end: last };
}

export function clampWindow({ start, end }: VirtualWindow, count: number): VirtualWindow {
  const first = Math.max(0, Math.min(start, count));
  return { start: first, end: Math.max(first, Math.min(end, count)) };
}

export function isSameWindow(a: VirtualWindow, b: VirtualWindow): boolean {
  return a.start === b.start && a.end === b.end;
}

/**
 * The same stretch of the conversation after rows have come or gone. Nothing when none of its rows is left: then the
 * reader's message decides.
 */
export function reconcileWindow(
  window: VirtualWindow,
  previousIDs: readonly string[],
  currentIDs: readonly string[],
  pinned: boolean,
): VirtualWindow | undefined {
  const count = currentIDs.length;
  if (previousIDs === currentIDs) return clampWindow(window, count);
  if (pinned) {
    // Rows above stay until there are too many, so that a new row costs no more than itself.
    const start = findSurvivor(previousIDs, window.start, window.end, currentIDs)?.current ?? -1;
    return start >= 0 && count - start <= MAX_WINDOW_ROWS ? { start, end: count } : initialWindow(count);
  }
  const first = findSurvivor(previousIDs, window.start, window.end, currentIDs);
  const last = findSurvivor(previousIDs, window.end - 1, window.start - 1, currentIDs);
  if (!first || !last || last.current < first.current) return undefined;
  const start = Math.max(0, first.current - (first.previous - window.start));
  const reachedEnd = window.end >= previousIDs.length;
  const end = reachedEnd ? count : Math.min(count, last.current + 1 + (window.end - 1 - last.previous));
  if (end - start <= MAX_WINDOW_ROWS) return { start, end };
  return reachedEnd && last.current + 1 - start <= MAX_WINDOW_ROWS
    ? { start, end: start + MAX_WINDOW_ROWS }
    : undefined;
}

/** The first row from one index towards another that is still there. */
function findSurvivor(
  previousIDs: readonly string[],
  from: number,
  to: number,
  currentIDs: readonly string[],
): { readonly previous: number; readonly current: number } | undefined {
  const step = from < to ? 1 : -1;
  for (let previous = from; previous !== to; previous += step) {
    const id = previousIDs[previous];
    // Rows mostly keep their place, counted from one end or the other.
    if (id === undefined) continue;
    if (currentIDs[previous] === id) return { previous, current: previous };
    const fromEnd = currentIDs.length - previousIDs.length + previous;
    const current = currentIDs[fromEnd] === id ? fromEnd : currentIDs.indexOf(id);
    if (current >= 0) return { previous, current };
  }
  return undefined;
}
