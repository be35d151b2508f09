import { createLruCache } from "@ostrel/protocol/collections";
import type { DisclosurePolicy } from "../../../activity/model/status";
import type { Words } from "../../scroll/wordsInView";
import type { TranscriptRow } from "../../timeline/rows";
import { tokenListHash } from "./fingerprints";

/** Where rows are and how tall they are, also those that aren't in the document. */

/** The room between rows is part of their own padding. */
export const ROW_GAP_PX = 0;
export const INITIAL_ROW_HEIGHT_ESTIMATE = 96;
const MIN_ROW_HEIGHT_ESTIMATE = 24;
const MAX_ROW_HEIGHT_ESTIMATE = 1200;
const SAME_HEIGHT_PX = 1e-4;
/** A small change of the estimate would only make the scroll bar tremble. */
const ESTIMATE_TOLERANCE = 0.1;

// Rows in their order

export interface RowMetadata {
  readonly rowIDs: readonly string[];
  readonly rowIndexByID: ReadonlyMap<string, number>;
  readonly sequenceFingerprint: string;
}

export function buildRowMetadata(rows: readonly TranscriptRow[]): RowMetadata {
  const rowIDs = rows.map((row) => row.id);
  return {
    rowIDs,
    rowIndexByID: new Map(rowIDs.map((id, index) => [id, index])),
    sequenceFingerprint: rowSequenceFingerprint(rowIDs),
  };
}

function rowSequenceFingerprint(rowIDs: readonly string[]): string {
  return tokenListHash(rowIDs.flatMap((id, index) => [index, id.length, id]));
}

// Heights

/** Sums of heights over ranges of rows, in logarithmic time; rows never measured count with an estimate. */
export interface RowHeightIndex {
  readonly size: number;
  indexOf(rowID: string): number | undefined;
  rebuild(rowIDs: readonly string[], measured: ReadonlyMap<string, number>, estimate: number, gap: number): void;
  /** True when it has changed. */
  setEstimatedHeight(height: number): boolean;
  update(rowID: string, height: number): boolean;
  /** With one gap for each row. */
  rangeHeight(start: number, end: number): number;
}

const isHeight = (height: number | undefined): height is number =>
  height !== undefined && height >= 0 && height < Infinity;
const cleanHeight = (height: number): number => (isHeight(height) ? height : 0);

export function createRowHeightIndex(): RowHeightIndex {
  let indexByID = new Map<string, number>();
  let heights: (number | undefined)[] = [];
  // Two Fenwick trees, counted from 1: the measured heights, and how many rows have one.
  let heightTree: number[] = [0];
  let countTree: number[] = [0];
  let estimate = INITIAL_ROW_HEIGHT_ESTIMATE;
  let gapPx = ROW_GAP_PX;

  function add(tree: number[], index: number, value: number): void {
    for (let at = index + 1; at < tree.length; at += at & -at) tree[at] = (tree[at] ?? 0) + value;
  }

  function prefix(tree: readonly number[], count: number): number {
    let sum = 0;
    for (let at = count; at > 0; at -= at & -at) sum += tree[at] ?? 0;
    return sum;
  }

  function clampIndex(index: number): number {
    if (Number.isFinite(index)) return Math.max(0, Math.min(heights.length, Math.floor(index)));
    return index < 0 ? 0 : heights.length;
  }

  return {
    get size() {
      return heights.length;
    },
    indexOf: (rowID) => indexByID.get(rowID),
    rebuild(rowIDs, measured, estimatedHeight, gap) {
      estimate = cleanHeight(estimatedHeight);
      gapPx = gap;
      indexByID = new Map(rowIDs.map((id, index) => [id, index]));
      heights = rowIDs.map((id) => (isHeight(measured.get(id)) ? measured.get(id) : undefined));
      heightTree = [0, ...heights.map((height) => height ?? 0)];
      countTree = [0, ...heights.map((height) => (height === undefined ? 0 : 1))];
      for (const tree of [heightTree, countTree]) {
        for (let at = 1; at < tree.length; at += 1) {
          const parent = at + (at & -at);
          if (parent < tree.length) tree[parent] = (tree[parent] ?? 0) + (tree[at] ?? 0);
        }
      }
    },
    setEstimatedHeight(height) {
      const next = cleanHeight(height);
      if (Math.abs(next - estimate) < SAME_HEIGHT_PX) return false;
      estimate = next;
      return true;
    },
    update(rowID, height) {
      const index = indexByID.get(rowID);
      if (index === undefined) return false;
      const next = cleanHeight(height);
      const known = heights[index];
      if (known !== undefined && Math.abs(known - next) < SAME_HEIGHT_PX) return false;
      heights[index] = next;
      add(heightTree, index, next - (known ?? 0));
      if (known === undefined) add(countTree, index, 1);
      return true;
    },
    rangeHeight(start, end) {
      const first = clampIndex(start);
      const last = Math.max(first, clampIndex(end));
      const measured = prefix(countTree, last) - prefix(countTree, first);
      const sum = prefix(heightTree, last) - prefix(heightTree, first);
      const rows = last - first;
      return Math.max(0, sum + Math.max(0, rows - measured) * estimate + rows * gapPx);
    },
  };
}

