import { bumpPerformanceAuditCount } from "../../util/audit";
import {
  createRowHeightIndex,
  estimateRowHeight,
  INITIAL_ROW_HEIGHT_ESTIMATE,
  normalizeRowHeight,
  pruneMeasuredHeights,
  ROW_GAP_PX,
  repinRowHeightEstimate,
} from "../rows/base/geometry";

const CHANGED_HEIGHT_PX = 0.5;

/** Remembers how tall rows were, so that those outside the document still take their room. */
export interface RowHeights {
  /** Says which rows there are now. */
  sync(rowIDs: readonly string[], sequenceKey: string): void;
  /** True when the height is a new one. */
  measure(rowID: string, height: number): boolean;
  /** True when the rows outside the document now count with another height. */
  reestimate(pinned: boolean): boolean;
  repin(wasPinned: boolean, isPinned: boolean): boolean;
  heightOf(start: number, end: number): number;
  /** The row at this distance from the first one's top. */
  indexAt(offset: number): number;
}

export function createRowHeights(sessionID: string): RowHeights {
  const measured = new Map<string, number>();
  const index = createRowHeightIndex();
  let estimate = INITIAL_ROW_HEIGHT_ESTIMATE;
  let builtKey: string | undefined;

  function adopt(next: number): boolean {
    if (Math.abs(next - estimate) < CHANGED_HEIGHT_PX) return false;
    estimate = next;
    index.setEstimatedHeight(next);
    return true;
  }

  return {
    sync(rowIDs, sequenceKey) {
      if (builtKey === sequenceKey) return;
      builtKey = sequenceKey;
      if (pruneMeasuredHeights(measured, rowIDs, false)) {
        estimate = estimateRowHeight(INITIAL_ROW_HEIGHT_ESTIMATE, measured, true);
      }
      index.rebuild(rowIDs, measured, estimate, ROW_GAP_PX);
      bumpPerformanceAuditCount("threadHeightIndexBuilds", sessionID);
    },
    measure(rowID, height) {
      const next = normalizeRowHeight(height);
      const known = measured.get(rowID);
      if (known !== undefined && Math.abs(known - next) < CHANGED_HEIGHT_PX) return false;
      measured.set(rowID, next);
      index.update(rowID, next);
      return true;
    },
    reestimate: (pinned) => adopt(estimateRowHeight(estimate, measured, pinned)),
    repin: (wasPinned, isPinned) => adopt(repinRowHeightEstimate(estimate, measured, wasPinned, isPinned)),
    heightOf(start, end) {
      bumpPerformanceAuditCount("threadHeightRangeQueries", sessionID);
      return index.rangeHeight(start, end);
    },
    indexAt(offset) {
      let low = 0;
      let high = Math.max(0, index.size - 1);
      while (low < high) {
        const middle = Math.ceil((low + high) / 2);
        if (index.rangeHeight(0, middle) <= offset) low = middle;
        else high = middle - 1;
      }
      return low;
    },
  };
}
