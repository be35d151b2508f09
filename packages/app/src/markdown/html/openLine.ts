import type { Token } from "marked";
import { childTokens } from "./displayMath";
import { lastWordBlock } from "./htmlTags";
import { lexOpenWords } from "./openWords";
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
/** A task's box is part of its item. */
const TASK = /^\[.?\]/;

export function findOpenLine(source: string, tokens: readonly Token[], html: string): OpenLine | undefined {
  const words = wordsOfLastBlock(tokens.at(-1))?.trimEnd();
  if (!words || FAR_REACHING.test(words) || !HAS_WORDS.test(words) || source.includes("]:")) return undefined;
  const end = source.trimEnd().length;
  if (!source.endsWith(words, end) || source.includes("\n", end)) return undefined;
  const block = lastWordBlock(html);
  return block && { source: source.slice(0, end - words.length), before: block.before, behind: block.behind };
}

export interface GrownLine {
  readonly html: string;
  readonly tokens: readonly Token[];
}

export function growOpenLine(line: OpenLine, source: string): GrownLine | undefined {
  const words = source.slice(line.source.length);
  if (FAR_REACHING.test(words) || TASK.test(words) || !HAS_WORDS.test(words)) return undefined;
  if (!source.startsWith(line.source)) return undefined;
  const { Parser, defaults } = plainMarkdownParser;
  const tokens = lexOpenWords(words);
  const html = sanitizeMarkdownHtml(Parser.parseInline(tokens, defaults));
  return { html: line.before + html + line.behind, tokens };
}

/** The source of the words in the innermost block at the end, unless that is more than words. */
function wordsOfLastBlock(token: Token | undefined): string | undefined {
  switch (token?.type) {
    case "paragraph":
    case "heading":
      return token["text"];
    case "text":
      return "tokens" in token ? token.text : undefined;
    case "list":
    case "blockquote":
      return wordsOfLastBlock(childTokens(token).at(-1));
    case "list_item":
      return token["task"] ? undefined : wordsOfLastBlock(childTokens(token).at(-1));
    default:
      return undefined;
  }
}
