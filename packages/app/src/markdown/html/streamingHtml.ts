import { createLruCache } from "@ostrel/protocol/collections";
import type { Token } from "marked";
import { holdsToken } from "./displayMath";
import { splitBareDisplayMathBlocks } from "./math";
import { findOpenLine, growOpenLine, type OpenLine } from "./openLine";
import { withoutOpenMarks } from "./openMarks";
import { closeLastWords } from "./openWords";
import { plainMarkdownParser, renderSectionsHtml } from "./render";
import { sanitizeMarkdownHtml } from "./sanitise";

/**
 * Sanitised HTML of the open end of a growing text, drawn many times a second. Only what has changed is sanitised
 * again, and of a very long list, table or unclosed element only the last rows are lexed again.
 */

/** The beginning of a text, up to a block or a row, as it was rendered. */
interface Beginning {
  /** The whole text of that moment: only what follows tells that a block or a row has ended. */
  readonly seen: string;
  readonly source: string;
  readonly html: string;
  /** HTML may begin in one block and end in another: then `html` isn't clean yet, and all is judged as a whole. */
  readonly holdsHtml: boolean;
  /** Inside a table: the lines that make a table of the rows that follow. */
  readonly head: string;
  /** Inside a list or table: the HTML of the rest begins it again, up to this text. */
  readonly reopening: string;
}

const NO_BEGINNING: Beginning = { seen: "", source: "", html: "", holdsHtml: false, head: "", reopening: "" };
const LONG_CHARS = 4096;
/** Up to this length the open end is lexed as a whole with each append: keeping account of it would cost more. */
const SHORT_CHARS = 512;
/** The last blocks or rows, which may still change their meaning. */
const OPEN_ROWS = 3;
const HTML = new Set(["html"]);

/** Renders one text again and again while it grows. */
export type StreamingRenderer = (text: string) => string;

export function createStreamingRenderer(inert = false): StreamingRenderer {
  let remembered = NO_BEGINNING;
  let line: OpenLine | undefined;

  function renderBlocks(text: string): string {
    // A definition changes links anywhere above it.
    const mayRemember = !text.includes("]:");
    const beginning = mayRemember && text.startsWith(remembered.seen) ? remembered : NO_BEGINNING;
    const rest = text.slice(beginning.source.length);
    const tokens = plainMarkdownParser.lexer(beginning.head + rest);
    // Lexed alone, the last words don't know the text's definitions.
    if (Object.keys(tokens.links).length === 0) closeLastWords(tokens.at(-1));
    const holdsHtml =
      beginning.holdsHtml ||
      tokens.some((token) => token.type === "text" || (token.raw.includes("<") && holdsToken(token, HTML)));
    const render = (blocks: readonly Token[]) => {
      const html = blocks.map((block) => (holdsHtml ? blockHtml(block) : sanitizeBlock(blockHtml(block)))).join("");
      return beginning.html + html.slice(html.indexOf(beginning.reopening) + beginning.reopening.length);
    };

    const settled =
      mayRemember && rest.length > SHORT_CHARS
        ? settledBlocks(tokens, text.length > LONG_CHARS && rest.length > LONG_CHARS / 4)
        : undefined;
    if (settled) {
      const { blocks, head, reopening, closing } = settled;
      const raw = blocks.map((block) => block.raw).join("");
      const html = render(blocks);
      const source = beginning.source + raw.slice(beginning.head.length);
      // If the lexer has rewritten something, such as line ends, the place to go on from isn't known.
      if (text.startsWith(source)) {
        remembered = { seen: text, source, html: html.slice(0, html.lastIndexOf(closing)), holdsHtml, head, reopening };
      }
    }
    const html = holdsHtml ? sanitizeMarkdownHtml(render(tokens)) : render(tokens);
    line = holdsHtml ? undefined : findOpenLine(text, tokens, html);
    return html;
  }

  function renderText(text: string): string {
    line = undefined;
    const segments = splitBareDisplayMathBlocks(text);
    if (inert || segments.length > 1 || segments[0]?.kind !== "text") {
      return renderSectionsHtml(segments, undefined, inert);
    }
    return renderBlocks(text);
  }

  return (text) => {
    const decided = withoutOpenMarks(text);
    return (line && growOpenLine(line, decided)) ?? renderText(decided);
  };
}

/** All but the last blocks; or, when the last one is a long list or table, all up to its last rows. */
function settledBlocks(tokens: readonly Token[], isLong: boolean) {
  const last = isLong ? tokens.at(-1) : undefined;
  const before = tokens.slice(0, -1);
  if (last?.type === "list" && last["items"].length > OPEN_ROWS) {
    const items: Token[] = last["items"].slice(0, -OPEN_ROWS);
    const list = { ...last, items, raw: items.map(({ raw }) => raw).join("") };
    return { blocks: [...before, list], head: "", reopening: "\n", closing: "</" };
  }
  if (last?.type === "table" && last["rows"].length > OPEN_ROWS) {
    const rows: unknown[] = last["rows"].slice(0, -OPEN_ROWS);
    const lines = last.raw.split("\n").map((line) => `${line}\n`);
    const table = { ...last, rows, raw: lines.slice(0, 2 + rows.length).join("") };
    // The rows that follow get a `tbody` of their own: the browser then leaves the earlier rows alone.
    return { blocks: [...before, table], head: lines.slice(0, 2).join(""), reopening: "</thead>", closing: "</table>" };
  }
  const blocks = tokens.slice(0, -OPEN_ROWS);
  return blocks.length > 0 ? { blocks, head: "", reopening: "", closing: "" } : undefined;
}

const CODE_PIECE = /(?:[^\n]*\n){1,64}/gy;

function blockHtml(block: Token): string {
  const html = plainMarkdownParser.parser([block]);
  if (block.type !== "code" || html.length <= LONG_CHARS) return html;
  // The browser lays a run of lines out as a whole: in pieces, an append to long code costs only the last of them.
  const start = html.indexOf(">", "<pre><code".length) + 1;
  const end = html.lastIndexOf("</code>");
  return html.slice(0, start) + html.slice(start, end).replace(CODE_PIECE, "<div>$&</div>") + html.slice(end);
}

/** The blocks of the texts that stream now. Each append changes the last one only. */
const cleanBlocks = createLruCache<string, string>({
  entries: 128,
  weight: 512 * 1024,
  weigh: (clean, html) => clean.length + html.length,
});

function sanitizeBlock(html: string): string {
  // The states of one long block would push all others out.
  if (html.length > LONG_CHARS) return sanitizeMarkdownHtml(html);
  const clean = cleanBlocks.get(html) ?? sanitizeMarkdownHtml(html);
  cleanBlocks.set(html, clean);
  return clean;
}
