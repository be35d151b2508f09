import { expect, test } from "vitest";
import { columnLetters, parseCellAddress, parseCellRange } from "./addresses";
import {
  cellDisplayText,
  cellStyleFromFormat,
  collectConditionalRules,
  compareCellValues,
  conditionalCellStyle,
  evaluateCellValue,
} from "./cells";
import { formatDateWithPattern, formatNumberWithPattern } from "./formats";
import { type CellValue, type ConditionalFormatting, moveFormula, type SheetCell, type Worksheet } from "./worksheet";

test.each([
  [1234.5, "#,##0.00", "1,234.50"],
  [0.256, "0%", "26%"],
  [-1.5, "0.00;(0.00)", "(1.50)"],
  [-1.5, "0.0", "-1.5"],
  [0, '0;-0;"none"', "none"],
  [1234.5, "[$€-407]#,##0.00", "€1,234.50"],
  [7, '0 "days"', "7 days"],
  [7, "0_);(0)", "7"],
  [2000.3333, "#,##0.00_ ;\\-#,##0.00\\ ", "2,000.33"],
  [-1.5, "#,##0.00_ ;\\-#,##0.00\\ ", "-1.50"],
  [1, "0.00E+00", undefined],
  [1.5, "# ?/?", undefined],
  [45_000, "yyyy-mm-dd", undefined],
  [1, "General", undefined],
])("%d under %s reads %s", (value, code, text) => expect(formatNumberWithPattern(value, code)).toBe(text));

const date = new Date(Date.UTC(2024, 2, 5, 9, 7, 2));
test.each([
  ["yyyy/m/d h:mm", "2024/3/5 9:07"],
  ["mmm d, yyyy", "Mar 5, 2024"],
  ["h:mm am/pm", "9:07 AM"],
  ["dddd, mmmm", "Tuesday, March"],
  ["hh:mm:ss", "09:07:02"],
  ['yy"年"m"月"', "24年3月"],
  ["m/d aaaa", "3/5 星期二"],
  ["[$-F800]dddd\\,\\ mmmm\\ dd\\,\\ yyyy", "2024年3月5日"],
  ["[$-F400]h:mm:ss\\ AM/PM", "9:07:02"],
  [undefined, "2024-03-05"],
])("a date under %s reads %s", (code, text) => expect(formatDateWithPattern(date, code)).toBe(text));

test("addresses count letters in base 26 and stay inside a sheet", () => {
  expect([0, 25, 26, 27, 701, 702].map(columnLetters)).toEqual(["A", "Z", "AA", "AB", "ZZ", "AAA"]);
  expect(parseCellAddress("aa10")).toEqual({ column: 27, row: 10 });
  for (const text of ["A0", "XFE1", "A1048577", "AAAA1", "1A", ""]) expect(parseCellAddress(text)).toBeUndefined();
  expect(parseCellRange("$D$7:B2")).toEqual({ start: { row: 2, column: 2 }, end: { row: 7, column: 4 } });
});

const cell = (value: CellValue, formula?: string): SheetCell => ({ value, formula, text: "", format: {} });
/** A sheet of these cells by address. */
const sheetOf = (
  cells: Record<string, SheetCell>,
  conditionalFormattings: ConditionalFormatting[] = [],
): Worksheet => ({
  name: "",
  rowCount: 100,
  columnCount: 20,
  columnWidth: () => undefined,
  rowHeight: () => undefined,
  cell: (row, column) => cells[columnLetters(column - 1) + row],
  autoFilter: undefined,
  frozenRows: 0,
  showGridLines: true,
  hasDrawings: false,
  conditionalFormattings,
  merges: [],
});

const now = new Date(2024, 2, 10, 23, 30);
test("a state that depends on the day is worked out where the workbook has no result", () => {
  const formula = 'IF($A1="", "", IF(B1 < TODAY()+2, "due soon", "fine"))';
  const due = (a: CellValue, b: CellValue, own = cell(undefined, formula)) =>
    evaluateCellValue(sheetOf({ A1: cell(a), B1: cell(b) }), own, now);
  expect(due("x", new Date(Date.UTC(2024, 2, 11)))).toBe("duesoon");
  expect(due("x", new Date(Date.UTC(2024, 2, 12)))).toBe("fine");
  expect(due("", 1)).toBe("");
  expect(due("x", 1, cell("stored", formula))).toBe("stored");
  expect(due("x", 1, cell(undefined, "SUM(A1:B1)"))).toBeUndefined();
  const circle = cell(undefined, 'IF(A1="","",IF(A1<TODAY(),"a","b"))');
  expect(() => evaluateCellValue(sheetOf({ A1: circle }), circle, now)).not.toThrow();
});

