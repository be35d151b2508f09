import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { partsIn, toolPart } from "../../../test/records";
import { translate } from "../../i18n/translate";
import { activityItemVisibility, describeToolFailure } from "./activityVisibility";
import { groupPartsForDisplay, groupTerminalActivity } from "./displayItems";
import { memoryToolActivityLabel } from "./memoryLabels";
import { bashExitCode, describeToolInterruption, memoryDeleteConfirmation, resolveToolStatus } from "./toolStatus";

const interruption = (phase: string, outcome: string) => ({ interruption: { phase, outcome } });

test.each([
  ["bash", { metadata: { exit: 2 } }, "error"],
  ["bash", { status: "running" }, "running"],
  ["bash", { metadata: { exit: 2, background: true } }, "completed"],
  ["ssh_exec", { metadata: { exit: 1 } }, "error"],
  ["ssh_connect", { metadata: { errorCode: "refused" } }, "error"],
  ["send_message", { metadata: { success: false } }, "error"],
  ["read", { metadata: { status: "killed" } }, "interrupted"],
  ["read", { metadata: { status: "failed", interruption: {} } }, "error"],
  ["read", { status: "error", error: "Tool execution aborted" }, "interrupted"],
  ["read", { output: "x", metadata: interruption("postprocessing", "completed") }, "completed"],
  ["read", { status: "error", metadata: interruption("executing", "failed") }, "error"],
  ["read", { status: "error", metadata: interruption("constructor", "x") }, "interrupted"],
  ["export", { metadata: { kind: "artifact-export", quality: { status: "failed" } } }, "error"],
])("status of %s %j is %s", (tool, state, status) => {
  expect(resolveToolStatus(toolPart(tool, state))).toBe(status);
});

test("a call of a turn that is over can't run any more", () => {
  const running = toolPart("read", { status: "running" });
  expect(resolveToolStatus(running, undefined, false)).toBe("interrupted");
  expect(resolveToolStatus(running, "waiting-approval")).toBeUndefined();
});

test("only a finished command of the foreground has an exit code", () => {
  const code = (state: object) => bashExitCode(toolPart("bash", state));
  expect(code({ metadata: { exitCode: 3 } })).toBe(3);
  expect(code({ metadata: { exit: null, exitCode: 3 } })).toBeUndefined();
  expect(code({ metadata: { exit: 1.5 } })).toBeUndefined();
  expect(code({ input: { run_in_background: {} }, metadata: { exit: 0 } })).toBeUndefined();
});

test("an interruption is told in the language of the moment", () => {
  const part = toolPart("read", { status: "error", metadata: interruption("input", "not_started") });
  const described = describeToolInterruption(part);
  expect(described).toMatchObject({ outcome: "not_started", label: "工具参数生成中断，未开始执行" });
  speakEnglish();
  expect(described?.label).toBe("Tool argument generation was interrupted; execution did not start");
});

test("a failure is told in full, without its secrets", () => {
  speakEnglish();
  const failure = (state: object) => describeToolFailure(toolPart("bash", state));
  expect(failure({ metadata: { exit: 2 }, output: "no such file" })).toBe(
    "Command failed (exit code 2).\nno such file",
  );
  expect(failure({ status: "error", error: "refused: Authorization: Bearer abcdef" })).toBe(
    "refused: Authorization:[REDACTED]",
  );
  const issues = [
    { level: "error", path: "a.json", message: "bad" },
    { level: "warning", message: "odd" },
  ];
  expect(failure({ metadata: { status: "failed", issues } })).toBe("a.json: bad");
  expect(failure({ output: "fine" })).toBeUndefined();
  const lines = Array(10).fill("word ".repeat(1e5));
  const long = failure({ metadata: { exit: 1 }, output: [...lines, "no space"].join("\n") });
  expect(long).toMatch(/^Command failed.*Partial results shown\nno space$/s);
  expect(long?.length).toBeLessThan(40_000);
  expect(failure({ status: "error", error: "", output: "disk full" })).toBe("The tool reported a failure.\ndisk full");
});

test("routine work folds away, what counts stays", () => {
  const visibility = (tool: string, state: object = {}) =>
    groupTerminalActivity(groupPartsForDisplay([toolPart(tool, state)])).map(activityItemVisibility)[0];
  expect(visibility("read")).toBe("technical");
  expect(visibility("bash")).toBe("persistent");
  expect(visibility("bash", { status: "running" })).toBe("technical");
  expect(visibility("skill")).toBe("persistent");
  expect(visibility("question")).toBe("technical");
  expect(visibility("question", { status: "error", error: "x" })).toBe("persistent");
});

test("a memory tool's result is told only when it has the known form", () => {
  speakEnglish();
  const item = (id: string) => ({ id, factStatus: "historical" });
  const search = (...items: object[]) =>
    toolPart("memory_search", {
      metadata: { version: 1, action: "search" },
      output: JSON.stringify({ coverage: "beta-only", incomplete: true, items }),
    });
  const id = `mba_${"0".repeat(32)}`;
  expect(memoryToolActivityLabel(search(item(id), item(id)), "completed")).toBe(
    "Found 2 historical memories (incomplete coverage)",
  );
  expect(memoryToolActivityLabel(search(item(id.slice(1))), "completed")).toBe(
    translate("helpers.memory.activity.recall.completed"),
  );
  expect(memoryToolActivityLabel(toolPart("read"), "completed")).toBeUndefined();
});

test("only the exact question of a memory's deletion gets its card", () => {
  const hash = "a".repeat(64);
  const facts = { title: "Notes", hash, operationID: "op", scope: { key: hash }, id: `mba_${"b".repeat(32)}` };
  const question = (text: string) => ({
    id: "q1",
    sessionID: "ses_1",
    kind: "control" as const,
    autoReply: "never",
    tool: { messageID: "msg_a", callID: "call_1" },
    questions: [
      {
        header: "Memory Beta",
        question: `Delete exactly this historical archive?\n${text}`,
        custom: false,
        options: [
          { id: "confirm", label: "Confirm" },
          { id: "cancel", label: "Cancel" },
        ],
      },
    ],
  });
  const parts = partsIn("msg_a", toolPart("memory_delete", { status: "running" }));
  expect(memoryDeleteConfirmation(question(JSON.stringify(facts)), parts)).toMatchObject({ title: "Notes" });
  const upperCase = JSON.stringify({ ...facts, id: facts.id.toUpperCase() });
  expect(memoryDeleteConfirmation(question(upperCase), parts)).toBeUndefined();
  expect(memoryDeleteConfirmation(question(JSON.stringify(facts)), {})).toBeUndefined();
});
