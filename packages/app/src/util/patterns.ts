/** Searches for texts of any length. The plain patterns for the same start again at each character of a long run. */

/** The text as a pattern that matches nothing but itself. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");
}

/** The text without any of these characters at its end. */
export function trimEndOf(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text.charAt(end - 1))) end -= 1;
  return text.slice(0, end);
}

/** Words that follow each other, with anything between them. */
export type WordSequence = readonly RegExp[];

export function hasWordSequence(text: string, words: WordSequence): boolean {
  let rest = text;
  for (const word of words) {
    const match = word.exec(rest);
    if (!match) return false;
    rest = rest.slice(match.index + match[0].length);
  }
  return true;
}
