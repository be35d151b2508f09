import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { countChanges, unifiedDiff } from "./diff";
import { parsePatch } from "./patch";

const LINES = Array.from({ length: 30 }, (_, index) => `line ${index}\n`);
const text = (change: (lines: string[]) => void) => {
  const lines = [...LINES];
  change(lines);
  return lines.join("");
};

test.each([
  ["two places", LINES.join(""), text((lines) => lines.splice(2, 2, "new\n") && lines.splice(25, 0, "more\n", "\n"))],
  ["the first line", "a\nb\n", "b\n"],
  ["a missing last line end", "a\nb\n", "a\nb"],
  ["everything", "a\n", "b\nc"],
  ["from nothing", "", "a\nb\n"],
])("a diff is one that git can apply: %s", (_, before, after) => {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-diff-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "file.txt"), before);
  const diff = unifiedDiff("file.txt", before, after);
  execFileSync("git", ["apply", "--unidiff-zero", "-"], { cwd: folder, input: diff });
  expect(readFileSync(join(folder, "file.txt"), "utf8")).toBe(after);
  const count = (mark: string) => diff.split("\n").filter((line) => line.startsWith(mark)).length - 1;
  expect(countChanges(before, after)).toEqual({ additions: count("+"), deletions: count("-") });
});

test("of a long text only the lines that have changed are counted", () => {
  const long = Array.from({ length: 5000 }, (_, index) => `line ${index}\n`);
  const scattered = long.map((line, index) => (index % 5 === 2 ? `new ${line}` : line));
  expect(countChanges(long.join(""), scattered.join(""))).toEqual({ additions: 1000, deletions: 1000 });
});

test("a patch adds, changes, moves and deletes files", () => {
  const changes = parsePatch(`*** Begin Patch
*** Add File: new.txt
+one
+
*** Update File: old.txt
*** Move to: moved.txt
@@ somewhere
 b
-c
+C
@@
-e
*** Delete File: gone.txt
*** End Patch`);
  expect(changes.map(({ type, path, moveTo }) => [type, path, moveTo])).toEqual([
    ["add", "new.txt", undefined],
    ["update", "old.txt", "moved.txt"],
    ["delete", "gone.txt", undefined],
  ]);
  expect(changes[0]?.apply(null)).toBe("one\n\n");
  expect(changes[1]?.apply("cab\nb\nc\nd\ne\nf\n")).toBe("cab\nb\nC\nd\nf\n");
  expect(changes[2]?.apply("x")).toBe(null);
  expect(() => changes[1]?.apply("something else\n")).toThrow("doesn't fit");
  expect(() => changes[0]?.apply("already there")).toThrow("already there");
});
