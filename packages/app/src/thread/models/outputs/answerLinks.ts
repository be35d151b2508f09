import type { MessagePart, TextPart } from "@ostrel/protocol/engine";
import { ADDRESS_SIGN } from "../../../util/text";
import { rememberForPart } from "./partMemory";

/** A web page that an answer names. */
export interface AnswerLink {
  readonly url: string;
  /** Host and path. */
  readonly label: string;
}

export function extractAnswerLinks(parts: Iterable<MessagePart>, limit = 6): AnswerLink[] {
  const links = new Map<string, AnswerLink>();
  for (const part of parts) {
    if (part.type !== "text") continue;
    for (const link of linksOfText(part, "")) {
      if (links.size >= limit) return [...links.values()];
      if (!links.has(link.url)) links.set(link.url, link);
    }
  }
  return [...links.values()];
}

/**
 * An address. It doesn't run across the middle of a Markdown link, whose text is often an address too, nor out of the
 * cell of a table, nor out of code.
 */
const ADDRESS = new RegExp(String.raw`https?://(?:(?!\]\(|[|\x60])${ADDRESS_SIGN})+`, "gu");

const linksOfText = rememberForPart(({ text }: TextPart): readonly AnswerLink[] =>
  [...text.matchAll(ADDRESS)].flatMap(([run]) => {
    const url = trimMarks(run);
    return URL.canParse(url) ? { url, label: linkLabel(url) } : [];
  }),
);

const OPENING: Readonly<Record<string, string>> = { ")": "(", "]": "[", "}": "{" };

/** The address without the marks of the sentence around it. A bracket that was opened in it belongs to it. */
function trimMarks(address: string): string {
  const count = (sign = "") => address.split(sign).length;
  const unopened = new Map(Object.entries(OPENING).map(([close, open]) => [close, count(close) - count(open)]));
  let end = address.length;
  for (; end > 0; end -= 1) {
    const last = address.charAt(end - 1);
    const left = unopened.get(last);
    if (left === undefined ? !",.;!?>*".includes(last) : left <= 0) break;
    if (left !== undefined) unopened.set(last, left - 1);
  }
  return address.slice(0, end);
}

function linkLabel(url: string): string {
  const { hostname, pathname } = new URL(url);
  return hostname + pathname.replace(/\/$/, "");
}

/** One spelling for each address. */
export function normalizeLink(url: string): string {
  return URL.canParse(url) ? new URL(url).href : url;
}
