import { expect, test } from "vitest";
import { START_REMINDER, toolEntry, traceEntry, turnReminder } from "../../../test/cloudService";
import type { CloudTaskRecord } from "../model/records";
import { cloudTestVerdict, describeCloudResult, parseCloudDiff } from "./resultModel";
import { entryProse } from "./storyTexts";
import { describeTicker } from "./tickerModel";

const task = (fields: Partial<CloudTaskRecord>): CloudTaskRecord => ({ id: "t", status: "running", ...fields });

test.each([
  [task({ worktree: "/r" }), toolEntry(1, "edit", { filePath: "/r/a.ts" }), undefined, "在思考|刚完成：修改 a.ts"],
  [task({}), traceEntry(1, "assistant", { text: "First\nLast\n" }), undefined, "在汇报进展|Last"],
  [task({ step: "reattaching" }), undefined, undefined, "在思考|正在重新连接沙箱"],
  [task({ status: "queued", queue: { ahead: 4 } }), undefined, {}, "排队中|等待云端空位，空出后自动开始"],
  [
    task({ status: "queued" }),
    undefined,
    { queue: { reason: "user-limit" } },
    "等你的其他任务空出|你已有 5 个任务在运行，空出后自动开始",
  ],
  [task({ status: "ready", paused: true, summary: "## Done" }), undefined, undefined, "✓ 完成|Done"],
  [task({ status: "failed", reason: "budget exhausted" }), undefined, undefined, "没有完成|模型请求次数用完了"],
])("the status line of %j", (record, last, signals, line) => {
  expect(Object.values(describeTicker(record, last, signals)).join("|")).toBe(line);
});

test.each([
  [traceEntry(1, "user", { text: START_REMINDER }), "接手目标| · Weigh readings by time|完成标准：tests pass"],
  [traceEntry(1, "user", { text: turnReminder(2) }), "监督判定| · Gaps aren't covered|下一步：Add a test for gaps"],
  [traceEntry(1, "user", { text: "<system-reminder>Mind the time" }), ""],
  [traceEntry(1, "user", { id: "answer:1", text: "Yes" }), "你回答：Yes"],
  [
    traceEntry(1, "goal", { goal: { decision: "pause", turn: 2 }, text: "goal paused" }),
    "❚❚ 目标暂停| · 第 2 轮 — 目标暂停",
  ],
  [traceEntry(1, "todo", { data: { todos: [{ status: "completed" }, {}, null] } }), "更新计划 · 1/3 完成"],
  [traceEntry(1, "status", { text: "ready" }), "成果就绪"],
  [traceEntry(1, "status", { text: "ready", data: { action: "pause" } }), "ready"],
])("the words of %j", (entry, words) => {
  expect(Object.values(entryProse(entry) ?? {}).join("|")).toBe(words);
});

test.each<[Partial<CloudTaskRecord>, object]>([
  [
    { status: "ready", title: "Title" },
    { headline: "Title", fullSummary: "" },
  ],
  [
    { status: "ready", summary: "One\nTwo" },
    { headline: "One", fullSummary: "One\nTwo" },
  ],
  [
    { status: "failed", reason: "8 turns used" },
    { statusText: "待你核对", tone: "partial", reason: "8 turns used" },
  ],
  [
    { status: "failed", reason: "Crash", summary: "So far" },
    { headline: "Crash", reason: "", fullSummary: "So far" },
  ],
  [{ status: "cancelled" }, { tone: "cancelled", headline: "你停止了这个任务，尚未产生可取回的代码改动" }],
])("the result of %j", (fields, words) => {
  expect(describeCloudResult(task(fields))).toMatchObject(words);
});

test.each([
  [{ output: "0 failed, 12 passed" }, { ok: true, label: "12 个通过" }],
  [{ output: "2 failures, 12 passed" }, { ok: false, label: "2 个失败" }],
  [{ status: "error" } as const, { ok: false, label: "有报错" }],
  [{ status: "running" } as const, { ok: undefined, label: "已运行 1 次" }],
])("the verdict after %j", (call, verdict) => {
  const run = { command: "npm test" };
  expect(cloudTestVerdict([toolEntry(1, "bash", run), toolEntry(2, "bash", run, call)])).toMatchObject(verdict);
});

test("a changed line that looks like a file's header is still a change", () => {
  const diff =
    "diff --git a/q.sql b/q.sql\n--- a/q.sql\n+++ b/q.sql\n@@ -1 +1 @@\n--- old remark\n+++ i\ndiff --git odd\n" +
    "diff --git a/a b/x.md b/a b/x.md\ndiff --git a/old.ts b/new name.ts\n" +
    String.raw`diff --git "a/docs/\346\275\256\344\275\215.md" "b/docs/\346\275\256\344\275\215 \"2\".md"`;
  expect(parseCloudDiff(diff).map(({ path, add, del, lines }) => [path, add, del, lines.length])).toEqual([
    ["q.sql", 1, 1, 3],
    ["odd", 0, 0, 0],
    ["a b/x.md", 0, 0, 0],
    ["new name.ts", 0, 0, 0],
    ['docs/潮位 "2".md', 0, 0, 0],
  ]);
});
