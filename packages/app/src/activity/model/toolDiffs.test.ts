import { expect, test } from "vitest";
import { toolPart } from "../../../test/records";
import { buildToolCallDiff, MAX_DIFF_FILES } from "./toolDiffs";

const diffOf = (tool: string, state: object) =>
  buildToolCallDiff({ directory: "/work", sessionID: "ses_1", turnID: "msg_u", part: toolPart(tool, state) });
const patchOf = (...files: readonly object[]) => diffOf("apply_patch", { metadata: { files } });
const CHANGE = "@@ -1,1 +1,1 @@\n-a\n+b\n";

test("a written file shows whole, but never pretends to know what it replaced", () => {
  const content = "a\nb\n";
  const write = (exists?: boolean) =>
    diffOf("write", { input: { filePath: "/work/a.ts", content }, metadata: { exists } });
  expect(write(false)).toMatchObject({
    fidelity: "full",
    files: [{ path: "a.ts", operation: "add", additions: 2, before: "" }],
  });
  const overwritten = write(true);
  expect(overwritten).toMatchObject({ fidelity: "after-only", files: [{ operation: "modify" }] });
  expect(overwritten?.files[0]).not.toHaveProperty("before");
  expect(write()).toBeUndefined();
});

test("what is too large is left out, and says so", () => {
  const filediff = { file: "a.ts", before: "x".repeat(200 * 1024), after: "y".repeat(100 * 1024) };
  expect(diffOf("edit", { metadata: { filediff } })).toMatchObject({ truncated: true, files: [] });
  expect(diffOf("edit", { status: "running", metadata: { filediff } })).toBeUndefined();
  const many = Array.from({ length: MAX_DIFF_FILES + 1 }, (_, index) => ({ filePath: `f${index}`, diff: CHANGE }));
  expect(patchOf(...many)).toMatchObject({ truncated: true, files: { length: MAX_DIFF_FILES } });
});

test.each<[string, object, string | undefined]>([
  ["a change", { filePath: "a", diff: `--- a/a\n+++ b/a\n${CHANGE}` }, "modify a"],
  ["a new file", { filePath: "a", type: "add", diff: "--- /dev/null\n+++ b/a\n@@ -0,0 +1,2 @@\n+x\n+y\n" }, "add a"],
  [
    "a new file with an old name",
    { filePath: "a", type: "add", diff: "--- a/a\n+++ b/a\n@@ -0,0 +1,1 @@\n+x\n" },
    undefined,
  ],
  ["a move", { filePath: "a", movePath: "c", diff: CHANGE }, "move c"],
  ["a move that deletes", { filePath: "a", movePath: "c", type: "delete", diff: CHANGE }, undefined],
  ["another file in the header", { filePath: "a", diff: `--- a/z\n+++ b/z\n${CHANGE}` }, undefined],
  ["paths that disagree", { filePath: "a", absolutePath: "/work/b", diff: CHANGE }, undefined],
  ["wrong counts", { filePath: "a", diff: "@@ -1,1 +1,3 @@\n-a\n+b\n+c\n" }, undefined],
  ["a gap in the middle", { filePath: "a", diff: "@@ -1,1 +1,1 @@\n-a\n\n+b\n" }, undefined],
])("%s", (_name, entry, expected) => {
  const [file] = patchOf(entry)?.files ?? [];
  expect(file && `${file.operation} ${file.path}`).toBe(expected);
});
