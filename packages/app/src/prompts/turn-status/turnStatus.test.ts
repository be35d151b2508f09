import { expect, test } from "vitest";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import type { PartsByMessage } from "../../thread/models/records";
import { shouldShowFloatingPlan, summarizeTodoProgress } from "./floatingPlanModel";
import { type ResponsePhaseInput, resolveResponseStatus } from "./responsePhase";
import { resolveRetryStatus } from "./retryStatusModel";

const TEXT = textPart("Half an ans", { time: { start: 1 } });
const THOUGHT = textPart("<thinking>\nOld gauges first\nThen the new", { time: { start: 1 } });
const open = answerMessage("msg_a", 2, { time: { created: 2 } });

function status(parts: PartsByMessage, fields: Partial<ResponsePhaseInput> = {}) {
  return resolveResponseStatus({
    busy: true,
    retry: false,
    stopping: false,
    question: false,
    approval: false,
    outcome: "running",
    turnID: "msg_u",
    messages: [userMessage("msg_u", 1), open],
    parts,
    ...fields,
  });
}

test("the status names what happens now", () => {
  expect(status({})).toEqual({ phase: "waiting" });
  expect(status(partsIn("msg_a", TEXT)).phase).toBe("replying");
  expect(status(partsIn("msg_a", THOUGHT))).toEqual({ phase: "thinking", detail: "Then the new" });
  // A call that runs counts more than the text after it.
  expect(status(partsIn("msg_a", toolPart("bash", { status: "running" }), TEXT)).phase).toBe("tools");
  expect(status(partsIn("msg_a", TEXT), { approval: true }).phase).toBe("approval");
  expect(status({}, { busy: false, messages: [userMessage("msg_u", 1), answerMessage("msg_a", 2)] }).phase).toBe(
    "completed",
  );
  // The prompt is there, but its turn doesn't run yet.
  expect(status({}, { busy: false, messages: [userMessage("msg_u", 1)] })).toEqual({ phase: "ended", detail: "" });
});

test("a provider that sends nothing for a minute is named, a retry counts down", () => {
  const quiet = { active: true, phase: "thinking", stalledMs: 50_000, observedAt: 1000 };
  expect(resolveRetryStatus(quiet, 2000)).toBeUndefined();
  expect(resolveRetryStatus(quiet, 11_000)).toEqual({ kind: "upstream-slow", waitedMs: 60_000, phase: "thinking" });
  const retry = { attempt: 2, message: "overloaded", next: 5000, phase: "backoff" as const };
  expect(resolveRetryStatus({ active: true, retry }, 2000)).toMatchObject({ phase: "backoff", remainingMs: 3000 });
  expect(resolveRetryStatus({ active: true, retry }, 6000)).toMatchObject({ phase: "awaiting-retry", remainingMs: 0 });
});

test("a plan shows while it runs, and once more when it is done", () => {
  const plan = (...statuses: readonly ("pending" | "in_progress" | "completed")[]) =>
    summarizeTodoProgress(
      statuses.map((state, index) => ({ id: `${index}`, content: "x", status: state, priority: "" })),
    );
  const half = plan("completed", "pending");
  expect(half).toMatchObject({ activeIndex: 1, completed: 1, total: 2 });
  expect([true, false].map((running) => shouldShowFloatingPlan(half, running, false))).toEqual([true, false]);
  const done = plan("completed", "completed");
  expect([false, true].map((isHidden) => shouldShowFloatingPlan(done, false, isHidden))).toEqual([true, false]);
});
