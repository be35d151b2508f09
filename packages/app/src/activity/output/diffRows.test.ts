import { expect, test } from "vitest";
import { expandDiffHunk } from "../../thread/models/diffs";
import { collapseUnchangedHunks, highlightDiffRows, unchangedLineGaps } from "./diffRows";

/** Context lines with changes at these places. */
const hunkWith = (length: number, ...changes: readonly number[]) => ({
  oldStart: 1,
  newStart: 1,
  oldLines: length,
  newLines: length,
  lines: Array.from({ length }, (_, index) => (changes.includes(index) ? "+" : " ") + index),
});

test.each([
  [[10], [3]],
  [[10, 13], [6]],
  [
    [10, 14],
    [3, 3],
  ],
])("changes at %s fold to hunks of %s lines", (changes, lengths) => {
  expect(collapseUnchangedHunks([hunkWith(20, ...changes)]).map(({ lines }) => lines.length)).toEqual(lengths);
});

test("gaps count what no hunk shows", () => {
  const hunk = { oldStart: 50, oldLines: 5, newStart: 50, newLines: 5, lines: [] };
  expect(unchangedLineGaps([hunk], 60)).toEqual({
    before: [{ count: 49, start: 1, end: 49 }],
    after: { count: 6, start: 55, end: 60 },
  });
});

test("each line is coloured within its own side", () => {
  const asked: string[] = [];
  const highlighter = {
    codeToTokensBase(code: string) {
      asked.push(code);
      return code.split("\n").map((content) => [{ content }]);
    },
  };
  const rows = expandDiffHunk({ oldStart: 1, oldLines: 2, newStart: 1, newLines: 2, lines: [" a", "-/* b", "+c"] });
  const tokens = highlightDiffRows(rows, highlighter, "typescript", "light-plus");
  expect(asked.sort()).toEqual(["a\n/* b", "a\nc"]);
  expect(tokens.map((line) => line?.[0]?.content)).toEqual([undefined, "a", "/* b", "c"]);
  expect(
    highlightDiffRows([{ kind: "ctx", text: "x".repeat(180_001) }], highlighter, "typescript", "light-plus"),
  ).toEqual([undefined]);
});
