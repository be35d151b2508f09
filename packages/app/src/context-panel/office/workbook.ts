import { unzip } from "fflate";
import { isDateFormat } from "./formats";

/** Reads the parts of an XLSX workbook that a preview shows. */

export type CellValue = string | number | boolean | Date | { readonly error: string } | undefined;

interface BorderSide {
  readonly style?: string;
  readonly color?: string;
}

/** Colours are hexadecimal texts, with or without the opacity in front. */
export interface CellFormat {
  readonly font?:
    | {
        readonly color?: string | undefined;
        readonly bold?: boolean;
        readonly italic?: boolean;
        readonly underline?: boolean;
        readonly name?: string | undefined;
        /** In points. */
        readonly size?: number | undefined;
      }
    | undefined;
  readonly fill?: string | undefined;
  readonly alignment?:
    | { readonly horizontal?: string | undefined; readonly vertical?: string | undefined; readonly wrapText?: boolean }
    | undefined;
  readonly border?:
    | {
        readonly top?: BorderSide;
        readonly right?: BorderSide;
        readonly bottom?: BorderSide;
        readonly left?: BorderSide;
      }
    | undefined;
}

export interface SheetCell {
  /** Of a formula its stored result, if the workbook has one. */
  readonly value: CellValue;
  /** Without the equals sign. */
  readonly formula?: string | undefined;
  readonly numberFormat?: string | undefined;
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
}

// XML

function parseXml(text: string): Element {
  const { documentElement } = new DOMParser().parseFromString(text, "application/xml");
  if (documentElement.getElementsByTagName("parsererror").length > 0 || documentElement.tagName === "parsererror") {
    throw new Error("Broken workbook part");
  }
  return documentElement;
}

/** Some programs write names with a prefix. */
function all(parent: Element | undefined, name: string): Element[] {
  return parent ? [...parent.getElementsByTagNameNS("*", name)] : [];
}

function child(parent: Element | undefined, name: string): Element | undefined {
  return parent && [...parent.children].find((element) => element.localName === name);
}

function attribute(element: Element | undefined, name: string): string | undefined {
  return element?.getAttribute(name) ?? undefined;
}

function numberOf(element: Element | undefined, name: string): number | undefined {
  const text = attribute(element, name);
  const value = Number(text);
  return text === undefined || Number.isNaN(value) ? undefined : value;
}

function isOn(element: Element | undefined, name: string): boolean {
  const text = attribute(element, name);
  return text === "1" || text === "true";
}

/** <b/> is on, <b val="0"/> is off. */
function hasMark(parent: Element | undefined, name: string): boolean {
  const mark = child(parent, name);
  const value = attribute(mark, "val");
  return mark !== undefined && value !== "0" && value !== "false" && value !== "none";
}

// Formats

const BUILT_IN_FORMATS: Readonly<Record<number, string>> = {
  1: "0",
  2: "0.00",
  3: "#,##0",
  4: "#,##0.00",
  9: "0%",
  10: "0.00%",
  11: "0.00E+00",
  12: "# ?/?",
  13: "# ??/??",
  14: "yyyy/m/d",
  15: "d-mmm-yy",
  16: "d-mmm",
  17: "mmm-yy",
  18: "h:mm AM/PM",
  19: "h:mm:ss AM/PM",
  20: "h:mm",
  21: "h:mm:ss",
  22: "yyyy/m/d h:mm",
  37: "#,##0;(#,##0)",
  38: "#,##0;[Red](#,##0)",
  39: "#,##0.00;(#,##0.00)",
  40: "#,##0.00;[Red](#,##0.00)",
  45: "mm:ss",
  46: "[h]:mm:ss",
  47: "mm:ss.0",
  48: "##0.0E+0",
  49: "@",
};

function readFont(font: Element | undefined): CellFormat["font"] {
  if (!font) return undefined;
  return {
    color: attribute(child(font, "color"), "rgb"),
    bold: hasMark(font, "b"),
    italic: hasMark(font, "i"),
    underline: hasMark(font, "u"),
    name: attribute(child(font, "name") ?? child(font, "rFont"), "val"),
    size: numberOf(child(font, "sz"), "val"),
  };
}

function readFill(fill: Element | undefined): string | undefined {
  const pattern = child(fill, "patternFill");
  if (!pattern || attribute(pattern, "patternType") === "none") return undefined;
  // A conditional format keeps its one colour as the background.
  const colour = child(pattern, "fgColor") ?? child(pattern, "bgColor");
  return attribute(colour, "rgb");
}

function readBorder(border: Element | undefined): CellFormat["border"] {
  if (!border) return undefined;
  const side = (name: string): BorderSide => {
    const element = child(border, name);
    const style = attribute(element, "style");
    const color = attribute(child(element, "color"), "rgb");
    return { ...(style && { style }), ...(color && { color }) };
  };
  return { top: side("top"), right: side("right"), bottom: side("bottom"), left: side("left") };
}

