import type { MessageInfo, MessagePart, QuestionRecord } from "@ostrel/protocol/engine";
import type { WorkflowRunSummary } from "@ostrel/protocol/workflow";
import { expect, test } from "vitest";
import { UNSUPPORTED_WORKSPACE_ACTIVITY } from "../../../test/idleWorkflows";
import {
  aborted,
  DIRECTORY,
  failure,
  launch,
  partsByMessage,
  question,
  reply,
  SESSION,
  testInstance,
  testSession,
  text,
  user,
} from "../../../test/sessionRecords";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import type { EngineInstance } from "../../runtime/store/engineStore";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import {
  decideSessionLifecycle,
  deriveListedSessionState,
  deriveSessionState,
  displayedLifecycle,
  type LifecycleInputs,
  type SessionLifecycleState,
} from "./state";
import { workspaceTabState } from "./tabState";
import { sessionWorkflowState } from "./workflowState";
import { NO_SESSION_WORK, type SessionWorkSnapshot } from "./workPartition";

const turn = {
  messages: { [SESSION]: [user("u1", 100), reply("a1", "u1", 110)] },
  parts: partsByMessage(text("u1", "Hi"), text("a1", "Hello")),
};
const busy = { [SESSION]: { type: "busy" } } as const;
const permission = { id: "p", sessionID: SESSION, permission: "edit", patterns: [], always: [], metadata: {} };
const timed: QuestionRecord = question("q", { deadline: 9e15, autoReply: "default" });
const task: BackgroundTaskRecord = {
  taskId: "task_1",
  directory: DIRECTORY,
  parentSessionId: SESSION,
  sessionId: "ses_child",
  status: "completed",
  source: "event",
  mode: "background",
  updatedAt: 200,
  completedAt: 200,
  delivery: "pending",
};

interface Case {
  readonly instance?: Partial<EngineInstance>;
  readonly session?: Partial<ReturnType<typeof testSession>>;
  readonly work?: Partial<SessionWorkSnapshot>;
}

function contextOf({ instance, session, work }: Case) {
  const made = testInstance({ ...turn, ...instance, ...(session && { session }) });
  return { instance: made, session: made.sessions[0], directory: DIRECTORY, ...NO_SESSION_WORK, ...work };
}

/** A prompt, this answer and a summary of both. */
function summedUp(answer: MessageInfo, summary: Partial<MessageInfo> = {}): Case {
  const request: MessagePart = { id: "prt_c", sessionID: SESSION, messageID: "u2", type: "compaction", auto: false };
  const messages = [user("u1", 100), answer, user("u2", 120), reply("a2", "u2", 130, { summary: true, ...summary })];
  return { instance: { messages: { [SESSION]: messages }, parts: { ...turn.parts, u2: [request] } } };
}

