/**
 * The browser lays a table out and paints it as a whole. So while a long one streams, each row is a grid of its own,
 * with the column widths that the table would have. Only new rows are measured for them.
 */

interface ColumnRange {
  /** In pixels: with every line broken, and with none. */
  readonly min: number;
  readonly max: number;
}

interface Measured {
  readonly rows: number;
  readonly columns: readonly ColumnRange[];
}

const LONG_ROWS = 64;
const GROWING = "data-markdown-growing-table";
/** With these the widths don't follow from the text of the cells. */
const IRREGULAR = "[colspan], [rowspan], [style], [width], [hidden], img, video, details, table";

const measuredTables = new WeakMap<HTMLTableElement, Measured | "irregular">();

/** After each patch of a section. Once it has stopped streaming, its tables are ordinary ones again. */
export function layOutGrowingTables(root: Element, streaming: boolean): void {
  for (const frame of root.children) {
    const table = frame.firstElementChild;
    if (!(frame instanceof HTMLElement && frame.matches(".prose-table-scroll"))) continue;
    if (!(table instanceof HTMLTableElement)) continue;
    const known = measuredTables.get(table);
    const measured = streaming ? measureNewRows(frame, table, known) : undefined;
    if (measured === known) continue;
    if (measured) measuredTables.set(table, measured);
    else measuredTables.delete(table);
    setColumns(frame, typeof measured === "object" ? measured.columns : undefined);
  }
}

function measureNewRows(
  frame: Element,
  table: HTMLTableElement,
  known: Measured | "irregular" | undefined,
): Measured | "irregular" | undefined {
  if (known === "irregular") return known;
  const [head, ...bodies] = table.children;
  const header = head?.firstElementChild;
  if (!header || head.localName !== "thead" || table.hasAttributes()) return undefined;
  if (bodies.some(({ localName }) => localName !== "tbody")) return undefined;
  const allRows = bodies.reduce((sum, body) => sum + body.childElementCount, 0);
  // A row in the making is often wider than it will be: "**bold" still shows its stars.
  const rows = allRows - (frame.nextElementSibling ? 0 : 1);
  if (rows < LONG_ROWS) return undefined;
  if (rows === known?.rows) return known;

  const earlier = known && known.rows < rows ? known : undefined;
  const sample = document.createElement("table");
  if (!earlier) sample.append(header.cloneNode(true));
  const newRows = lastRows(bodies, allRows - (earlier?.rows ?? 0)).slice(0, rows - (earlier?.rows ?? 0));
  for (const row of newRows) sample.append(row.cloneNode(true));
  const isRagged = [...sample.rows].some(({ cells }) => cells.length !== header.childElementCount);
  if (isRagged || sample.querySelector(IRREGULAR)) return "irregular";
  const columns = measureColumns(frame, sample).map(({ min, max }, index) => ({
    min: Math.max(min, earlier?.columns[index]?.min ?? 0),
    max: Math.max(max, earlier?.columns[index]?.max ?? 0),
  }));
  // Nothing has a width in a hidden part of the page.
  return columns.some(({ max }) => max > 0) ? { rows, columns } : undefined;
}

function lastRows(bodies: readonly Element[], count: number): Element[] {
  const rows: Element[] = [];
  for (const body of bodies.toReversed()) {
    for (let row = body.lastElementChild; row && rows.length < count; row = row.previousElementSibling) rows.push(row);
  }
  return rows.reverse();
}

function measureColumns(frame: Element, sample: HTMLTableElement): ColumnRange[] {
  const probe = document.createElement("div");
  probe.className = "prose-table-probe";
  probe.append(sample.cloneNode(true), sample);
  frame.after(probe);
  // Not the boxes on the screen, which an animation may have scaled.
  const [narrow = [], wide = []] = [...probe.querySelectorAll("tr:first-child")].map((row) =>
    [...row.children].map((cell) => Number.parseFloat(getComputedStyle(cell).width) || 0),
  );
  probe.remove();
  // Computed widths are rounded: a hair too little would break the longest line.
  const roundUp = (width = 0) => Math.ceil(width * 64 - 0.1) / 64;
  return narrow.map((min, index) => ({ min: roundUp(min), max: roundUp(wide[index]) }));
}

function setColumns(frame: HTMLElement, columns: readonly ColumnRange[] | undefined): void {
  frame.toggleAttribute(GROWING, columns !== undefined);
  if (!columns) {
    frame.removeAttribute("style");
    return;
  }
  const least = columns.reduce((sum, { min }) => sum + min, 0);
  const slack = columns.reduce((sum, { min, max }) => sum + max - min, 0);
  // As a table does: the room beyond the least width is shared by how much more each column could use.
  const widths = columns.map(
    ({ min, max }) => `clamp(${min}px, ${min}px + (100% - ${least}px) * ${(max - min) / (slack || 1)}, ${max}px)`,
  );
  frame.style.setProperty("--table-least-width", `${least}px`);
  frame.style.setProperty("--table-columns", widths.join(" "));
  frame.style.setProperty("--table-open-columns", widths.map((width) => `minmax(${width}, max-content)`).join(" "));
}
