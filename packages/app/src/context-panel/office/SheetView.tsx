import { ListFilter } from "lucide-react";
import {
  type ClipboardEvent,
  type KeyboardEvent,
  memo,
  type PointerEvent,
  startTransition,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { translate } from "../../i18n/translate";
import { isApplePlatform, keyCharacter } from "../../ui/shortcuts";
import { Tab, TabList } from "../../ui/Tabs";
import { DocumentPreviewToolbar, type FixedToolbarProps } from "../viewers/DocumentPreviewToolbar";
import { DOCUMENT_PLACES, useKeptPlace } from "../viewers/keptPlace";
import { zoomBy } from "../viewers/zoom";
import { columnLetters } from "./addresses";
import {
  drawnPlace,
  extractSheetGrid,
  type GridCell,
  type GridPlace,
  placeBeside,
  type SheetGrid,
  XLSX_PREVIEW_LIMITS,
} from "./sheetGrid";
import { readWorkbook } from "./workbook";
import "./SheetView.css";

const ZOOM = { min: 0.7, max: 1.6, step: 0.1 };
const ROW_NUMBER_PX = 44;
const HEADER_PX = 28;
const GRID_LINE_PX = 1;
/** Of one cell in the grid. The bar above shows the whole text. */
const MAX_SHOWN_CHARS = 1000;

export interface XlsxPreviewProps {
  readonly file: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly toolbar: FixedToolbarProps;
}

const FIRST_CELL: GridPlace = { row: 0, column: 0 };

/** A workbook with one of its sheets on show. */
interface OpenWorkbook {
  readonly sheets: readonly BuiltSheet[];
  readonly active: number;
  /** Nothing for a sheet that can't be read. */
  readonly grid: SheetGrid | undefined;
  /** Rises with each sheet that is shown, so that its table is mounted anew. */
  readonly request: number;
}

interface BuiltSheet {
  readonly name: string;
  /** Built when it is first looked at. */
  readonly build: () => Promise<SheetGrid | undefined>;
}

async function openWorkbook(bytes: Uint8Array<ArrayBuffer>): Promise<readonly BuiltSheet[]> {
  const openedAt = new Date();
  const sheets = await readWorkbook(bytes, XLSX_PREVIEW_LIMITS);
  return sheets.map(({ name, read }) => {
    const build = () =>
      read().then(
        (sheet) => extractSheetGrid(sheet, openedAt),
        () => undefined,
      );
    let grid: Promise<SheetGrid | undefined> | undefined;
    return { name, build: () => (grid ??= build()) };
  });
}

/** The sheets of a workbook, read-only. */
export default function XlsxPreview({ file, bytes, toolbar }: XlsxPreviewProps) {
  const [workbook, setWorkbook] = useState<OpenWorkbook | "loading" | "failed">("loading");
  const [chosen, setSelected] = useState(FIRST_CELL);
  const [zoom, setZoom] = useState(1);
  const view = useRef<HTMLDivElement>(null);
  const lastRequest = useRef(0);
  /** The name of the sheet on show, kept while the file is read again. */
  const shownSheet = useRef<string>(undefined);
  const select = useCallback((row: number, column: number) => setSelected({ row, column }), []);

  const showSheet = useCallback(async (sheets: readonly BuiltSheet[], active: number) => {
    lastRequest.current += 1;
    const request = lastRequest.current;
    const grid = await sheets[active]?.build();
    if (request !== lastRequest.current) return;
    // Tens of thousands of cells: the page stays usable while they are drawn.
    startTransition(() => {
      if (shownSheet.current !== sheets[active]?.name) setSelected(FIRST_CELL);
      shownSheet.current = sheets[active]?.name;
      setWorkbook({ sheets, active, grid, request });
    });
  }, []);

  useEffect(() => {
    let isWanted = true;
    openWorkbook(bytes).then(
      (sheets) => {
        if (!isWanted) return;
        const last = shownSheet.current ?? sheets[DOCUMENT_PLACES.get(file) ?? 0]?.name;
        const shown = sheets.findIndex(({ name }) => name === last);
        if (sheets.length === 0) setWorkbook("failed");
        else void showSheet(sheets, Math.max(0, shown));
      },
      () => isWanted && setWorkbook("failed"),
    );
    return () => {
      isWanted = false;
      lastRequest.current += 1;
    };
  }, [file, bytes, showSheet]);

  useEffect(() => {
    if (typeof workbook !== "string") DOCUMENT_PLACES.set(file, workbook.active);
  }, [file, workbook]);
  const sheetName = typeof workbook === "string" ? undefined : workbook.sheets[workbook.active]?.name;
  useKeptPlace(view, { file: sheetName && `${file}\0${sheetName}`, zoom });

  if (typeof workbook === "string") {
    const hasFailed = workbook === "failed";
    return (
      <p className="preview-notice" role={hasFailed ? "alert" : "status"}>
        {translate(hasFailed ? "preview.office.failed" : "preview.office.loading")}
      </p>
    );
  }
  const { sheets, active, grid: sheet, request } = workbook;
  // A file that is read again may have become shorter.
  const selected = sheet?.rows[chosen.row]?.[chosen.column] ? chosen : FIRST_CELL;
  const { row, column } = drawnPlace(sheet?.rows ?? [], selected);
  const cell = sheet?.rows[row]?.[column];
  const content = cell?.formula ? `=${cell.formula}` : (cell?.text ?? "");
  const { rows, columns: cols } = XLSX_PREVIEW_LIMITS;
  return (
    <div className="sheet-view">
      <DocumentPreviewToolbar
        {...toolbar}
        zoom={zoom}
        zoomOutDisabled={zoom <= ZOOM.min}
        zoomInDisabled={zoom >= ZOOM.max}
        onZoomOut={() => setZoom((factor) => zoomBy(factor, -1, ZOOM))}
        onZoomIn={() => setZoom((factor) => zoomBy(factor, 1, ZOOM))}
      />
      <div className="sheet-formula" role="group" aria-label={translate("wb.preview.cell")}>
        <span className="sheet-name-box">{`${columnLetters(column)}${row + 1}`}</span>
        <i aria-hidden="true">fx</i>
        <span className="grow cut" title={content}>
          {content}
        </span>
      </div>
      {sheet && (sheet.totalRows > rows || sheet.totalCols > cols) && (
        <p className="sheet-notice" data-testid="preview-xlsx-truncated">
          {translate("preview.xlsx.truncated", { rows, cols })}
        </p>
      )}
      {sheet?.lacksResults && <p className="sheet-notice">{translate("preview.xlsx.noResults")}</p>}
      {sheet?.hasDrawings && <p className="sheet-notice">{translate("preview.xlsx.drawings")}</p>}
      {/* A workbook brings its own colours, which are made for white paper. */}
      <div key={sheetName} ref={view} className="sheet-scroll" data-theme="white" style={{ "--xlsx-zoom": zoom }}>
        {sheet ? (
          <SheetTable key={request} sheet={sheet} selected={selected} onSelect={select} />
        ) : (
          <p className="preview-notice" role="alert">
            {translate("preview.office.failed")}
          </p>
        )}
      </div>
      <TabList
        label={translate("preview.xlsx.sheets")}
        className="sheet-tabs"
        value={String(active)}
        onChange={(index) => void showSheet(sheets, Number(index))}
      >
        {sheets.map(({ name }, index) => (
          <Tab key={name} value={String(index)} data-testid="preview-xlsx-sheet">
            {name}
          </Tab>
        ))}
      </TabList>
    </div>
  );
}

interface SheetTableProps {
  readonly sheet: SheetGrid;
  readonly selected: GridPlace;
  readonly onSelect: (row: number, column: number) => void;
}

const FIRST_ROWS = 40;
const DRAWN_AHEAD_PX = 600;

/** The rows that have ever come near the view: 30,000 cells drawn at once would hold up the page for seconds. */
function useSeenRows({ rows, frozenRows }: SheetGrid) {
  const body = useRef<HTMLTableSectionElement>(null);
  const [seen, setSeen] = useState<ReadonlySet<number>>(() => {
    // A merged cell reaches into rows below its own.
    const isNeeded = (row: number) =>
      row < FIRST_ROWS || row < frozenRows || rows[row]?.some(({ rowSpan = 1 }) => rowSpan > 1);
    return new Set([...rows.keys()].filter(isNeeded));
  });
  useEffect(() => {
    const sights = new IntersectionObserver(
      (entries) => {
        const near = entries.flatMap(({ target, isIntersecting }) => {
          if (!isIntersecting || !(target instanceof HTMLTableRowElement)) return [];
          sights.unobserve(target);
          return target.sectionRowIndex;
        });
        setSeen((last) => (near.every((row) => last.has(row)) ? last : new Set([...last, ...near])));
      },
      { root: body.current?.closest(".sheet-scroll") ?? null, rootMargin: `${DRAWN_AHEAD_PX}px 0px` },
    );
    for (const row of body.current?.rows ?? []) sights.observe(row);
    return () => sights.disconnect();
  }, []);
  return { body, seen };
}

function SheetTable({ sheet, selected, onSelect }: SheetTableProps) {
  const { rows, columnWidths, rowHeights, frozenRows, showGridLines } = sheet;
  const { body, seen } = useSeenRows(sheet);
  const drawn = drawnPlace(rows, selected);
  useEffect(() => (body.current ? selectByDrag(body.current) : undefined), [body]);
  /** Copies the selected cell when no text is selected, and else whole cells, from the data: not all rows are drawn. */
  const copyCells = (event: ClipboardEvent) => {
    const copy = (from: GridPlace, to = from) => {
      event.clipboardData.setData("text/plain", textBetween(rows, from, to));
      event.preventDefault();
    };
    const { anchorNode, focusNode, isCollapsed = true } = getSelection() ?? {};
    const from = cellAround(anchorNode);
    const to = cellAround(focusNode);
    if (isCollapsed) copy(drawn);
    else if (anchorNode === body.current) copy(FIRST_CELL, { row: rows.length - 1, column: columnWidths.length - 1 });
    // A word of one cell is copied by the browser.
    else if (from && to && (from !== to || from === anchorNode)) copy(placeOf(from), placeOf(to));
  };
  const selectByKey = (event: KeyboardEvent) => {
    if (body.current && keyCharacter(event).toLowerCase() === "a" && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      getSelection()?.selectAllChildren(body.current);
    }
    const next = placeBeside(rows, selected, event.key);
    if (!next || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    event.preventDefault();
    flushSync(() => onSelect(next.row, next.column));
    const cell = body.current?.querySelector<HTMLElement>('[aria-pressed="true"]');
    cell?.focus({ preventScroll: true });
    getSelection()?.collapse(cell ?? null);
    cell?.parentElement?.scrollIntoView({ block: "nearest", inline: "nearest" });
  };
  const width = ROW_NUMBER_PX + sum(columnWidths);
  const frozenBottom = HEADER_PX + sum(rowHeights.slice(0, frozenRows));
  let top = HEADER_PX;
  return (
    <table
      // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: arrow keys lead through it
      role="grid"
      data-grid-lines={showGridLines}
      style={{ width, "--xlsx-frozen-bottom": `${frozenBottom}px` }}
      onPointerDown={unmarkByPress}
      onKeyDown={selectByKey}
      onCopy={copyCells}
    >
      <colgroup>
        <col style={{ width: ROW_NUMBER_PX }} />
        {columnWidths.map((each, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a column is its place
          <col key={index} style={{ width: each }} />
        ))}
      </colgroup>
      <thead>
        <tr style={{ height: HEADER_PX }}>
          <th aria-label={translate("wb.preview.cell")} />
          {columnWidths.map((_, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same
            <th key={index} scope="col">
              {columnLetters(index)}
            </th>
          ))}
        </tr>
      </thead>
      <tbody ref={body}>
        {rows.map((cells, row) => {
          const frozenTop = row < frozenRows ? top : undefined;
          top += rowHeights[row] ?? 0;
          return (
            <SheetRow
              // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place
              key={row}
              row={row}
              cells={seen.has(row) || row === drawn.row ? cells : NO_CELLS}
              rowHeights={rowHeights}
              frozenTop={frozenTop}
              selectedColumn={drawn.row === row ? drawn.column : undefined}
              onSelect={onSelect}
            />
          );
        })}
      </tbody>
    </table>
  );
}

const cellAround = (node: unknown) =>
  node instanceof Node
    ? (node instanceof Element ? node : node.parentElement)?.closest<HTMLTableCellElement>(".sheet-scroll td")
    : undefined;

const placeOf = (cell: HTMLTableCellElement): GridPlace => ({
  row: cell.closest("tr")?.sectionRowIndex ?? 0,
  column: Number(cell.dataset["column"]),
});

function mark(from: Element, to: Element): void {
  const isBackwards = (from.compareDocumentPosition(to) & Node.DOCUMENT_POSITION_PRECEDING) !== 0;
  // A cell holds nothing but its button, so 1 is the place behind it.
  getSelection()?.setBaseAndExtent(from, isBackwards ? 1 : 0, to, isBackwards ? 0 : 1);
}

/** A drag selects whole cells, from the pressed one to the nearest one to its end, which may be outside the window. */
function selectByDrag(body: HTMLElement): () => void {
  const stopped = new AbortController();
  const { signal } = stopped;
  let from: Element | null | undefined;
  const press = ({ button, shiftKey, target }: MouseEvent) => {
    const cell = button === 0 && body.contains(target as Node) ? cellAround(target) : undefined;
    from = (cell && shiftKey && cellAround(getSelection()?.anchorNode)) || cell;
  };
  const release = ({ clientX, clientY, detail }: MouseEvent) => {
    const to = from && cellNearest(body, clientX, clientY);
    if (!from || !to) return;
    if (from !== to) mark(from, to);
    // A double click has selected a word.
    else if (detail === 1) getSelection()?.collapse(from);
  };
  window.addEventListener("mousedown", press, { signal });
  window.addEventListener("mouseup", release, { signal });
  return () => stopped.abort();
}

/** The cell on show that is nearest to a point. */
function cellNearest(body: HTMLElement, x: number, y: number): Element | null | undefined {
  const table = body.closest("table");
  const view = table?.parentElement;
  const corner = table?.querySelector("th")?.getBoundingClientRect();
  if (!table || !view || !corner) return undefined;
  const { left, top } = view.getBoundingClientRect();
  const { right, bottom } = table.getBoundingClientRect();
  const nearestX = Math.max(corner.right + 1, Math.min(x, right - 2, left + view.clientWidth - 2));
  const nearestY = Math.max(corner.bottom + 1, Math.min(y, bottom - 2, top + view.clientHeight - 2));
  return cellAround(document.elementFromPoint(nearestX, nearestY));
}

/** As spreadsheet programs read it: a line for each row, a tab between two cells. */
function textBetween(rows: SheetGrid["rows"], from: GridPlace, to: GridPlace): string {
  const cell = rows[from.row]?.[from.column];
  if (cell === rows[to.row]?.[to.column]) return cell?.text ?? "";
  const corners = [from, to].flatMap(({ row, column }) => {
    const { rowSpan = 1, colSpan = 1 } = rows[row]?.[column] ?? {};
    return [
      { row, column },
      { row: row + rowSpan - 1, column: column + colSpan - 1 },
    ];
  });
  const between = <T,>(list: readonly T[], axis: keyof GridPlace) => {
    const places = corners.map((corner) => corner[axis]);
    return list.slice(Math.min(...places), Math.max(...places) + 1);
  };
  const written = ({ text, covered }: GridCell) => {
    if (covered) return "";
    return /^"|[\t\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
  };
  const lines = between(rows, "row").map((cells) => between(cells, "column").map(written).join("\t"));
  return lines.join("\n");
}

/** A press beside a text doesn't remove the old text selection by itself. */
function unmarkByPress({ button, ctrlKey, shiftKey, target }: PointerEvent): void {
  const opensMenu = button > 0 || (ctrlKey && isApplePlatform());
  const cell = cellAround(target);
  const marks = getSelection();
  // The menu copies only what is marked.
  if (opensMenu && cell && (marks?.isCollapsed || !marks?.containsNode(cell, true))) mark(cell, cell);
  else if (!opensMenu && !shiftKey) marks?.empty();
}

const NO_CELLS: readonly GridCell[] = [];

function sum(sizes: readonly number[]): number {
  return sizes.reduce((total, each) => total + each, 0);
}

interface SheetRowProps {
  readonly row: number;
  readonly cells: readonly GridCell[];
  readonly rowHeights: readonly number[];
  readonly frozenTop: number | undefined;
  readonly selectedColumn: number | undefined;
  readonly onSelect: (row: number, column: number) => void;
}

const SheetRow = memo(function SheetRow(props: SheetRowProps) {
  const { row, cells, rowHeights, frozenTop, selectedColumn, onSelect } = props;
  const heightOf = (rows: number) => sum(rowHeights.slice(row, row + rows));
  const isFrozen = frozenTop !== undefined;
  return (
    <tr
      data-frozen={isFrozen || undefined}
      style={{ height: heightOf(1), ...(isFrozen && { "--xlsx-frozen-top": `${frozenTop}px` }) }}
    >
      <th scope="row">{row + 1}</th>
      {cells.map(({ text: whole, style, filter, rowSpan, colSpan, covered }, column) => {
        if (covered) return null;
        const text = whole.slice(0, MAX_SHOWN_CHARS);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a cell is its place
          <td key={column} data-column={column} rowSpan={rowSpan} colSpan={colSpan} style={style}>
            <button
              type="button"
              data-testid="preview-xlsx-cell"
              tabIndex={selectedColumn === column ? 0 : -1}
              aria-label={translate("wb.preview.selectCell", { cell: `${columnLetters(column)}${row + 1}` })}
              aria-description={text || undefined}
              aria-pressed={selectedColumn === column}
              title={text || undefined}
              // A row is as high as its author wants it, whatever its texts need.
              style={{ maxHeight: heightOf(rowSpan ?? 1) - GRID_LINE_PX }}
              onClick={() => onSelect(row, column)}
            >
              {text}
              {filter && <ListFilter className="i i-s" aria-hidden="true" />}
            </button>
          </td>
        );
      })}
    </tr>
  );
});
