import { all, attribute, child, hasMark, isOn, numberOf } from "./xml";

/** The looks that a workbook keeps once and its cells name by number. */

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

/** Formats that workbooks only name by number, as a Chinese spreadsheet program spells them. */
const BUILT_IN_FORMATS: Readonly<Record<number, string>> = {
  1: "0",
  2: "0.00",
  3: "#,##0",
  4: "#,##0.00",
  5: "¥#,##0;¥-#,##0",
  6: "¥#,##0;¥-#,##0",
  7: "¥#,##0.00;¥-#,##0.00",
  8: "¥#,##0.00;¥-#,##0.00",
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
  27: "yyyy年m月",
  28: "m月d日",
  29: "m月d日",
  30: "m-d-yy",
  31: "yyyy年m月d日",
  32: "h时mm分",
  33: "h时mm分ss秒",
  34: "上午/下午h时mm分",
  35: "上午/下午h时mm分ss秒",
  36: "yyyy年m月",
  37: "#,##0;(#,##0)",
  38: "#,##0;(#,##0)",
  39: "#,##0.00;(#,##0.00)",
  40: "#,##0.00;(#,##0.00)",
  41: '#,##0;-#,##0;"-"',
  42: '¥#,##0;¥-#,##0;¥"-"',
  43: '#,##0.00;-#,##0.00;"-"',
  44: '¥#,##0.00;¥-#,##0.00;¥"-"',
  45: "mm:ss",
  46: "[h]:mm:ss",
  47: "mm:ss.0",
  48: "##0.0E+0",
  49: "@",
  50: "yyyy年m月",
  51: "m月d日",
  52: "yyyy年m月",
  53: "m月d日",
  54: "m月d日",
  55: "上午/下午h时mm分",
  56: "上午/下午h时mm分ss秒",
  57: "yyyy年m月",
  58: "m月d日",
};

function readFont(font: Element | undefined): CellFormat["font"] {
  if (!font) return undefined;
  const colour = child(font, "color");
  return {
    // The first colour of a theme is white, unless it is tinted.
    color: attribute(colour, "rgb") ?? (colour?.matches('[theme="0"]:not([tint])') ? "white" : undefined),
    bold: hasMark(font, "b"),
    italic: hasMark(font, "i"),
    underline: hasMark(font, "u"),
    name: attribute(child(font, "name") ?? child(font, "rFont"), "val"),
    size: numberOf(child(font, "sz"), "val"),
  };
}

/** Empty for a colour of the theme. */
function readFill(fill: Element | undefined): string | undefined {
  const pattern = child(fill, "patternFill");
  if (!pattern || attribute(pattern, "patternType") === "none") return undefined;
  // A conditional format keeps its one colour as the background.
  const colour = child(pattern, "fgColor") ?? child(pattern, "bgColor");
  return attribute(colour, "rgb") ?? "";
}

/** White letters stand on dark grounds: without the colour of one, the other couldn't be read. */
function withReadableFont(format: CellFormat): CellFormat {
  const { fill, font } = format;
  if (fill === undefined || !/^(?:white|(?:..)?ffffff)$/i.test(font?.color ?? "")) return format;
  return { ...format, font: { ...font, color: fill && "FFFFFFFF" } };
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

export interface WorkbookStyles {
  /** By the number that a cell bears. */
  readonly cells: readonly { readonly format: CellFormat; readonly numberFormat: string | undefined }[];
  readonly differential: readonly CellFormat[];
}

export function readStyles(styles: Element | undefined): WorkbookStyles {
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
        format: withReadableFont({
          font: fonts[numberOf(xf, "fontId") ?? 0],
          fill: fills[numberOf(xf, "fillId") ?? 0],
          border: borders[numberOf(xf, "borderId") ?? 0],
          alignment: readAlignment(child(xf, "alignment")),
        }),
      };
    }),
    differential: all(child(styles, "dxfs"), "dxf").map((dxf) =>
      withReadableFont({
        font: readFont(child(dxf, "font")),
        fill: readFill(child(dxf, "fill")),
        border: readBorder(child(dxf, "border")),
        alignment: readAlignment(child(dxf, "alignment")),
      }),
    ),
  };
}
