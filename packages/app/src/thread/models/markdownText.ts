import type { Token } from "marked";
import { createMarkdownReader } from "./stuckText";

const markdown = createMarkdownReader();

export function readMarkdownBlocks(source: string): readonly Token[] {
  return markdown.lexer(source);
}

/** The words of a Markdown text without its marks, for places that show plain text only. */
export function markdownText(source: string): string {
  return readMarkdownBlocks(source).map(textOfToken).filter(Boolean).join("\n");
}

/** The words of one line without its marks. What looks like HTML stays, since the line may speak of tags. */
export function markdownLineText(source: string): string {
  return markdown.Lexer.lexInline(source, markdown.defaults)
    .map((token) => (token.type === "html" ? token.raw : textOfToken(token)))
    .join("");
}

type MarkdownToken = Pick<Token, "type"> & {
  readonly text?: string;
  readonly tokens?: readonly MarkdownToken[] | undefined;
  readonly items?: readonly MarkdownToken[];
  readonly header?: readonly MarkdownCell[];
  readonly rows?: readonly (readonly MarkdownCell[])[];
};
type MarkdownCell = { readonly tokens?: readonly MarkdownToken[] | undefined };

function textOfToken(token: MarkdownToken): string {
  const { type, tokens, items = [], header = [], rows = [], text = "" } = token;
  const textOf = (cell: MarkdownCell) => (cell.tokens ?? []).map(textOfToken).join("");
  if (type === "html" || type === "image") return "";
  if (type === "list") return items.map(textOfToken).join("\n");
  if (type === "table") return [header, ...rows].map((row) => row.map(textOf).join(" · ")).join("\n");
  return tokens ? textOf(token) : text;
}
