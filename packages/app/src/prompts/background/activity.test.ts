import type { WorkflowRun, WorkflowRunSummary } from "@ostrel/protocol/workflow";
import { expect, test } from "vitest";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import { buildTurnOwnership } from "../../session/turns/messageTurns";
import type { PartsByMessage } from "../../thread/models/records";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { buildWorkflowCardLifecycle } from "../workflow-cards/lifecycle";
import { type BackgroundActivityInput, buildBackgroundActivity } from "./activity";
import { mergeWorkflowRunEvidence, type SessionRuns } from "./evidence";
import { resolveBackgroundTurnContext } from "./turnContext";

const PLACE = { directory: "/work", sessionID: "ses_1" };
const QUIET: SessionRuns = { runs: [], loading: false, truncated: 0, supported: true, connection: "synced" };

function run(id: string, fields: Partial<WorkflowRun> = {}): WorkflowRun {
  return {
    protocolVersion: 1,
    id,
    ...PLACE,
    title: id,
    revision: 3,
    planVersion: 1,
    status: "succeeded",
    plan: { nodes: [] },
    nodes: [],
    deliveries: [],
    requirements: [],
    requirementsVersion: 0,
    createdAt: 10,
    updatedAt: 20,
    reason: "",
    ...fields,
  };
}

function listed(source: WorkflowRun, fields: Partial<WorkflowRunSummary> = {}): WorkflowRunSummary {
  const { id, status, revision, createdAt, updatedAt, reason } = source;
  return { ...PLACE, id, status, revision, createdAt, updatedAt, reason, pendingDelivery: false, ...fields };
}

const workspaceOf = (...runs: readonly WorkflowRunSummary[]) => ({ status: "ready" as const, runs, truncated: false });

const start = toolPart("workflow_start", { metadata: { workflowID: "run_1" } });
const MESSAGES = [userMessage("msg_u", 1), answerMessage("msg_a", 2)];
const PARTS: PartsByMessage = { msg_u: [textPart("Go", { messageID: "msg_u" })], ...partsIn("msg_a", start) };
const REPORT = textPart("<!-- orvane-workflow-report:run_1:3 -->\nDone", { messageID: "msg_r", synthetic: true });

function facts(messages = MESSAGES, parts = PARTS, tasks: readonly BackgroundTaskRecord[] = [], createdAt = 0) {
  const ownership = buildTurnOwnership(messages, parts);
  const input = { ...PLACE, createdAt, messages, parts, ownership, tasks };
  return { ownership, tasks, context: resolveBackgroundTurnContext(input) };
}

function build(input: Partial<BackgroundActivityInput>) {
  return buildBackgroundActivity({
    ...PLACE,
    workflows: QUIET,
    workspace: workspaceOf(),
    transcriptReady: true,
    parentBusy: false,
    needsUserAction: false,
    withdrawnTaskMarkers: [],
    ...facts(),
    ...input,
  });
}

const REPORTED = [...MESSAGES, userMessage("msg_r", 3, { turn: "continuation" }), answerMessage("msg_b", 4)];

test.each([
  ["is unconfirmed", facts(), ["unknown"]],
  ["is over when its report has come", facts(REPORTED, { ...PARTS, msg_r: [REPORT] }), []],
  ["isn't awaited in a fork", facts(MESSAGES, PARTS, [], 5), []],
])("a run that the engine doesn't know %s", (_name, input, expected) => {
  const { states, turnOutcomes } = build(input);
  expect(states).toEqual(expected);
  expect(turnOutcomes.size).toBe(expected.length);
});

test("two sources that contradict each other make a run unknown", () => {
  const running = run("run_1", { status: "running" });
  const merge = (summary: WorkflowRunSummary) =>
    mergeWorkflowRunEvidence({
      ...PLACE,
      workflows: { ...QUIET, runs: [running] },
      workspace: workspaceOf(summary),
    });
  expect(merge(listed(running, { status: "succeeded" }))).toMatchObject([{ status: "unknown", nodesSyncing: true }]);
  expect(merge(listed(running, { status: "succeeded", revision: 4, pendingDelivery: true }))).toMatchObject([
    { status: "succeeded", revision: 4, pendingDelivery: true },
  ]);
});

test("a run that goes on is known by its own stream, an ended one waits for the workspace's list", () => {
  const isSyncing = (status: WorkflowRun["status"], revision: number) => {
    const known = run("run_1", { status });
    const workflows = { ...QUIET, runs: [known] };
    const [evidence] = mergeWorkflowRunEvidence({
      ...PLACE,
      workflows,
      workspace: workspaceOf(listed(known, { status: "running", revision })),
    });
    return evidence?.nodesSyncing;
  };
  expect([isSyncing("running", 2), isSyncing("running", 4), isSyncing("succeeded", 2)]).toEqual([false, true, true]);
});

