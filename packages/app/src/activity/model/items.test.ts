import type { ToolPart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { answerMessage, textPart, toolPart, userMessage } from "../../../test/records";
import { groupPartsForDisplay, type ThreadPartItem } from "../../thread/models/displayItems";
import { sessionToolCallKey } from "../../util/ids";
import {
  type ActivityItemOptions,
  batchProcessItems,
  buildActivityItems,
  routineScopeByMessage,
  splitPublicNarration,
  turnClocksByUserMessage,
  viewsOfItem,
} from "./items";
import { shouldAutoOpen } from "./status";

const view = (part: ToolPart): ThreadPartItem => {
  const [item] = groupPartsForDisplay([part]);
  if (!item) throw new Error("no view");
  return item;
};
const call = (id: string, tool: string, state: object = {}, messageID = "msg_a") =>
  view(
    toolPart(tool, { input: { filePath: "a.ts", command: "ls" }, ...state }, { id, callID: `call_${id}`, messageID }),
  );
const thought = (id: string, text: string, end?: number): ThreadPartItem => {
  const { sessionID, messageID } = textPart("");
  const time = { start: 1, ...(end !== undefined && { end }) };
  return { type: "reasoning", id, part: { id, sessionID, messageID, type: "reasoning", text, time } };
};
const words = (id: string, text = "Hi"): ThreadPartItem => ({ type: "text", id, part: textPart(text, { id }) });
const step: ThreadPartItem = { type: "step-finish", id: "s", part: { ...textPart(""), type: "step-finish" } };

/** "kind:ids" of each item. */
const shape = (views: readonly ThreadPartItem[], options?: ActivityItemOptions) =>
  buildActivityItems(views, options).items.map((item) => `${item.kind}:${viewsOfItem(item).map(({ id }) => id)}`);

const CUT = { metadata: { truncated: true } };
const CODE = { stableToolLayout: true, compactRoutineTools: true };

test.each<[string, readonly ThreadPartItem[], ActivityItemOptions | undefined, readonly string[]]>([
  ["routine calls fold", [call("a", "read"), call("b", "grep"), call("c", "webfetch")], undefined, ["routine:a,b,c"]],
  [
    "a failure stands between two groups",
    [call("a", "read"), call("b", "grep", { status: "error", error: "no" }), call("c", "read")],
    undefined,
    ["routine:a", "material:b", "routine:c"],
  ],
  [
    "unless places are kept, as for cut output",
    [call("a", "read"), call("b", "grep", { status: "error", error: "no" }), call("c", "read", CUT)],
    CODE,
    ["routine:a,b,c"],
  ],
  ["a finished patch is routine", [call("a", "apply_patch")], undefined, ["routine:a"]],
  ["unless places are kept", [call("a", "apply_patch")], CODE, ["mutation:a"]],
  [
    "a step parts thoughts",
    [thought("a", "one"), step, thought("b", "two")],
    undefined,
    ["reasoning-group:a", "reasoning-group:b"],
  ],
  [
    "but not reads of output",
    [call("a", "bash_output"), step, call("b", "bash_output")],
    undefined,
    ["background-output:a,b"],
  ],
  [
    "a thought that grows is shown once",
    [thought("a", "The gain must follow the time"), thought("b", "The gain must follow the time between")],
    undefined,
    ["reasoning-group:b"],
  ],
  [
    "a finished thought stays",
    [thought("a", "x".repeat(30), 5), thought("b", "x".repeat(31))],
    undefined,
    ["reasoning-group:a,b"],
  ],
  [
    "plans, subagents and coordination",
    [
      call("a", "todowrite", { input: { todos: [] } }),
      call("b", "task"),
      call("c", "workflow_status"),
      call("d", "question"),
    ],
    undefined,
    ["plan:a", "subagent:b", "internal-process:c", "question:d"],
  ],
])("%s", (_name, views, options, expected) => {
  expect(shape(views, options)).toEqual(expected);
});

test("a command keeps its place and its id from the wait for a permission to its end", () => {
  const command = (state: object) => toolPart("bash", state, { id: "w", callID: "call_w" });
  const waiting = command({ status: "running" });
  const waitingToolReferences = new Set([sessionToolCallKey(waiting)]);
  const places = (part: ToolPart, options: ActivityItemOptions) =>
    batchProcessItems(buildActivityItems([view(part), call("a", "read")], options).items);
  const ids = (part: ToolPart, options: ActivityItemOptions) =>
    places(part, options).map((entry) => [entry.id, "items" in entry && entry.items.map(({ id }) => id)]);
  const atFirst = ids(waiting, { ...CODE, waitingToolReferences });
  expect(atFirst).toEqual([["batch:w", ["w"]]]);
  for (const state of [
    { status: "running" },
    { status: "error", error: "no" },
    { output: "ok" },
    { metadata: { exit: 2 } },
  ]) {
    expect(ids(command(state), CODE)).toEqual(atFirst);
  }
  expect(shape([view(waiting)], { waitingToolReferences })).toEqual(["material:w"]);
});

test("routine calls fold only within the steps of one answer", () => {
  const messages = [
    userMessage("msg_u", 1),
    answerMessage("msg_1", 2, { finish: "tool-calls" }),
    answerMessage("msg_2", 3, { finish: "tool-calls" }),
    answerMessage("msg_3", 4, { finish: "stop" }),
    answerMessage("msg_4", 5, { finish: "tool-calls" }),
  ];
  const views = ["msg_1", "msg_2", "msg_4"].map((id) => call(id, "read", {}, id));
  const options = { ...CODE, routineScopeByMessageID: routineScopeByMessage(messages) };
  expect(shape(views, options)).toEqual(["routine:msg_1,msg_2", "routine:msg_4"]);
});

test("equal ids stay apart, and letters never hide in a batch", () => {
  const { items } = buildActivityItems([
    words("t"),
    words("t"),
    call("a", "read"),
    thought("r", "hm"),
    call("b", "send_message"),
  ]);
  expect(items.map(({ id }) => id)).toEqual(["t", "t:2", "a", "r", "b"]);
  expect(batchProcessItems(items).map(({ kind, id }) => [kind, id])).toEqual([
    ["entry", "t"],
    ["entry", "t:2"],
    ["batch", "batch:a"],
    ["entry", "b"],
  ]);
});

test("what is said before the first call stands in the open", () => {
  const split = (options?: { workAlreadyStarted: boolean }) =>
    splitPublicNarration([thought("r", "hm"), words("a"), call("b", "read"), words("c")], options).publicNarration;
  expect(split().map(({ id }) => id)).toEqual(["a"]);
  expect(split({ workAlreadyStarted: true })).toEqual([]);
});

test("a turn ends with its latest reply", () => {
  const reply = (id: string, completed: number) => answerMessage(id, 1, { time: { created: 1, completed } });
  const clocks = turnClocksByUserMessage([userMessage("msg_u", 500), reply("a", 3000), reply("b", 1000)]);
  expect(clocks.get("msg_u")).toEqual({ start: 500, end: 3000 });
});

test.each([
  ["auto", "pending", "critical-only", false],
  ["auto", "error", "critical-only", true],
  ["auto", "running", true, true],
  ["auto", "error", "manual", false],
  ["user-open", "completed", "manual", true],
  ["user-closed", "error", undefined, false],
] as const)("%s, %s, %s opens: %s", (policy, status, autoOpen, expected) => {
  expect(shouldAutoOpen(policy, status, autoOpen)).toBe(expected);
});
