import { createStore } from "../util/store";

/**
 * Whether the user writes: a key went into a text field within the last second, or a letter fell where nothing reads it,
 * as happens when the field vanishes in mid-sentence.
 */

const TYPING_MS = 1_000;
/** To find the right word among those that an input method offers. */
const COMPOSING_MS = 10_000;

export const typing = createStore(false);
let card: Element | undefined;
let end: ReturnType<typeof setTimeout> | undefined;

/** `place` is the card that is written in, if it is one. */
export function noteTyping(place: Element | undefined, isComposing = false): void {
  card = place;
  clearTimeout(end);
  end = setTimeout(endTyping, isComposing ? COMPOSING_MS : TYPING_MS);
  typing.set(true);
}

/** The user has turned to something else. */
export function endTyping(): void {
  clearTimeout(end);
  typing.set(false);
}

export function isTypingOutside(place: Element): boolean {
  return typing.getSnapshot() && card !== place;
}
