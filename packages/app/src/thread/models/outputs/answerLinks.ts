import type { MessagePart, TextPart } from "@ostrel/protocol/engine";
import { findAddresses } from "../../../util/addresses";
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

const linksOfText = rememberForPart(({ text }: TextPart): readonly AnswerLink[] =>
  // The cells of a table may stand side by side without a blank.
  text
    .split("|")
    .flatMap((piece) => findAddresses(piece))
    .flatMap(({ address: url }) => (URL.canParse(url) ? { url, label: linkLabel(url) } : [])),
);

function linkLabel(url: string): string {
  const { hostname, pathname } = new URL(url);
  return hostname + pathname.replace(/\/$/, "");
}

/** One spelling for each address. */
export function normalizeLink(url: string): string {
  return URL.canParse(url) ? new URL(url).href : url;
}
