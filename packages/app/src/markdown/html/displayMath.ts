import type { Token } from "marked";
import { lexMarkdown } from "./lexing";

/** Display formulas that fill lines of their own: between lone brackets, as agents often write them, or `$$` lines. */

export interface DisplayBlock {
  readonly raw: string;
  readonly text: string;
}

const BARE_OPENER = /^ {0,3}(\\{0,2})\[[ \t]*(?:\r\n|\r|\n)/;
export const BARE_OPENING_LINE = /^ {0,3}\\{0,2}\[[ \t]*$/m;
/** Also `$$` lines. */
const ANY_OPENING_LINE = /^ {0,3}(?:\\{0,2}\[|\$\$)[ \t]*(?=[\r\n])/gm;

export function matchBareDisplayBlock(text: string): DisplayBlock | undefined {
  const opener = BARE_OPENER.exec(text);
  if (!opener) return undefined;
  const [line, slashes = ""] = opener;
  const closer = new RegExp(`^ {0,3}${"\\\\".repeat(slashes.length)}\\][ \\t]*(?:\\r\\n|\\r|\\n|$(?![\\s\\S]))`, "gm");
  closer.lastIndex = line.length;
  const match = closer.exec(text);
  if (!match) return undefined;
  const body = text.slice(line.length, match.index).trim();
  if (!isDisplayBody(body)) return undefined;
  return { raw: text.slice(0, match.index + match[0].length), text: body };
}

export function isDisplayBody(body: string): boolean {
  return body !== "" && looksLikeTex(body) && !containsMarkdownConstructs(body);
}

const DOLLAR_BLOCK =
  /^ {0,3}\$\$[ \t]*(?:\r\n|\r|\n)((?:.*(?:\r\n|\r|\n))+?) {0,3}\$\$[ \t]*(?:\r\n|\r|\n|$(?![\s\S]))/;

export function matchDisplayBlock(text: string): DisplayBlock | undefined {
  const bare = matchBareDisplayBlock(text);
  if (bare) return bare;
  const match = DOLLAR_BLOCK.exec(text);
  const body = match?.[1]?.trim();
  return match && body && !containsMarkdownConstructs(body) ? { raw: match[0], text: body } : undefined;
}

/** Where lines begin that may open a display block. */
export function displayOpenings(text: string): number[] {
  return [...text.matchAll(ANY_OPENING_LINE)].map(({ index }) => index);
}

const TEXT_COMMAND =
  /\\(?:text|textrm|textsf|texttt|textbf|textit|mathrm|mathbf|mathsf|mathtt|operatorname)\*?\s*\{[^{}]*\}/g;
const MAX_NESTED_TEXTS = 4;

/** Commands, and no prose between them. */
function looksLikeTex(body: string): boolean {
  const commands = body.match(/\\[A-Za-z]+/g)?.length ?? 0;
  if (commands === 0) return false;
  let rest = body;
  for (let round = 0; round < MAX_NESTED_TEXTS; round += 1) {
    const shorter = rest.replace(TEXT_COMMAND, " ");
    if (shorter === rest) break;
    rest = shorter;
  }
  rest = rest
    .replace(/\\(?:begin|end)\s*\{[A-Za-z*]+\}/g, " ")
    .replace(/\\(?:rm|bf|it|sf|tt)\s+[A-Za-z]+/g, " ")
    .replace(/\\[A-Za-z]+/g, " ")
    .replace(/\\./gs, " ");
  const words = rest.match(/[A-Za-z]{2,}/g)?.length ?? 0;
  if (words >= 3 && commands < 2) return false;
  return words === 0 || /[\d_^{}=<>+\-*/]/.test(rest);
}

const CONSTRUCTS = new Set(["code", "codespan", "html", "link", "image", "def"]);

function containsMarkdownConstructs(text: string): boolean {
  return lexMarkdown(text).some((token) => holdsToken(token, CONSTRUCTS));
}

/** Whether the token or one inside it is of these types. */
export function holdsToken(token: Token, types: ReadonlySet<string>): boolean {
  return types.has(token.type) || childTokens(token).some((child) => holdsToken(child, types));
}

export function childTokens(token: Token): readonly Token[] {
  if (token.type === "list") return token["items"];
  if (token.type === "table") return [...token["header"], ...token["rows"].flat()].flatMap((cell) => cell.tokens);
  return ("tokens" in token && token.tokens) || [];
}
