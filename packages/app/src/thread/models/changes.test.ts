import { expect, test } from "vitest";
import { answerMessage, toolPart, userMessage } from "../../../test/records";
import {
  collectTurnDiffsByAnswer,
  countTurnDiffChanges,
  diffsForLatestTurn,
  diffsForUserTurn,
  hunksFingerprint,
  mergeTurnFileDiffs,
  reconcileCommitSelection,
  turnChangesFingerprint,
} from "./changes";
import {
  buildChangedFileTree,
  fileStatusToChange,
  filterChangedFiles,
  summarizeFileChanges,
  summarizeFileStatus,
} from "./fileChanges";

const TWICE = [
  { path: "./src//a.ts", additions: 5, deletions: 1, status: "modified" },
  { path: "src\\a.ts", additions: 3, deletions: 4, status: "added" },
];

test("the same change reported twice counts once, two edits add up", () => {
  expect(summarizeFileChanges(TWICE)).toEqual({
    files: [{ path: "src/a.ts", additions: 5, deletions: 4, status: "added" }],
    changeCount: 1,
    additions: 5,
    deletions: 4,
  });
  const diffs = TWICE.map(({ path: file, ...counts }) => ({
    file,
    additions: counts.additions,
    deletions: counts.deletions,
  }));
  expect(mergeTurnFileDiffs(diffs)).toEqual([{ file: "src/a.ts", additions: 8, deletions: 5 }]);
  expect(countTurnDiffChanges([{ file: "a", additions: 9 }, { file: "a", additions: -1 }, { file: " " }])).toEqual({
    changeCount: 1,
    additions: 0,
    deletions: 0,
  });
});

test("what git can't count is said", () => {
  const binary = fileStatusToChange({ path: "a.png", status: "modified", added: null, removed: null });
  expect(summarizeFileChanges([binary])).toMatchObject({ countsUnavailable: true, additions: 0 });
});

test("names that differ only in blanks or separators are files of their own", () => {
  const names = [" a", "a", "a ", "b/c", "b\\c", "  ", ":(top)*", "-n", 'q"\n'];
  const entries = names.map((path) => ({ path, status: "modified" as const, added: 1, removed: 0 }));
  const { files } = summarizeFileStatus(entries);
  const pathsOf = (list: readonly { readonly path: string }[]) => list.map(({ path }) => path).sort();
  expect(pathsOf(files)).toEqual([...names].sort());
  const tree = buildChangedFileTree(files).flatMap((node) => (node.type === "file" ? node : node.children));
  expect(pathsOf(tree)).toEqual([...names].sort());
});

test("the tree has folders first, and a status where all agree", () => {
  const changes = ["b.ts", "src/z.ts", "src/lib/a.ts"].map((path) => ({
    path,
    status: path === "b.ts" ? "deleted" : "added",
  }));
  expect(buildChangedFileTree(changes)).toMatchObject([
    {
      type: "directory",
      path: "src",
      status: "added",
      children: [{ path: "src/lib" }, { path: "src/z.ts", name: "z.ts" }],
    },
    { type: "file", path: "b.ts", status: "deleted" },
  ]);
  expect(filterChangedFiles(changes, " LIB ")).toHaveLength(1);
});

// Turns

const edit = (file: string, before: string, after: string, place: object) =>
  toolPart("edit", { input: { filePath: `/w/${file}`, oldString: before, newString: after } }, place);
const MESSAGES = [
  userMessage("msg_u", 1),
  answerMessage("msg_a", 2, { finish: "tool-calls" }),
  answerMessage("msg_b", 3),
  userMessage("msg_v", 4, { summary: { diffs: [] } }),
  answerMessage("msg_c", 5, { parentID: "msg_v" }),
];
const PARTS = {
  msg_a: [edit("a.ts", "1", "2", { id: "p1" }), edit("a.ts", "2\n", "3\n4\n", { id: "p2" })],
  msg_b: [edit("b.ts", "x", "y", { id: "p3", messageID: "msg_b" })],
};
const OPTIONS = { partsByMessageID: PARTS, directory: "/w" };

test("a turn's changes are put together from its calls and stand under its answer", () => {
  const byAnswer = collectTurnDiffsByAnswer(MESSAGES, OPTIONS);
  expect([...byAnswer.keys()]).toEqual(["msg_b"]);
  expect(byAnswer.get("msg_b")).toMatchObject([
    { file: "a.ts", additions: 3, deletions: 2, before: "1", after: "3\n4", hunks: [{}, {}] },
    { file: "b.ts", additions: 1, deletions: 1 },
  ]);
  expect(collectTurnDiffsByAnswer(MESSAGES, { ...OPTIONS, activeTurnID: "msg_u" }).size).toBe(0);
});

test("a turn that reports no changes differs from one that reports nothing", () => {
  expect(diffsForUserTurn("ses_1", MESSAGES, "msg_v", OPTIONS)).toEqual([]);
  expect(diffsForUserTurn("ses_1", MESSAGES, "msg_u")).toBeUndefined();
  expect(diffsForLatestTurn("ses_1", MESSAGES, OPTIONS)).toEqual([]);
  expect(diffsForLatestTurn("ses_1", MESSAGES.slice(0, 3), OPTIONS)).toHaveLength(2);
  expect(diffsForLatestTurn("ses_2", MESSAGES, OPTIONS)).toBeUndefined();
});

test("the fingerprint changes with the data, not with its objects", () => {
  const fingerprint = (lines: string[]) =>
    turnChangesFingerprint({
      reverted: false,
      directory: "/w",
      liveDiff: [{ file: "a", hunks: [{ oldStart: 1, oldLines: 1, newStart: 1, newLines: 1, lines }] }],
      messages: MESSAGES,
      partsByMessageID: PARTS,
    });
  expect(fingerprint(["-a", "+b"])).toBe(fingerprint(["-a", "+b"]));
  expect(fingerprint(["-a", "+b"])).not.toBe(fingerprint(["-a+", "b"]));
  expect([hunksFingerprint(undefined), hunksFingerprint([])]).toEqual(["absent", "empty"]);
});

test("files that changed since are chosen too", () => {
  const current = ["a", " a", "d"].map((path) => ({ path }));
  expect(reconcileCommitSelection(["a", "b"], ["a", "b", "d"], current)).toEqual(new Set(["a", " a"]));
});
