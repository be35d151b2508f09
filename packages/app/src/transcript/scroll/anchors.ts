import type { ReadingPosition } from "../rows/base/geometry";
import { SCROLL_EPSILON_PX } from "./position";
import { findLiveRow, findRowElement, isInViewport, listRowsOf, rowKeyOf, viewportAnchorOf } from "./rowElements";
import { findWordsBelow, topOfWords, type Words } from "./wordsInView";

export function contentTopOf(container: HTMLElement, element: Element): number {
  return element.getBoundingClientRect().top - container.getBoundingClientRect().top + container.scrollTop;
}

/**
 * Something that the reader looks at, measured from the beginning of the conversation. When what is above it grows,
 * shrinks, comes or goes, the difference is what the view has to scroll by. The reader's own scrolling doesn't change it.
 */
interface Mark {
  readonly messageID: string;
  readonly row: HTMLElement;
  /** The button of what the reader has opened or closed last. */
  readonly toggle?: HTMLElement;
  /** Without them and a button the row itself is the mark. */
  readonly words?: Words | undefined;
  readonly top: number;
}

/** The best mark first. The other one stands in when it is gone. */
export type ScrollAnchor = readonly [Mark, ...Mark[]];

export function captureAnchor(container: HTMLElement, toggle?: HTMLElement): ScrollAnchor | undefined {
  const { top: edge, bottom } = container.getBoundingClientRect();
  const toContent = container.scrollTop - edge;
  const { topmost, anchor } = viewportAnchorOf(container);
  const marks: Mark[] = [];
  const toggled = toggle?.closest<HTMLElement>(".thread-message");
  if (toggle && toggled?.dataset["messageId"] && isInViewport(container, toggle)) {
    const top = toggle.getBoundingClientRect().top + toContent;
    marks.push({ messageID: toggled.dataset["messageId"], row: toggled, toggle, top });
  }
  // A row that begins above the view may change there: only its words in sight tell where the reader is. Between a
  // prompt and its running answer a line may come at the end: then the answer stays, if it fills half of the view.
  const live = findLiveRow(container);
  const isLiveRead = live !== undefined && live.getBoundingClientRect().top < (edge + bottom) / 2;
  const row = isLiveRead ? live : topmost && topmost.top < edge ? topmost.row : undefined;
  const found = row && findWordsBelow(row, edge);
  if (row && found) {
    const source = found.element?.closest<HTMLElement>("[data-source-message-id]");
    const messageID = source?.dataset["sourceMessageId"] ?? row.dataset["messageId"];
    const top = topOfWords(row, found.words);
    if (messageID && top !== undefined) marks.push({ messageID, row, words: found.words, top: top + toContent });
  }
  const messageID = anchor?.row.dataset["messageId"];
  if (anchor && messageID && (anchor.top >= edge || marks.length === 0)) {
    marks.push({ messageID, row: anchor.row, top: anchor.top + toContent });
  }
  const [first, ...others] = marks;
  return first && [first, ...others];
}

/** How far what the reader looks at has moved, and where it is now. */
export function followAnchor(
  container: HTMLElement,
  anchor: ScrollAnchor,
): { readonly drift: number; readonly anchor: ScrollAnchor } | undefined {
  const toContent = container.scrollTop - container.getBoundingClientRect().top;
  const [first, ...others] = anchor.flatMap((mark) => {
    const found = findMark(container, mark);
    return found ? { before: mark.top, mark: { ...mark, row: found.row, top: found.top + toContent } } : [];
  });
  if (!first) return undefined;
  const drift = first.mark.top - first.before;
  return {
    drift: Math.abs(drift) < SCROLL_EPSILON_PX ? 0 : drift,
    anchor: [first.mark, ...others.map(({ mark }) => mark)],
  };
}

function findMark(
  container: HTMLElement,
  { messageID, row, toggle, words }: Mark,
): { row: HTMLElement; top: number } | undefined {
  const topIn = (each: HTMLElement): number | undefined => {
    if (!container.contains(each) || each.offsetHeight === 0) return undefined;
    if (toggle) return each.contains(toggle) ? toggle.getBoundingClientRect().top : undefined;
    return words ? topOfWords(each, words) : each.getBoundingClientRect().top;
  };
  const known = topIn(row);
  if (known !== undefined) return { row, top: known };
  for (const other of listRowsOf(container, messageID)) {
    const top = topIn(other);
    if (top !== undefined) return { row: other, top };
  }
  return undefined;
}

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
  | { readonly state: "missing" };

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
  },
): RestoreTarget {
  const ids = [position.rowID, position.messageID, position.sourceMessageID].filter((id) => id !== undefined);
  for (const id of ids) {
    const index = rowIndexForMessage(rows, id);
    const rowID = index === undefined ? undefined : rows.rowIDs[index];
    if (index !== undefined && rowID !== undefined) return { state: "ready", index, rowID };
  }
  const isIn = (set: ReadonlySet<string>): boolean => ids.some((id) => set.has(id));
  return { state: isIn(messages.visible) && !isIn(messages.view) ? "pending" : "missing" };
}
