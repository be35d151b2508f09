import type { DiffHunk } from "@ostrel/protocol/engine";
import { findChangedPlaces, type LineChange, type Lines } from "@ostrel/protocol/lines";
import { diffArrays } from "diff";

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
/** The search takes time by the square of the lines that differ. With more than these, one change stands for all. */
const MAX_SEARCHED_LINES = 400;

/** Marks a last line that has no line break, since it differs from one that has. */
const NO_BREAK = "\n";

/** The hunks between two texts; a missing one counts as empty. */
export function computeDiffHunks(_file: string, before = "", after = ""): DiffHunk[] {
  const [a, b] = [splitLines(before), splitLines(after)];
  const hunks: [LineChange, ...LineChange[]][] = [];
  let end = Number.NEGATIVE_INFINITY;
  for (const change of findChangedPlaces(a, b).flatMap((place) => searchChanges(a, b, place))) {
    if (change.oldFrom - end <= 2 * CONTEXT_LINES) hunks.at(-1)?.push(change);
    else hunks.push([change]);
    end = change.oldTo;
  }
  return hunks.map((changes) => makeHunk(a, b, changes));
}

function splitLines(text: string): Lines {
  const lines = text.split("\n");
  const rest = lines.pop();
  return rest ? [...lines, rest + NO_BREAK] : lines;
}

function searchChanges(a: Lines, b: Lines, place: LineChange): LineChange[] {
  let { oldFrom, newFrom } = place;
  const [old, next] = [a.slice(oldFrom, place.oldTo), b.slice(newFrom, place.newTo)];
  const isOneSided = old.length === 0 || next.length === 0;
  const found = isOneSided ? undefined : diffArrays(old, next, { maxEditLength: MAX_SEARCHED_LINES });
  return (
    found?.flatMap(({ added, removed, count }) => {
      const start = { oldFrom, newFrom };
      if (!added) oldFrom += count;
      if (!removed) newFrom += count;
      return added || removed ? { ...start, oldTo: oldFrom, newTo: newFrom } : [];
    }) ?? [place]
  );
}

function makeHunk(a: Lines, b: Lines, changes: readonly [LineChange, ...LineChange[]]): DiffHunk {
  const [first] = changes;
  const last = changes.at(-1) ?? first;
  const before = Math.min(CONTEXT_LINES, first.oldFrom);
  const after = Math.min(CONTEXT_LINES, a.length - last.oldTo);
  const lines: string[] = [];
  const add = (prefix: string, part: Lines) => {
    for (const line of part) {
      if (line.endsWith(NO_BREAK)) lines.push(prefix + line.slice(0, -1), "\\ No newline at end of file");
      else lines.push(prefix + line);
    }
  };
  let place = first.oldFrom - before;
  for (const { oldFrom, oldTo, newFrom, newTo } of changes) {
    add(" ", a.slice(place, oldFrom));
    add("-", a.slice(oldFrom, oldTo));
    add("+", b.slice(newFrom, newTo));
    place = oldTo;
  }
  add(" ", a.slice(place, place + after));
  const oldLines = last.oldTo + after - first.oldFrom + before;
  const newLines = last.newTo + after - first.newFrom + before;
  // An empty text has no first line.
  const oldStart = first.oldFrom - before + Math.min(1, oldLines);
  const newStart = first.newFrom - before + Math.min(1, newLines);
  return { oldStart, oldLines, newStart, newLines, lines };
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
