/** Where a cell stands in its sheet. */

const MAX_ROWS = 1_048_576;
const MAX_COLUMNS = 16_384;
const MAX_ADDRESS_CHARS = 16;

/** From 1. */
export interface CellAddress {
  readonly row: number;
  readonly column: number;
}

export interface CellRange {
  readonly start: CellAddress;
  readonly end: CellAddress;
}

export function parseCellAddress(text: string): CellAddress | undefined {
  if (text.length > MAX_ADDRESS_CHARS) return undefined;
  const [, letters, digits] = /^([A-Za-z]{1,3})(\d+)$/.exec(text) ?? [];
  if (letters === undefined) return undefined;
  const column = columnNumber(letters);
  const row = Number(digits);
  return row >= 1 && row <= MAX_ROWS && column <= MAX_COLUMNS ? { row, column } : undefined;
}

/** One range or one cell; its corners in order. */
export function parseCellRange(text: string): CellRange | undefined {
  const [first = "", second = first, ...more] = text.trim().replaceAll("$", "").split(":");
  const a = parseCellAddress(first);
  const b = parseCellAddress(second);
  if (!a || !b || more.length > 0) return undefined;
  return {
    start: { row: Math.min(a.row, b.row), column: Math.min(a.column, b.column) },
    end: { row: Math.max(a.row, b.row), column: Math.max(a.column, b.column) },
  };
}

/** A is 1, AA is 27. */
export function columnNumber(letters: string): number {
  return [...letters.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
}

/** 0 is A, 26 is AA. */
export function columnLetters(index: number): string {
  const rest = Math.floor(index / 26);
  return (rest > 0 ? columnLetters(rest - 1) : "") + String.fromCharCode(65 + (index % 26));
}
