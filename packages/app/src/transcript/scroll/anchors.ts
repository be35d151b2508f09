import type { ReadingPosition } from "../rows/base/geometry";
import { SCROLL_EPSILON_PX } from "./position";
import { findReadingBlock, findRowElement, rowKeyOf, viewportAnchorOf } from "./rowElements";

/**
 * What the reader looks at, measured from the beginning of the conversation. When something above it grows, shrinks,
 * comes or goes, the difference is what the view has to scroll by. The reader's own scrolling doesn't change it.
 */
export interface ScrollAnchor {
  /** Finds the row again when its element was replaced. */
  readonly messageID: string;
  readonly row: HTMLElement;
  readonly rowTop: number;
  /** A paragraph inside a row that begins above the viewport. */
  readonly block?: HTMLElement | undefined;
  readonly blockTop?: number | undefined;
}

export function contentTopOf(container: HTMLElement, element: Element): number {
  return element.getBoundingClientRect().top - container.getBoundingClientRect().top + container.scrollTop;
}

const isShown = (container: HTMLElement, element: HTMLElement): boolean =>
  container.contains(element) && element.offsetHeight > 0;

export function captureAnchor(container: HTMLElement, alwaysByBlock = false): ScrollAnchor | undefined {
  const picked = viewportAnchorOf(container).anchor;
  if (!picked) return undefined;
  const isRowEnough = !alwaysByBlock && picked.top >= container.getBoundingClientRect().top;
  const block = isRowEnough ? undefined : findReadingBlock(container)?.row;
  const row = block?.closest<HTMLElement>(".thread-message") ?? picked.row;
  const messageID = row.dataset["messageId"];
  if (!messageID) return undefined;
  return {
    messageID,
    row,
    rowTop: contentTopOf(container, row),
    block,
    blockTop: block && contentTopOf(container, block),
  };
}

/** How far what the reader looks at has moved, and where it is now. */
export function followAnchor(
  container: HTMLElement,
  { messageID, row, rowTop, block, blockTop }: ScrollAnchor,
): { readonly drift: number; readonly anchor: ScrollAnchor } | undefined {
  const currentRow = isShown(container, row) ? row : findRowElement(container, messageID);
  if (!currentRow || !isShown(container, currentRow)) return undefined;
  const currentTop = contentTopOf(container, currentRow);
  const anchor = { messageID, row: currentRow, rowTop: currentTop };
  if (!block || blockTop === undefined || !isShown(container, block)) {
    return { drift: withoutTremor(currentTop - rowTop), anchor };
  }
  const currentBlockTop = contentTopOf(container, block);
  return {
    drift: withoutTremor(currentBlockTop - blockTop),
    anchor: { ...anchor, block, blockTop: currentBlockTop },
  };
}

const withoutTremor = (drift: number): number => (Math.abs(drift) < SCROLL_EPSILON_PX ? 0 : drift);

// Disclosures

/** The button that was pressed, and where it stood. */
export interface ToggleAnchor {
  readonly row: HTMLElement;
  readonly toggle: HTMLElement;
  readonly testID: string | undefined;
  readonly index: number;
  readonly contentTop: number;
  readonly scrollTop: number;
}

function listToggles(row: HTMLElement, testID: string | undefined): HTMLElement[] {
  const selector = testID
    ? `[data-testid="${CSS.escape(testID)}"]`
    : ".activity-disclosure-toggle, .activity-row-toggle";
  return [...row.querySelectorAll<HTMLElement>(selector)];
}

export function captureToggle(container: HTMLElement, toggle: HTMLElement): ToggleAnchor | undefined {
  const row = toggle.closest<HTMLElement>(".thread-message");
  if (!row || !container.contains(row)) return undefined;
  const testID = toggle.dataset["testid"];
  return {
    row,
    toggle,
    testID,
    index: listToggles(row, testID).indexOf(toggle),
    contentTop: contentTopOf(container, toggle),
    scrollTop: container.scrollTop,
  };
}

/** Where to scroll so that the button stays under the pointer, even if the page was too short for a moment. */
export function scrollTopForToggle(container: HTMLElement, anchor: ToggleAnchor): number | undefined {
  let { toggle } = anchor;
  if (!container.contains(toggle)) {
    const key = rowKeyOf(anchor.row);
    const row = container.contains(anchor.row) || key === undefined ? anchor.row : findRowElement(container, key);
    const found = row && listToggles(row, anchor.testID)[anchor.index];
    if (!found) return undefined;
    toggle = found;
  }
  return anchor.scrollTop + contentTopOf(container, toggle) - anchor.contentTop;
}

// Coming back to a conversation

export type RestoreTarget =
  | { readonly state: "ready"; readonly index: number; readonly rowID: string }
  | { readonly state: "pending" }
  | { readonly state: "missing"; readonly reason: "unmapped" | "filtered" | "source-absent" };

export interface RowLookup {
  readonly rowIDs: readonly string[];
  readonly rowIndexByID: ReadonlyMap<string, number>;
  readonly rowIDByMessageID: ReadonlyMap<string, string>;
}

export function rowIndexForMessage(rows: RowLookup, messageID: string): number | undefined {
  const rowID = rows.rowIDByMessageID.get(messageID) ?? "";
  return rows.rowIndexByID.get(messageID) ?? rows.rowIndexByID.get(rowID);
}

export function resolveRestoreAnchor(
  position: Extract<ReadingPosition, { kind: "anchor" }>,
  rows: RowLookup,
  messages: {
    readonly visible: ReadonlySet<string>;
    readonly view: ReadonlySet<string>;
    readonly timeline: ReadonlySet<string>;
  },
): RestoreTarget {
  const ids = [position.messageID, position.sourceMessageID].filter((id) => id !== undefined);
  for (const id of ids) {
    const index = rowIndexForMessage(rows, id);
    const rowID = index === undefined ? undefined : rows.rowIDs[index];
    if (index !== undefined && rowID !== undefined) return { state: "ready", index, rowID };
  }
  const isIn = (set: ReadonlySet<string>): boolean => ids.some((id) => set.has(id));
  if (isIn(messages.visible) && !isIn(messages.view)) return { state: "pending" };
  if (!isIn(messages.view)) return { state: "missing", reason: "source-absent" };
  return { state: "missing", reason: isIn(messages.timeline) ? "unmapped" : "filtered" };
}
