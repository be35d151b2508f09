import type { Links, Token } from "marked";
import { BARE_OPENING_LINE, childTokens, displayOpenings, isDisplayBody, matchBareDisplayBlock } from "./displayMath";
import { createRawTextStack, htmlPieces, type RawTextStack, scanHtmlTag } from "./htmlTags";
import { createMarkdownInstance, escapeHtmlMarkup, lexWithDefinitions } from "./lexing";
import { collectReferenceDefinitions, createMathExtension, DISPLAY_MATH, INLINE_MATH } from "./mathExtension";
import { findInlineMath } from "./mathSpans";
import { overlapsProtected, protectedRanges } from "./protectedRanges";

/** What the renderer asks about formulas in a text, before and without typesetting them. */

export interface MathSegment {
  readonly kind: "text" | "display-math";
  readonly text: string;
  /** The whole text's reference definitions, once it is in pieces. */
  readonly links?: Links;
}

/** Takes display formulas between lone brackets out of the text. */
export function splitBareDisplayMathBlocks(text: string): MathSegment[] {
  if (!BARE_OPENING_LINE.test(text)) return [{ kind: "text", text }];
  const links = collectReferenceDefinitions(text);
  let ranges: ReturnType<typeof protectedRanges> | undefined;
  const segments: MathSegment[] = [];
  let position = 0;
  for (const start of displayOpenings(text)) {
    // In a list the lexer finds them. Taken out, they would end it.
    if (start < position || text[start] === " ") continue;
    const block = matchBareDisplayBlock(text.slice(start));
    if (!block) continue;
    ranges ??= protectedRanges(text, true, links);
    const end = start + block.raw.length;
    if (overlapsProtected(ranges, start, end)) continue;
    if (start > position) segments.push({ kind: "text", text: text.slice(position, start), links });
    segments.push({ kind: "display-math", text: block.text });
    position = end;
  }
  if (segments.length === 0) return [{ kind: "text", text }];
  if (position < text.length) segments.push({ kind: "text", text: text.slice(position), links });
  return segments;
}

const mathLexer = createMarkdownInstance().use(createMathExtension());

export function segmentsContainMath(segments: readonly MathSegment[]): boolean {
  return segments.some(({ kind, text, links }) => {
    if (kind === "display-math") return true;
    if (!/[$\\]/.test(text)) return false;
    const stack = createRawTextStack();
    return lexWithDefinitions(mathLexer, text, links).some((token) => holdsMath(token, stack));
  });
}

function holdsMath(token: Token, stack: RawTextStack): boolean {
  switch (token.type) {
    case INLINE_MATH:
    case DISPLAY_MATH:
      return !stack.isOpen();
    case "image":
    case "code":
    case "codespan":
      return false;
    case "html":
      return htmlHoldsMath(token.raw, stack);
    default:
      return childTokens(token).some((child) => holdsMath(child, stack));
  }
}

function htmlHoldsMath(html: string, stack: RawTextStack): boolean {
  if (!scanHtmlTag(html, 0)) return false;
  let isFound = false;
  // All of it is read, since its tags count for what follows.
  for (const { kind, text } of htmlPieces(html, stack)) {
    if (kind === "text" && !stack.isOpen() && findInlineMath(text)) isFound = true;
  }
  return isFound;
}

export function hasMathFormula(text: string): boolean {
  return segmentsContainMath(splitBareDisplayMathBlocks(text));
}

/** What stands for a display formula until the typesetter is there. */
export function fallbackDisplayMathHtml(text: string): string {
  return `<div>${escapeHtmlMarkup(`[\n${text}\n]`).replace(/\r?\n/g, "<br>")}</div>\n`;
}

// Display formulas inside quotes

interface SourceLine {
  readonly text: string;
  readonly ending: string;
}

interface QuoteLine {
  readonly depth: number;
  readonly prefix: string;
  readonly content: string;
}

