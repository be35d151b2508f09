import { describe, expect, test } from "vitest";
import {
  copyWorkflowNodeSpec,
  isValidWorkflowPlan,
  normalizeWorkflowCommand,
  toWorkflowErrorDetail,
  validateWorkflowActivitySummary,
  validateWorkflowArtifact,
  validateWorkflowRunSnapshot,
  validateWorkflowStreamEvent,
} from "./workflow";

const spec = { id: "n1", title: "Look", kind: "agent", prompt: "Look around", workspaceRef: null };
const node = { id: "n1", spec, status: "running", planVersion: 1, attempts: [] };
const run = {
  protocolVersion: 1,
  id: "run1",
  sessionID: "ses_1",
  directory: "/w",
  title: "",
  revision: 3,
  planVersion: 1,
  status: "running",
  plan: { nodes: [spec] },
  nodes: [node],
  deliveries: [],
  requirements: [],
  requirementsVersion: 0,
  createdAt: 1,
  updatedAt: 2,
  reason: "",
  future: { kept: true },
  replans: null,
};
const attempt = { id: "a1", number: 1, status: "running", startedAt: 1, requirementsVersion: 0 };

function failure(call: () => unknown) {
  try {
    call();
  } catch (error) {
    const { kind, message } = toWorkflowErrorDetail(error);
    return `${kind}: ${message}`;
  }
  return "accepted";
}
const INVALID = "invalid-response: Invalid Workflow response.";

test("a run comes out frozen, with fields that nobody knows", () => {
  const accepted = validateWorkflowRunSnapshot(structuredClone(run));
  expect(accepted).toEqual(run);
  expect(Object.isFrozen(accepted.nodes[0]?.spec)).toBe(true);
});

test.each([
  [
    "another protocol counts before broken fields",
    { protocolVersion: 2, id: 5 },
    "incompatible: Unsupported Workflow protocol version.",
  ],
  ["a node's id differs from its spec's", { nodes: [{ ...node, id: "n2" }] }, INVALID],
  ["two nodes with one id", { nodes: [node, node] }, INVALID],
  [
    "null for an optional field",
    { nodes: [{ ...node, activity: { text: "", updatedAt: 1, attemptID: null } }] },
    INVALID,
  ],
  ["an attempt with invalid delegation", { nodes: [{ ...node, attempts: [{ ...attempt, delegation: {} }] }] }, INVALID],
  ["a workspace without directory", { workspaces: { main: {} } }, INVALID],
  ["a fraction as revision", { revision: 1.5 }, INVALID],
  ["an unknown status", { status: "resting" }, INVALID],
  ["a whole attempt", { nodes: [{ ...node, attempts: [attempt] }] }, "accepted"],
])("runs: %s", (_name, change, expected) => {
  expect(failure(() => validateWorkflowRunSnapshot({ ...run, ...change }))).toBe(expected);
});

test.each([
  [{ timeoutMs: 0 }, true],
  [{ timeoutMs: 100 }, true],
  [{ timeoutMs: 50 }, false],
  [{ maxAttempts: 6 }, false],
  [{ maxReplans: 0 }, true],
  [{ concurrency: 0 }, false],
])("plan limits: %j", (limits, valid) => {
  expect(isValidWorkflowPlan({ nodes: [spec], ...limits })).toBe(valid);
});

describe("activity summaries", () => {
  const entry = {
    id: "run1",
    sessionID: "ses_1",
    directory: "C:\\w",
    status: "paused",
    revision: 1,
    createdAt: 1,
    updatedAt: 1,
    pendingDelivery: false,
    reason: "",
  };
  const check = (change: object, directory = "C:\\w") =>
    failure(() => validateWorkflowActivitySummary({ protocolVersion: 1, runs: [entry], ...change }, directory));

  test("hold for exactly the asked directory, each run once", () => {
    const foreign = "invalid-response: Invalid workspace Workflow activity summary.";
    expect(check({})).toBe("accepted");
    expect(check({}, "C:/w")).toBe(foreign);
    expect(check({ runs: [entry, entry] })).toBe(foreign);
    expect(check({ next: "" })).toBe(INVALID);
    expect(check({ runs: [null] })).toBe(INVALID);
  });
});

test.each([
  [{ type: "workflow.heartbeat", headRevision: 4 }, "accepted"],
  [{ type: "workflow.heartbeat" }, INVALID],
  [{ type: "workflow.resync_required", reason: "" }, "accepted"],
  [
    { type: "workflow.heartbeat", headRevision: 4, snapshot: {} },
    "incompatible: Unsupported Workflow protocol version.",
  ],
  [{ runID: "run1", revision: 3, planVersion: 1, kind: "node", reason: "", createdAt: 1, snapshot: run }, "accepted"],
  [{ runID: "run1", revision: 4, planVersion: 1, kind: "node", reason: "", createdAt: 1, snapshot: run }, INVALID],
])("stream events: %j", (event, expected) => {
  expect(failure(() => validateWorkflowStreamEvent({ protocolVersion: 1, ...event }))).toBe(expected);
});

test("live activity has a version from 1 and a short text", () => {
  const activity = {
    protocolVersion: 1,
    type: "workflow.activity",
    runID: "r",
    nodeID: "n",
    attemptID: "a",
    updatedAt: 1,
  };
  const check = (version: number, text: string) =>
    failure(() => validateWorkflowStreamEvent({ ...activity, version, text }));
  expect([check(1, "x".repeat(2000)), check(0, ""), check(1, "x".repeat(2001))]).toEqual([
    "accepted",
    INVALID,
    INVALID,
  ]);
});

test("an artifact must be the asked one", () => {
  const artifact = { id: "art", runID: "run1", nodeID: "n1", format: "text", content: "", createdAt: 1 };
  expect(validateWorkflowArtifact(artifact, "run1", "art").id).toBe("art");
  expect(failure(() => validateWorkflowArtifact(artifact, "run1", "other"))).toBe(
    "invalid-response: Workflow artifact belongs to a different request.",
  );
});

test("commands keep their known fields only", () => {
  expect(normalizeWorkflowCommand({ type: "pause", extra: 1 })).toEqual({ type: "pause" });
  expect(normalizeWorkflowCommand({ type: "plan.revise", reason: "r", add: [{ ...spec, x: 1 }] })).toEqual({
    type: "plan.revise",
    reason: "r",
    add: [spec],
  });
  for (const command of [{ type: "continue", timeoutMs: 99 }, { type: "retry" }, { type: "dance" }]) {
    expect(failure(() => normalizeWorkflowCommand(command))).toBe("invalid-response: Invalid Workflow command.");
  }
});

test("a copied spec has its keys in one order", () => {
  const copy = copyWorkflowNodeSpec({
    deliver: true,
    template: { prompt: "p", title: "t" },
    key: "k",
    source: "s",
    kind: "expand",
    title: "t",
    id: "e",
  });
  expect(JSON.stringify(copy)).toBe(
    '{"id":"e","title":"t","kind":"expand","source":"s","key":"k","template":{"title":"t","prompt":"p"},"deliver":true}',
  );
});
