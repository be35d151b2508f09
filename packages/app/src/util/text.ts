import { once } from "./once";

/** Colours, cursor movements, window titles and link targets of terminal output, then all other signs without a shape. */
const TERMINAL_CODE =
  /\u001b(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\)|[ -/]*[0-~])|[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g;

/** Where a program starts its line anew, like one that shows its progress, a new line begins. */
export function stripAnsi(text: string): string {
  return text.replace(TERMINAL_CODE, "").replace(/\r+\n?/g, "\n");
}

const TAIL_CHARS = 1024;
const LINE_CHARS = 240;
/** What fits into a row. */
const ROW_CHARS = 100;

/** Ends a sentence, unless almost nothing follows: "Let's do that:" tells little, and a new sentence begins as "L". */
const SENTENCE_END = /(?<=[.!?])\s+(?=.{30})|(?<=[。！？])(?=[^。！？].{9})/;

/**
 * The last line of a text that is worth showing, without its bold marks; empty when there is none. Of a long one only
 * the last sentence: in a thought that still grows, words that move with each new letter can't be read.
 */
export function lastMeaningfulLine(text: string): string {
  const last = text
    .slice(-TAIL_CHARS)
    .split(/\r\n|\r|\n/)
    .map((each) => each.trim())
    .findLast((each) => each !== "" && !/^<!--.*-->$/.test(each));
  const line = (last ?? "").replaceAll("**", "");
  const sentence = line.length > ROW_CHARS ? line.split(SENTENCE_END).at(-1) : line;
  return (sentence ?? "").slice(-LINE_CHARS);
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
