import type { WorkflowNode, WorkflowRun, WorkflowRunStatus } from "@ostrel/protocol/workflow";
import { beforeEach, describe, expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { workflowNode as node, workflowAttempts, workflowRun } from "../../../test/workflowRuns";
import { summarizeNodeEvidence } from "./evidence";
import {
  classifyWorkflowFailureText,
  describeWorkflowNodeFailure,
  describeWorkflowRunFailure,
  routeWorkflowCommandError,
  workflowCommandErrorMessage,
} from "./failures";
import {
  formatWorkflowArtifactContent,
  resolveNodeWorkspace,
  workflowStatusLabel,
  workflowWorkspaceLabel,
} from "./labels";
import { type AllowedWorkflowActions, getAllowedWorkflowActions, workflowAttemptLimitMessage } from "./rules";

beforeEach(speakEnglish);

const allowed = (actions: AllowedWorkflowActions) =>
  Object.entries(actions)
    .filter(([, isAllowed]) => isAllowed)
    .map(([name]) => name)
    .join(" ");

test.each<[status: WorkflowRunStatus, actions: string]>([
  ["running", "pause cancel retry"],
  ["pausing", "resume cancel retry"],
  ["paused", "resume cancel retry"],
  ["cancelling", ""],
  ["interrupted", "resume cancel retry"],
  ["succeeded", ""],
  ["failed", "cancel retry"],
  ["cancelled", ""],
])("%s: %s", (status, actions) => {
  const run = workflowRun(1, { status });
  expect(allowed(getAllowedWorkflowActions(run, "synced", false))).toBe(actions);
  expect(allowed(getAllowedWorkflowActions(run, "synced", true))).toBe("");
  expect(allowed(getAllowedWorkflowActions(run, "reconnecting", false))).toBe("");
});

test("nothing is retried while an attempt runs", () => {
  const attempts = workflowAttempts(1, { status: "running" });
  const run = workflowRun(1, { status: "failed", nodes: [node("a", "failed", { attempts })] });
  expect(allowed(getAllowedWorkflowActions(run, "synced", false))).toBe("cancel");
});

describe("used up attempts", () => {
  const used = (status: WorkflowNode["status"], maxAttempts?: number): WorkflowRun =>
    workflowRun(1, {
      status: "interrupted",
      plan: { nodes: [], ...(maxAttempts !== undefined && { maxAttempts }) },
      nodes: [node("a", status, { attempts: workflowAttempts(2) }), node("b", "failed")],
    });

  test.each([
    [used("failed", 2), "retry", "a", "Attempt limit reached (2 attempts); no further retries available"],
    [used("failed", 2), "retry", "b", null],
    [used("failed", 3), "retry", "a", null],
    [
      used("interrupted", 2),
      "retry",
      "b",
      "Another interrupted step has reached the attempt limit (2 attempts); no further retries available",
    ],
    [
      used("interrupted", 2),
      "resume",
      undefined,
      "An interrupted step has reached the attempt limit (2 attempts); the workflow cannot resume",
    ],
    [used("interrupted"), "resume", undefined, null],
    [used("interrupted", 0), "resume", undefined, null],
    [used("interrupted", 1.5), "resume", undefined, null],
  ] as const)("case %#", (run, action, nodeID, message) => {
    expect(workflowAttemptLimitMessage(run, action, nodeID)).toBe(message);
    if (action === "resume") expect(getAllowedWorkflowActions(run, "synced", false).resume).toBe(message === null);
  });
});

test.each([
  ["Attempt budget exceeded for step a", "The step has reached its attempt limit and cannot continue"],
  ["attempt budget exceeded", undefined],
  ["this operation was aborted.", "The execution request was interrupted; no complete result received"],
  ["Workflow deadline exceeded", "The workflow has reached its runtime limit"],
  [
    "Execution owner closed; explicitly resume remaining read-only work",
    "The execution process stopped; unfinished steps need recovery",
  ],
  ["等待模型的结果超时", "Timed out waiting for execution results; no complete result received"],
  ["TimeoutError: no answer\nsecond line", undefined],
  ["Forbidden.", "Permission required for execution was denied"],
  [
    "Invalid output or execution failure:  Unexpected end of JSON input",
    "Invalid execution result format; this step cannot complete",
  ],
  ["Model not found: lyra-9", "The current model is unavailable. Check the model configuration and retry"],
  ["The gateway said HTTP: 503", "The model service is temporarily unavailable. Please retry later"],
  ["The gateway said HTTP: 5030", undefined],
  ["  ", undefined],
  ["Something else", undefined],
])("%s", (text, explanation) => {
  expect(classifyWorkflowFailureText(text)).toBe(explanation);
});

test("a failed step is explained by itself, else by its last attempt, and only while that is its state", () => {
  const timeout = "Timed out waiting for execution results; no complete result received";
  const attempts = workflowAttempts(1, { error: "Request timed out." });
  const failed = node("a", "failed", { error: "???", attempts });
  expect(describeWorkflowNodeFailure(failed)).toBe(timeout);
  expect(
    describeWorkflowNodeFailure({ ...failed, attempts: workflowAttempts(1, { status: "running" }) }),
  ).toBeUndefined();
  expect(describeWorkflowNodeFailure({ ...failed, status: "running" })).toBeUndefined();

  const run = (nodes: readonly WorkflowNode[], reason = "Forbidden") =>
    workflowRun(1, { status: "failed", reason, nodes });
  expect(describeWorkflowRunFailure(run([failed, { ...failed, id: "b" }]))).toBe(timeout);
  expect(describeWorkflowRunFailure(run([failed, node("b", "failed", { error: "Forbidden" })]))).toMatch(
    /^Multiple steps/,
  );
  expect(describeWorkflowRunFailure(run([]))).toBe("Permission required for execution was denied");
});

test("a command that was refused says why", () => {
  const refused = Object.assign(new Error("Revision 4 expected"), { status: 409 });
  expect(workflowCommandErrorMessage(refused)).toBe("The workflow has changed. Check the latest state and retry");
  expect(workflowCommandErrorMessage(new Error("This step needs no retry"))).toBe("This step needs no retry");
  expect(workflowCommandErrorMessage(undefined)).toBe("Action not completed. Please retry");
  const usedUp = new Error("Attempt budget exceeded for step a");
  expect(workflowCommandErrorMessage(usedUp, undefined, { maxAttempts: 3, action: "retry" })).toMatch(/\(3 attempts\)/);
  expect(workflowCommandErrorMessage(usedUp)).toMatch(/^The step has reached/);

  const error = { runID: "run_1", type: "cancel", message: "No" };
  expect(routeWorkflowCommandError(error, "run_1")).toEqual({ dialog: "No" });
  expect(routeWorkflowCommandError(error, "run_2")).toEqual({ panel: "No" });
});

test("the evidence of a result names its worst fault", () => {
  const evidence = {
    source: "session-tools",
    scope: "child-session",
    commandsAfterLastEdit: 2,
    successfulCommandsAfterLastEdit: 2,
    failedCommands: 0,
    unresolvedCommands: 0,
    freshness: "commands-after-edit",
    issues: [],
    truncated: false,
  } as const;
  const tests = [
    { command: "npm test", exitCode: 0 },
    { command: "npm run lint", exitCode: 1, status: "completed" },
  ] as const;
  const summary = summarizeNodeEvidence({ changedFiles: ["a.ts"], tests, commit: "0123456789", evidence });
  expect(summary).toMatchObject({ label: "1 file · Tests 1/2 · @01234567 · Verified record", severity: "success" });
  expect(summary?.title.split("\n")[1]).toBe("Tests: npm test (0); npm run lint (1)");
  const severities = [
    {},
    { evidence: { ...evidence, truncated: true } },
    { evidence: { ...evidence, truncated: true, failedCommands: 1 } },
  ];
  expect(severities.map((metadata) => summarizeNodeEvidence(metadata)?.label)).toEqual([
    "Awaiting verification",
    "Incomplete evidence",
    "Evidence has issues",
  ]);
  expect(summarizeNodeEvidence(undefined)).toBeUndefined();
});

test("where a step works", () => {
  const run = workflowRun(1, { workspaces: { docs: { directory: "/work/docs" } } });
  const label = (workspaceRef: string | null, workspace?: "isolated") => {
    const spec = { kind: "agent", id: "a", title: "a", prompt: "x", workspaceRef } as const;
    return workflowWorkspaceLabel(
      resolveNodeWorkspace(run, node("a", "pending", { spec, ...(workspace && { workspace }) })),
    );
  };
  expect([label(null), label("docs", "isolated"), label("gone"), label("constructor")]).toEqual([
    "Shared · Current",
    "Isolated · docs",
    "Shared · Current",
    "Shared · Current",
  ]);
});

test("what isn't known is shown as it is", () => {
  expect(formatWorkflowArtifactContent({ format: "json", content: '{"a":1}' })).toBe('{\n  "a": 1\n}');
  expect(formatWorkflowArtifactContent({ format: "json", content: "{a" })).toBe("{a");
  expect([workflowStatusLabel("waiting"), workflowStatusLabel("toString")]).toEqual([
    "Waiting for child steps",
    "Unknown status",
  ]);
});
