import { expect, test } from "vitest";
import { toolPart } from "../../../test/records";
import { buildToolView, exploreToolResultLabel, redactToolInput, runningOutputPreview } from "./toolView";

const titleOf = (tool: string, state: object) => {
  const view = buildToolView(toolPart(tool, state), "/w");
  return view.kind === "tool" ? view.title : undefined;
};

test.each([
  ["bash", { input: { command: "ls" }, title: "List" }, "$ ls"],
  ["bash", { input: { command: "" }, title: "List" }, undefined],
  ["read", { title: "/w/src/a.ts" }, "src/a.ts"],
  ["grep", { title: "/w/src" }, "/w/src"],
  ["ssh_connect", { input: { host: "h", username: "u", port: 22 } }, "u@h:22"],
  ["ssh_connect", { input: { host: " " }, metadata: { host: "h" } }, undefined],
  ["ssh_exec", { input: { command: " ls " } }, "$ ls"],
  ["edit", { title: "/w/a.ts" }, "a.ts"],
])("title of %s", (tool, state, title) => {
  expect(titleOf(tool, state)).toBe(title);
});

test("a patch is titled by its first file", () => {
  const files = ["a", "b", "c"].map((name) => ({ relativePath: `/w/${name}`, diff: "@@ -1 +1 @@\n-x\n+y" }));
  const view = buildToolView(toolPart("apply_patch", { metadata: { files } }), "/w");
  expect(view).toMatchObject({ isDiff: true, title: "a +2 files" });
});

test("a running command shows its last line, a finished one its output", () => {
  const output = "start\n 50 %\r\u001b[32mdone\n\u001b[0m\n\n";
  expect(runningOutputPreview(toolPart("bash", { status: "running", metadata: { output } }))).toBe("done");
  const finished = buildToolView(toolPart("bash", { metadata: { output }, output }));
  expect(finished).toMatchObject({ output });
  expect(finished).not.toHaveProperty("preview");
  const long = toolPart("bash", { status: "running", metadata: { output: `y${"x".repeat(20_000)}` } });
  expect(runningOutputPreview(long)).toBe(`y${"x".repeat(119)}`);
});

test("a task and a todo list have views of their own", () => {
  const task = toolPart("task", { metadata: { model: { providerID: "p" } } });
  expect(buildToolView(task)).toEqual({ kind: "task", agent: "agent", label: "Delegated task", status: "completed" });
  const todos = [{ content: "a", status: "pending" }, { content: "b", status: "" }, "c"];
  expect(buildToolView(toolPart("todowrite", { input: { todos } }))).toEqual({
    kind: "todo",
    todos: todos.slice(0, 1),
  });
});

test("a part that is the same object keeps its view", () => {
  const part = toolPart("read", { title: "/w/a" });
  expect(buildToolView(part, "/w")).toBe(buildToolView(part, "/w"));
  expect(buildToolView(part, "/v")).toMatchObject({ title: "/w/a" });
});

test.each([
  ["read", { output: "00001| a\n00002| b" }, "2 lines"],
  ["read", { output: "…(End of file - total 214 lines)" }, "214 lines"],
  ["read", { output: "nothing" }, undefined],
  ["glob", { metadata: { count: 0 } }, "0 files"],
  ["grep", { metadata: { matches: 7 } }, "7 matches"],
  ["grep", { status: "running", metadata: { matches: 7 } }, undefined],
])("what %s has found", (tool, state, label) => {
  expect(exploreToolResultLabel(toolPart(tool, state))).toBe(label);
});

test("an input on show has no secret", () => {
  const shared = { a: 1 };
  const input = {
    command: "TOKEN=abc run",
    db_password: "x",
    token: "",
    nested: { apiKey: [1] },
    shared,
    again: shared,
  };
  expect(redactToolInput(input)).toEqual({
    command: "TOKEN=[REDACTED] run",
    db_password: "[REDACTED]",
    token: "",
    nested: { apiKey: "[REDACTED]" },
    shared,
    again: "[Circular]",
  });
});
