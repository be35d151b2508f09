import type { MessageInfo } from "@ostrel/protocol/engine";
import type { WorkflowAttempt, WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { expect, test } from "vitest";
import { aborted, DIRECTORY, failure, reply, SESSION, user } from "../../../test/sessionRecords";
import type { HistoryWindowState } from "../../runtime/history/historyWindows";
import type { SessionErrorEntry } from "../../thread/models/records";
import { appendTraceIdLine, resolveAttemptTraceId, resolveFailedAttemptTarget } from "./failedAttempts";
import { buildAttemptModelMetadata } from "./modelMetadata";
import { runningWorkflowEntry } from "./sessionWorkflowActivity";

const TRACE = "a".repeat(32);
const attempt = (id: string, fields: Partial<WorkflowAttempt> = {}): WorkflowAttempt => ({
  id,
  number: 1,
  status: "failed",
  startedAt: 100,
  finishedAt: 200,
  requirementsVersion: 1,
  childSessionID: SESSION,
  ...fields,
});
const node = (id: string, ...attempts: readonly WorkflowAttempt[]): WorkflowNode => ({
  id,
  spec: { kind: "agent", id, title: id, prompt: "x" },
  status: "failed",
  planVersion: 1,
  attempts,
});
const run = (...nodes: readonly WorkflowNode[]): WorkflowRun => ({
  protocolVersion: 1,
  id: "run_1",
  sessionID: "ses_0",
  directory: DIRECTORY,
  title: "",
  revision: 1,
  planVersion: 1,
  status: "failed",
  plan: { nodes: [] },
  nodes,
  deliveries: [],
  requirements: [],
  requirementsVersion: 1,
  createdAt: 1,
  updatedAt: 2,
  reason: "",
});

test("a failed attempt is only explained when no other attempt can have used its session at the time", () => {
  const failed = node("n1", attempt("t1"));
  expect(resolveFailedAttemptTarget(run(failed), failed)).toMatchObject({ attemptID: "t1", childSessionID: SESSION });
  const later = attempt("t2", { startedAt: 201, finishedAt: 300 });
  expect(resolveFailedAttemptTarget(run(failed, node("n2", later)), failed)).toBeDefined();
  const overlapping = attempt("t2", { startedAt: 200, finishedAt: 300 });
  expect(resolveFailedAttemptTarget(run(failed, node("n2", overlapping)), failed)).toBeUndefined();
  const running = node("n1", attempt("t1", { status: "running" }));
  expect(resolveFailedAttemptTarget(run(running), running)).toBeUndefined();
});

const failed = reply("a1", "u1", 120, { error: failure("x"), diagnostic: { traceID: TRACE } });

test.each<
  [name: string, traceID: string | undefined, messages: readonly MessageInfo[], history?: readonly SessionErrorEntry[]]
>([
  ["of the reply", TRACE, [user("u1", 110), failed]],
  ["of the report", TRACE, [user("u1", 110)], [{ message: "x", time: 130, turnID: "u1", traceID: TRACE }]],
  ["twice the same", TRACE, [user("u1", 110), failed], [{ message: "x", time: 130, turnID: "u1", traceID: TRACE }]],
  [
    "two of them",
    undefined,
    [user("u1", 110), failed],
    [{ message: "x", time: 130, turnID: "u1", traceID: "b".repeat(32) }],
  ],
  ["of another turn", undefined, [user("u1", 110)], [{ message: "x", time: 130, turnID: "u0", traceID: TRACE }]],
  ["after the user's stop", undefined, [user("u1", 110), { ...failed, error: aborted }]],
  ["after the attempt", undefined, [user("u1", 210), { ...failed, time: { created: 220, completed: 230 } }]],
])("the trace id %s", (_name, traceID, messages, history = []) => {
  const failedNode = node("n1", attempt("t1"));
  const target = resolveFailedAttemptTarget(run(failedNode), failedNode);
  expect(target && resolveAttemptTraceId(target, messages, history)).toBe(traceID);
});

test("a trace id is added only when it is one", () => {
  expect([appendTraceIdLine("Failed", TRACE), appendTraceIdLine("Failed", "0".repeat(32))]).toEqual([
    `Failed\nTrace ID：${TRACE}`,
    "Failed",
  ]);
});

const window = (fields: Partial<HistoryWindowState>): HistoryWindowState => ({
  loadedCount: 1,
  hasOlder: false,
  loading: false,
  revision: 1,
  ...fields,
});
const model = { providerID: "p", modelID: "m" };

test.each<
  [
    status: string,
    coverage: string,
    request: string | undefined,
    input: Parameters<typeof buildAttemptModelMetadata>[0],
  ]
>([
  ["not-started", "not-loaded", undefined, {}],
  ["unlinked", "not-loaded", undefined, { attemptID: "t1" }],
  ["not-loaded", "not-loaded", undefined, { childSessionID: SESSION }],
  ["read-error", "not-loaded", undefined, { childSessionID: SESSION, readError: true }],
  [
    "recorded",
    "complete",
    "recorded",
    {
      childSessionID: SESSION,
      history: window({ strategy: "cursor" }),
      messages: [user("u1", 1, { variant: "high" }), reply("a1", "u1", 2, model)],
    },
  ],
  [
    "not-recorded",
    "partial",
    "parent-not-loaded",
    { childSessionID: SESSION, history: window({ hasOlder: true }), messages: [reply("a1", "u1", 2)] },
  ],
  [
    "multiple-models",
    "complete",
    "parent-unavailable",
    {
      childSessionID: SESSION,
      history: window({ strategy: "cursor" }),
      messages: [reply("a1", "u1", 2, model), reply("a2", "u1", 3, { ...model, modelID: "n" })],
    },
  ],
])("models %s, %s", (status, coverage, request, input) => {
  const metadata = buildAttemptModelMetadata(input);
  expect([metadata.status, metadata.coverage, metadata.requests[0]?.status]).toEqual([status, coverage, request]);
});

test("the newest running run stands for the session", () => {
  const runs = [1, 2].map((updatedAt) => ({
    id: `run_${updatedAt}`,
    sessionID: SESSION,
    directory: DIRECTORY,
    status: "running" as const,
    revision: 1,
    createdAt: 5,
    updatedAt,
    pendingDelivery: false,
    reason: "",
  }));
  const entry = runningWorkflowEntry(
    { status: "ready", runs, truncated: true },
    { directory: DIRECTORY, sessionID: SESSION },
  );
  expect(entry).toEqual({ count: 2, runID: "run_2", reliable: false });
});
