import { fnv1a32 } from "../../util/hash";
import { pickViewportAnchor, type ViewportAnchor } from "../rows/base/geometry";

/** Rows in the document, found by the attributes that all of them carry. */

export function listRows(container: HTMLElement): HTMLElement[] {
  const rows = [...container.querySelectorAll<HTMLElement>(".thread-message")];
  // React hides those that are kept for what was opened in them.
  return rows.filter((row) => row.style.display !== "none");
}

/** The row's id in the timeline. */
export function rowKeyOf(row: HTMLElement): string | undefined {
  return row.dataset["presentationRowId"] ?? row.dataset["messageId"];
}

/** The rows that show a message, or have this id themselves. */
export function listRowsOf(container: HTMLElement, id: string): HTMLElement[] {
  return listRows(container).filter((row) => {
    const { messageId, presentationRowId, sourceMessageIds = "" } = row.dataset;
    if (messageId === id || presentationRowId === id || sourceMessageIds.split(" ").includes(id)) return true;
    return row.querySelector(`[data-source-message-id="${CSS.escape(id)}"]`) !== null;
  });
}

export function findRowElement(container: HTMLElement, id: string): HTMLElement | undefined {
  const rows = listRowsOf(container, id);
  // The fold with the thoughts before an answer shows the same message.
  return rows.find((row) => rowKeyOf(row) === id) ?? rows[0];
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

/** The row of a running turn's work, while it is in view. */
export function findLiveRow(container: HTMLElement): HTMLElement | undefined {
  const row = container.querySelector<HTMLElement>('[data-live-activity-row="true"]');
  return row && isInViewport(container, row) ? row : undefined;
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
