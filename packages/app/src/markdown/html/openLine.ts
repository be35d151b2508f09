import type { Token } from "marked";
import { lastWordBlock } from "./htmlTags";
import { lastWords, lexOpenWords } from "./openWords";
import { plainMarkdownParser } from "./render";
import { sanitizeMarkdownHtml } from "./sanitise";

/**
 * As long as a text grows in its last line, and that has words already, only the paragraph, heading or item to which the
 * line belongs changes. So only that is lexed again.
 */
export interface OpenLine {
  /** The text up to the words of the last block, and its HTML up to there and from there on. */
  readonly source: string;
  readonly before: string;
  readonly behind: string;
}

/** What has a meaning beyond its line, or for the block as a whole. */
const FAR_REACHING = /[\n\r\t<$\\#]|\]:/;
const HAS_WORDS = /\p{L}/u;
/** An item also holds its task's box and its tables. */
const MORE_THAN_WORDS = /<(?:input|table)\b/;

export function findOpenLine(source: string, tokens: readonly Token[], html: string): OpenLine | undefined {
  const words = lastWords(tokens.at(-1))?.text.trimEnd();
  if (!words || FAR_REACHING.test(words) || !HAS_WORDS.test(words) || source.includes("]:")) return undefined;
  const end = source.trimEnd().length;
  if (!source.endsWith(words, end) || source.includes("\n", end)) return undefined;
  const block = lastWordBlock(html);
  if (!block || MORE_THAN_WORDS.test(block.content)) return undefined;
  return { source: source.slice(0, end - words.length), before: block.before, behind: block.behind };
}

export function growOpenLine(line: OpenLine, source: string): string | undefined {
  const words = source.slice(line.source.length);
  if (FAR_REACHING.test(words) || !HAS_WORDS.test(words)) return undefined;
  if (!source.startsWith(line.source)) return undefined;
  const { Parser, defaults } = plainMarkdownParser;
  const html = sanitizeMarkdownHtml(Parser.parseInline(lexOpenWords(words), defaults));
  return line.before + html + line.behind;
}
