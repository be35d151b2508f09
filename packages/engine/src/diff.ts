import { findChangedPlaces } from "@ostrel/protocol/lines";

const CONTEXT_LINES = 3;
/** A changed place with more pairs of lines than this is shown as replaced, without a search for common lines. */
const MAX_COMPARED_PAIRS = 4_000_000;

type Edit = { kind: " " | "-" | "+"; line: string };

/** Lines with their line ends, so that a missing last one counts as a change. */
function linesOf(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
}

function compareLines(before: string[], after: string[]): Edit[] {
  const edits: Edit[] = [];
  let place = 0;
  const keep = (end: number) => {
    for (const line of before.slice(place, end)) edits.push({ kind: " ", line });
  };
  for (const { oldFrom, oldTo, newFrom, newTo } of findChangedPlaces(before, after)) {
    keep(oldFrom);
    edits.push(...comparePlace(before.slice(oldFrom, oldTo), after.slice(newFrom, newTo)));
    place = oldTo;
  }
  keep(before.length);
  return edits;
}

function comparePlace(before: string[], after: string[]): Edit[] {
  const removed = before.map((line): Edit => ({ kind: "-", line }));
  const added = after.map((line): Edit => ({ kind: "+", line }));
  if (before.length * after.length > MAX_COMPARED_PAIRS) return [...removed, ...added];
  // common[i][j]: length of the longest common sequence of what follows line i and line j.
  const width = after.length + 1;
  const common = new Uint32Array((before.length + 1) * width);
  const at = (i: number, j: number) => common[i * width + j] ?? 0;
  for (let i = before.length - 1; i >= 0; i -= 1) {
    for (let j = after.length - 1; j >= 0; j -= 1) {
      common[i * width + j] = before[i] === after[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1));
    }
  }
  const edits: Edit[] = [];
  let i = 0;
  let j = 0;
  while (i < before.length && j < after.length) {
    if (before[i] === after[j]) {
      edits.push({ kind: " ", line: before[i] ?? "" });
      i += 1;
      j += 1;
    } else if (at(i + 1, j) >= at(i, j + 1)) edits.push({ kind: "-", line: before[i++] ?? "" });
    else edits.push({ kind: "+", line: after[j++] ?? "" });
  }
  return [...edits, ...removed.slice(i), ...added.slice(j)];
}

export function countChanges(before: string, after: string): { additions: number; deletions: number } {
  const edits = compareLines(linesOf(before), linesOf(after));
  return {
    additions: edits.filter((edit) => edit.kind === "+").length,
    deletions: edits.filter((edit) => edit.kind === "-").length,
  };
}

export function unifiedDiff(path: string, before: string | null, after: string | null): string {
  const edits = compareLines(linesOf(before ?? ""), linesOf(after ?? ""));
  const changed = edits.flatMap((edit, index) => (edit.kind === " " ? [] : [index]));
  const hunks: [number, number][] = [];
  for (const index of changed) {
    const last = hunks.at(-1);
    const end = Math.min(edits.length, index + CONTEXT_LINES + 1);
    if (last && index - CONTEXT_LINES <= last[1]) last[1] = end;
    else hunks.push([Math.max(0, index - CONTEXT_LINES), end]);
  }
  const out = [
    `--- ${before === null ? "/dev/null" : `a/${path}`}`,
    `+++ ${after === null ? "/dev/null" : `b/${path}`}`,
  ];
  for (const [start, end] of hunks) {
    const inside = edits.slice(start, end);
    const side = (skipped: Edit["kind"]) => {
      const lines = inside.filter((edit) => edit.kind !== skipped).length;
      const first = edits.slice(0, start).filter((edit) => edit.kind !== skipped).length;
      return `${lines === 0 ? first : first + 1},${lines}`;
    };
    out.push(`@@ -${side("+")} +${side("-")} @@`);
    for (const { kind, line } of inside) {
      out.push(kind + line.replace(/\n$/, ""));
      if (!line.endsWith("\n")) out.push("\\ No newline at end of file");
    }
  }
  return `${out.join("\n")}\n`;
}
