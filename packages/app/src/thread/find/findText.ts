import { escapePattern } from "../../util/patterns";

/** What to find in a conversation, and where. */
export interface FindMessage {
  readonly id: string;
  readonly role: string;
  readonly text: string;
  /** Entries of tool calls aren't searched. */
  readonly toolText?: unknown;
}

export interface TextRange {
  readonly start: number;
  /** The first place after the match. */
  readonly end: number;
}

export interface FindMatch extends TextRange {
  readonly messageID: string;
}

/** The words of the query in their order, with anything between them. Matches never overlap. */
export function findTextMatches(text: string, query: string): TextRange[] {
  const words = query
    .trim()
    .split(/\s+/u)
    .filter((word) => word !== "")
    .map((word) => new RegExp(escapePattern(word), "giu"));
  const matches: TextRange[] = [];
  let from = 0;
  while (words.length > 0) {
    const match = findWordsInOrder(text, words, from);
    if (!match) break;
    matches.push(match);
    from = match.end;
  }
  return matches;
}

function findWordsInOrder(text: string, words: readonly RegExp[], from: number): TextRange | undefined {
  let start: number | undefined;
  let end = from;
  for (const word of words) {
    word.lastIndex = end;
    const found = word.exec(text);
    if (!found) return undefined;
    start ??= found.index;
    end = word.lastIndex;
  }
  return start === undefined ? undefined : { start, end };
}

export function findConversationMatches(
  messages: readonly FindMessage[],
  query: string,
  limit: number = messages.length,
): FindMatch[] {
  if (query.trim() === "") return [];
  const count = Number.isFinite(limit) ? Math.max(0, Math.trunc(limit)) : messages.length;
  return messages
    .slice(0, count)
    .filter((message) => (message.role === "user" || message.role === "assistant") && !("toolText" in message))
    .flatMap(({ id: messageID, text }) => findTextMatches(text, query).map((range) => ({ messageID, ...range })));
}

/** The match to go to next; -1 when there is none. Wraps at both ends. */
export function nextFindIndex(current: number, direction: -1 | 1, count: number): number {
  if (!(count > 0)) return -1;
  if (current < 0 || current >= count) return direction === 1 ? 0 : count - 1;
  return (current + direction + count) % count;
}
