import { once } from "./once";

/** Colours, cursor movements, window titles and link targets of terminal output, then all other signs without a shape. */
const TERMINAL_CODE =
  /\u001b(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\)|[ -/]*[0-~])|[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g;

/** Where a program starts its line anew, like one that shows its progress, a new line begins. */
export function stripAnsi(text: string): string {
  return text.replace(TERMINAL_CODE, "").replace(/\r+\n?/g, "\n");
}

/** For comparing what was typed with names: in lower case, and with "ü" as one sign, which names from a Mac hold as two. */
export const searchable = (text: string): string => text.normalize("NFKC").toLowerCase();

/** Signs of Chinese, Japanese and Korean, which have no blanks between words, for a class of a pattern. */
export const ASIAN = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Bopo}\u3001-\u303f\uff01-\uffef`;

const TAIL_CHARS = 10_000;
const LINE_CHARS = 240;
/** A shorter sentence, such as "Let me check.", tells little alone, and a new one begins as "L". */
const SENTENCE_CHARS = 20;

const sentences = once(() => new Intl.Segmenter(undefined, { granularity: "sentence" }));

/**
 * The last sentence of a text's last line that says something, without its bold marks; empty when there is none. Short
 * sentences stand with those around them. A row cuts off what doesn't fit, so the words of a thought that still grows
 * stay in their place until the next sentence.
 */
export function lastMeaningfulLine(text: string): string {
  const last = text
    .slice(-TAIL_CHARS)
    .split(/\r\n|\r|\n/)
    .map((each) => each.trim())
    .findLast((each) => /[\p{L}\p{N}]/u.test(each) && !/^<!--.*-->$/.test(each));
  const line = (last ?? "").replaceAll("**", "");
  let start = 0;
  for (const { index } of sentences().segment(line)) {
    if (index - start >= SENTENCE_CHARS && line.length - index >= SENTENCE_CHARS) start = index;
  }
  return line.slice(start, start + LINE_CHARS);
}

/** "950ms", "5s", "2m 0s": the same in every language. */
export function formatTaskDuration(ms: number): string {
  if (ms < 1000) return `${ms}ms`;
  // Rounded first, so that there is never a 60th second.
  const seconds = Math.round(ms / 1000);
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

const collator = once(() => new Intl.Collator());

/** The order of the platform's language. `localeCompare` would make a new collator for each call. */
export const compareInLanguage = (a: string, b: string): number => collator().compare(a, b);

/** Orders by code units: the order of ids, the same on every machine. */
export function compareText(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
