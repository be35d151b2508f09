import { fnv1a32 } from "../../util/hash";
import { pickViewportAnchor, type RowBox, type ViewportAnchor } from "../rows/base/geometry";

/** Rows in the document, found by the attributes that all of them carry. */

export function listRows(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(".thread-message")];
}

/** The row's id in the timeline. */
export function rowKeyOf(row: HTMLElement): string | undefined {
  return row.dataset["presentationRowId"] ?? row.dataset["messageId"];
}

/** The row that shows a message, or has this id itself. */
export function findRowElement(container: HTMLElement, id: string): HTMLElement | undefined {
  return listRows(container).find((row) => {
    const { messageId, presentationRowId, sourceMessageIds = "" } = row.dataset;
    if (messageId === id || presentationRowId === id || sourceMessageIds.split(" ").includes(id)) return true;
    return row.querySelector(`[data-source-message-id="${CSS.escape(id)}"]`) !== null;
  });
}

export function viewportAnchorOf(container: HTMLElement): ViewportAnchor<HTMLElement> {
  const rows = listRows(container).filter((row) => row.offsetHeight > 0);
  return pickViewportAnchor(rows, container.getBoundingClientRect(), (row) => row.getBoundingClientRect());
}

export function isInViewport(container: HTMLElement, element: Element): boolean {
  const viewport = container.getBoundingClientRect();
  const { top, bottom } = element.getBoundingClientRect();
  return bottom > viewport.top + 1 && top < viewport.bottom - 1;
}

const BLOCK_SELECTOR = 'p, li, pre, h1, h2, h3, h4, blockquote, [data-testid="workflow-chat-card"]';

/** The paragraph that the reader is at: it stays in place even when the text around it is laid out anew. */
export function findReadingBlock(container: HTMLElement): RowBox<HTMLElement> | undefined {
  const viewport = container.getBoundingClientRect();
  const row = viewportAnchorOf(container).anchor?.row;
  const blocks = [...(row?.querySelectorAll<HTMLElement>(BLOCK_SELECTOR) ?? [])].filter(
    (block) => block.offsetHeight > 0 && !block.closest('[hidden], [inert], [aria-hidden="true"]'),
  );
  // Blocks begin one below the other, also those inside others.
  let next = 0;
  let end = blocks.length;
  while (next < end) {
    const middle = Math.floor((next + end) / 2);
    const isBelow = (blocks[middle]?.getBoundingClientRect().top ?? 0) >= viewport.top;
    if (isBelow) end = middle;
    else next = middle + 1;
  }
  for (const block of [blocks[next], blocks[next - 1]]) {
    const box = block?.getBoundingClientRect();
    const isShown = box && box.bottom > viewport.top && box.top < viewport.bottom;
    if (block && isShown) return { row: block, top: box.top, bottom: box.bottom };
  }
  return undefined;
}

// Which disclosures of a row are open

const SIGNATURE_TOGGLES_MAX = 32;
const SIGNATURE_NAME_CHARS = 96;
const OPEN_MARKS: Readonly<Record<string, string>> = { true: "1", false: "0" };

/** Changes when something in the row was opened or closed: then a remembered offset no longer fits. */
export function disclosureSignature(row: HTMLElement): string {
  const toggles = [...row.querySelectorAll<HTMLElement>("[aria-expanded]")];
  const marks = toggles.slice(0, SIGNATURE_TOGGLES_MAX).map((toggle) => {
    const name = toggle.dataset["testid"] ?? toggle.tagName;
    const half = SIGNATURE_NAME_CHARS / 2;
    const text =
      name.length > SIGNATURE_NAME_CHARS ? [name.slice(0, half), name.length, name.slice(-half)].join("\0") : name;
    const hash = fnv1a32(text).toString(16).padStart(8, "0");
    return hash + (OPEN_MARKS[toggle.getAttribute("aria-expanded") ?? ""] ?? "?");
  });
  const count = toggles.length > SIGNATURE_TOGGLES_MAX ? `${SIGNATURE_TOGGLES_MAX}+` : String(toggles.length);
  return `${count}:${marks.join("|")}`;
}
