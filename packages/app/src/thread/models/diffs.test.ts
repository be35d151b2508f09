import { applyPatch } from "diff";
import { expect, test } from "vitest";
import { toolPart } from "../../../test/records";
import { changedFilesOfToolPart, workspaceFileDiffsOfToolPart } from "./changedFiles";
import { createDiffCache } from "./diffCache";
import {
  computeDiffHunks,
  countFileDiffChanges,
  expandDiffHunk,
  parseUnifiedDiff,
  stripNoNewlineMarkers,
} from "./diffs";
import { parseApplyPatchText, toolPartFileDiffs } from "./toolDiffs";

test("rows count lines on both sides", () => {
  const hunk = { oldStart: 3, oldLines: 2, newStart: 3, newLines: 3, lines: [" a", "-b", "+c", "+d"] };
  expect(expandDiffHunk(hunk)).toEqual([
    { kind: "hunk", text: "@@ -3,2 +3,3 @@" },
    { kind: "ctx", text: "a", oldLine: 3, newLine: 3 },
    { kind: "del", text: "b", oldLine: 4 },
    { kind: "add", text: "c", newLine: 4 },
    { kind: "add", text: "d", newLine: 5 },
  ]);
});

test("a diff has three lines of context and marks a missing newline", () => {
  const before = "1\n2\n3\n4\n5\n6\n7\n8";
  const [hunk, ...others] = computeDiffHunks("a", before, before.replace("6", "six"));
  expect(others).toEqual([]);
  expect(hunk).toMatchObject({ oldStart: 3, newLines: 6 });
  expect(hunk?.lines).toEqual([" 3", " 4", " 5", "-6", "+six", " 7", " 8", "\\ No newline at end of file"]);
  expect(computeDiffHunks("a", "", "x\ny\n")).toEqual([
    { oldStart: 0, oldLines: 0, newStart: 1, newLines: 2, lines: ["+x", "+y"] },
  ]);
});

test("the hunks turn one text into the other, wherever they differ", () => {
  const lines = ["a", "a", "b", "", "c", "d", "e", "f", "a", "a", "g", "h"];
  const variants = lines.flatMap((_, at) => [
    lines.toSpliced(at, 1),
    lines.toSpliced(at, 0, "a"),
    lines.with(at, "x").with(5, "y"),
    lines.slice(0, at + 1),
  ]);
  const endings = (each: string[]) => [each.join("\n"), `${each.join("\n")}\n`];
  for (const before of endings(lines)) {
    for (const after of variants.flatMap(endings)) {
      const hunks = computeDiffHunks("a", before, after);
      const patch = { oldFileName: "a", newFileName: "a", oldHeader: "", newHeader: "", hunks };
      expect(applyPatch(before, patch)).toBe(after);
      for (const row of hunks.map(stripNoNewlineMarkers).flatMap(expandDiffHunk)) {
        if (row.oldLine) expect(before.split("\n")[row.oldLine - 1]).toBe(row.text);
        if (row.newLine) expect(after.split("\n")[row.newLine - 1]).toBe(row.text);
      }
    }
  }
});

test("long texts: only what has changed counts, however much that is", () => {
  const lines = Array.from({ length: 20_000 }, (_, index) => `line ${index}`);
  const counts = (before: string[], after: string[]) => {
    const hunks = computeDiffHunks("a", before.join("\n"), after.join("\n"));
    return { hunks: hunks.length, ...countFileDiffChanges({ file: "a", hunks }) };
  };
  expect(counts(lines, lines.with(9000, "x"))).toEqual({ hunks: 1, additions: 1, deletions: 1 });
  for (const at of [0, 7000, 15_499]) {
    expect(counts(lines, lines.toSpliced(at, 4500))).toEqual({ hunks: 1, additions: 0, deletions: 4500 });
  }
  const shorter = lines.toSpliced(7000, 4500).with(1, "x").with(-2, "y");
  expect(counts(lines, shorter)).toEqual({ hunks: 3, additions: 2, deletions: 4502 });
  const scattered = lines.map((line, index) => (index % 20 === 9 ? `other ${line}` : line));
  expect(counts(lines, scattered)).toEqual({ hunks: 1000, additions: 1000, deletions: 1000 });
  // Where no line tells its place, the search gives up in time.
  const digits = (factor: number) => lines.map((_, index) => String((index * index * factor) % 7));
  expect(counts(digits(1), ["a", ...digits(3), "b"])).toEqual({ hunks: 1, additions: 20_002, deletions: 20_000 });
});

