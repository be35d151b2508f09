import { expect, test } from "vitest";
import { START_REMINDER, toolEntry, traceEntry, turnReminder } from "../../../test/cloudService";
import { buildCloudChapters } from "./story";
import { cloudToolLine, toolCallFamily } from "./toolCalls";

const user = (cursor: number, text: string, id = `e${cursor}`) => traceEntry(cursor, "user", { text, id });
const words = (cursor: number) => traceEntry(cursor, "assistant", { text: "Done." });
const status = (cursor: number) => traceEntry(cursor, "status");

test.each([
  ["the brief joins the preparation", [status(11), user(12, START_REMINDER)], ["接手任务 2"]],
  ["a second brief stands alone", [user(11, START_REMINDER), user(12, START_REMINDER)], ["接手任务 1", "接手任务 1"]],
  ["older entries are local", [user(1, START_REMINDER), words(2), words(11)], ["移交前的本地进展 2", "准备沙箱 1"]],
  ["so are words before the brief", [words(11), user(12, START_REMINDER)], ["移交前的本地进展 1", "接手任务 1"]],
  ["turns count on", [user(11, turnReminder(3)), user(12, turnReminder())], ["第 3 轮 1", "第 2 轮 1"]],
  ["a remark opens one, an answer none", [user(11, "# Hurry"), user(12, "Yes", "answer:1")], ["你补充：Hurry 2"]],
])("chapters: %s", (_, entries, chapters) => {
  expect(buildCloudChapters(entries, 10).map((each) => `${each.title} ${each.entries.length}`)).toEqual(chapters);
});

test("a chapter counts what was done in it", () => {
  const [chapter] = buildCloudChapters([
    user(1, turnReminder(2)),
    toolEntry(2, "apply_patch", {}, { title: "M a.ts\nA b.ts" }),
    toolEntry(3, "edit", { filePath: "a.ts" }),
    toolEntry(4, "todowrite", {}),
    toolEntry(5, "bash", { command: "go vet" }, { status: "running" }),
  ]);
  expect(chapter).toMatchObject({
    stats: { read: 0, edit: 2, test: 1, run: 0 },
    files: new Set(["a.ts", "b.ts"]),
    live: true,
    verdict: "Gaps aren't covered",
    next: "Add a test for gaps",
  });
});

test.each([
  ["bash", '{"command":"cd x && make all"', "test", "运行 cd x && make all"],
  ["bash", '{"command":"npm te', "run", "运行"],
  ["bash", '{"command":"ls ../../cmake\\npwd"}', "run", "运行 ls cmake"],
  ["edit", '{"filePath":"/repo/docs/guide.md"}', "edit", "修改 docs/guide.md"],
  ["constructor", "[]", "plan", "constructor"],
])("a call of %s with %s", (name, input, family, line) => {
  const call = { name, input, status: "completed" } as const;
  expect([toolCallFamily(call), cloudToolLine(call, "/repo/")]).toEqual([family, line]);
});
