import { expect, test } from "vitest";
import { answerMessage, partsIn, textPart, toolPart } from "../../../../test/records";
import { describeTurn, readTurnSteps } from "./activityRowModel";

test("a turn that went on after an error and answered hasn't failed", () => {
  const error = { name: "APIError", data: { message: "Overloaded" } };
  const messages = [answerMessage("a1", 1, { error }), answerMessage("a2", 2)];
  const situation = {
    isLive: false,
    hasFinalAnswer: true,
    sessionError: false,
    taskSummarizing: false,
    foregroundReplyEnded: false,
    sessionStatus: "idle",
  };
  const describe = (sessionError: boolean) =>
    describeTurn({ messages, status: "error" }, { ...situation, sessionError }, undefined);
  expect(describe(false)).toMatchObject({ isFailed: false, status: "completed", needsAttention: false });
  expect(describe(true)).toMatchObject({ isFailed: true, status: "error", needsAttention: true });
});

test("a turn still runs when one of its background tasks has failed or was stopped", () => {
  const situation = { hasFinalAnswer: false, sessionError: false, taskSummarizing: false, foregroundReplyEnded: false };
  const describe = (isLive: boolean, outcome: { failed: boolean; cancelled: boolean }) =>
    describeTurn(
      { messages: [answerMessage("a1", 1)], status: "running" },
      { ...situation, isLive, sessionStatus: "busy", taskOutcome: { state: "running", pending: true, ...outcome } },
      undefined,
    ).status;
  expect(describe(true, { failed: true, cancelled: false })).toBe("running");
  expect(describe(true, { failed: false, cancelled: true })).toBe("running");
  expect(describe(false, { failed: true, cancelled: false })).toBe("error");
});

test("the steps don't repeat the answer when the engine numbers the parts of each message anew", () => {
  const [read, words] = [toolPart("read", {}, { id: "part-2" }), textPart("Done.", { id: "part-2" })];
  const parts = { ...partsIn("a1", read), ...partsIn("a2", words) };
  const node = { id: "n1", sourceMessageID: "a1", part: { ...read, messageID: "a1" }, status: "completed" } as const;
  const row = {
    kind: "activity-turn",
    id: "r",
    turnID: "u1",
    sourceMessageIDs: ["a1", "a2"],
    messages: [answerMessage("a1", 1), answerMessage("a2", 2)],
    segments: [],
    nodes: [node],
    status: "completed",
  } as const;
  const options = { directory: "/p", isCode: true, continuation: false, compactNarration: false };
  const more = { liveTodos: undefined, workflowActivity: undefined, waitingToolReferences: new Set<string>() };
  expect(readTurnSteps(row, parts, { ...options, ...more }).process.map(({ type }) => type)).not.toContain("text");
});
