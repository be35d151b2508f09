import { columnLetters, columnNumber } from "./addresses";
import { dateOfSerial, formatStored, isDateFormat, isElapsedFormat } from "./formats";
import type { CellFormat, WorkbookStyles } from "./styles";
import { readCellText } from "./texts";
import { all, attribute, child, isOn, numberOf, parseXml } from "./xml";

export type CellValue = string | number | boolean | Date | { readonly error: string } | undefined;

export interface SheetCell {
  /** Of a formula its stored result, if the workbook has one. */
  readonly value: CellValue;
  /** Without the equals sign. */
  readonly formula?: string | undefined;
  readonly numberFormat?: string | undefined;
  /** Of a number, as the spreadsheet program shows it. */
  readonly text: string;
  readonly format: CellFormat;
}

interface ConditionalRule {
  readonly type: string;
  readonly formula: string | undefined;
  readonly priority: number | undefined;
  readonly stopIfTrue: boolean;
  readonly format: CellFormat;
}

export interface ConditionalFormatting {
  readonly ref: string;
  readonly rules: readonly ConditionalRule[];
}

export interface Worksheet {
  readonly name: string;
  readonly rowCount: number;
  readonly columnCount: number;
  /** In characters; rows and columns count from 1. */
  columnWidth(column: number): number | undefined;
  /** In points. */
  rowHeight(row: number): number | undefined;
  cell(row: number, column: number): SheetCell | undefined;
  readonly autoFilter: string | undefined;
  readonly frozenRows: number;
  readonly showGridLines: boolean;
  readonly conditionalFormattings: readonly ConditionalFormatting[];
  readonly merges: readonly string[];
  /** Charts, pictures or shapes lie on it. */
  readonly hasDrawings: boolean;
}

const DAYS_TO_1904 = 1462;

/** What the sheets of a workbook have in common. */
export interface WorkbookContext {
  readonly styles: WorkbookStyles;
  readonly textOf: (index: number) => string;
  /** Days count from 1904, as on old Macs. */
  readonly isFrom1904: boolean;
}

export interface SheetLimits {
  readonly rows: number;
  readonly columns: number;
}

interface CutSheet {
  readonly xml: string;
  readonly lastRow: number;
  readonly lastColumn: number;
}

/** Keeps only the cells that may be shown: the document tree of a million cells would use up the window's memory. */
function cutSheet(xml: string, limits: SheetLimits): CutSheet {
  const end = xml.lastIndexOf("</", xml.lastIndexOf("sheetData>"));
  const data = xml.slice(0, Math.max(0, end));
  const rest = xml.slice(data.length);
  let kept = "";
  /** Where the piece begins that is kept next; nothing while cells are left out. */
  let from: number | undefined = 0;
  let rows = 0;
  let lastRow = 0;
  let column = 0;
  let lastColumn = 0;
  for (const { 0: tag, 1: isEnd, 2: name, index } of data.matchAll(/<(\/?)(?:\w+:)?(row|c)\b[^<>]*>/g)) {
    if (name === "row" && isEnd) from ??= index;
    else if (name === "row") {
      rows += 1;
      column = 0;
      lastRow = rowOf(tag) ?? lastRow + 1;
      if (rows <= limits.rows && lastRow <= limits.rows) continue;
      const lastTag = data.slice(Math.max(data.lastIndexOf("<row "), data.lastIndexOf(":row "))).slice(0, 200);
      return { xml: kept + data.slice(from, index) + rest, lastRow: rowOf(lastTag) ?? lastRow, lastColumn };
    } else if (!isEnd) {
      column = columnOf(/\sr="(\w+)"/.exec(tag)?.[1]) ?? column + 1;
      lastColumn = Math.max(lastColumn, column);
      if (column <= limits.columns || from === undefined) continue;
      kept += data.slice(from, index);
      from = undefined;
    }
  }
  return { xml: kept + data.slice(from) + rest, lastRow, lastColumn };
}

