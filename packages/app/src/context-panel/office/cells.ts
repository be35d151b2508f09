import type { CSSProperties } from "react";
import { type CellAddress, type CellRange, parseCellAddress, parseCellRange } from "./addresses";
import { formatDateWithPattern, formatNumberWithPattern, formatText, serialOfDate } from "./formats";
import type { CellFormat } from "./styles";
import type { CellValue, ConditionalFormatting, SheetCell, Worksheet } from "./worksheet";

/** What a cell shows: its text, its look, and the few formulas and rules that a preview works out by itself. */

const MAX_EVALUATION_DEPTH = 6;

// Text

export function cellDisplayText(value: CellValue, numberFormat: unknown, ownText: string): string {
  if (value === undefined) return "";
  if (value instanceof Date) return formatDateWithPattern(value, numberFormat);
  if (typeof value === "boolean") return formatText(value ? "TRUE" : "FALSE", numberFormat);
  if (typeof value === "number") return formatNumberWithPattern(value, numberFormat) ?? (ownText || String(value));
  return typeof value === "string" ? formatText(value, numberFormat) : value.error;
}

// Formulas

type Operator = "<=" | ">=" | "<>" | "=" | "<" | ">";

function isOperator(text: string | undefined): text is Operator {
  return text !== undefined && ["<=", ">=", "<>", "=", "<", ">"].includes(text);
}

function toSerial(value: CellValue): CellValue {
  return value instanceof Date ? serialOfDate(value) : value;
}

export function compareCellValues(leftValue: CellValue, operator: Operator, rightValue: CellValue): boolean {
  const left = toSerial(leftValue);
  const right = toSerial(rightValue);
  if (operator === "=") return left === right;
  if (operator === "<>") return left !== right;
  if (typeof left !== "number" || typeof right !== "number") return false;
  if (operator === "<") return left < right;
  if (operator === "<=") return left <= right;
  return operator === ">" ? left > right : left >= right;
}

/** The day of the reader's own calendar. */
function todaySerial(now: Date): number {
  return serialOfDate(new Date(Date.UTC(now.getFullYear(), now.getMonth(), now.getDate())));
}

const REFERENCE = String.raw`\$?([A-Za-z]+)\$?(\d+)`;
const OPERATOR = "(<=|>=|<>|=|<|>)";
/** =IF(A1="","",IF(B1<TODAY()+7,"late","fine")): a state that depends on the day. */
const DUE_FORMULA = new RegExp(
  `^if\\(${REFERENCE}="","",if\\(${REFERENCE}${OPERATOR}today\\(\\)([+-]\\d+)?,"([^"]*)","([^"]*)"\\)\\)$`,
  "i",
);

function readCell(sheet: Worksheet, address: string): SheetCell | undefined {
  const at = parseCellAddress(address);
  return at && at.row <= sheet.rowCount && at.column <= sheet.columnCount ? sheet.cell(at.row, at.column) : undefined;
}

/** The value of a cell. Workbooks carry the results of their formulas; only one kind is worked out where they don't. */
export function evaluateCellValue(sheet: Worksheet, cell: SheetCell, now: Date, depth = 0): CellValue {
  const formula = cell.formula?.trim();
  if (!formula || cell.value !== undefined) return cell.value;
  if (depth >= MAX_EVALUATION_DEPTH) return undefined;
  const match = DUE_FORMULA.exec(formula.replace(/^=/, "").replace(/\s/g, ""));
  if (!match) return undefined;
  const [, columnA, rowA, columnB, rowB, operator, offset = "0", yes = "", no = ""] = match;
  const a = readCell(sheet, `${columnA}${rowA}`);
  const b = readCell(sheet, `${columnB}${rowB}`);
  if (!a || !b || !isOperator(operator)) return undefined;
  const given = evaluateCellValue(sheet, a, now, depth + 1);
  if (given === undefined || given === "") return "";
  const due = evaluateCellValue(sheet, b, now, depth + 1);
  return compareCellValues(due, operator, todaySerial(now) + Number(offset)) ? yes : no;
}

// Look