test("kinds of values are never mixed", () => {
  expect(compareCellValues(5, "=", "5")).toBe(false);
  expect(compareCellValues(5, "<>", "5")).toBe(true);
  expect(compareCellValues(5, "<", "6")).toBe(false);
  expect(cellDisplayText({ error: "#DIV/0!" }, undefined, "")).toBe("#DIV/0!");
  expect([undefined, ";;;"].map((format) => cellDisplayText(true, format, ""))).toEqual(["TRUE", ""]);
  expect(cellDisplayText(1.5, "# ?/?", "1.5")).toBe("1.5");
});

const rule = (formula: string, fill: string, priority = 1, stopIfTrue = false) => ({
  type: "expression",
  formula,
  priority,
  stopIfTrue,
  format: { fill, font: { bold: fill === "FF0000" } },
});
test("rules colour cells by their own row, the strongest first", () => {
  const sheet = sheetOf({ A1: cell(50), A3: cell(200) }, [
    { ref: "A1:B10", rules: [rule("$A1>100", "00FF00", 2), rule("$A1>100", "FF0000", 1)] },
    { ref: "A1:A10", rules: [rule("$A$3>100", "0000FF", 3)] },
    { ref: "A200:A300", rules: [rule("A200>0", "0000FF")] },
  ]);
  const rules = collectConditionalRules(sheet, 100, 20);
  const at = (row: number, column: number) =>
    conditionalCellStyle({ sheet, rules, rows: 100, columns: 20, now }, { row, column });
  expect(rules).toHaveLength(3);
  expect(at(3, 2)).toEqual({ backgroundColor: "#FF0000", fontWeight: 700 });
  expect(at(1, 1)).toEqual({ backgroundColor: "#0000FF" });
  expect(at(1, 2)).toBeUndefined();
});

test("a hostile workbook can't ask for endless rules", () => {
  const many = (ref: string, length: number) =>
    Array.from({ length }, () => ({ ref, rules: [rule("A1>1", "00FF00")] }));
  expect(collectConditionalRules(sheetOf({}, many("A1:A2", 300)), 100, 20)).toHaveLength(128);
  expect(collectConditionalRules(sheetOf({}, many("A1:BH500", 200)), 500, 60)).toHaveLength(10);
  const long = [{ ref: "A1", rules: [rule(`A1="${"x".repeat(600)}"`, "00FF00")] }];
  expect(collectConditionalRules(sheetOf({}, long), 100, 20)).toEqual([]);
});

test("fonts and borders become styles; colours of a theme are unknown", () => {
  expect(cellStyleFromFormat({ font: { name: "Calibri", size: 11 } })).toEqual({
    fontFamily: '"Calibri", Aptos, "Segoe UI", system-ui, sans-serif',
    fontSize: "14.67px",
  });
  expect(
    cellStyleFromFormat({ border: { top: { style: "mediumDashDot" }, left: { style: "thin", color: "FF112233" } } }),
  ).toEqual({ borderTop: "2px dashed var(--worksheet-grid-strong)", borderLeft: "1px solid #112233" });
  expect(cellStyleFromFormat({ fill: undefined, font: {} })).toBeUndefined();
});

test.each([
  [5, undefined, "right"],
  [date, "general", "right"],
  [5, "left", "left"],
  [5, "fill", undefined],
  ["5", undefined, undefined],
  [true, undefined, undefined],
])("%s, aligned %s, stands %s", (value, horizontal, side) => {
  expect(cellStyleFromFormat({ alignment: { horizontal } }, value)?.textAlign).toBe(side);
});

test("a shared formula moves its references, not its texts", () => {
  expect(moveFormula('IF(A$1="A1",LOG10(B2),$C3)', 2, 1)).toBe('IF(B$1="A1",LOG10(C4),$C5)');
});