function rowOf(tag: string): number | undefined {
  const digits = /\sr="(\d+)"/.exec(tag)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

function columnOf(address: string | undefined): number | undefined {
  const letters = /^[A-Z]{1,3}/i.exec(address ?? "")?.[0];
  return letters === undefined ? undefined : columnNumber(letters);
}

interface SharedFormula {
  readonly row: number;
  readonly column: number;
  readonly formula: string;
}

/** All that stands in the sheet's own part. */
export function readWorksheet(
  name: string,
  text: string,
  limits: SheetLimits,
  context: WorkbookContext,
): Omit<Worksheet, "hasDrawings"> {
  const { xml, lastRow, lastColumn } = cutSheet(text, limits);
  const root = parseXml(xml);
  const rows = new Map<number, { readonly height: number | undefined; readonly cells: Map<number, Element> }>();
  const shared = new Map<string, SharedFormula>();
  for (const row of all(child(root, "sheetData"), "row")) {
    const number = numberOf(row, "r") ?? rows.size + 1;
    const cells = new Map<number, Element>();
    for (const cell of row.children) {
      const column = columnOf(attribute(cell, "r")) ?? cells.size + 1;
      cells.set(column, cell);
      const formula = child(cell, "f");
      const id = attribute(formula, "si");
      if (id !== undefined && formula?.textContent) {
        shared.set(id, { row: number, column, formula: formula.textContent });
      }
    }
    rows.set(number, { height: numberOf(row, "ht"), cells });
  }
  const widths = all(child(root, "cols"), "col").map((column) => ({
    min: numberOf(column, "min") ?? 0,
    max: numberOf(column, "max") ?? 0,
    width: numberOf(column, "width"),
  }));
  const view = all(child(root, "sheetViews"), "sheetView")[0];
  const pane = child(view, "pane");
  const known = new Map<Element, SheetCell>();
  return {
    name,
    rowCount: lastRow,
    columnCount: lastColumn,
    columnWidth: (column) => widths.find(({ min, max }) => column >= min && column <= max)?.width,
    rowHeight: (row) => rows.get(row)?.height,
    cell(row, column) {
      const element = rows.get(row)?.cells.get(column);
      if (!element) return undefined;
      const cell = known.get(element) ?? readCell(element, { row, column }, shared, context);
      known.set(element, cell);
      return cell;
    },
    autoFilter: attribute(child(root, "autoFilter"), "ref"),
    frozenRows: attribute(pane, "state")?.startsWith("frozen") ? Math.floor(numberOf(pane, "ySplit") ?? 0) : 0,
    showGridLines: attribute(view, "showGridLines") !== "0" && attribute(view, "showGridLines") !== "false",
    conditionalFormattings: [...root.children]
      .filter(({ localName }) => localName === "conditionalFormatting")
      .map((formatting) => ({
        ref: attribute(formatting, "sqref") ?? "",
        rules: all(formatting, "cfRule").map((rule) => ({
          type: attribute(rule, "type") ?? "",
          formula: child(rule, "formula")?.textContent ?? undefined,
          priority: numberOf(rule, "priority"),
          stopIfTrue: isOn(rule, "stopIfTrue"),
          format: context.styles.differential[numberOf(rule, "dxfId") ?? -1] ?? {},
        })),
      })),
    merges: all(child(root, "mergeCells"), "mergeCell").flatMap((merge) => attribute(merge, "ref") ?? []),
  };
}

function readCell(
  element: Element,
  at: { readonly row: number; readonly column: number },
  shared: ReadonlyMap<string, SharedFormula>,
  { styles, textOf, isFrom1904 }: WorkbookContext,
): SheetCell {
  const { format = {}, numberFormat } = styles.cells[numberOf(element, "s") ?? 0] ?? {};
  const stored = child(element, "v")?.textContent ?? undefined;
  const own = child(element, "f");
  const origin = shared.get(attribute(own, "si") ?? "");
  const moved = origin && moveFormula(origin.formula, at.row - origin.row, at.column - origin.column);
  const formula = own?.textContent || moved;

  const readValue = (): CellValue => {
    const type = attribute(element, "t");
    if (type === "inlineStr") {
      const runs = all(child(element, "is"), "t").map(({ textContent }) => textContent ?? "");
      return readCellText(runs.join(""));
    }
    if (stored === undefined) return undefined;
    if (type === "s") return textOf(Number(stored));
    if (type === "str") return readCellText(stored);
    if (type === "b") return stored === "1" || stored === "true";
    if (type === "e") return { error: stored };
    if (type === "d") return new Date(stored);
    const number = Number(stored);
    if (stored.trim() === "") return undefined;
    if (Number.isNaN(number)) return stored;
    if (numberFormat === undefined || !isDateFormat(numberFormat)) return number;
    return dateOfSerial(isFrom1904 && !isElapsedFormat(numberFormat) ? number + DAYS_TO_1904 : number) ?? number;
  };
  const value = readValue();
  const text = typeof value === "number" ? formatStored(value, numberFormat) : "";
  return { value, formula, numberFormat, text, format };
}

/** A shared formula stands in one cell; in the others its references have moved along. */
export function moveFormula(formula: string, rows: number, columns: number): string {
  return formula
    .split(/("[^"]*")/)
    .map((piece) =>
      piece.startsWith('"')
        ? piece
        : piece.replace(
            /(?<![\w.$])(\$?)([A-Z]{1,3})(\$?)(\d{1,7})(?![\w(])/g,
            (_, fixedColumn, letters, fixedRow, row) => {
              const column = fixedColumn ? letters : columnLetters(columnNumber(letters) - 1 + columns);
              return `${fixedColumn}${column}${fixedRow}${fixedRow ? row : Number(row) + rows}`;
            },
          ),
    )
    .join("");
}
