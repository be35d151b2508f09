/**
 * A place in the text of a row. It is found again when the text is drawn anew, has grown, or has moved to another row,
 * as it does when an answer turns out to be work.
 */
export interface Words {
  readonly text: string;
  /** How often the same text stands before this place in the row. */
  readonly occurrence: number;
}

/** Of one line: whatever separates paragraphs may change. */
const WORDS_PATTERN = /^\s*([^\n]{1,48})/;

/** What a call was given and what came back scrolls by itself, and is closed for a reader who comes back. */
const APART = ".activity-payload";

/** The texts of a row, and all that they say. */
function readTexts(row: HTMLElement): { readonly texts: readonly Text[]; readonly all: string } {
  const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) if (node instanceof Text) texts.push(node);
  if (!row.querySelector(APART)) return { texts, all: row.textContent };
  const own = texts.filter(({ parentElement }) => !parentElement?.closest(APART));
  return { texts: own, all: own.map(({ data }) => data).join("") };
}

/** Where a letter stands on the screen; nothing for what isn't shown. */
function topOfLetter(text: Text, at: number): number | undefined {
  const range = document.createRange();
  range.setStart(text, at);
  range.setEnd(text, at + 1);
  const { top, height } = range.getBoundingClientRect();
  return height > 0 ? top : undefined;
}

/** The smallest number below `end` that passes; texts stand one below the other, so those after it pass too. */
function firstThat(end: number, passes: (index: number) => boolean): number {
  let low = 0;
  let high = end;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (passes(middle)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The words that begin the first line below the edge, and the element that holds them. */
export function findWordsBelow(
  row: HTMLElement,
  edge: number,
): { readonly words: Words; readonly element: HTMLElement | null } | undefined {
  const { texts, all } = readTexts(row);
  const filled = texts.filter(({ data }) => data.trim() !== "");
  const isBelow = (text: Text, at: number) => (topOfLetter(text, at) ?? Number.NEGATIVE_INFINITY) >= edge;
  const lastLetter = (text: Text) => text.data.trimEnd().length - 1;
  /** Labels that are hidden stand between the others: the next text tells where they would be. */
  const nextShown = (index: number) =>
    filled.slice(index).find((text) => topOfLetter(text, lastLetter(text)) !== undefined);
  const endsBelow = (text: Text | undefined) => !text || isBelow(text, lastLetter(text));
  const text = nextShown(firstThat(filled.length, (index) => endsBelow(nextShown(index))));
  if (!text) return undefined;
  let start = firstThat(text.length, (at) => isBelow(text, at));
  for (const { length } of texts.slice(0, texts.indexOf(text))) start += length;
  const words = WORDS_PATTERN.exec(all.slice(start))?.[1];
  return words
    ? { words: { text: words, occurrence: all.slice(0, start).split(words).length - 1 }, element: text.parentElement }
    : undefined;
}

/** Where the words stand on the screen; nothing when the row doesn't say them. */
export function topOfWords(row: HTMLElement, { text, occurrence }: Words): number | undefined {
  const { texts, all } = readTexts(row);
  let index = all.indexOf(text);
  for (let count = 0; count < occurrence && index >= 0; count += 1) index = all.indexOf(text, index + text.length);
  if (index < 0) return undefined;
  for (const node of texts) {
    if (index < node.length) return topOfLetter(node, index);
    index -= node.length;
  }
  return undefined;
}
