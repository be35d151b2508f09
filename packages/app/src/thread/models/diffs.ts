import type { DiffHunk } from "@ostrel/protocol/engine";
import { diffLines } from "@ostrel/protocol/lines";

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

/** The hunks between two texts; a missing one counts as empty. */
export function computeDiffHunks(_file: string, before = "", after = ""): DiffHunk[] {
  return diffLines(before, after);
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
