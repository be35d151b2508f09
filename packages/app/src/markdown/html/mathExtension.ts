import type { Links, MarkedExtension, Tokens } from "marked";
import { displayOpenings, matchDisplayBlock } from "./displayMath";
import { carriedDefinitionsOf, createMarkdownInstance } from "./lexing";
import { findInlineMath, matchInlineMath } from "./mathSpans";
import { createMathTableTokenizer } from "./mathTables";
import { overlapsProtected, type ProtectedRange, protectedRanges } from "./protectedRanges";

/** Formulas as tokens of the Markdown lexer. */

export const INLINE_MATH = "ostrelMath";
export const DISPLAY_MATH = "ostrelBareDisplayMath";

export interface MathToken {
  readonly raw: string;
  readonly text: string;
  readonly displayMode: boolean;
}

/** A source that a lexer works on, with the display blocks in it that may end a paragraph. */
interface ExaminedSource {
  readonly source: string;
  readonly interruptions: readonly number[];
}

interface LexerRecord {
  links?: Links;
  /** What the block tokenizer saw last: where a paragraph is about to begin. */
  source: string;
  examined: ExaminedSource[];
}

/** Nested passes (quotes, lists) come and go; the sources around them are needed again afterwards. */
const MAX_EXAMINED_SOURCES = 8;
/** So far behind a formula a code span or the like that began above it may end. */
const MAX_SPAN_CHARS = 500;
const OPENS_DISPLAY = /^ {0,3}(?:\\{0,2}\[|\$\$)[ \t]*[\r\n]/;
const MAY_OPEN_DISPLAY = /^ {0,3}(?:\\{0,2}\[|\$\$)[ \t]*$/m;

/** Without `renderMath` it only finds formulas. `fixedLinks` replaces the definitions that formulas are judged by. */
export function createMathExtension(renderMath?: (token: MathToken) => string, fixedLinks?: Links): MarkedExtension {
  const records = new WeakMap<object, LexerRecord>();
  const recordOf = (lexer: object, source: string): LexerRecord => {
    const known = records.get(lexer);
    if (known) return known;
    const record: LexerRecord = { source, examined: [] };
    records.set(lexer, record);
    return record;
  };
  const linksOf = (lexer: object): Links => {
    if (fixedLinks) return fixedLinks;
    const record = recordOf(lexer, "");
    record.links ??= carriedDefinitionsOf(lexer) ?? collectReferenceDefinitions(record.source);
    return record.links;
  };

  return {
    tokenizer: {
      table: createMathTableTokenizer(linksOf),
    },
    extensions: [
      {
        name: DISPLAY_MATH,
        level: "block",
        start(rest) {
          const record = records.get(this.lexer);
          // The lexer leaves out the first character of the source here.
          if (!record || record.source.length !== rest.length + 1 || !MAY_OPEN_DISPLAY.test(rest)) return undefined;
          const { source, interruptions } = examine(record, linksOf(this.lexer));
          const position = source.length - record.source.length;
          const next = interruptions.find((at) => at > position);
          return next === undefined ? undefined : next - position - 1;
        },
        tokenizer(source, tokens) {
          const record = recordOf(this.lexer, source);
          record.source = source;
          const block = OPENS_DISPLAY.test(source) ? matchDisplayBlock(source) : undefined;
          if (!block) return undefined;
          const last = tokens.at(-1);
          if (last?.type === "text" || last?.type === "paragraph") {
            // A code span or the like that began above may reach into it.
            const before = last.raw.endsWith("\n") ? last.raw : `${last.raw}\n`;
            const end = before.length + block.raw.length;
            const ranges = protectedRanges((before + source).slice(0, end + MAX_SPAN_CHARS), true, linksOf(this.lexer));
            if (overlapsProtected(ranges, before.length, end)) return undefined;
          }
          return { type: DISPLAY_MATH, raw: block.raw, text: block.text, displayMode: true };
        },
        ...(renderMath && { renderer: (token) => `${renderMath(asMathToken(token))}\n` }),
      },
      {
        name: INLINE_MATH,
        level: "inline",
        start: (source) => findInlineMath(source)?.start,
        tokenizer(source) {
          const span = matchInlineMath(source);
          return span && { type: INLINE_MATH, raw: span.raw, text: span.text, displayMode: span.displayMode };
        },
        ...(renderMath && { renderer: (token) => renderMath(asMathToken(token)) }),
      },
    ],
  };
}

function asMathToken(token: Tokens.Generic): MathToken {
  return { raw: token.raw, text: String(token["text"]), displayMode: token["displayMode"] === true };
}

function examine(record: LexerRecord, links: Links): ExaminedSource {
  const known = record.examined.find(({ source }) => source.endsWith(record.source));
  if (known) return known;
  const { source } = record;
  let ranges: readonly ProtectedRange[] | undefined;
  const interruptions = displayOpenings(source).filter((at) => {
    const block = matchDisplayBlock(source.slice(at));
    if (!block) return false;
    ranges ??= protectedRanges(source, true, links);
    return !overlapsProtected(ranges, at, at + block.raw.length);
  });
  const examined = { source, interruptions };
  record.examined = [examined, ...record.examined.slice(0, MAX_EXAMINED_SOURCES - 1)];
  return examined;
}

/**
 * The reference definitions of a whole text. What is a formula depends on them and they on what is a formula, so the
 * text is read until a pass finds nothing new.
 */
export function collectReferenceDefinitions(text: string): Links {
  const links: Links = {};
  if (!text.includes("]:")) return links;
  for (;;) {
    const lexer = createMarkdownInstance().use(createMathExtension(undefined, { ...links }));
    const found = Object.entries(lexer.lexer(text).links).filter(([label]) => !Object.hasOwn(links, label));
    if (found.length === 0) return links;
    for (const [label, link] of found) links[label] = link;
  }
}
