import type { WorkflowNode, WorkflowNodeActivity, WorkflowRun } from "@ostrel/protocol/workflow";
import { beforeEach, expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { expandNode, workflowNode as node, workflowAttempts, workflowRun } from "../../../test/workflowRuns";
import { pickVisibleAgentNodes, workflowAgentColorIndex } from "./agents";
import { workflowContinueAvailability } from "./continuation";
import { workflowDeadlineText } from "./deadlines";
import { describeWorkflowNodeDetail } from "./nodeDetail";

beforeEach(speakEnglish);

const activity = (fields: Partial<WorkflowNodeActivity>) => ({ activity: { text: "", updatedAt: 1, ...fields } });

test("a card with many agents shows those that matter, in their order", () => {
  const nodes = [
    ...["a", "b", "c", "d", "e"].map((id) => node(id, "succeeded")),
    node("f", "failed"),
    node("g", "running", activity({ phase: "awaiting-approval" })),
  ];
  const pick = (run: readonly WorkflowNode[]) => {
    const { nodes: shown, hidden } = pickVisibleAgentNodes({ nodes: run });
    return `${shown.map(({ id }) => id).join("")} +${hidden}`;
  };
  expect(pick(nodes)).toBe("abcfg +2");
  expect(pick([...nodes.slice(1), expandNode("x", "running"), node("y", "superseded")])).toBe("bcdefg +0");
});

test("an agent keeps its colour", () => {
  const slots = ["step-1", "step-2", "step-3", "😀"].map((id) => workflowAgentColorIndex("run_1", id));
  expect(slots).toEqual([5, 6, 7, 5]);
});

test.each<[text: string | undefined, node: WorkflowNode, run?: Partial<WorkflowRun>]>([
  ["Permission required for execution was denied", node("a", "failed", { error: "Forbidden" })],
  ["Slow answer", node("a", "running", activity({ warning: "Slow answer", phase: "retrying" }))],
  ["Connection interrupted; retrying", node("a", "running", activity({ phase: "retrying", text: "Reading" }))],
  ["No new activity received; status unconfirmed", node("a", "waiting", activity({ stalled: true }))],
  ["Reading", node("a", "running", activity({ text: " Reading " }))],
  [undefined, node("a", "running", activity({ text: "Reading", attemptID: "older" }))],
  ["Waiting for prerequisites", node("a", "pending", { after: ["gone"] }), { status: "paused" }],
  ["Workflow paused", node("a"), { status: "paused" }],
  ["Not executed yet", node("a"), { status: "failed" }],
  ["Waiting for execution capacity", node("a"), { plan: { nodes: [], concurrency: 1 }, nodes: [node("b", "running")] }],
  ["Waiting to be scheduled", node("a"), { plan: { nodes: [], concurrency: 2 }, nodes: [node("b", "running")] }],
  [undefined, node("a", "succeeded")],
])("a step's line: %s", (text, shown, run = {}) => {
  expect(describeWorkflowNodeDetail(shown, workflowRun(1, run))).toBe(text);
});

test.each<[reason: RegExp | undefined, remaining: number, run: Partial<WorkflowRun>]>([
  [
    undefined,
    2,
    { nodes: [node("a", "failed", { attempts: workflowAttempts(2) }), node("b"), node("c", "succeeded")] },
  ],
  [/previous execution/, 1, { nodes: [node("a", "failed", { attempts: workflowAttempts(1, { status: "running" }) })] }],
  [/limit \(1000\)/, 1, { nodes: [node("a", "failed", { attempts: workflowAttempts(1000) })] }],
  [
    /at most 5/,
    1,
    { plan: { nodes: [], maxAttempts: 5 }, nodes: [node("a", "failed", { attempts: workflowAttempts(5) })] },
  ],
])("continuing a failed run: %s", (reason, remaining, run) => {
  const availability = workflowContinueAvailability(workflowRun(1, { status: "failed", ...run }));
  expect(availability).toMatchObject({ visible: true, remaining });
  expect(availability.reason ?? "").toMatch(reason ?? /^$/);
  expect(workflowContinueAvailability(workflowRun(1, { status: "paused", ...run })).visible).toBe(false);
});

test.each<[text: string | RegExp, run: Parameters<typeof workflowDeadlineText>[0]]>([
  ["No overall deadline", { status: "running" }],
  ["No overall deadline", { status: "running", deadline: 0 }],
  ["No overall deadline", { status: "running", deadline: 1e18 }],
  ["About 2 minutes remaining", { status: "pausing", deadline: 160_001 }],
  ["Less than 1 minute remaining", { status: "running", deadline: 159_999 }],
  ["Time limit reached; awaiting completion confirmation", { status: "running", deadline: 100_000 }],
  ["About 1 minute remaining · Timer continues while paused", { status: "paused", deadline: 160_000 }],
  [/^Deadline \d\d\/\d\d, \d\d:\d\d$/, { status: "cancelled", deadline: 160_000 }],
  [/^Deadline .* · Interruptions do not extend the deadline$/, { status: "interrupted", deadline: 160_000 }],
])("%s", (text, run) => {
  expect(workflowDeadlineText(run, 100_000)).toMatch(text);
});
