import { searchable } from "./text";

/** These scripts set no blanks: any of their signs may begin a word. */
const UNSPACED = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;

/** How well a word fits a text, lower being better; nothing when it doesn't. */
function distanceOf(word: string, text: string): number | undefined {
  if (text === word) return 0;
  const starts = Array.from(text.matchAll(/(?<![\p{L}\p{N}])[\p{L}\p{N}]/gu), ({ index }) => index);
  if (starts.some((start) => text.startsWith(word, start))) return 1;
  if (text.includes(word)) return UNSPACED.test(word) ? 1 : 2;
  const spans = starts.flatMap((start) => abbreviationSpan(word, text, start) ?? []);
  return spans.length > 0 ? 3 + Math.min(...spans) / word.length : undefined;
}

/**
 * How far the word's letters stretch when they stand in their order from this place on, as "rvw" does in "review".
 * Letters further apart are no abbreviation: a long title would fit nearly every short word.
 */
function abbreviationSpan(word: string, text: string, start: number): number | undefined {
  if (text[start] !== word[0]) return undefined;
  const [near = ""] = text.slice(start, start + 2 * word.length).split(/\s/, 1);
  let end = -1;
  for (const letter of word) {
    end = near.indexOf(letter, end + 1);
    if (end < 0) return undefined;
  }
  return end + 1;
}

/**
 * The items that fit what was typed, best first and equal ones in the order they came; a blank query keeps all. Each word
 * must fit one of an item's texts: as it stands, or as the abbreviation of a word in it.
 */
export function fuzzyFilter<T>(query: string, items: readonly T[], textsOf: (item: T) => readonly string[]): T[] {
  const words = searchable(query).split(/\s+/).filter(Boolean);
  if (words.length === 0) return [...items];
  const rated = items.flatMap((item) => {
    const texts = textsOf(item).map(searchable);
    let total = 0;
    for (const word of words) {
      const distances = texts.flatMap((text) => distanceOf(word, text) ?? []);
      if (distances.length === 0) return [];
      total += Math.min(...distances);
    }
    return [{ item, total }];
  });
  return rated.sort((a, b) => a.total - b.total).map(({ item }) => item);
}
