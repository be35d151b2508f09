import { diffLines } from "@ostrel/protocol/lines";

export function countChanges(before: string, after: string): { additions: number; deletions: number } {
  const lines = diffLines(before, after).flatMap((hunk) => hunk.lines);
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length;
  return { additions: count("+"), deletions: count("-") };
}

export function unifiedDiff(path: string, before: string | null, after: string | null): string {
  const hunks = diffLines(before ?? "", after ?? "").flatMap(({ oldStart, oldLines, newStart, newLines, lines }) => [
    `@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`,
    ...lines,
  ]);
  const from = before === null ? "/dev/null" : `a/${path}`;
  const to = after === null ? "/dev/null" : `b/${path}`;
  return [`--- ${from}`, `+++ ${to}`, ...hunks, ""].join("\n");
}