/** 8 digits have the opacity in front. Colours of a theme or a palette aren't known here. */
function cssColor(color: string | undefined): string | undefined {
  return color !== undefined && /^(?:[0-9a-f]{2})?[0-9a-f]{6}$/i.test(color) ? `#${color.slice(-6)}` : undefined;
}

const FALLBACK_FONTS = ["Aptos", "Calibri", "Segoe UI", "system-ui", "sans-serif"];

function fontFamily(name: string): string {
  const others = FALLBACK_FONTS.filter((font) => font.toLowerCase() !== name.toLowerCase());
  const quote = (font: string) => (font.includes(" ") ? `"${font}"` : font);
  return [`"${name.replaceAll('"', '\\"')}"`, ...others.map(quote)].join(", ");
}

function borderStyle(side: { readonly style?: string; readonly color?: string } | undefined): string | undefined {
  const style = side?.style;
  if (!style || style === "none") return undefined;
  const color = cssColor(side.color) ?? "var(--worksheet-grid-strong)";
  const isDashed = /dash/i.test(style);
  if (style === "double") return `3px double ${color}`;
  if (style === "thick") return `3px solid ${color}`;
  if (style.startsWith("medium")) return `2px ${isDashed ? "dashed" : "solid"} ${color}`;
  if (style === "dotted" || style === "hair") return `1px dotted ${color}`;
  return `1px ${isDashed ? "dashed" : "solid"} ${color}`;
}

export type CellStyle = Pick<
  CSSProperties,
  | "color"
  | "backgroundColor"
  | "fontWeight"
  | "fontStyle"
  | "textDecoration"
  | "fontFamily"
  | "fontSize"
  | "textAlign"
  | "verticalAlign"
  | "whiteSpace"
  | "borderTop"
  | "borderRight"
  | "borderBottom"
  | "borderLeft"
>;

/** Of a cell without an alignment of its own, numbers and dates end at the right. */
export function cellStyleFromFormat(format: CellFormat, value?: CellValue): CellStyle | undefined {
  const { font, fill, alignment, border } = format;
  const { horizontal = "general", vertical, wrapText } = alignment ?? {};
  const isNumeric = typeof value === "number" || value instanceof Date;
  const side = horizontal === "general" && isNumeric ? "right" : horizontal;
  const style: CellStyle = {
    color: cssColor(font?.color),
    fontWeight: font?.bold ? 700 : undefined,
    fontStyle: font?.italic ? "italic" : undefined,
    textDecoration: font?.underline ? "underline" : undefined,
    fontFamily: font?.name ? fontFamily(font.name) : undefined,
    fontSize: font?.size ? `${Math.min(54, Math.max(10, Math.round((font.size * 400) / 3) / 100))}px` : undefined,
    backgroundColor: cssColor(fill),
    textAlign: side === "left" || side === "center" || side === "right" ? side : undefined,
    verticalAlign:
      vertical === "center" ? "middle" : vertical === "top" || vertical === "bottom" ? vertical : undefined,
    whiteSpace: wrapText ? "pre-wrap" : undefined,
    borderTop: borderStyle(border?.top),
    borderRight: borderStyle(border?.right),
    borderBottom: borderStyle(border?.bottom),
    borderLeft: borderStyle(border?.left),
  };
  const known = Object.entries(style).filter(([, value]) => value !== undefined);
  return known.length > 0 ? Object.fromEntries(known) : undefined;
}

// Conditional formatting

const MAX_FORMATTINGS = 256;
const MAX_RULES_READ = 512;
const MAX_RULES_KEPT = 128;
const MAX_RULE_AREA = 300_000;
const MAX_RULE_FORMULA_CHARS = 512;

interface Comparison {
  readonly cell: CellAddress;
  readonly hasFixedColumn: boolean;
  readonly hasFixedRow: boolean;
  readonly operator: Operator;
  readonly constant: string | number | boolean;
}

export interface KeptRule {
  readonly range: CellRange;
  readonly comparison: Comparison;
  readonly format: CellFormat;
  readonly stopIfTrue: boolean;
  readonly priority: number;
}

