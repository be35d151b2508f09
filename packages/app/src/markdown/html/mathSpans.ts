/** Finds formulas in running text by their delimiters, without taking prices and escapes for math. */

export interface MathSpan {
  readonly start: number;
  readonly end: number;
  /** With delimiters. */
  readonly raw: string;
  readonly text: string;
  readonly displayMode: boolean;
}

/** No formula here, but the scan may go on at this offset. */
interface Resume {
  readonly resumeAt: number;
}

function isEscaped(text: string, position: number): boolean {
  let backslashes = 0;
  while (text.charAt(position - 1 - backslashes) === "\\") backslashes += 1;
  return backslashes % 2 === 1;
}

function nextUnescaped(text: string, delimiter: string, from: number, limit: number): number | undefined {
  for (let at = text.indexOf(delimiter, from); at >= 0 && at < limit; at = text.indexOf(delimiter, at + 1)) {
    if (!isEscaped(text, at)) return at;
  }
  return undefined;
}

const isSpace = (character: string) => /^\s$/.test(character);
/** "$n$th" and "$x$s" go on behind the formula; "$HOME/$PATH" and "$5-$10" have none. */
const GOES_ON = /^(?!(?:st|nd|rd|ths?|e?s)(?!\w))\w/;
const LONGEST_ENDING = 4;
/** Between two units, as in "Price ($) | Total ($)" and "($/h) to ($/h)". "[-2, 0) \cup (0, 2]" is a formula. */
const BETWEEN_BRACKETS = /^[^(（]*[)）].*[(（][^)）\]］]*$/;
/**
 * The same with blanks around the signs: "Revenue in $ | Cost in $", "$ 5 and $ 6", "5 $ and 6 $". "$ AB = AC $" and
 * "$ 10 km $" are formulas.
 */
const BETWEEN_AMOUNTS = /^\s+(?:\|\s|\d.*\$\s\d|\p{L}{2,}\s+(?:\p{L}{2}|\d))|\s\|\s+\$/u;

function matchDollarMath(text: string, start: number): MathSpan | Resume | undefined {
  const displayMode = text.startsWith("$$", start);
  const delimiter = displayMode ? "$$" : "$";
  const lineEnd = displayMode ? -1 : text.indexOf("\n", start);
  const limit = lineEnd < 0 ? text.length : lineEnd;
  const open = start + delimiter.length;
  let close = nextUnescaped(text, delimiter, open, limit);
  while (close === open) close = nextUnescaped(text, delimiter, close + delimiter.length, limit);
  if (close === undefined) return undefined;
  const after = close + delimiter.length;
  const isLoose = isSpace(text.charAt(close - 1));
  const isOther = displayMode
    ? isLoose && !isSpace(text.charAt(after)) && nextUnescaped(text, delimiter, after, limit) !== undefined
    : isLoose !== isSpace(text.charAt(open)) ||
      GOES_ON.test(text.slice(after, after + LONGEST_ENDING)) ||
      (isLoose ? BETWEEN_AMOUNTS.test(text.slice(open, after + 2)) : BETWEEN_BRACKETS.test(text.slice(open, close)));
  if (isOther) return { resumeAt: close };
  return makeSpan(text, start, after, delimiter.length, displayMode);
}

function makeSpan(text: string, start: number, end: number, delimiter: number, displayMode: boolean): MathSpan {
  const raw = text.slice(start, end);
  return { start, end, raw, text: raw.slice(delimiter, -delimiter).trim(), displayMode };
}

/** "\[Bug\]", "\[1.2.0\]" and "\[[#12](https://…)\]" are brackets that a converter has escaped. "\[ x \]" is a formula. */
const BRACKETED_WORDS = /^(?:[\p{L}\d'"][\p{L}\d '",.]*|\[.*\]\(http.*)$/u;

const BACKSLASH_PAIRS = [
  { open: "\\\\[", close: "\\\\]", displayMode: true },
  { open: "\\[", close: "\\]", displayMode: true },
  { open: "\\(", close: "\\)", displayMode: false },
] as const;

function matchBackslashMath(text: string, start: number): MathSpan | Resume | undefined {
  const pair = BACKSLASH_PAIRS.find(({ open }) => text.startsWith(open, start));
  if (!pair) return undefined;
  const first = start + pair.open.length;
  let lastOpener: number | undefined;
  for (let at = first; at < text.length; at += 1) {
    const character = text.charAt(at);
    if (character === "\n" && !pair.displayMode) return undefined;
    if (character !== "\\") continue;
    if (text.startsWith(pair.close, at)) {
      if (lastOpener !== undefined) return { resumeAt: lastOpener };
      const isText = at === first || (pair.displayMode && BRACKETED_WORDS.test(text.slice(first, at)));
      return isText ? undefined : makeSpan(text, start, at + pair.close.length, pair.open.length, pair.displayMode);
    }
    if (text.startsWith(pair.open, at)) lastOpener = at;
    // The next character is escaped, unless an opener of two backslashes begins with it.
    at += 1;
  }
  return undefined;
}

const MAY_BE_MATH = /[$\\]/;

/** The formula that begins here, or where to look for one next. */
function matchMath(text: string, at: number): MathSpan | Resume | undefined {
  if (text.charAt(at) === "$") return matchDollarMath(text, at);
  return text.charAt(at) === "\\" ? matchBackslashMath(text, at) : undefined;
}

export function matchInlineMath(text: string): MathSpan | undefined {
  const found = matchMath(text, 0);
  return found && "raw" in found ? found : undefined;
}

export function findInlineMath(text: string, from = 0): MathSpan | undefined {
  if (!MAY_BE_MATH.test(text)) return undefined;
  for (let at = from; at < text.length; ) {
    const found = matchMath(text, at);
    if (found && "raw" in found) return found;
    // A backslash takes the next character along.
    at = found ? found.resumeAt : at + (text.charAt(at) === "\\" ? 2 : 1);
  }
  return undefined;
}