function readAlignment(alignment: Element | undefined): CellFormat["alignment"] {
  if (!alignment) return undefined;
  return {
    horizontal: attribute(alignment, "horizontal"),
    vertical: attribute(alignment, "vertical"),
    wrapText: isOn(alignment, "wrapText"),
  };
}

interface Formats {
  /** By the number that a cell bears. */
  readonly cells: readonly { readonly format: CellFormat; readonly numberFormat: string | undefined }[];
  readonly differential: readonly CellFormat[];
}

function readFormats(styles: Element | undefined): Formats {
  const custom = new Map(
    all(child(styles, "numFmts"), "numFmt").map((format) => [
      numberOf(format, "numFmtId") ?? -1,
      attribute(format, "formatCode"),
    ]),
  );
  const fonts = all(child(styles, "fonts"), "font").map(readFont);
  const fills = all(child(styles, "fills"), "fill").map(readFill);
  const borders = all(child(styles, "borders"), "border").map(readBorder);
  return {
    cells: all(child(styles, "cellXfs"), "xf").map((xf) => {
      const id = numberOf(xf, "numFmtId") ?? 0;
      return {
        numberFormat: custom.get(id) ?? BUILT_IN_FORMATS[id],
        format: {
          font: fonts[numberOf(xf, "fontId") ?? 0],
          fill: fills[numberOf(xf, "fillId") ?? 0],
          border: borders[numberOf(xf, "borderId") ?? 0],
          alignment: readAlignment(child(xf, "alignment")),
        },
      };
    }),
    differential: all(child(styles, "dxfs"), "dxf").map((dxf) => ({
      font: readFont(child(dxf, "font")),
      fill: readFill(child(dxf, "fill")),
      border: readBorder(child(dxf, "border")),
      alignment: readAlignment(child(dxf, "alignment")),
    })),
  };
}

// Texts

const ENTITIES: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

function decodeXmlText(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(\w+));/gi, (whole, hex, decimal, name: string) => {
    if (name !== undefined) return ENTITIES[name] ?? whole;
    const code = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}

/** The texts that cells share. They are cut out now and read when a shown cell needs one: there may be a million. */
function sharedTexts(xml: string): (index: number) => string {
  const items: string[] = [];
  const pattern = /<(?:\w+:)?si\b(?:\/>|[^>]*>([\s\S]*?)<\/(?:\w+:)?si>)/g;
  for (const [, content = ""] of xml.matchAll(pattern)) items.push(content);
  return (index) => {
    // The reading of Chinese and Japanese names stands beside the text.
    const content = (items[index] ?? "").replace(/<(?:\w+:)?rPh\b[\s\S]*?<\/(?:\w+:)?rPh>/g, "");
    const runs = content.matchAll(/<(?:\w+:)?t\b(?:\/>|[^>]*>([\s\S]*?)<\/(?:\w+:)?t>)/g);
    return [...runs].map(([, text = ""]) => decodeXmlText(text)).join("");
  };
}

// Formulas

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
              const column = fixedColumn ? letters : moveColumn(letters, columns);
              return `${fixedColumn}${column}${fixedRow}${fixedRow ? row : Number(row) + rows}`;
            },
          ),
    )
    .join("");
}

function moveColumn(letters: string, by: number): string {
  let number = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) + by;
  let moved = "";
  while (number > 0) {
    moved = String.fromCharCode(65 + ((number - 1) % 26)) + moved;
    number = Math.floor((number - 1) / 26);
  }
  return moved;
}

// Sheets

interface WorkbookContext {
  readonly formats: Formats;
  readonly textOf: (index: number) => string;
  /** First day of the calendar. */
  readonly epochMs: number;
}

const DAY_MS = 86_400_000;

/** Keeps the rows that may be shown: the document tree of a sheet of a million rows would take the window with it. */
function cutRows(xml: string, maxRows: number): { readonly xml: string; readonly lastRow: number } {
  const starts = /<(?:\w+:)?row\b/g;
  let cut: number | undefined;
  let last = "";
  let count = 0;
  for (const match of xml.matchAll(starts)) {
    count += 1;
    const number = Number(/\sr="(\d+)"/.exec(xml.slice(match.index, match.index + 200))?.[1] ?? count);
    if (number <= maxRows && count <= maxRows) continue;
    cut = match.index;
    break;
  }
  const lastIndex = Math.max(xml.lastIndexOf("<row "), xml.lastIndexOf(":row "));
  if (lastIndex >= 0) last = /\sr="(\d+)"/.exec(xml.slice(lastIndex, lastIndex + 200))?.[1] ?? "";
  const lastRow = Number(last) || count;
  if (cut === undefined) return { xml, lastRow };
  const end = /<\/(?:\w+:)?sheetData>/.exec(xml.slice(xml.lastIndexOf("sheetData>") - 20));
  const endIndex = xml.lastIndexOf(end?.[0] ?? "</sheetData>");
  return { xml: xml.slice(0, cut) + xml.slice(endIndex), lastRow };
}

