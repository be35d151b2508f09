import { createRowHeights } from "./rowHeights";
import {
  clampWindow,
  growWindowNewer,
  growWindowOlder,
  initialWindow,
  isSameWindow,
  reconcileWindow,
  type VirtualWindow,
  windowAround,
} from "./virtualWindow";

export interface DrawnRows {
  readonly window: VirtualWindow;
  /** The room of the rows before and after the window. */
  readonly above: number;
  readonly below: number;
  /** Rows that keep what was opened in them: outside the window they are only hidden. */
  readonly kept: ReadonlySet<string>;
}

/** Keeps the stretch of rows that is in the document, and the room that the others take. */
export interface RowDrawing {
  readonly count: number;
  readonly reachesStart: boolean;
  readonly reachesEnd: boolean;
  showNewest(): void;
  showAround(index: number): void;
  growOlder(): void;
  growNewer(): void;
  /** The row at this distance above or below the first one that is drawn. */
  indexAt(offset: number): number;
  /** The rows to draw, asked at each render. It changes nothing, so a render may be thrown away. */
  plan(
    rowIDs: readonly string[],
    sequenceKey: string,
    reader: { readonly pinned: boolean; readonly index: number | undefined },
  ): DrawnRows;
  /** What was drawn. True when it differs from before. */
  commit(rowIDs: readonly string[], window: VirtualWindow): boolean;
  keep(rowID: string): void;
  measure(rowID: string, height: number): void;
  /** Takes the new heights into account for rows that were never drawn. */
  reestimate(pinned: boolean): void;
  repin(wasPinned: boolean, isPinned: boolean): void;
}

export function createRowDrawing(sessionID: string, requestLayout: () => void): RowDrawing {
  const heights = createRowHeights(sessionID);
  const kept = new Set<string>();
  let rowIDs: readonly string[] = [];
  let drawn: VirtualWindow = { start: 0, end: 0 };
  /** What is to be drawn next. */
  let wanted = drawn;

  function show(next: VirtualWindow): void {
    if (isSameWindow(wanted, next)) return;
    wanted = next;
    requestLayout();
  }

  return {
    get count() {
      return rowIDs.length;
    },
    get reachesStart() {
      return wanted.start === 0;
    },
    get reachesEnd() {
      return wanted.end >= rowIDs.length;
    },
    showNewest: () => show(initialWindow(rowIDs.length)),
    showAround: (index) => show(windowAround(wanted, rowIDs.length, index)),
    growOlder: () => show(growWindowOlder(wanted, rowIDs.length)),
    growNewer: () => show(growWindowNewer(wanted, rowIDs.length)),
    indexAt: (offset) => heights.indexAt(offset + heights.heightOf(0, wanted.start)),
    plan(nextIDs, sequenceKey, { pinned, index }) {
      const count = nextIDs.length;
      const around = () =>
        index === undefined
          ? initialWindow(count)
          : clampWindow(windowAround({ start: 0, end: 0 }, count, index), count);
      const window = rowIDs.length === 0 ? around() : (reconcileWindow(wanted, rowIDs, nextIDs, pinned) ?? around());
      heights.sync(nextIDs, sequenceKey);
      return { window, above: heights.heightOf(0, window.start), below: heights.heightOf(window.end, count), kept };
    },
    commit(nextIDs, window) {
      const isChanged = nextIDs !== rowIDs || !isSameWindow(window, drawn);
      rowIDs = nextIDs;
      drawn = window;
      wanted = window;
      return isChanged;
    },
    keep: (rowID) => void kept.add(rowID),
    measure: heights.measure,
    reestimate(pinned) {
      if (heights.reestimate(pinned)) requestLayout();
    },
    repin(wasPinned, isPinned) {
      if (heights.repin(wasPinned, isPinned)) requestLayout();
    },
  };
}
