import { expect, test } from "vitest";
import type { CompletionState } from "./completionStates";
import { createCompletionTracker } from "./legacyCompletion";

const state = (fields: Partial<CompletionState> = {}): CompletionState => ({
  key: "k",
  directory: "/work",
  sessionID: "ses_1",
  title: "Title",
  running: false,
  blocked: false,
  completionConfirmed: true,
  completionID: "u1",
  resultID: "a1",
  freshResult: false,
  failed: false,
  silent: false,
  workflowChild: false,
  ...fields,
});
const working = state({ running: true, completionConfirmed: false, resultID: undefined, completionID: "u2" });
const answered = state({ completionID: "u2", resultID: "a2", freshResult: true });

test.each<[reports: number, name: string, steps: readonly CompletionState[]]>([
  [0, "finished when first seen", [state(), state()]],
  [1, "seen at work, then with an answer", [working, answered, answered]],
  [1, "first seen before it was at work", [{ ...working, running: false }, working, answered]],
  [1, "the answer came before the end", [working, { ...answered, running: true }, { ...answered, freshResult: false }]],
  [0, "the answer was only loaded", [working, { ...answered, freshResult: false }, answered]],
  [1, "something still had to come", [working, { ...answered, blocked: true }, { ...answered, freshResult: false }]],
  [0, "a task's result was taken up", [working, { ...answered, silent: true }]],
  [0, "a workflow's step", [working, { ...answered, workflowChild: true }, answered]],
  [0, "a failure", [working, { ...answered, failed: true }]],
  [
    2,
    "two turns",
    [working, answered, { ...working, completionID: "u3" }, { ...answered, completionID: "u3", resultID: "a3" }],
  ],
])("%i reports: %s", (reports, _name, steps) => {
  const tracker = createCompletionTracker();
  expect(steps.flatMap((step) => tracker.consume([step]))).toHaveLength(reports);
});

test("a failure is reported where that is wanted, once it is sure", () => {
  const tracker = createCompletionTracker({ includeFailures: true });
  const failed = { ...answered, failed: true };
  expect([working, failed].flatMap((step) => tracker.consume([step]))).toMatchObject([{ failed: true }]);
  expect([working, { ...failed, completionConfirmed: false }].flatMap((step) => tracker.consume([step]))).toEqual([]);
});
