import { createMarkdownInstance, parseWithDefinitions } from "./lexing";
import { linkLocalImages } from "./localImages";
import { fallbackDisplayMathHtml, type MathSegment } from "./math";
import { collectReferenceDefinitions } from "./mathExtension";
import { createMathMarkdownRenderer, type MathRenderer } from "./mathRenderer";
import { createMathTableTokenizer } from "./mathTables";
import { sanitizeInertMarkdownHtml, sanitizeMarkdownHtml } from "./sanitise";

export const plainMarkdownParser = createMarkdownInstance().use({
  tokenizer: { table: createMathTableTokenizer((_lexer, table) => collectReferenceDefinitions(table)) },
});

/** The text as a reader sees it, without typeset math, colours or links to files. */
export function renderMarkdown(text: string): string {
  return sanitizeMarkdownHtml(parseWithDefinitions(plainMarkdownParser, text));
}

const withoutFormulas = createMathMarkdownRenderer(() => "");

/** The words that can be found on the page: a typeset formula isn't one of them. */
export function renderSearchableMarkdown(text: string): string {
  return linkLocalImages(sanitizeMarkdownHtml(withoutFormulas.renderMarkdown(text)));
}

/** Sanitised HTML. Without a renderer formulas stay as written. */
export function renderSectionsHtml(
  segments: readonly MathSegment[],
  renderer?: MathRenderer,
  inert = false,
  fetchesFromWeb = false,
): string {
  const html = segments
    .map(({ kind, text, links }) => {
      if (kind === "display-math") return renderer ? renderer.renderDisplayMath(text) : fallbackDisplayMathHtml(text);
      return renderer ? renderer.renderMarkdown(text, links) : parseWithDefinitions(plainMarkdownParser, text, links);
    })
    .join("");
  return inert ? sanitizeInertMarkdownHtml(html) : sanitizeMarkdownHtml(html, fetchesFromWeb);
}
