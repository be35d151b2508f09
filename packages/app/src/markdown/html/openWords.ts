import type { Token, Tokens } from "marked";
import { childTokens } from "./displayMath";
import { plainMarkdownParser } from "./render";

/** A single asterisk opens at the beginning of a word alone: 50%*2. What follows a backquote is code. */
const OPENING_MARKS = /(?:(?<![\w/.%])\*{2,}|(?<![^\s(（])\*)(?=[^\s*/.])|(`+)[^`]*$/g;
const MARKS = /[*`]/;
const MARKS_AT_END = /[*`]+$/;

/**
 * Bold words and code in the line that is being written look at once as they will: their closing marks are still to
 * come. Drawn as text, the opening ones would vanish with the last word.
 */
export function lexOpenWords(words: string): Token[] {
  const tokens = lex(words);
  if (!MARKS.test(plainWords(tokens))) return tokens;
  const begun = words.trimEnd().replace(MARKS_AT_END, "").trimEnd();
  const known = lex(begun);
  const marks = [...plainWords(known).matchAll(OPENING_MARKS)].map(([mark, code]) => code ?? mark);
  if (marks.length === 0) return known;
  const closed = lex(begun + marks.reverse().join(""));
  // Some marks mean themselves.
  return closed.at(-1)?.type === "text" ? tokens : closed;
}

const lex = (words: string): Token[] =>
  plainMarkdownParser.Lexer.lexInline(words.trimEnd(), plainMarkdownParser.defaults);

/** The words without what has found its closing mark. */
const plainWords = (tokens: readonly Token[]): string =>
  tokens.map((token) => (token.type === "text" ? token.raw : "x")).join("");

/** The same for the end of a growing text that was lexed as a whole. */
export function closeLastWords(token: Token | undefined): void {
  if (token?.type === "table") {
    const cells = (token as Tokens.Table).rows.at(-1) ?? [];
    const cell = cells.findLast(({ text }) => text !== "");
    if (cell && MARKS.test(cell.text)) cell.tokens = lexOpenWords(cell.text);
  } else if (token?.type === "list" || token?.type === "list_item" || token?.type === "blockquote") {
    closeLastWords(childTokens(token).at(-1));
  } else if (token && "tokens" in token && token.tokens?.[0]?.type !== "checkbox" && MARKS.test(token["text"])) {
    token.tokens = lexOpenWords(token["text"]);
  }
}