test.each<[state: SessionLifecycleState, name: string, given: Case]>([
  ["done", "a finished answer", {}],
  ["new", "nothing yet", { instance: { messages: {} } }],
  [
    "archived",
    "put away",
    { session: { time: { created: 1, updated: 1, archived: 5 } }, instance: { statuses: busy } },
  ],
  ["working", "a running turn", { instance: { statuses: busy } }],
  [
    "waiting-question",
    "a blocking question in a running turn",
    { instance: { statuses: busy, questions: { [SESSION]: [question("q")] } } },
  ],
  [
    "waiting-permission",
    "a request beside a question that can wait",
    { instance: { statuses: busy, questions: { [SESSION]: [timed] }, permissions: { [SESSION]: [permission] } } },
  ],
  ["waiting-question", "a question that can wait", { instance: { statuses: busy, questions: { [SESSION]: [timed] } } }],
  [
    "error",
    "a failed reply",
    { instance: { messages: { [SESSION]: [user("u1", 100), reply("a1", "u1", 110, { error: failure("x") })] } } },
  ],
  [
    "error",
    "a prompt that wasn't sent, while the engine works",
    { instance: { statuses: busy }, work: { queueFailed: true, queueFailures: ["f"] } },
  ],
  [
    "paused",
    "a paused queue in a running turn",
    { instance: { statuses: busy }, work: { queueCount: 1, queuePaused: true } },
  ],
  ["queued", "waiting prompts", { work: { queueCount: 2 } }],
  [
    "cancelled",
    "the user's stop",
    { instance: { messages: { [SESSION]: [user("u1", 100), reply("a1", "u1", 110, { error: aborted })] } } },
  ],
  ["done", "a summary after the answer", summedUp(reply("a1", "u1", 110))],
  ["cancelled", "a summary after the user's stop", summedUp(reply("a1", "u1", 110, { error: aborted }))],
  ["syncing", "a summary in the middle of a turn", summedUp(reply("a1", "u1", 110, { finish: "tool-calls" }))],
  ["done", "a summary that was stopped", summedUp(reply("a1", "u1", 110), { error: aborted })],
  ["error", "a summary that has failed", summedUp(reply("a1", "u1", 110), { error: failure("x") })],
  ["done", "the end of a long turn", { instance: { messages: { [SESSION]: [reply("a9", "u1", 110)] } } }],
  [
    "syncing",
    "an answer without an end",
    { instance: { messages: { [SESSION]: [user("u1", 100), reply("a1", "u1", 110, { time: { created: 110 } })] } } },
  ],
  ["done", "a turn taken back", { session: { revert: { messageID: "u1" } } }],
  ["delegated", "only a workflow runs", { work: { workflow: "running" } }],
  ["working", "a paused workflow and a running engine", { instance: { statuses: busy }, work: { workflow: "paused" } }],
  ["paused", "a paused workflow", { work: { workflow: "paused" } }],
  [
    "cancelled",
    "a cancelled workflow in a running turn",
    { instance: { statuses: busy }, work: { workflow: "cancelled" } },
  ],
  ["syncing", "an unknown workflow", { work: { workflow: "unknown" } }],
  [
    "waiting-result",
    "a task whose result hasn't come",
    {
      instance: { parts: { ...turn.parts, a1: [text("a1", "Hello"), launch("a1", "task_1")] } },
      work: { backgroundTasks: [task] },
    },
  ],
  ["working", "a running task", { work: { backgroundTasks: [{ ...task, status: "running" }] } }],
  ["error", "a failed task", { work: { backgroundTasks: [{ ...task, status: "failed" }] } }],
  [
    "done",
    "an answer after a subagent has failed that the agent waited for",
    { work: { backgroundTasks: [{ ...task, status: "failed", mode: "foreground", delivery: "tool" }] } },
  ],
  [
    "done",
    "an answer after a task has failed and the agent has got a message about it",
    { work: { backgroundTasks: [{ ...task, status: "failed", delivery: "reminder" }] } },
  ],
  [
    "done",
    "a task that failed before the last prompt",
    { work: { backgroundTasks: [{ ...task, status: "failed", completedAt: 90 }] } },
  ],
  [
    "working",
    "a goal",
    {
      instance: {
        goals: {
          [SESSION]: {
            sessionID: SESSION,
            objective: "x",
            status: "active",
            turns: 1,
            maxTurns: 2,
            time: { created: 1, updated: 1 },
          },
        },
      },
    },
  ],
])("%s: %s", (state, _name, given) => {
  expect(deriveSessionState(contextOf(given)).lifecycle).toBe(state);
});

test("the request of a subagent's subagent waits in the conversation at the top", () => {
  const context = contextOf({ instance: { permissions: { ses_3: [permission] } } });
  context.instance.sessions.push(
    testSession("ses_2", { parentID: SESSION }),
    testSession("ses_3", { parentID: "ses_2" }),
  );
  expect(deriveSessionState(context).lifecycle).toBe("waiting-permission");
});

test("a child's request waits in its parent", () => {
  const context = contextOf({ instance: { permissions: { ses_2: [permission] } } });
  context.instance.sessions.push(testSession("ses_2", { parentID: SESSION }));
  expect(deriveSessionState(context).lifecycle).toBe("waiting-permission");
  context.instance.sessions[1] = testSession("ses_2", { parentID: SESSION, directory: "/other" });
  expect(deriveSessionState(context).lifecycle).toBe("done");
});

test("an old failure doesn't count for a conversation that isn't loaded", () => {
  const given = {
    instance: { messages: {}, hydrated: {} },
    work: { workflow: "failed", backgroundTasks: [{ ...task, status: "failed" }] },
  } as const;
  expect(deriveSessionState(contextOf(given)).lifecycle).toBe("error");
  expect(deriveListedSessionState(contextOf(given)).lifecycle).toBe("new");
});

