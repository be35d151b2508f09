import { Marked, type Token, type Tokens } from "marked";
import { StuckTextTokenizer } from "../../thread/models/stuckText";

/** The Markdown links of a draft, which the text field shows by their names. */

export type LinkKind = "web" | "file";

export interface ComposerLinkMatch {
  /** Where the link's source stands in the text. */
  readonly start: number;
  readonly end: number;
  readonly label: string;
  readonly target: string;
  readonly kind: LinkKind;
}

const MAX_TEXT_CHARS = 100_000;
const MAX_LINKS = 64;
/** An instance of its own: the conversation's Markdown has extensions that don't belong here. */
const markdown = new Marked().setOptions({ gfm: true, tokenizer: new StuckTextTokenizer() });

function classifyComposerLinkTarget(target: string): LinkKind | undefined {
  if (/[\u0000-\u001f\u007f]/.test(target)) return undefined;
  if (/^https?:\/\//i.test(target)) {
    const url = URL.canParse(target) ? new URL(target) : undefined;
    return url && !url.username && !url.password ? "web" : undefined;
  }
  return /^(?:\/(?!\/)|\.\.?\/|[A-Za-z]:[\\/]|file:\/\/)/i.test(target) ? "file" : undefined;
}

function isLink(token: Token): token is Tokens.Link {
  return token.type === "link";
}

function readLink(token: Tokens.Link, start: number): ComposerLinkMatch | undefined {
  const kind = classifyComposerLinkTarget(token.href);
  const isPlain = !token.tokens.some(({ type }) => type === "image" || type === "html");
  if (!kind || token.text === "" || !isPlain) return undefined;
  return { start, end: start + token.raw.length, label: token.text, target: token.href, kind };
}

const NESTING = new Set(["em", "strong", "del"]);

function collect(parent: Token, start: number, found: ComposerLinkMatch[]): void {
  let from = 0;
  for (const token of "tokens" in parent ? (parent.tokens ?? []) : []) {
    const at = parent.raw.indexOf(token.raw, from);
    if (at < 0) return;
    from = at + token.raw.length;
    const link = isLink(token) ? readLink(token, start + at) : undefined;
    if (link) found.push(link);
    else if (NESTING.has(token.type)) collect(token, start + at, found);
  }
}

let latest: { readonly text: string; readonly links: readonly ComposerLinkMatch[] } | undefined;

/** Remembers the last text: this is called several times for each letter, and a long draft takes long to read. */
export function detectComposerLinks(text: string): readonly ComposerLinkMatch[] {
  if (latest?.text !== text) latest = { text, links: readLinks(text) };
  return latest.links;
}

function readLinks(text: string): readonly ComposerLinkMatch[] {
  const isCandidate = text.length <= MAX_TEXT_CHARS && text.includes("[") && /[:/]/.test(text);
  if (!isCandidate) return [];
  try {
    const blocks = markdown.lexer(text);
    if (blocks.map(({ raw }) => raw).join("") !== text) return [];
    const found: ComposerLinkMatch[] = [];
    let start = 0;
    for (const block of blocks) {
      if (block.type === "paragraph" || block.type === "heading") collect(block, start, found);
      start += block.raw.length;
      if (found.length > MAX_LINKS) return [];
    }
    return found;
  } catch {
    // A draft that the lexer can't read is shown as it stands.
    return [];
  }
}
