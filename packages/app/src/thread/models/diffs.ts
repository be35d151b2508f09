import type { DiffHunk } from "@ostrel/protocol/engine";
import { structuredPatch } from "diff";

/** Line diffs: made, read from unified text, counted, and laid out in rows. */
export interface ToolFileDiff {
  /** The name as reported; not always relative to the workspace. */
  readonly file: string;
  readonly hunks: readonly DiffHunk[];
  /** Only when the engine has counted. */
  readonly additions?: number;
  readonly deletions?: number;
  readonly note?: string;
}

const CONTEXT_LINES = 3;
/** Two long texts with little in common would block the page for seconds. */
export const DIFF_TIMEOUT_MS = 100;
/** So few lines are always compared to the end: a page that pauses for a moment must not spoil their diff. */
const UNHURRIED_LINES = 400;
/** The search takes the square of the changed lines: with more than these it needn't even begin. */
const MAX_CHANGED_LINES = 4000;

/**
 * The hunks between two texts; a missing one counts as empty. When the comparison takes too long, one hunk replaces all
 * lines from the first change to the last: that is true as well, though it says less.
 */
export function computeDiffHunks(file: string, before = "", after = ""): DiffHunk[] {
  if (before === after) return [];
  const oldLines = before.split("\n");
  const newLines = after.split("\n");
  // Without this a small edit of a long file would run into the time limit on a busy machine.
  const equal = countEqualLines(oldLines, newLines);
  const head = Math.max(0, equal.head - CONTEXT_LINES);
  const tail = Math.max(0, equal.tail - CONTEXT_LINES - 1);
  const middleOf = (lines: string[]) => (tail > 0 ? lines.slice(head, -tail).concat("") : lines.slice(head));
  const [oldMiddle, newMiddle] = [middleOf(oldLines), middleOf(newLines)];
  const isPointless = before === "" || after === "" || hasTooManyChanges(oldMiddle, newMiddle);
  const found = isPointless ? undefined : searchHunks(file, oldMiddle, newMiddle);
  return (found ?? [replaceChangedLines(oldMiddle, newMiddle)]).map((hunk) => ({
    ...hunk,
    oldStart: hunk.oldStart + head,
    newStart: hunk.newStart + head,
  }));
}

/** A text split at its line breaks: the last entry is what follows the last break, mostly nothing. */
type SplitText = readonly string[];

function searchHunks(file: string, a: SplitText, b: SplitText): DiffHunk[] | undefined {
  const timeout = a.length + b.length <= UNHURRIED_LINES ? Number.POSITIVE_INFINITY : DIFF_TIMEOUT_MS;
  const options = { context: CONTEXT_LINES, timeout };
  return structuredPatch(file, file, a.join("\n"), b.join("\n"), undefined, undefined, options)?.hunks;
}

/** At both ends. */
function countEqualLines(a: SplitText, b: SplitText): { head: number; tail: number } {
  const shorter = Math.min(a.length, b.length);
  let head = 0;
  while (head < shorter - 1 && a[head] === b[head]) head += 1;
  let tail = 0;
  while (head + tail < shorter && a.at(-1 - tail) === b.at(-1 - tail)) tail += 1;
  return { head, tail };
}

/** Counts the lines that have no twin on the other side, in whatever order. */
function hasTooManyChanges(a: SplitText, b: SplitText): boolean {
  if (a.length + b.length <= MAX_CHANGED_LINES) return false;
  const known = new Set(a);
  const twins = b.reduce((count, line) => count + (known.has(line) ? 1 : 0), 0);
  return a.length + b.length - 2 * Math.min(twins, a.length) > MAX_CHANGED_LINES;
}

function replaceChangedLines(a: SplitText, b: SplitText): DiffHunk {
  const count = (text: SplitText) => text.length - (text.at(-1) === "" ? 1 : 0);
  const [oldLines, newLines] = [count(a), count(b)];
  const { head, tail } = countEqualLines(a, b);
  const change = (prefix: string, text: SplitText) =>
    tail > 0 ? text.slice(head, -tail).map((line) => prefix + line) : prefixLines(prefix, text.slice(head));
  const lines = [
    ...a.slice(0, head).map((line) => ` ${line}`),
    ...change("-", a),
    ...change("+", b),
    ...(tail > 0 ? prefixLines(" ", a.slice(-tail)) : []),
  ];
  return { oldStart: Math.min(1, oldLines), oldLines, newStart: Math.min(1, newLines), newLines, lines };
}

