import { expect, test } from "vitest";
import { answerMessage } from "../../../../test/records";
import { describeTurn } from "./activityRowModel";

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