const QUOTE = /^([ \t]{0,3}(?:>[ \t]?)+)(.*)$/s;
/** An indented one may belong to a list, where the lexer finds it. */
const OPENING_CONTENT = /^(\\{0,2})\[[ \t]*$/;
const CLOSING_CONTENT = /^ {0,3}(\\{0,2})\][ \t]*$/;

function readQuoteLine(line: string): QuoteLine | undefined {
  const match = QUOTE.exec(line);
  if (!match) return undefined;
  const [, prefix = "", content = ""] = match;
  return { prefix, content, depth: prefix.split(">").length - 1 };
}

interface QuoteFence {
  readonly depth: number;
  readonly run: string;
}

/** Rewrites display formulas between lone brackets inside quotes as `$$` blocks, which the lexer finds there. */
export function normalizeBlockquoteDisplayMath(text: string): string {
  if (!/^[ \t]{0,3}>/m.test(text) || !/\\{0,2}\[[ \t]*$/m.test(text)) return text;
  const lines: SourceLine[] = [...text.matchAll(/([^\r\n]*)(\r\n|\r|\n|$)/g)]
    .filter(([whole]) => whole !== "")
    .map(([, line = "", ending = ""]) => ({ text: line, ending }));
  const output: SourceLine[] = [];
  /** Where a search for a closing line gave up, by depth and backslashes. */
  const failedUntil = new Map<string, number>();
  let fences: QuoteFence[] = [];

  for (let index = 0; index < lines.length; index += 1) {
    const line = lines[index];
    if (!line) break;
    const quote = readQuoteLine(line.text);
    if (!quote) {
      fences = [];
      output.push(line);
      continue;
    }
    fences = fences.filter(({ depth }) => depth <= quote.depth);
    const open = fences.at(-1);
    if (open) {
      const run = /^ {0,3}(`{3,}|~{3,})[ \t]*$/.exec(quote.content)?.[1];
      if (open.depth === quote.depth && run?.startsWith(open.run)) fences.pop();
      output.push(line);
      continue;
    }
    const fence = /^ {0,3}(`{3,}|~{3,})/.exec(quote.content)?.[1];
    if (fence) fences.push({ depth: quote.depth, run: fence });
    const slashes = OPENING_CONTENT.exec(quote.content)?.[1];
    const key = `${quote.depth}:${slashes?.length}`;
    if (slashes === undefined || index < (failedUntil.get(key) ?? 0)) {
      output.push(line);
      continue;
    }
    const search = findClosingLine(lines, index + 1, quote.depth, slashes);
    if (search.closing === undefined) failedUntil.set(key, search.stoppedAt);
    const closing = search.closing === undefined ? undefined : lines[search.closing];
    const body = lines.slice(index + 1, search.closing);
    const bodyText = body
      .map((each) => readQuoteLine(each.text)?.content ?? "")
      .join("\n")
      .trim();
    if (search.closing === undefined || !closing || !isDisplayBody(bodyText)) {
      output.push(line);
      continue;
    }
    const isSameQuote = (each: SourceLine | undefined) => {
      const other = each && readQuoteLine(each.text);
      return other?.depth === quote.depth && other.content.trim() !== "";
    };
    const ending = line.ending || "\n";
    const blank = { text: quote.prefix.trimEnd(), ending };
    const delimiter = `${quote.prefix.trimEnd()} $$`;
    if (isSameQuote(output.at(-1))) output.push(blank);
    output.push({ text: delimiter, ending }, ...body, { text: delimiter, ending: closing.ending });
    if (isSameQuote(lines[search.closing + 1])) output.push(blank);
    index = search.closing;
  }
  return output.map((line) => line.text + line.ending).join("");
}

function findClosingLine(
  lines: readonly SourceLine[],
  from: number,
  depth: number,
  slashes: string,
): { closing?: number; stoppedAt: number } {
  for (let at = from; at < lines.length; at += 1) {
    const quote = readQuoteLine(lines[at]?.text ?? "");
    if (quote?.depth !== depth) return { stoppedAt: at };
    if (CLOSING_CONTENT.exec(quote.content)?.[1] === slashes) return { closing: at, stoppedAt: at };
  }
  return { stoppedAt: lines.length };
}