function prefixLines(prefix: string, text: SplitText): string[] {
  const lines = text.map((line) => prefix + line);
  if (text.at(-1) === "") lines.pop();
  else lines.push("\\ No newline at end of file");
  return lines;
}

export function stripNoNewlineMarkers(hunk: DiffHunk): DiffHunk {
  return { ...hunk, lines: hunk.lines.filter((line) => !line.startsWith("\\")) };
}

// Rows

export interface DiffRow {
  readonly kind: "hunk" | "add" | "del" | "ctx";
  readonly text: string;
  readonly oldLine?: number;
  readonly newLine?: number;
}

/** The header of a hunk and its lines with their numbers. Strip the markers of a missing newline first. */
export function expandDiffHunk(hunk: DiffHunk): DiffRow[] {
  const { oldStart, oldLines, newStart, newLines } = hunk;
  const rows: DiffRow[] = [{ kind: "hunk", text: `@@ -${oldStart},${oldLines} +${newStart},${newLines} @@` }];
  let oldLine = oldStart;
  let newLine = newStart;
  for (const line of hunk.lines) {
    const text = line.slice(1);
    if (line.startsWith("+")) rows.push({ kind: "add", text, newLine: newLine++ });
    else if (line.startsWith("-")) rows.push({ kind: "del", text, oldLine: oldLine++ });
    else rows.push({ kind: "ctx", text, oldLine: oldLine++, newLine: newLine++ });
  }
  return rows;
}

/** The engine's counts when it gave both, else those of the hunks. */
export function countFileDiffChanges(diff: ToolFileDiff): { additions: number; deletions: number } {
  if (diff.additions !== undefined && diff.deletions !== undefined) {
    return { additions: diff.additions, deletions: diff.deletions };
  }
  let additions = 0;
  let deletions = 0;
  for (const { lines } of diff.hunks) {
    for (const line of lines) {
      if (line.startsWith("+")) additions += 1;
      else if (line.startsWith("-")) deletions += 1;
    }
  }
  return { additions, deletions };
}

// Unified text

const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** The hunks of a unified diff, of all its files together. */
export function parseUnifiedDiff(text: string): DiffHunk[] {
  const lines = text.replaceAll("\r\n", "\n").split("\n");
  const hunks: DiffHunk[] = [];
  let hunk: DiffHunk | undefined;
  /** Lines that the current hunk has announced and not shown yet. */
  let oldLeft = 0;
  let newLeft = 0;
  for (let index = 0; index < lines.length; index += 1) {
    const line = lines[index] ?? "";
    const isHeaderPair = line.startsWith("--- ") && lines[index + 1]?.startsWith("+++ ");
    const isHunkOver = !hunk || (oldLeft <= 0 && newLeft <= 0);
    if (isHeaderPair && (isHunkOver || lines[index - 1]?.startsWith("===") || lines[index - 2]?.startsWith("Index:"))) {
      hunk = undefined;
      index += 1;
      continue;
    }
    const header = HUNK_HEADER.exec(line);
    if (header) {
      const [, oldStart, oldLines = "1", newStart, newLines = "1"] = header;
      oldLeft = Number(oldLines);
      newLeft = Number(newLines);
      hunk = {
        oldStart: Number(oldStart),
        oldLines: oldLeft,
        newStart: Number(newStart),
        newLines: newLeft,
        lines: [],
      };
      hunks.push(hunk);
      continue;
    }
    const sign = line.charAt(0);
    if (!hunk || (sign !== " " && sign !== "+" && sign !== "-" && sign !== "")) continue;
    // Some writers cut the blank off an empty context line. It counts, but isn't kept.
    if (sign !== "+") oldLeft -= 1;
    if (sign !== "-") newLeft -= 1;
    if (sign !== "") hunk.lines.push(line);
  }
  return hunks;
}
