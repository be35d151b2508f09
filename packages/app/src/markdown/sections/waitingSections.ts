import { createLruCache } from "@ostrel/protocol/collections";

/**
 * Sections that aren't rich yet have their room already, and nothing in it. It is as high as the section was when it
 * was last drawn: so the reader finds the place again after coming back to the middle of a long text.
 */

export const WAITING_CLASS = "markdown-progressive-waiting";
/** For the height of a section that was never drawn. */
const CHARS_PER_LINE = 60;

const heights = createLruCache<string, number>({
  entries: 2048,
  weight: 2 * 1024 * 1024,
  weigh: (_height, text) => text.length,
});

export function heightOfWaiting(text: string): string {
  const height = heights.get(text);
  return height === undefined ? `calc(${Math.ceil(text.length / CHARS_PER_LINE)} * var(--lh-read))` : `${height}px`;
}

export function listWaitingSections(container: Element | null): Element[] {
  return [...(container?.getElementsByClassName(WAITING_CLASS) ?? [])];
}

/** `sections` are the elements of these texts. */
export function rememberHeights(texts: readonly string[], sections: ArrayLike<Element>): void {
  if (texts.length !== sections.length) return;
  for (const [index, text] of texts.entries()) {
    const height = sections[index]?.getBoundingClientRect().height ?? 0;
    // Nothing has a height in a hidden part of the page.
    if (height > 0) heights.set(text, height);
  }
}