test("a conversation that isn't loaded shows what goes on, else its last outcome until that is read", () => {
  const unloaded = { messages: {}, hydrated: {}, errors: { [SESSION]: { message: "An old one", time: 1 } } };
  const child = testSession("ses_2", { parentID: SESSION });
  const stateOf = (unreadOutcome: "done" | "error", instance: Partial<EngineInstance> = {}) => {
    const context = contextOf({ instance: { ...unloaded, ...instance }, work: { unreadOutcome } });
    context.instance.sessions.push(child);
    return deriveSessionState(context);
  };
  expect(stateOf("done")).toMatchObject({ lifecycle: "done", completionConfirmed: true, hasCurrentError: false });
  expect(stateOf("error")).toMatchObject({ lifecycle: "error", completionConfirmed: false, hasCurrentError: true });
  expect(stateOf("error", { permissions: { ses_2: [permission] } }).lifecycle).toBe("waiting-permission");
  expect(stateOf("error", { statuses: busy }).lifecycle).toBe("working");
});

test.each<[state: SessionLifecycleState, inputs: LifecycleInputs]>([
  ["creating", { creating: true, exists: false }],
  ["new", { exists: false, error: true }],
  ["summarizing", { workflow: "summarizing", status: "busy" }],
  ["summarizing", { background: "processing-result" }],
  ["syncing", { background: "interrupted", completionConfirmed: true }],
  ["new", { workflow: "unknown" }],
])("%s: %o", (state, inputs) => {
  expect(decideSessionLifecycle(inputs)).toBe(state);
});

test("a read outcome gives way to what else goes on", () => {
  expect([
    displayedLifecycle("done", false),
    displayedLifecycle("error", true),
    displayedLifecycle("done", false, "queued"),
  ]).toEqual(["idle", "error", "queued"]);
});

const run = (fields: Partial<WorkflowRunSummary> = {}): WorkflowRunSummary => ({
  id: "run_1",
  sessionID: SESSION,
  directory: DIRECTORY,
  status: "succeeded",
  revision: 1,
  createdAt: 120,
  updatedAt: 130,
  pendingDelivery: false,
  reason: "",
  ...fields,
});
const ready = (...runs: WorkflowRunSummary[]): WorkspaceWorkflowActivity => ({
  status: "ready",
  runs,
  truncated: false,
});

test.each<
  [state: string | undefined, name: string, activity: WorkspaceWorkflowActivity, instance?: Partial<EngineInstance>]
>([
  [undefined, "no workflows in this engine", UNSUPPORTED_WORKSPACE_ACTIVITY],
  [undefined, "none here", ready()],
  ["unknown", "a list that was cut", { ...ready(), truncated: true }],
  ["running", "a run", ready(run({ status: "pausing" }))],
  ["paused", "an interrupted run", ready(run({ status: "interrupted" }), run({ id: "run_2" }))],
  ["failed", "the latest run has failed", ready(run(), run({ id: "run_2", createdAt: 125, status: "failed" }))],
  [undefined, "a failure before the last prompt", ready(run({ status: "failed", createdAt: 90 }))],
  ["waiting-result", "results on their way", ready(run({ pendingDelivery: true }))],
  [
    "summarizing",
    "results being taken up",
    ready(run({ pendingDelivery: true, originMessageID: "u1" })),
    {
      statuses: busy,
      messages: { [SESSION]: [user("u1", 100), user("u2", 140)] },
      parts: partsByMessage(
        text("u1", "Go"),
        text("u2", "<!-- orvane-workflow-report:run_1:1 -->\n", { synthetic: true }),
      ),
    },
  ],
])("workflow state %s: %s", (state, _name, activity, instance) => {
  expect(sessionWorkflowState(activity, testInstance({ ...turn, ...instance }), SESSION)).toBe(state);
});

test("a project's tab tells first what went wrong, then who waits, then who works", () => {
  const instance = testInstance({
    ...turn,
    sessions: [testSession(SESSION), testSession("ses_2"), testSession("ses_3")],
    statuses: { ses_2: { type: "busy" } },
    permissions: { ses_3: [permission] },
  });
  const work = () => NO_SESSION_WORK;
  const tab = (unread: readonly string[]) =>
    workspaceTabState(instance, DIRECTORY, work, (id) => unread.includes(id)).state;
  expect(tab([])).toBe("attention");
  instance.errors = { [SESSION]: { message: "x", time: 200 } };
  expect([tab([SESSION]), tab([])]).toEqual(["error", "attention"]);
  instance.permissions = {};
  expect(workspaceTabState(instance, DIRECTORY, work, () => false)).toMatchObject({
    state: "working",
    counts: { running: 1, failed: 0 },
  });
  instance.statuses = {};
  instance.errors = {};
  expect([tab([SESSION]), tab([])]).toEqual(["done", "none"]);
  expect(workspaceTabState(instance, DIRECTORY).state).toBe("done");
});
