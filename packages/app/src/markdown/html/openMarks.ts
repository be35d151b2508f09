import { closesFence, type Fence, openingFence } from "../sections/lines";

/**
 * Markdown that isn't complete yet looks like text: an address in its brackets, half a tag, half a rule. Drawn, it would
 * make the answer jump when the rest arrives. So the end of a growing text waits, and a link shows its words alone.
 */

/** Half a closing fence, table rule, heading or task; "* **" is a rule until the item has words, and "4" a text. */
const MARKS_ALONE = /^(?=.)(?:[ \t>]*\d{1,9}[.)]?)?[-=|:`~*_+#> \t]*(?:\[[ x]?\]?[ \t]*)?$/i;
/** A definition, or what may become one. Notes, `[^1]`, are text. */
const OPEN_DEFINITION = /^ {0,3}\[(?!\^)[^\]]*(?:\]$|\]:|$)/;
const OPEN_TAG =
  /^<(?:\/?[a-z][\w-]*(?:\s+[\w:@.-]+\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>=]+))*\s*(?:[\w:@.-]+\s*(?:=\s*(?:"[^"]*|'[^']*)?)?)?\/?|[a-z][a-z+.-]{1,31}:[^\s<>]*|!-?|!--(?:(?!-->)[\s\S])*|\/?)$/i;
/** Longer paragraphs are looked through from here on. */
const MAX_OPEN_CHARS = 4096;

export function withoutOpenMarks(text: string): string {
  const shown = withoutMarksAlone(withoutOpenLine(withoutMarksAlone(text)));
  const start = startOfTableHead(shown);
  return start === undefined || isInFence(text) ? shown : shown.slice(0, start);
}

/** Only the line below a table's first one makes it a table. */
function startOfTableHead(text: string): number | undefined {
  const start = text.lastIndexOf("\n", text.length - 2) + 1;
  const above = text.slice(text.lastIndexOf("\n", start - 2) + 1, start);
  return isRow(text.slice(start)) && !isRow(above) ? start : undefined;
}

const isRow = (line: string) => /^[ \t]*\|/.test(line);

function withoutMarksAlone(text: string): string {
  const start = text.lastIndexOf("\n") + 1;
  return MARKS_ALONE.test(text.slice(start)) ? text.slice(0, start) : text;
}

function withoutOpenLine(text: string): string {
  const gap = text.lastIndexOf("\n\n");
  const start = Math.max(gap === -1 ? 0 : gap + 2, text.length - MAX_OPEN_CHARS);
  const paragraph = text.slice(start);
  if (!/[[<!]/.test(paragraph) || isIndentedCode(text, paragraph) || isInFence(text)) return text;
  const lineStart = Math.max(start, text.lastIndexOf("\n") + 1);
  const isDefinition = OPEN_DEFINITION.test(text.slice(lineStart)) && isAfterDefinitions(text.slice(start, lineStart));
  return isDefinition ? text.slice(0, lineStart) : text.slice(0, start) + withoutOpenLinks(paragraph);
}

/** True for indented code, but not for the text of a list. */
function isIndentedCode(text: string, paragraph: string): boolean {
  return /^(?:\t| {4})/.test(paragraph) && !/^ {0,3}(?:[-+*]|\d+[.)])\s/m.test(text);
}

/** In a list a fence is indented as far as the item's text, and may stand right behind its mark. */
const FENCE_LINE = /^([ \t]*(?:(?:[-+*]|\d+[.)])[ \t]+)*)((?:`{3}|~{3}).*)$/gm;

function isInFence(text: string): boolean {
  let fence: Fence | undefined;
  let maxIndent = 0;
  for (const [, indent = "", marks = ""] of text.matchAll(FENCE_LINE)) {
    if (!fence) {
      fence = openingFence(marks);
      maxIndent = indent.length + 3;
    } else if (indent.length <= maxIndent && closesFence(marks, fence)) fence = undefined;
  }
  return fence !== undefined;
}

/** Text above it would make the line a part of its paragraph. */
function isAfterDefinitions(above: string): boolean {
  return above.split("\n").every((line) => line.trim() === "" || /^ {0,3}\[[^\]]+\]:/.test(line));
}

function withoutOpenLinks(text: string): string {
  /** Positions of brackets that aren't closed yet. */
  const open: number[] = [];
  const sign = /\\[\s\S]|`+|!?\[(?!\^)|\]|<|!$/g;
  let end = text.length;
  for (let match = sign.exec(text); match; match = sign.exec(text)) {
    const [mark] = match;
    const at = match.index;
    if (mark.startsWith("`")) {
      const close = text.slice(sign.lastIndex).search(new RegExp(`(?<!\`)${mark}(?!\`)`));
      if (close === -1) break;
      sign.lastIndex += close + mark.length;
    } else if (mark === "<") {
      const tag = text.slice(at);
      if (OPEN_TAG.test(tag)) {
        end = at;
        break;
      }
      sign.lastIndex = at + (/^<[^<>]*>/.exec(tag)?.[0].length ?? 1);
    } else if (mark === "!") {
      if (/(?:^|[\s[(])$/.test(text.slice(0, at))) end = at;
    } else if (mark === "[" || mark === "![") {
      if (mark === "![" || !/\w$/.test(text.slice(Math.max(0, at - 1), at))) open.push(at);
    } else if (mark === "]" && open.length > 0) {
      const address = endOfAddress(text, at + 1);
      if (address === undefined) {
        end = at;
        break;
      }
      open.pop();
      sign.lastIndex = address;
    }
  }
  const image = open.find((at) => text[at] === "!");
  if (image !== undefined) end = Math.min(end, image);
  let shown = "";
  let copied = 0;
  for (const at of open.filter((each) => each < end)) {
    shown += text.slice(copied, at);
    copied = at + 1;
  }
  return shown + text.slice(copied, end);
}

/** Behind the address or label that follows a closing bracket; nothing while that isn't complete. */
function endOfAddress(text: string, start: number): number | undefined {
  const opening = text[start];
  if (opening === undefined) return undefined;
  if (opening !== "(" && opening !== "[") return start;
  let depth = 0;
  for (let at = start; at < text.length; at += 1) {
    const character = text[at];
    if (character === "\\") at += 1;
    else if (character === opening) depth += 1;
    else if (character === (opening === "(" ? ")" : "]")) {
      depth -= 1;
      if (depth === 0) return at + 1;
    }
  }
  return undefined;
}
