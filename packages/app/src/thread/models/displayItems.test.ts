import type { MessagePart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { textPart, toolPart, userMessage } from "../../../test/records";
import {
  groupPartsForDisplay,
  groupTerminalActivity,
  isStreamingTextPart,
  joinTextParts,
  orderMessagesByCreated,
  separateInBandReasoning,
  terminalGroupInterruptionSummary,
} from "./displayItems";
import { splitReasoningText } from "./reasoningText";

const marker = (type: "step-start" | "step-finish", id: string): MessagePart => ({ ...textPart(""), id, type });
const call = (tool: string, id = tool, state: object = {}) => toolPart(tool, state, { id });
const shape = (parts: readonly MessagePart[]) => groupPartsForDisplay(parts).map(({ type, id }) => `${type} ${id}`);

test("three looks around in a row fold together; only what is drawn parts them", () => {
  const text = textPart("x");
  expect(shape([call("read"), call("grep"), call("glob"), text])).toEqual(["explored read", "text prt_t"]);
  expect(shape([call("read"), marker("step-start", "s"), call("read", "r2"), call("glob")])).toEqual(["explored read"]);
  expect(shape([call("read"), marker("step-finish", "s"), call("read", "r2"), call("glob")])).toHaveLength(4);
  const [group] = groupPartsForDisplay([call("read"), call("grep", "g", { status: "error" }), call("glob")]);
  expect(group).toMatchObject({ failed: true });
});

test("commands in a row are one group with one status", () => {
  const at = (start: number, end: number, more: object = {}) => ({ time: { start, end }, ...more });
  const parts = [
    call("bash", "a", at(0, 1000)),
    marker("step-finish", "s"),
    call("bash", "b", at(500, 3000, { metadata: { exit: 2 } })),
    textPart("x"),
    call("bash", "c", { status: "running" }),
  ];
  const items = groupTerminalActivity(groupPartsForDisplay(parts));
  expect(items.map(({ id }) => id)).toEqual(["terminal-activity-a", "s", "prt_t", "terminal-activity-c"]);
  expect(items[0]).toMatchObject({ status: "error", failedCount: 1, durationMs: 3000 });
  expect(items[3]).toMatchObject({ status: "running" });
  expect(items[3]).not.toHaveProperty("durationMs");
  const twice = groupTerminalActivity(groupPartsForDisplay([call("bash", "x"), textPart("y"), call("bash", "x")]));
  expect(twice.map(({ id }) => id)).toEqual(["terminal-activity-x", "prt_t", "terminal-activity-x:2"]);
});

test("a group tells of commands that were cut off", () => {
  speakEnglish();
  const aborted = { status: "error", error: " tool execution ABORTED. " };
  const parts = [call("bash", "a", aborted), call("bash", "b", aborted), call("bash", "c", { metadata: { exit: 1 } })];
  const [group] = groupTerminalActivity(groupPartsForDisplay(parts));
  if (group?.type !== "terminal-activity") throw new Error("no group");
  expect(terminalGroupInterruptionSummary(group)).toBe("3 tool calls, 2 interrupted or unconfirmed, 1 failed");
});

test.each([
  ["<thinking>\nplan\n</thinking>\nanswer", { reasoning: "plan", text: "answer", unclosed: false }],
  ["<thinking>\nplan\n", { reasoning: "plan", text: "", unclosed: true }],
  ["\u001cthinking", { reasoning: "", text: "", unclosed: true }],
  ["<|thought|>a<|thought|><|channel>thought\nb<channel|>\n  c", { reasoning: "a\n\nb", text: "  c", unclosed: false }],
  ["<thinking> plan\n</thinking>", undefined],
  ["so <thinking>\nplan\n</thinking>", undefined],
])("reasoning inside the text %j", (text, split) => {
  expect(splitReasoningText(text)).toEqual(split);
});

test("reasoning in an answer becomes an item of its own", () => {
  const items = (text: string) =>
    separateInBandReasoning(groupPartsForDisplay([textPart(text, { id: "t1", time: { start: 5 } })]));
  expect(items("<thinking>\nplan\n</thinking>\nanswer")).toMatchObject([
    { type: "reasoning", id: "t1:reasoning", part: { text: "plan", time: { start: 5, end: 5 } } },
    { type: "text", id: "t1", part: { text: "answer" } },
  ]);
  expect(items("<thinking>\nplan")).toMatchObject([{ type: "reasoning", id: "t1", part: { time: { start: 5 } } }]);
  expect(items("\u001cthinking")).toEqual([]);
  const broken = [{}, { text: "a", id: undefined }].map((fields) => ({ ...textPart("a"), text: undefined, ...fields }));
  expect(separateInBandReasoning(groupPartsForDisplay(broken as never))).toEqual([]);
});

test("a text streams while the session is busy and the text hasn't ended", () => {
  expect(isStreamingTextPart(textPart("a", { time: { start: 1 } }), "busy")).toBe(true);
  expect(isStreamingTextPart(textPart("a", { time: { start: 1 } }), "idle")).toBe(false);
  expect(isStreamingTextPart(textPart("a", { time: { start: 1, end: 2 } }), "busy")).toBe(false);
  expect(joinTextParts([textPart("a", { synthetic: true }), textPart("b"), textPart("c", { ignored: true })])).toBe(
    "b\nc",
  );
});

test("messages stay as they are when they are in order, and equal times go by id", () => {
  const ordered = [userMessage("B", 1), userMessage("a", 1), userMessage("c", 2)];
  expect(orderMessagesByCreated(ordered)).toBe(ordered);
  expect(orderMessagesByCreated(ordered.toReversed())).toEqual(ordered);
  const broken = [userMessage("c", 2), userMessage("a", Number.NaN)];
  expect(orderMessagesByCreated(broken)).toBe(broken);

  // The store changes its lists in place.
  const held = [userMessage("a", 1), userMessage("b", 2), userMessage("c", 3)];
  expect(orderMessagesByCreated(held)).toBe(held);
  held[2] = userMessage("c", 1);
  expect(orderMessagesByCreated(held).map(({ id }) => id)).toEqual(["a", "c", "b"]);
});
