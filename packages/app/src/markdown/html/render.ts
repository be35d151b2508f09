import { createLruCache } from "@ostrel/protocol/collections";
import { holdsToken } from "./displayMath";
import { createMarkdownInstance, parseWithDefinitions } from "./lexing";
import { fallbackDisplayMathHtml, type MathSegment } from "./math";
import { collectReferenceDefinitions } from "./mathExtension";
import type { MathRenderer } from "./mathRenderer";
import { createMathTableTokenizer } from "./mathTables";
import { sanitizeGrowingHtml, sanitizeInertMarkdownHtml, sanitizeMarkdownHtml } from "./sanitise";

const plainMarkdownParser = createMarkdownInstance().use({
  tokenizer: { table: createMathTableTokenizer((_lexer, table) => collectReferenceDefinitions(table)) },
});

/** The text as a reader sees it, without typeset math, colours or links to files. For searching in it, for instance. */
export function renderMarkdown(text: string): string {
  return sanitizeMarkdownHtml(parseWithDefinitions(plainMarkdownParser, text));
}

/** Sanitised HTML. Without a renderer formulas stay as written. */
export function renderSectionsHtml(segments: readonly MathSegment[], renderer?: MathRenderer, inert = false): string {
  const html = segments
    .map(({ kind, text, links }) => {
      if (kind === "display-math") return renderer ? renderer.renderDisplayMath(text) : fallbackDisplayMathHtml(text);
      return renderer ? renderer.renderMarkdown(text, links) : parseWithDefinitions(plainMarkdownParser, text, links);
    })
    .join("");
  return inert ? sanitizeInertMarkdownHtml(html) : sanitizeMarkdownHtml(html);
}

/** The blocks of the texts that stream now. Each append changes the last one only. */
const streamedBlocks = createLruCache<string, string>({
  entries: 128,
  weight: 512 * 1024,
  weigh: (clean, html) => clean.length + html.length,
});
const HTML = new Set(["html"]);

/** The same for the open end of a text that grows, where only what has changed is sanitised again. */
export function renderStreamingHtml(text: string): string {
  const tokens = plainMarkdownParser.lexer(text);
  // HTML may begin in one block and end in another, and is judged as a whole.
  if (tokens.some((token) => token.type === "text" || (token.raw.includes("<") && holdsToken(token, HTML)))) {
    return sanitizeMarkdownHtml(plainMarkdownParser.parser(tokens));
  }
  return tokens.map((token) => sanitizeBlock(plainMarkdownParser.parser([token]))).join("");
}

function sanitizeBlock(html: string): string {
  const known = streamedBlocks.get(html);
  if (known !== undefined) return known;
  const clean = sanitizeGrowingHtml(html);
  streamedBlocks.set(html, clean);
  return clean;
}
