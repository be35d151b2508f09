import type { ToolPart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { toolPart } from "../../../test/records";
import { groupPartsForDisplay, groupTerminalActivity } from "../../thread/models/displayItems";
import {
  activeToolActionLabel,
  collectToolActivity,
  describeToolAction,
  latestActiveActionLabel,
  summarizeToolActivity,
  summarizeTurnActions,
  toolTitle,
} from "./wording";

const viewsOf = (...parts: readonly ToolPart[]) => groupTerminalActivity(groupPartsForDisplay(parts));
let ids = 0;
const call = (tool: string, state: object = {}) => {
  ids += 1;
  return toolPart(tool, state, { id: `prt_${ids}`, callID: `call_${ids}` });
};
const summaryOf = (...parts: readonly ToolPart[]) =>
  summarizeToolActivity(collectToolActivity(viewsOf(...parts), "/w"));

test("counts read as a sentence in both languages", () => {
  const reads = [call("read"), call("read")];
  const running = call("bash", { status: "running", input: { command: "ls" } });
  expect(summaryOf(...reads, running)).toBe("已读取 2 个文件并正在运行命令…");
  expect(summaryOf(call("websearch"))).toBe("搜索了网页");
  const failed = call("grep", { status: "error", error: "no" });
  expect(summaryOf(call("read"), ...reads, failed)).toBe("已读取 3 个文件，1 项失败");
  speakEnglish();
  expect(summaryOf(call("read"), ...reads, failed)).toBe("Read 3 files, 1 failed");
  expect(summaryOf(failed)).toBe("1 failed");
  expect(summaryOf(call("skill"), call("read"), call("websearch"))).toBe(
    "Loaded 1 skill and read 1 file and searched the web",
  );
  expect(summaryOf(call("grep"), call("task"), call("task"))).toBe("Searched 1 time and delegated 2 tasks");
});

test("a file counts once, however often and by whatever name it is read or changed", () => {
  speakEnglish();
  const read = (filePath: string, offset = 0) => call("read", { title: "read", input: { filePath, offset } });
  expect(summaryOf(read("/w/a.ts"), read("/w/a.ts", 200), read("a.ts"), read("/etc/a.ts"))).toBe("Read 2 files");
  const edit = call("edit", { title: "edit", input: { filePath: "/w/a.ts", oldString: "a", newString: "b" } });
  const patchText = "*** Update File: a.ts\n-a\n+b\n*** Add File: b.ts\n+b\n";
  expect(summaryOf(edit, call("apply_patch", { input: { patchText } }))).toBe("Edit 2 files");
  // Three or more in one message stand together.
  const [explored] = groupPartsForDisplay([read("a.ts"), read("/w/a.ts"), read("b.ts")]);
  expect(explored && summarizeToolActivity(collectToolActivity([explored], "/w"))).toBe("Read 2 files");
});

test("the engine's English titles become actions", () => {
  const inspect = call("bash", { title: "Inspect repository root and changed files." });
  expect(describeToolAction("bash", inspect, undefined)).toBe("检查仓库根目录和变更文件");
  speakEnglish();
  const echoed = call("bash", { title: "$ npm test", input: { command: "npm test" } });
  expect(describeToolAction("bash", echoed, undefined)).toBe("Run commands");
  expect(describeToolAction("read", call("read", { title: "Reads the file src/a.ts" }), undefined)).toBe("Read a.ts");
  expect(describeToolAction("grep", call("grep", { title: "x".repeat(81) }), undefined)).toBe(
    "Search relevant implementation",
  );
});

test("a running call says what it does, without secrets and never at length", () => {
  speakEnglish();
  const label = (command: string) =>
    activeToolActionLabel("bash", "running", call("bash", { status: "running", input: { command } }), undefined);
  expect(label("npm test")).toBe("In progress: Run $ npm test");
  expect(label("curl --token=abc123 x")).not.toContain("abc123");
  expect(label("y".repeat(300)).length).toBeLessThanOrEqual(240);
  expect(latestActiveActionLabel(viewsOf(call("task_status", { status: "running" })))).toBeUndefined();
});

test("a turn without words gets a sentence", () => {
  speakEnglish();
  const actions = ["Checks a", "Builds b", "Compares c", "Runs d"].map((title) => call("bash", { title }));
  expect(summarizeTurnActions(viewsOf(...actions))).toBe("Completed: Check a, build b, compare c, among 4 operations.");
  const failed = call("bash", { status: "error", error: "no", title: "Builds b" });
  expect(summarizeTurnActions(viewsOf(failed))).toContain("Encountered an error: Build b");
  const asking = ["question", "plan_exit"].map((tool) => call(tool, { status: "running", title: "Colour" }));
  expect(summarizeTurnActions(viewsOf(...asking))).toBeUndefined();
});

test.each([
  ["skill", "Loaded skill: review", "completed", "Loaded skill review"],
  ["ssh_connect", "Connected to gauge-7", undefined, "Connect SSH gauge-7"],
  ["read", "src/a.ts", undefined, "Read src/a.ts"],
  ["bash", "正在构建", undefined, "正在构建"],
  ["my_Tool", undefined, undefined, "my_Tool"],
])("title of %s %s", (tool, title, status, expected) => {
  speakEnglish();
  expect(toolTitle(tool, title, status)).toBe(expected);
});