function readSheet(name: string, text: string, maxRows: number, context: WorkbookContext): Worksheet {
  const { xml, lastRow } = cutRows(text, maxRows);
  const root = parseXml(xml);
  const rows = new Map<number, { readonly height: number | undefined; readonly cells: Map<number, Element> }>();
  let columnCount = 0;
  for (const row of all(child(root, "sheetData"), "row")) {
    const number = numberOf(row, "r") ?? rows.size + 1;
    const cells = new Map<number, Element>();
    for (const cell of row.children) {
      const letters = /^[A-Z]+/.exec(attribute(cell, "r") ?? "")?.[0];
      const column = letters
        ? [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)
        : cells.size + 1;
      cells.set(column, cell);
      columnCount = Math.max(columnCount, column);
    }
    const height = isOn(row, "hidden") ? 0 : numberOf(row, "ht");
    rows.set(number, { height, cells });
  }
  const shared = new Map<string, { readonly row: number; readonly column: number; readonly formula: string }>();
  for (const [row, { cells }] of rows) {
    for (const [column, cell] of cells) {
      const formula = child(cell, "f");
      const id = attribute(formula, "si");
      if (id !== undefined && formula?.textContent) shared.set(id, { row, column, formula: formula.textContent });
    }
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
    rowCount: rows.size === 0 ? 0 : lastRow,
    columnCount,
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
          format: context.formats.differential[numberOf(rule, "dxfId") ?? -1] ?? {},
        })),
      })),
    merges: all(child(root, "mergeCells"), "mergeCell").flatMap((merge) => attribute(merge, "ref") ?? []),
  };
}

function readCell(
  element: Element,
  at: { readonly row: number; readonly column: number },
  shared: ReadonlyMap<string, { readonly row: number; readonly column: number; readonly formula: string }>,
  { formats, textOf, epochMs }: WorkbookContext,
): SheetCell {
  const { format = {}, numberFormat } = formats.cells[numberOf(element, "s") ?? 0] ?? {};
  const stored = child(element, "v")?.textContent ?? undefined;
  const own = child(element, "f");
  const origin = shared.get(attribute(own, "si") ?? "");
  const moved = origin && moveFormula(origin.formula, at.row - origin.row, at.column - origin.column);
  const formula = own?.textContent || moved;

  const readValue = (): CellValue => {
    const type = attribute(element, "t");
    if (type === "inlineStr") {
      return all(child(element, "is"), "t")
        .map(({ textContent }) => textContent ?? "")
        .join("");
    }
    if (stored === undefined) return undefined;
    if (type === "s") return textOf(Number(stored));
    if (type === "str") return stored;
    if (type === "b") return stored === "1" || stored === "true";
    if (type === "e") return { error: stored };
    if (type === "d") return new Date(stored);
    const number = Number(stored);
    if (stored.trim() === "" || Number.isNaN(number)) return stored;
    const isDate = numberFormat !== undefined && isDateFormat(numberFormat);
    return isDate ? new Date(Math.round(epochMs + number * DAY_MS)) : number;
  };
  return { value: readValue(), formula, numberFormat, text: stored ?? "", format };
}

// The archive

const NEEDED_PARTS =
  /^(?:\/?xl\/)(?:workbook\.xml|_rels\/workbook\.xml\.rels|styles\.xml|sharedStrings\.xml|worksheets\/[^/]+\.xml)$/i;

function unpack(bytes: Uint8Array): Promise<ReadonlyMap<string, string>> {
  return new Promise((resolve, reject) => {
    unzip(bytes, { filter: ({ name }) => NEEDED_PARTS.test(name) }, (error, files) => {
      if (error) return reject(error);
      const decoder = new TextDecoder();
      resolve(new Map(Object.entries(files).map(([name, data]) => [name.toLowerCase(), decoder.decode(data)])));
    });
  });
}

/** Of each sheet at most the given number of rows is read. */
export async function readWorkbook(bytes: Uint8Array, maxRows: number): Promise<readonly Worksheet[]> {
  const parts = await unpack(bytes);
  const part = (path: string) => parts.get(path.toLowerCase());
  const workbook = parseXml(part("xl/workbook.xml") ?? "");
  const relations = parseXml(part("xl/_rels/workbook.xml.rels") ?? "");
  const targets = new Map(
    all(relations, "Relationship").map((relation) => [attribute(relation, "Id"), attribute(relation, "Target") ?? ""]),
  );
  const styles = part("xl/styles.xml");
  const context: WorkbookContext = {
    formats: readFormats(styles === undefined ? undefined : parseXml(styles)),
    textOf: sharedTexts(part("xl/sharedStrings.xml") ?? ""),
    epochMs: isOn(child(workbook, "workbookPr"), "date1904") ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, 30),
  };
  return all(child(workbook, "sheets"), "sheet").flatMap((sheet) => {
    const relation = [...sheet.attributes].find(({ localName }) => localName === "id")?.value;
    const target = targets.get(relation) ?? "";
    const text = part(target.startsWith("/") ? target.slice(1) : `xl/${target}`);
    // A sheet may hold only a chart.
    return text === undefined ? [] : readSheet(attribute(sheet, "name") ?? "", text, maxRows, context);
  });
}