/** Forgets heights of rows that are gone; true when there were any. */
export function pruneMeasuredHeights(
  measured: Map<string, number>,
  rowIDs: readonly string[],
  sessionChanged: boolean,
): boolean {
  const before = measured.size;
  if (sessionChanged) measured.clear();
  else {
    const live = new Set(rowIDs);
    for (const id of [...measured.keys()]) if (!live.has(id)) measured.delete(id);
  }
  return measured.size < before;
}

/** Whole pixels: a row whose text is set anew may differ by a fraction that nobody sees. */
export function normalizeRowHeight(height: number): number {
  return Math.round(cleanHeight(height));
}

/**
 * The height of a row that was never measured. While the reader is somewhere in the middle it stays as it is, so that
 * nothing above moves.
 */
export function estimateRowHeight(
  previous: number,
  measured: ReadonlyMap<string, number>,
  pinned: boolean,
  min: number = MIN_ROW_HEIGHT_ESTIMATE,
  max: number = MAX_ROW_HEIGHT_ESTIMATE,
): number {
  if (!pinned || measured.size === 0) return clamp(previous, min, max);
  let sum = 0;
  for (const height of measured.values()) sum += height;
  const mean = clamp(sum / measured.size, min, max);
  return Math.abs(mean - previous) < previous * ESTIMATE_TOLERANCE ? clamp(previous, min, max) : Math.round(mean);
}

export function repinRowHeightEstimate(
  previous: number,
  measured: ReadonlyMap<string, number>,
  wasPinned: boolean,
  isPinned: boolean,
  min: number = MIN_ROW_HEIGHT_ESTIMATE,
  max: number = MAX_ROW_HEIGHT_ESTIMATE,
): number {
  return wasPinned === isPinned ? clamp(previous, min, max) : estimateRowHeight(previous, measured, isPinned, min, max);
}

const clamp = (value: number, min: number, max: number): number => Math.max(min, Math.min(max, value));

// The row that the reader looks at

interface RowBox<Row> {
  readonly row: Row;
  readonly top: number;
  readonly bottom: number;
}

export interface ViewportAnchor<Row> {
  readonly first?: RowBox<Row> | undefined;
  readonly last?: RowBox<Row> | undefined;
  /** The first one in view, however little of it. */
  readonly topmost?: RowBox<Row> | undefined;
  readonly anchor?: RowBox<Row> | undefined;
  readonly hasVisibleMessage: boolean;
}

const VISIBILITY_INSET_PX = 1;

export function pickViewportAnchor<Row>(
  rows: readonly Row[],
  viewport: { readonly top: number; readonly bottom: number },
  measure: (row: Row) => { readonly top: number; readonly bottom: number },
): ViewportAnchor<Row> {
  const boxes = new Map<Row, RowBox<Row>>();
  const boxOf = (row: Row): RowBox<Row> => {
    const known = boxes.get(row);
    if (known) return known;
    const { top, bottom } = measure(row);
    const box = { row, top, bottom };
    boxes.set(row, box);
    return box;
  };
  const top = viewport.top + VISIBILITY_INSET_PX;
  const bottom = viewport.bottom - VISIBILITY_INSET_PX;
  let anchor: RowBox<Row> | undefined;
  let topmost: RowBox<Row> | undefined;
  let hasVisibleMessage = false;
  for (const row of rows) {
    const box = boxOf(row);
    if (box.bottom > viewport.top && box.top < viewport.bottom) hasVisibleMessage = true;
    if (!topmost && box.bottom > top && box.top < bottom) topmost = box;
    if (box.top >= top && box.top < bottom) anchor = box;
    if (anchor || box.top >= viewport.bottom) break;
  }
  const [firstRow] = rows;
  const lastRow = rows.at(-1);
  const first = firstRow === undefined ? undefined : boxOf(firstRow);
  const last = lastRow === undefined ? undefined : boxOf(lastRow);
  return { first, last, topmost, anchor: anchor ?? topmost ?? first, hasVisibleMessage };
}

// Remembered reading positions

interface PolicyChoice {
  readonly key: string;
  readonly policy: DisclosurePolicy;
}

export type ReadingPosition =
  | { readonly kind: "bottom" }
  | {
      readonly kind: "anchor";
      readonly messageID: string;
      /** Its thoughts and steps may stand in another row than its answer. */
      readonly rowID: string;
      readonly sourceMessageID?: string | undefined;
      /** From the top of the viewport to the top of the row. */
      readonly offset: number;
      /** The first ones in view, of a row that begins above it: in another width they have moved within the row. */
      readonly words?: (Words & { readonly offset: number }) | undefined;
      readonly disclosureSignature: string;
      readonly userInitiated?: true | undefined;
      readonly turnPolicy?: PolicyChoice | undefined;
    };

export interface ReadingPositionMemory {
  readonly size: number;
  get(key: string): ReadingPosition | undefined;
  set(key: string, position: ReadingPosition): void;
}

const READING_POSITIONS_MAX = 80;

export function createReadingPositionMemory(capacity = READING_POSITIONS_MAX): ReadingPositionMemory {
  const entries = Number.isFinite(capacity) ? Math.max(1, Math.floor(capacity)) : READING_POSITIONS_MAX;
  const positions = createLruCache<string, ReadingPosition>({ entries });
  return {
    get size() {
      return positions.size;
    },
    get: (key) => positions.get(key),
    set(key, position) {
      const isUsable = position.kind === "bottom" || (position.messageID !== "" && Number.isFinite(position.offset));
      if (isUsable) positions.set(key, position);
    },
  };
}

/** Lives as long as the page. */
export const readingPositions = createReadingPositionMemory();