const COMPARISON = new RegExp(
  `^(\\$?)([A-Za-z]+)(\\$?)(\\d+)${OPERATOR}(?:"([^"]*)"|(-?\\d+(?:\\.\\d+)?)|(true|false))$`,
  "i",
);

function readComparison(formula: string | undefined): Comparison | undefined {
  if (formula === undefined || formula.length > MAX_RULE_FORMULA_CHARS) return undefined;
  const match = COMPARISON.exec(formula.trim().replace(/^=/, "").replace(/\s/g, ""));
  if (!match) return undefined;
  const [, fixedColumn, letters, fixedRow, digits, operator, text, number, truth] = match;
  const cell = parseCellAddress(`${letters}${digits}`);
  if (!cell || !isOperator(operator)) return undefined;
  const constant = text ?? (number === undefined ? truth?.toLowerCase() === "true" : Number(number));
  return { cell, hasFixedColumn: fixedColumn === "$", hasFixedRow: fixedRow === "$", operator, constant };
}

function clipRange(formatting: ConditionalFormatting, rows: number, columns: number): CellRange | undefined {
  const range = parseCellRange(formatting.ref);
  if (!range || range.start.row > rows || range.start.column > columns) return undefined;
  const { row, column } = range.end;
  return { start: range.start, end: { row: Math.min(row, rows), column: Math.min(column, columns) } };
}

function areaOf({ start, end }: CellRange): number {
  return (end.row - start.row + 1) * (end.column - start.column + 1);
}

/** The rules that can apply to the shown area, first the strongest. However many a workbook has, the work is bounded. */
export function collectConditionalRules(sheet: Worksheet, rows: number, columns: number): readonly KeptRule[] {
  if (rows === 0 || columns === 0) return [];
  const usable: KeptRule[] = [];
  let read = 0;
  for (const formatting of sheet.conditionalFormattings.slice(0, MAX_FORMATTINGS)) {
    const range = clipRange(formatting, rows, columns);
    for (const rule of range ? formatting.rules : []) {
      if (read === MAX_RULES_READ) break;
      read += 1;
      const comparison = rule.type === "expression" ? readComparison(rule.formula) : undefined;
      if (!range || !comparison) continue;
      const { priority = Number.NaN, format, stopIfTrue } = rule;
      const rank = Number.isFinite(priority) && priority >= 0 ? priority : Number.MAX_SAFE_INTEGER;
      usable.push({ range, comparison, format, stopIfTrue, priority: rank });
    }
  }
  const kept: KeptRule[] = [];
  let area = 0;
  for (const rule of usable.sort((a, b) => a.priority - b.priority)) {
    if (kept.length === MAX_RULES_KEPT) break;
    if (area + areaOf(rule.range) > MAX_RULE_AREA) continue;
    area += areaOf(rule.range);
    kept.push(rule);
  }
  return kept;
}

export interface ConditionalContext {
  readonly sheet: Worksheet;
  readonly rules: readonly KeptRule[];
  readonly rows: number;
  readonly columns: number;
  readonly now: Date;
}

export function conditionalCellStyle(context: ConditionalContext, { row, column }: CellAddress): CellStyle | undefined {
  const { sheet, rules, rows, columns, now } = context;
  const applies = ({ range, comparison }: KeptRule): boolean => {
    const { start, end } = range;
    if (row < start.row || row > end.row || column < start.column || column > end.column) return false;
    const { cell, hasFixedRow, hasFixedColumn, operator, constant } = comparison;
    // A relative reference moves with the cell, as seen from the corner of the range.
    const at = {
      row: hasFixedRow ? cell.row : cell.row + row - start.row,
      column: hasFixedColumn ? cell.column : cell.column + column - start.column,
    };
    if (at.row < 1 || at.column < 1 || at.row > rows || at.column > columns) return false;
    const compared = sheet.cell(at.row, at.column);
    return compared !== undefined && compareCellValues(evaluateCellValue(sheet, compared, now), operator, constant);
  };
  let style: CellStyle = {};
  for (const rule of rules) {
    if (!applies(rule)) continue;
    style = { ...cellStyleFromFormat(rule.format), ...style };
    if (rule.stopIfTrue) break;
  }
  return Object.keys(style).length > 0 ? style : undefined;
}
