/** The texts that cells share. A workbook may hold a million of them. */

/** The most that a cell can hold. */
const MAX_TEXT_CHARS = 32_767;
const ENTITIES: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

function decodeXmlText(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(\w+));/gi, (whole, hex, decimal, name: string) => {
    if (name !== undefined) return ENTITIES[name] ?? whole;
    const code = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}

/** A text as its cell shows it. Characters that XML can't hold are written as _x000D_. */
export function readCellText(stored: string): string {
  return stored
    .slice(0, MAX_TEXT_CHARS)
    .replace(/_x([0-9a-f]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\r\n?/g, "\n");
}

/** The texts are cut out in one pass over the tags. Each one is read only when a shown cell needs it. */
export function sharedTexts(xml: string): (index: number) => string {
  const items: string[] = [];
  const known = new Map<number, string>();
  let start: number | undefined;
  for (const { 0: tag, 1: end, index } of xml.matchAll(/<(\/?)(?:\w+:)?si\b[^<>]*>/g)) {
    if (end) {
      if (start !== undefined) items.push(xml.slice(start, index));
      start = undefined;
    } else if (tag.endsWith("/>")) items.push("");
    else start = index + tag.length;
  }
  return (index) => {
    const text = known.get(index) ?? readCellText(textOfRuns(items[index] ?? ""));
    known.set(index, text);
    return text;
  };
}

function textOfRuns(item: string): string {
  let text = "";
  let start: number | undefined;
  let isReading = false;
  for (const { 0: tag, 1: end, 2: name, index } of item.matchAll(/<(\/?)(?:\w+:)?(t|rPh)\b[^<>]*>/g)) {
    // How Chinese and Japanese names are read stands beside the text.
    if (name === "rPh") isReading = !end && !tag.endsWith("/>");
    else if (!end) start = tag.endsWith("/>") ? undefined : index + tag.length;
    else if (start !== undefined && !isReading) text += decodeXmlText(item.slice(start, index));
    if (text.length > MAX_TEXT_CHARS) break;
  }
  return text;
}
