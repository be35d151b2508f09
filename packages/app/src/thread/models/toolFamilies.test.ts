import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { textPart, toolPart } from "../../../test/records";
import { groupPartsForDisplay } from "./displayItems";
import { type DocToolOperation, describeDocToolOperation, summarizeDocOperations } from "./docOperations";
import {
  activityFamilyOfTool,
  buildRoutineGroups,
  combinedRoutineStatus,
  isGenericProgressText,
  looksLikeToolActivityText,
  maskShellCommandText,
  progressStatusText,
  splitExploredByFamily,
  summarizeBrowserToolArgument,
} from "./toolFamilies";

const call = (tool: string, id = tool, status = "completed") => toolPart(tool, { status }, { id });

test("names of tools count without letter case", () => {
  expect(activityFamilyOfTool(" Read ")).toBe("files");
  expect(activityFamilyOfTool("Bash_Output")).toBe("other");
  expect(activityFamilyOfTool("ostrel_browser_click")).toBe("web");
  expect(activityFamilyOfTool("constructor")).toBe("other");
});

test("routine calls group by what they work on", () => {
  const calls = [call("read", "a"), call("grep", "b"), call("grep", "c"), call("bash"), call("read", "d")];
  const groups = buildRoutineGroups(groupPartsForDisplay(calls), "p");
  expect(groups.map(({ id, views }) => [id, views.map((view) => view.id)])).toEqual([
    ["p:files", ["a:files:1"]],
    ["p:search", ["a:search:2"]],
    ["p:terminal", ["bash"]],
    ["p:files:2", ["d"]],
  ]);
  const [reads] = groupPartsForDisplay([call("read"), call("read"), call("read")]);
  expect(reads && splitExploredByFamily(reads)).toEqual([{ family: "files", view: reads }]);
});

test("one failure makes the status of a group unknown", () => {
  const status = (...statuses: string[]) =>
    combinedRoutineStatus(statuses.flatMap((each) => groupPartsForDisplay([call("read", each, each)])));
  expect(status("completed", "running")).toBe("running");
  expect(status("completed", "error")).toBe("unknown");
  expect(status()).toBe("unknown");
  expect(combinedRoutineStatus(groupPartsForDisplay([textPart("a"), call("read")]))).toBe("unknown");
});

test.each([
  ["press", { key: "Control+Shift+k" }, "Control+Shift+k"],
  ["press", { key: "F13" }, "F13"],
  ["press", { key: "p" }, undefined],
  ["press", { key: "Shift+p" }, undefined],
  ["press", { key: "Hyper+Enter" }, undefined],
  ["navigate", { url: "https://me:pw@host.test:8443/a?token=x" }, "https://host.test:8443"],
  ["navigate", { url: "file:///etc/passwd" }, undefined],
  ["type", { text: "secret" }, undefined],
])("nothing private is told of %s %j", (action, input, summary) => {
  expect(summarizeBrowserToolArgument(action, input)).toBe(summary);
});

test("the progress line shows what is worth showing", () => {
  speakEnglish();
  expect(progressStatusText("Reading a.ts (waiting 12s)", false)).toBe("Reading a.ts");
  expect(progressStatusText("waiting", false, 3000)).toBe("Waiting for model response");
  expect(progressStatusText("waiting", false, 1000)).toBe("Processing…");
  expect(progressStatusText("Reading", true)).toBe("Retrying…");
  expect(["processing…", "read", "tool x"].every(isGenericProgressText)).toBe(true);
  expect(isGenericProgressText("reading")).toBe(false);
  expect(["read a.ts", "正在读取 a.ts"].every(looksLikeToolActivityText)).toBe(true);
  expect(["read", "processing… now", "reader a"].some(looksLikeToolActivityText)).toBe(false);
  expect(maskShellCommandText("Now $ rm -r x")).toBe("Using tools");
  expect(maskShellCommandText("costs 5$")).toBe("costs 5$");
});

test("document mode speaks of work, not of tools", () => {
  speakEnglish();
  const operation = (tool: string, more: Partial<DocToolOperation> = {}): DocToolOperation => ({
    id: "1",
    tool,
    status: "completed",
    ...more,
  });
  const label = (each: DocToolOperation) => describeDocToolOperation(each).label;
  expect(label(operation("read", { target: "a.docx" }))).toBe("Completed: Read a.docx");
  expect(describeDocToolOperation(operation("bash", { exitCode: 1 }))).toMatchObject({
    status: "error",
    kind: "general",
  });
  expect(label(operation("ostrel_browser_click", { status: "running" }))).toBe("In progress: Click page");
  const running = operation("write", { status: "running" });
  expect(summarizeDocOperations([operation("write"), operation("write")])?.tone).toBe("success");
  expect(summarizeDocOperations([operation("write"), running])?.label).toBe(
    "Some content is still awaiting processing",
  );
  expect(summarizeDocOperations([running])).toBeUndefined();
});
