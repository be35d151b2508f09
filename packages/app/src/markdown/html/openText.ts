import { htmlEscape } from "@ostrel/protocol/text";
import type { Token } from "marked";
import { closesFence, openingFence } from "../sections/lines";
import { childTokens } from "./displayMath";
import { startOfEndTags } from "./htmlTags";
import { endsInMarksAlone } from "./openMarks";

/**
 * Most of what a growing text gains are words behind other words. They change nothing that stands before them: so they
 * go into the HTML as they are, and nothing is lexed or sanitised again.
 */
export interface OpenText {
  readonly source: string;
  readonly html: string;
  /** The HTML up to the last letter, and the end tags behind it. */
  readonly before: string;
  readonly behind: string;
  /** White space at the end of the source: it shows when something follows. */
  readonly space: string;
  readonly isCode: boolean;
}

/** Characters that neither open nor close Markdown in a line that has words already. */
const WORDS = /^(?:[\p{L}\p{N} ,:'")，。、：？（）“”-]|\.(?= |$))*$/u;
const CODE = /^[^`~\r]*$/;
const SPACE_AT_END = { words: / *$/, code: /\n?$/ };
/** Behind these, letters make an address or an escape. */
const NEEDS_LEXER = /[\\.]$/;
/** Marks at the end aren't shown before it is known what they are. */
const HAS_WORDS = /\p{L}(?:[^\n]*[^\n*` ])? *$/u;
/** Longer code is cut into pieces of lines. */
const MAX_CODE_CHARS = 2048;

/** The end of what was just rendered; nothing when more than words can go on there. */
export function findOpenText(source: string, tokens: readonly Token[], html: string): OpenText | undefined {
  if (source.includes("]:")) return undefined;
  const isCode = endsInCode(tokens.at(-1));
  if (!isCode && !(endsInWords(tokens) && HAS_WORDS.test(source.slice(source.lastIndexOf("\n") + 1)))) return undefined;
  const end = startOfEndTags(html);
  const letters = html.slice(0, end).trimEnd();
  const [space = ""] = (isCode ? SPACE_AT_END.code : SPACE_AT_END.words).exec(source) ?? [];
  return isCode
    ? { source, html, before: html.slice(0, end - 1), behind: html.slice(end - 1), space, isCode }
    : { source, html, before: letters, behind: html.slice(end), space, isCode };
}

/** The same text with more behind it, unless that means more than words. */
export function continueOpenText(open: OpenText, source: string): OpenText | undefined {
  const { isCode } = open;
  const added = source.slice(open.source.length);
  if (!(isCode ? CODE : WORDS).test(added) || !source.startsWith(open.source)) return undefined;
  const isUnclear = isCode
    ? open.html.length > MAX_CODE_CHARS || endsInMarksAlone(source)
    : isJoined(open.source, added);
  if (isUnclear) return undefined;
  const rest = open.space + added;
  const [space = ""] = (isCode ? SPACE_AT_END.code : SPACE_AT_END.words).exec(rest) ?? [];
  const before = open.before + htmlEscape(rest.slice(0, rest.length - space.length));
  return { ...open, source, html: before + open.behind, before, space };
}

const isJoined = (source: string, added: string) => NEEDS_LEXER.test(source) && !added.startsWith(" ");

function endsInWords(tokens: readonly Token[]): boolean {
  const last = tokens.at(-1);
  if (!last) return false;
  const children = childTokens(last);
  switch (last.type) {
    case "text":
      return children.length > 0 ? endsInWords(children) : last.raw.trim() !== "";
    case "paragraph":
    case "heading":
    case "blockquote":
    case "list":
    case "list_item":
      return endsInWords(children);
    default:
      return false;
  }
}

/** A fence that isn't closed, with some code in it. */
function endsInCode(token: Token | undefined): boolean {
  if (token?.type !== "code" || token["codeBlockStyle"] === "indented" || token["text"].trim() === "") return false;
  const code = token.raw.trimEnd();
  const fence = openingFence(code.slice(0, code.indexOf("\n")));
  return fence !== undefined && !closesFence(code.slice(code.lastIndexOf("\n") + 1), fence);
}
