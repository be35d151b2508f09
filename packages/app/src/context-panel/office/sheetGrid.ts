import { type CellRange, parseCellRange } from "./addresses";
import {
  type CellStyle,
  cellDisplayText,
  cellStyleFromFormat,
  collectConditionalRules,
  conditionalCellStyle,
  evaluateCellValue,
} from "./cells";
import type { Worksheet } from "./worksheet";

export const XLSX_PREVIEW_LIMITS = { rows: 500, columns: 60 } as const;

export interface GridCell {
  readonly text: string;
  readonly formula?: string | undefined;
  readonly style?: CellStyle | undefined;
  /** In the header of the sheet's filter. */
  readonly filter?: true;
  readonly rowSpan?: number;
  readonly colSpan?: number;
  /** Below a merged cell: not drawn. */
  readonly covered?: true;
  /** Where that merged cell stands. */
  readonly corner?: GridPlace;
}

/** From 0. */
export interface GridPlace {
  readonly row: number;
  readonly column: number;
}

/** A sheet as it is drawn: plain texts, sizes in pixels. */
export interface SheetGrid {
  readonly name: string;
  readonly rows: readonly (readonly GridCell[])[];
  readonly totalRows: number;
  readonly totalCols: number;
  readonly columnWidths: readonly number[];
  readonly rowHeights: readonly number[];
  readonly frozenRows: number;
  readonly showGridLines: boolean;
  /** Some formulas were never calculated: programs that only write workbooks leave that to the next one that opens them. */
  readonly lacksResults: boolean;
  /** Charts and pictures aren't drawn. */
  readonly hasDrawings: boolean;
}

const within = (value: number, min: number, max: number) => Math.min(max, Math.max(min, Math.round(value)));

function columnWidthPx(width: number | undefined): number {
  return width === undefined ? 96 : within(width * 7.2, 42, 360);
}

function rowHeightPx(height: number | undefined): number {
  return height === undefined ? 28 : within(height * 1.34, 22, 180);
}

function numbers(count: number): number[] {
  return Array.from({ length: count }, (_, index) => index + 1);
}

export function extractSheetGrid(sheet: Worksheet, now = new Date()): SheetGrid {
  const rows = Math.min(sheet.rowCount, XLSX_PREVIEW_LIMITS.rows);
  const columns = Math.min(Math.max(1, sheet.columnCount), XLSX_PREVIEW_LIMITS.columns);
  const filter = sheet.autoFilter === undefined ? undefined : parseCellRange(sheet.autoFilter);
  const conditions = { sheet, rules: collectConditionalRules(sheet, rows, columns), rows, columns, now };
  const isFilterHead = (row: number, column: number) =>
    filter !== undefined && row === filter.start.row && column >= filter.start.column && column <= filter.end.column;

  let lacksResults = false;
  const cells = numbers(rows).map((row) =>
    numbers(columns).map((column): GridCell => {
      const cell = sheet.cell(row, column);
      const conditional = conditions.rules.length > 0 ? conditionalCellStyle(conditions, { row, column }) : undefined;
      const value = cell && evaluateCellValue(sheet, cell, now);
      if (cell?.formula && value === undefined) lacksResults = true;
      // A number with the format of texts is aligned as a text.
      const own = cell && cellStyleFromFormat(cell.format, cell.numberFormat === "@" ? undefined : value);
      const style = own || conditional ? { ...own, ...conditional } : undefined;
      const text = cell ? cellDisplayText(value, cell.numberFormat, cell.text) : "";
      return {
        text,
        ...(cell?.formula && { formula: cell.formula }),
        ...(style && { style }),
        ...(isFilterHead(row, column) && { filter: true }),
      };
    }),
  );
  for (const merge of sheet.merges) {
    const range = parseCellRange(merge);
    if (range && range.start.row <= rows && range.start.column <= columns) applyMerge(cells, range, rows, columns);
  }
  return {
    name: sheet.name,
    rows: cells,
    totalRows: sheet.rowCount,
    totalCols: sheet.columnCount,
    columnWidths: numbers(columns).map((column) => columnWidthPx(sheet.columnWidth(column))),
    rowHeights: numbers(rows).map((row) => rowHeightPx(sheet.rowHeight(row))),
    frozenRows: within(Math.floor(sheet.frozenRows), 0, rows),
    showGridLines: sheet.showGridLines,
    lacksResults,
    hasDrawings: sheet.hasDrawings,
  };
}

function applyMerge(cells: GridCell[][], { start, end }: CellRange, rows: number, columns: number): void {
  const lastRow = Math.min(end.row, rows);
  const lastColumn = Math.min(end.column, columns);
  for (let row = start.row; row <= lastRow; row += 1) {
    for (let column = start.column; column <= lastColumn; column += 1) {
      const line = cells[row - 1];
      const cell = line?.[column - 1];
      if (!line || !cell) continue;
      const isCorner = row === start.row && column === start.column;
      line[column - 1] = isCorner
        ? { ...cell, rowSpan: lastRow - start.row + 1, colSpan: lastColumn - start.column + 1 }
        : { ...cell, covered: true, corner: { row: start.row - 1, column: start.column - 1 } };
    }
  }
}

/** Where the cell stands that is drawn at this place. */
export function drawnPlace(rows: SheetGrid["rows"], place: GridPlace): GridPlace {
  return rows[place.row]?.[place.column]?.corner ?? place;
}

const STEPS: Readonly<Record<string, GridPlace>> = {
  ArrowUp: { row: -1, column: 0 },
  ArrowDown: { row: 1, column: 0 },
  ArrowLeft: { row: 0, column: -1 },
  ArrowRight: { row: 0, column: 1 },
};

/**
 * Where an arrow key leads, at the sheet's edge nowhere. It is a place inside a merged cell, not that cell's own: beyond
 * it the way goes on in the same row or column.
 */
export function placeBeside(rows: SheetGrid["rows"], from: GridPlace, key: string): GridPlace | undefined {
  const step = STEPS[key];
  if (!step) return undefined;
  const { row, column } = drawnPlace(rows, from);
  let next = from;
  let drawn: GridPlace;
  do {
    next = { row: next.row + step.row, column: next.column + step.column };
    drawn = drawnPlace(rows, next);
  } while (drawn.row === row && drawn.column === column);
  return rows[next.row]?.[next.column] ? next : from;
}