test("a turn waits for the run that it has started, until its results are in", () => {
  const done = run("run_1");
  const workflows = { ...QUIET, runs: [done] };
  const waiting = build({ workflows, workspace: workspaceOf(listed(done, { pendingDelivery: true })) });
  expect(waiting.states).toEqual(["waiting-result"]);
  expect(waiting.turnOutcomes.get("msg_u")).toMatchObject({ state: "waiting-result", pending: true });
  expect(build({ workflows, workspace: workspaceOf(listed(done)) })).toMatchObject({
    state: undefined,
    turnOutcomes: new Map(),
  });
});

test("results that the agent works on don't wait any more", () => {
  const messages = [...MESSAGES, userMessage("msg_r", 30, { turn: "continuation" })];
  const parts = { ...PARTS, msg_r: [REPORT] };
  const done = run("run_1");
  const { states, turnOutcomes } = build({
    ...facts(messages, parts),
    workflows: { ...QUIET, runs: [done] },
    workspace: workspaceOf(listed(done, { pendingDelivery: true })),
    parentBusy: true,
  });
  expect(states).toEqual(["processing-result"]);
  expect(turnOutcomes.get("msg_u")?.pending).toBe(true);
});

test("a subagent in the background counts, one of a workflow doesn't", () => {
  const task: BackgroundTaskRecord = {
    taskId: "task_1",
    directory: "/work",
    parentSessionId: "ses_1",
    status: "running",
    mode: "background",
    source: "event",
    updatedAt: 1,
  };
  const ofWorkflow: BackgroundTaskRecord = { ...task, taskId: "task_2", delivery: "workflow" };
  const activity = build(facts(MESSAGES, {}, [task, ofWorkflow]));
  expect(activity).toMatchObject({ state: "running", taskIDs: ["task_1"], runningTaskCount: 1 });
  expect(build({ ...facts(MESSAGES, {}, [task]), needsUserAction: true }).state).toBe("needs-action");
});

function cards(change: {
  readonly runs: readonly WorkflowRun[];
  readonly answered?: boolean;
  readonly pendingDelivery?: boolean;
  readonly connection?: string;
  readonly parentStatus?: "idle" | "busy" | "retry";
}) {
  const messages = [...MESSAGES, userMessage("msg_r", 30, { turn: "continuation" })];
  if (change.answered) messages.push(answerMessage("msg_s", 40, { parentID: "msg_r" }));
  const parts = { ...PARTS, msg_r: [REPORT], ...partsIn("msg_s", textPart("All gauges agree.")) };
  const { connection = "synced", pendingDelivery = false, runs } = change;
  const { dock, history } = buildWorkflowCardLifecycle({
    ...PLACE,
    runs,
    evidence: mergeWorkflowRunEvidence({
      ...PLACE,
      workflows: { ...QUIET, runs, connection },
      workspace: workspaceOf(...runs.map((each) => listed(each, { pendingDelivery }))),
    }),
    transcript: { byRunID: new Map(), byMessageID: new Map(), unattachedRunIDs: [] },
    ownership: buildTurnOwnership(messages, parts),
    messages,
    parts,
    connection,
    transcriptReady: true,
    parentStatus: change.parentStatus ?? "idle",
    activeTurnID: undefined,
    retainedDockRunIDs: new Set(),
  });
  const show = (entries: typeof dock) => entries.map(({ run: { id }, phase, messageID }) => [id, phase, messageID]);
  return { dock: show(dock), history: show(history) };
}

test("a card moves from the composer to the answer about the run's results", () => {
  const runs = [run("run_1")];
  expect(cards({ runs: [run("run_1", { status: "running" })] }).dock).toEqual([["run_1", "running", undefined]]);
  expect(cards({ runs, parentStatus: "busy" }).dock).toEqual([["run_1", "summarizing", undefined]]);
  expect(cards({ runs, parentStatus: "retry" }).dock).toEqual([["run_1", "retrying", undefined]]);
  expect(cards({ runs, answered: true })).toEqual({ dock: [], history: [["run_1", "completed", "msg_s"]] });
});

test("a card says when the page may be wrong", () => {
  const older = [run("run_1", { revision: 2 })];
  expect(cards({ runs: older }).dock).toEqual([]);
  expect(cards({ runs: older, pendingDelivery: true }).dock).toEqual([["run_1", "unknown", undefined]]);
  const lost = cards({ runs: [run("run_1", { status: "running" })], connection: "disconnected" });
  expect(lost.dock).toEqual([["run_1", "unknown", undefined]]);
});