const GIT_DIFF = `diff --git a/x b/x
index 1..2 100644
--- a/x
+++ b/x
@@ -1 +1 @@
-a
+b
diff --git a/y b/y
--- a/y
+++ b/y
@@ -1,2 +1,2 @@ function
 c

-d
+e`;

test("each file of a git diff has its own hunks, and none has the headers as lines", () => {
  expect(parseUnifiedDiff(GIT_DIFF).map(({ lines }) => lines)).toEqual([
    ["-a", "+b"],
    [" c", "-d", "+e"],
  ]);
  // Within a hunk the same signs are text: a removed SQL comment, an added "++ ".
  const content = "@@ -1,1 +1,1 @@\n--- note\n+++ note";
  expect(parseUnifiedDiff(content)[0]?.lines).toEqual(["--- note", "+++ note"]);
  expect(parseUnifiedDiff("no hunk\n+a")).toEqual([]);
});

test("the agent's own patch becomes excerpts", () => {
  const [added, updated, deleted] = parseApplyPatchText(`*** Begin Patch
*** Add File: new.txt
+one
*** Update File: old.txt
@@ first
-a
+b
@@
 c
*** Delete File: gone.txt
*** End Patch`);
  expect(added).toMatchObject({ file: "new.txt", hunks: [{ lines: ["+one", "\\ No newline at end of file"] }] });
  expect(updated?.hunks[0]?.lines).toEqual([" first", "-a", "+b", " …", " c", "\\ No newline at end of file"]);
  expect(deleted).toMatchObject({ file: "gone.txt", hunks: [], note: expect.stringContaining("Deleted") });
});

test("an edit is compared by what the engine reports, else by its input", () => {
  const input = { filePath: "/w/a", oldString: "1", newString: "2" };
  const reported = toolPart("edit", { input, metadata: { filediff: { before: "", after: "x", additions: 1 } } });
  expect(toolPartFileDiffs(reported)).toMatchObject([
    { file: "/w/a", additions: 1, hunks: [{ lines: ["+x", expect.any(String)] }] },
  ]);
  expect(toolPartFileDiffs(toolPart("edit", { input }))[0]?.hunks[0]?.lines).toContain("-1");
  expect(toolPartFileDiffs(toolPart("edit", { input: { filePath: "/w/a" } }))).toEqual([]);
});

test("the files of a patch find their diffs, also when some have none", () => {
  const diff = (text: string) => `@@ -0,0 +1 @@\n+${text}`;
  const files = [
    { filePath: "/w/a" },
    { filePath: "/w/b", movePath: "/w/c", diff: diff("second"), additions: 9 },
    { filePath: "/elsewhere/d", diff: diff("third") },
  ];
  const part = toolPart("apply_patch", { metadata: { files } });
  expect(workspaceFileDiffsOfToolPart("/w", part)).toMatchObject([
    { path: "c", additions: 9, hunks: [{ lines: ["+second"] }] },
  ]);
  expect(changedFilesOfToolPart("/w", part)).toEqual([{ path: "a" }, { path: "c", additions: 9 }]);
  expect(changedFilesOfToolPart("/w", toolPart("write", { input: { filePath: "/v/a", content: "" } }))).toEqual([]);
});

test("the cache computes once, shares nothing and drops the least used", () => {
  let computed = 0;
  const cache = createDiffCache({
    maxEntries: 2,
    calculateInline: (part) => {
      computed += 1;
      return toolPartFileDiffs(part);
    },
  });
  const part = (id: string, content = "x") => toolPart("write", { input: { content } }, { id });
  const first = cache.inline(part("1"));
  expect(cache.inline(part("1"))).toEqual(first);
  expect(cache.inline(part("1"))[0]?.hunks[0]?.lines).not.toBe(first[0]?.hunks[0]?.lines);
  expect(computed).toBe(1);
  cache.inline(part("1", "changed"));
  cache.inline(part("2"));
  cache.inline(part("3"));
  cache.inline(part("1", "changed"));
  expect(computed).toBe(5);
  cache.clear();
  expect(cache.stats()).toEqual({ entries: 0, retainedBytes: 0 });
  const tiny = createDiffCache({ maxBytes: 300 });
  tiny.hunks("a", "x", "y".repeat(200));
  expect(tiny.stats().entries).toBe(0);
});
