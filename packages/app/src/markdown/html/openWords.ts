import type { Token, Tokens } from "marked";
import { childTokens } from "./displayMath";
import { plainMarkdownParser } from "./render";

/** A single asterisk opens at the beginning of a word alone: 50%*2. What follows a backquote is code. */
const OPENING_MARKS = /(?:(?<![a-z\d/.%])\*{2,}|(?<![^\s(（])\*|~~)(?=[^\s*/.])|(`+)[^`]*$/gi;
const MARKS = /[*`]|~~/;
const MARKS_AT_END = /[*`~]+$/;
/** More of them are text of a model that got stuck: to close them all takes long. */
const MAX_OPEN_MARKS = 4;

/**
 * Bold words and code in the line that is being written look at once as they will: their closing marks are still to
 * come. Drawn as text, the opening ones would vanish with the last word.
 */
export function lexOpenWords(words: string, tokens = lex(words)): Token[] {
  if (!MARKS.test(plainWords(tokens))) return tokens;
  const written = words.trimEnd();
  const begun = written.replace(MARKS_AT_END, "").trimEnd();
  const known = begun === written ? tokens : lex(begun);
  const marks = [...plainWords(known).matchAll(OPENING_MARKS)].map(([mark, code]) => code ?? mark);
  if (marks.length === 0) return known;
  if (marks.length > MAX_OPEN_MARKS) return tokens;
  const closed = lex(begun + marks.reverse().join(""));
  // Some marks mean themselves.
  return closed.at(-1)?.type === "text" ? tokens : closed;
}

const lex = (words: string): Token[] =>
  plainMarkdownParser.Lexer.lexInline(words.trimEnd(), plainMarkdownParser.defaults);

/** The words, with a bracket for all that is complete: right behind it, other marks may open. */
const plainWords = (tokens: readonly Token[]): string =>
  tokens.map((token) => (token.type === "text" ? token.raw : "(")).join("");

/** The same for the end of a growing text that was lexed as a whole. */
export function closeLastWords(token: Token | undefined): void {
  const last = lastWords(token);
  // A task's box isn't among the words.
  if (last && last.tokens[0]?.type !== "checkbox") last.tokens = lexOpenWords(last.text, last.tokens);
}

interface Words {
  readonly text: string;
  tokens: Token[];
}

/** The paragraph, heading, item or cell with which a block ends. */
export function lastWords(block: Token | undefined): Words | undefined {
  switch (block?.type) {
    case "list":
    case "list_item":
    case "blockquote":
      return lastWords(childTokens(block).at(-1));
    case "table":
      return (block as Tokens.Table).rows.at(-1)?.findLast(({ text }) => text !== "");
    default:
      return block && "tokens" in block ? (block as Tokens.Paragraph) : undefined;
  }
}
