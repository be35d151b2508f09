import type { Links, Token } from "marked";
import { childTokens, holdsToken } from "./displayMath";
import { createMarkdownInstance, lexWithDefinitions } from "./lexing";

/** A stretch covered by code, HTML, a link or the like: what looks like a formula there is none. */
export interface ProtectedRange {
  readonly start: number;
  readonly end: number;
  /** Only emphasis covers it; a formula may hold all of it. */
  readonly emphasisOnly: boolean;
}

const HARD = new Set(["code", "codespan", "html", "link", "image", "def"]);
const EMPHASIS = new Set(["strong", "em", "del"]);
const lexer = createMarkdownInstance();

export function protectedRanges(text: string, withEmphasis: boolean, links?: Links): ProtectedRange[] {
  const normalised = text.replace(/\r\n?/g, "\n");
  const ranges: ProtectedRange[] = [];
  const protect = (start: number, end: number, emphasisOnly = false) => {
    if (end > start) ranges.push({ start, end, emphasisOnly });
  };
  const kindOf = (token: Token): "hard" | "emphasis" | undefined => {
    if (holdsToken(token, HARD)) return "hard";
    return withEmphasis && holdsToken(token, EMPHASIS) ? "emphasis" : undefined;
  };

  let position = 0;
  for (const token of lexWithDefinitions(lexer, normalised, links)) {
    if (token.raw === "") continue;
    const start = normalised.indexOf(token.raw, position);
    if (start < 0) {
      protect(position, normalised.length);
      position = normalised.length;
      break;
    }
    protect(position, start);
    position = start + token.raw.length;
    if (!kindOf(token)) continue;
    const isRefined = token.type === "paragraph" || token.type === "heading";
    const inline = isRefined ? inlineRanges(token, start, kindOf) : undefined;
    if (inline) ranges.push(...inline);
    else protect(start, position);
  }
  protect(position, normalised.length);
  return normalised === text ? ranges : mapRanges(ranges, text);
}

/** The inline tokens that carry the protection. Nothing when the whole block has to be protected. */
function inlineRanges(
  block: Token,
  blockStart: number,
  kindOf: (token: Token) => "hard" | "emphasis" | undefined,
): ProtectedRange[] | undefined {
  const ranges: ProtectedRange[] = [];
  let position = 0;
  for (const token of childTokens(block)) {
    const at = block.raw.indexOf(token.raw, position);
    if (at < 0) return undefined;
    position = at + token.raw.length;
    const kind = kindOf(token);
    if (!kind) continue;
    if (token.type === "html") return undefined;
    ranges.push({ start: blockStart + at, end: blockStart + position, emphasisOnly: kind === "emphasis" });
  }
  return ranges;
}

/** Back to positions in the text with its own line endings. */
function mapRanges(ranges: readonly ProtectedRange[], text: string): ProtectedRange[] {
  const offsets: number[] = [];
  for (let at = 0; at < text.length; at += 1) {
    offsets.push(at);
    if (text.startsWith("\r\n", at)) at += 1;
  }
  offsets.push(text.length);
  const original = (offset: number) => offsets[offset] ?? text.length;
  return ranges.map((range) => ({ ...range, start: original(range.start), end: original(range.end) }));
}

export function overlapsProtected(ranges: readonly ProtectedRange[], start: number, end: number): boolean {
  // Ranges stand in order and don't overlap: the first one that ends after the start is found by halving.
  let low = 0;
  let high = ranges.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((ranges[middle]?.end ?? 0) <= start) low = middle + 1;
    else high = middle;
  }
  for (let index = low; index < ranges.length; index += 1) {
    const range = ranges[index];
    if (!range || range.start >= end) return false;
    if (!(range.emphasisOnly && range.start >= start && range.end <= end)) return true;
  }
  return false;
}
