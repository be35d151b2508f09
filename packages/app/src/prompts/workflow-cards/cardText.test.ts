import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { beforeEach, expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { workflowNode as node, workflowRun } from "../../../test/workflowRuns";
import { describeWorkflowCard } from "./cardText";
import type { WorkflowCardPhase } from "./lifecycle";

beforeEach(speakEnglish);

const nodes = [
  node("Plan", "succeeded"),
  node("Read", "running", { activity: { text: "Reading", updatedAt: 1 } }),
  node("Mean", "running", { activity: { text: "Computing", updatedAt: 2 } }),
];

test.each<[activity: string, phase: WorkflowCardPhase, run: Partial<WorkflowRun>]>([
  ["Mean · Computing", "running", {}],
  ["Gain · Waiting to be scheduled", "running", { nodes: [node("Gain")] }],
  ["Steps complete; waiting for results", "waiting-delivery", { status: "succeeded" }],
  ["Steps complete; summarizing", "summarizing", { status: "succeeded" }],
  ["Organizing returned results", "summarizing", { status: "failed" }],
  ["Completed", "completed", { status: "succeeded" }],
  ["Status unconfirmed", "unknown", { status: "succeeded" }],
  [
    "Failed · Permission required for execution was denied",
    "unknown",
    { status: "failed", reason: "Forbidden", nodes: [] },
  ],
])("%s", (activity, phase, run) => {
  const entry = { run: workflowRun(1, { nodes, ...run }), phase, stale: false };
  expect(describeWorkflowCard(entry, false, false).activity).toBe(activity);
});

test("what may be out of date is never told as if it were known", () => {
  const entry = { run: workflowRun(1, { nodes }), phase: "unknown", stale: true } as const;
  expect(describeWorkflowCard(entry, true, true)).toEqual({
    phase: "Progress connection interrupted",
    count: "1/3 steps succeeded",
    activity: "Progress connection interrupted · Last confirmed: In progress",
    states: "Last confirmed: Completed 1 · In progress 2",
  });
});
