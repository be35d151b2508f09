import type { ShellRecord, TodoItem } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { answerMessage, partsIn, toolPart } from "../../../test/records";
import { type ActivityTraceInput, activityTraceMeta, activityTraceTitle, buildActivityTrace } from "./activityTrace";
import { planModel } from "./PlanPane";

const todo = (id: string, status: TodoItem["status"], content = id): TodoItem => ({
  id,
  content,
  status,
  priority: "medium",
});
const shell = (fields: Partial<ShellRecord>): ShellRecord => ({
  id: "sh",
  sessionID: "ses_1",
  type: "shell",
  command: "make",
  status: "exited",
  startedAt: 1,
  ...fields,
});
const trace = (input: Partial<ActivityTraceInput>) =>
  buildActivityTrace({
    sessionID: "ses_1",
    messages: [answerMessage("msg_a", 1)],
    partsByMessageID: {},
    permissions: [],
    todos: [],
    shells: [],
    goal: null,
    ...input,
  });

test("the plan names what is being done, and leaves empty steps out", () => {
  const plan = planModel([
    todo("a", "completed"),
    todo("", "in_progress"),
    todo("b", "cancelled"),
    todo("c", "pending"),
  ]);
  expect(plan).toMatchObject({ completed: 1, current: { id: "b" } });
  expect(plan.todos).toHaveLength(3);
  expect(planModel([todo("a", "completed")]).current).toBeUndefined();
});

test("the trace keeps sixty items, and one of each kind among them", () => {
  const parts = Array.from({ length: 70 }, (_, index) =>
    toolPart(
      "read",
      { status: "completed", title: `${index}`, time: { start: index, end: index } },
      { id: `prt_${index}` },
    ),
  );
  const items = trace({ partsByMessageID: partsIn("msg_a", ...parts), todos: [todo("plan", "pending")] });
  expect(items).toHaveLength(60);
  expect(items[0]).toMatchObject({ kind: "todo" });
  expect(items[1]).toMatchObject({ kind: "tool", title: "69" });
  expect(items.at(-1)).toMatchObject({ title: "11" });
});

test("each kind says how it stands", () => {
  speakEnglish();
  const goal = { sessionID: "ses_1", objective: "Ship", status: "paused", turns: 3, maxTurns: 10 } as const;
  const items = trace({
    shells: [shell({}), shell({ id: "run", status: "running", startedAt: 9 })],
    goal: { ...goal, time: { created: 5, updated: 5 } },
  });
  expect(items.map((item) => [item.state, activityTraceMeta(item)])).toEqual([
    ["running", "Command · Running"],
    ["pending", "Goal · paused · 3/10"],
    ["error", "Command · Exit code ?"],
  ]);
});

test("neither a command nor the call that ran it shows a password", () => {
  const command = "DB_PASSWORD=tide make";
  const parts = partsIn("msg_a", toolPart("bash", { title: command }));
  const titles = trace({ partsByMessageID: parts, shells: [shell({ command })] }).map(activityTraceTitle);
  expect(titles).toEqual(["DB_PASSWORD=[REDACTED] make", "DB_PASSWORD=[REDACTED] make"]);
});
