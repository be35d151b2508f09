import type { MessageInfo } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import { compareText } from "../../util/text";
import { compactionTurnPhases } from "./compaction";
import { isFinalAnswerMessage, isMessageAbortedError, latestUserMessageID, sortMessages } from "./records";

test("a final answer is finished, says something and calls no tool", () => {
  const answer = answerMessage("msg_a", 1);
  const text = textPart("done");
  expect(isFinalAnswerMessage(answer, [text])).toBe(true);
  const others: [MessageInfo, Parameters<typeof isFinalAnswerMessage>[1]][] = [
    [answer, [text, toolPart("read")]],
    [answer, [{ ...text, messageID: "msg_b" }, text]],
    [answer, [textPart("<thinking>\nplan\n</thinking>")]],
    [answer, [textPart("x", { synthetic: true })]],
    [{ ...answer, finish: "tool-calls" }, [text]],
    [{ ...answer, summary: true }, [text]],
    [{ ...answer, time: { created: 1 } }, [text]],
  ];
  expect(others.map(([message, parts]) => isFinalAnswerMessage(message, parts))).toEqual(others.map(() => false));
});

// The engine's ids may sort before those of the page ("b", "c") or after them.
test.each(["a", "z"])("turns of the same moment stay whole when the engine's ids begin with %s", (engine) => {
  const reply = (place: number, parentID: string) => answerMessage(`${engine}${place}`, 1, { parentID });
  const report = userMessage(`${engine}3`, 1);
  const ordered = [
    ...[answerMessage("y", 0), userMessage("c", 1), reply(1, "c"), reply(2, "c")],
    ...[report, reply(4, report.id), userMessage("b", 1), reply(5, "b"), userMessage("d", 1), userMessage("e", 1)],
  ];
  expect(sortMessages(ordered.toReversed())).toEqual(ordered);
  expect(sortMessages(ordered.toSorted((a, b) => compareText(a.id, b.id)))).toEqual(ordered);
  expect(latestUserMessageID(ordered)).toBe("e");
});

test("an abort is recognised by name or words", () => {
  const errors = [
    { name: "MessageAbortedError", data: { message: "x" } },
    { name: "UnknownError", data: { message: "Session prompt  was canceled" } },
    "aborted by the user",
  ];
  expect(errors.every(isMessageAbortedError)).toBe(true);
  expect(isMessageAbortedError({ name: "APIError", data: { message: "aborted" } })).toBe(false);
});

test("a compaction waits, works and ends", () => {
  const request = userMessage("msg_u", 1);
  const parts = partsIn("msg_u", { ...textPart(""), type: "compaction" });
  const summary = answerMessage("msg_a", 2, { summary: true });
  const phase = (messages: MessageInfo[], more: object = {}) => {
    const { phases, current } = compactionTurnPhases({ messages, parts, status: "busy", ...more });
    return [phases.get("msg_u"), current?.phase];
  };
  const open = { ...summary, finish: undefined, time: { created: 2 } } as unknown as MessageInfo;
  expect(phase([request])).toEqual(["pending", "pending"]);
  expect(phase([request, open])).toEqual(["working", "working"]);
  expect(phase([request, summary])).toEqual(["ready", "waiting"]);
  expect(phase([request, summary], { stopped: true })).toEqual(["ready", undefined]);
  const failed = { ...summary, error: { name: "APIError", data: { message: "x" } } };
  expect(phase([request, failed], { failed: true })).toEqual(["failed", undefined]);
  const reply = answerMessage("msg_b", 3);
  const goesOn = { ...parts, ...partsIn("msg_b", textPart("so")) };
  expect(phase([request, summary, reply], { parts: goesOn })).toEqual(["ready", undefined]);
});
