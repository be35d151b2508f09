/** How well a word fits a text, 0 and higher being the better the closer; nothing when it doesn't. */
function distanceOf(word: string, text: string): number | undefined {
  const at = text.indexOf(word);
  if (at >= 0) return isWordStart(text, at) ? at / 1000 : 1 + at / 1000;
  // The letters in their order: the end of the first match, then back from there to its latest beginning.
  let end = -1;
  for (const letter of word) {
    end = text.indexOf(letter, end + 1);
    if (end < 0) return undefined;
  }
  let start = end + 1;
  for (let index = word.length - 1; index >= 0; index -= 1) start = text.lastIndexOf(word[index] ?? "", start - 1);
  const gaps = end - start + 1 - word.length;
  return (isWordStart(text, start) ? 2 : 3) + gaps;
}

function isWordStart(text: string, at: number): boolean {
  return at === 0 || !/[\p{L}\p{N}]/u.test(text[at - 1] ?? "");
}

/**
 * The items that fit what was typed, best first; a blank query keeps all in their order. Each word must fit one of an
 * item's texts, if not as it stands then by its letters in their order.
 */
export function fuzzyFilter<T>(query: string, items: readonly T[], textsOf: (item: T) => readonly string[]): T[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return [...items];
  const rated = items.flatMap((item) => {
    const texts = textsOf(item).map((text) => text.toLowerCase());
    let total = 0;
    for (const word of words) {
      const distances = texts.flatMap((text) => distanceOf(word, text) ?? []);
      if (distances.length === 0) return [];
      total += Math.min(...distances);
    }
    return [{ item, total, length: Math.min(...texts.map((text) => text.length)) }];
  });
  return rated.sort((a, b) => a.total - b.total || a.length - b.length).map(({ item }) => item);
}
