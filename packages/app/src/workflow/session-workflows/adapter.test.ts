import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { describe, expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { createIdleWorkflowController } from "../../../test/idleWorkflows";
import { DIRECTORY, RUN, runSummary, SESSION, workflowNode, workflowRun } from "../../../test/workflowRuns";
import {
  EMPTY_RUN_STATE,
  type WorkflowController,
  type WorkflowRunState,
  type WorkflowSessionState,
  type WorkspaceWorkflowActivity,
} from "../../runtime/core/workflowStates";
import { createSessionWorkflowAdapter } from "./adapter";
import { sameWorkflowCommand } from "./sameCommand";

/** A controller that knows what a test says. */
function setUp(runs: readonly WorkflowRun[], states: Readonly<Record<string, Partial<WorkflowRunState>>> = {}) {
  const listeners = new Set<() => void>();
  const refreshes: string[] = [];
  const know = {
    session: { status: "ready", runs, truncated: 0 } as WorkflowSessionState,
    states: new Map<string, WorkflowRunState>(
      runs.map(({ id }) => [id, { ...EMPTY_RUN_STATE, connection: "synced", ...states[id] }]),
    ),
    workspace: { status: "ready", runs: [], truncated: false } as WorkspaceWorkflowActivity,
  };
  const controller: WorkflowController = {
    ...createIdleWorkflowController(),
    getWorkspaceSnapshot: () => know.workspace,
    subscribeActivity(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    getSessionSnapshot: () => know.session,
    getRunSnapshot: (_directory, _session, id) => know.states.get(id) ?? EMPTY_RUN_STATE,
    refreshSession: async (_directory, sessionID) => void refreshes.push(sessionID),
  };
  const adapter = createSessionWorkflowAdapter(controller, DIRECTORY, SESSION);
  const news = async (workspace: Partial<WorkspaceWorkflowActivity>) => {
    know.workspace = { ...know.workspace, ...workspace };
    for (const listener of listeners) listener();
    await settle();
  };
  return { know, controller, adapter, refreshes, news, listeners };
}

describe("the snapshot", () => {
  test("holds the session's own runs, the newest first, and stays the same while nothing changes", () => {
    const { adapter, know } = setUp([
      workflowRun(1, { id: "a", createdAt: 1 }),
      workflowRun(1, { id: "b", createdAt: 2 }),
      workflowRun(1, { id: "c", createdAt: 2 }),
      workflowRun(1, { id: "d", sessionID: "ses_2" }),
    ]);
    const snapshot = adapter.getSnapshot();
    expect(snapshot.runs.map(({ id }) => id)).toEqual(["c", "b", "a"]);
    expect(adapter.getSnapshot()).toBe(snapshot);
    know.session = { ...know.session };
    expect(adapter.getSnapshot().runs).toBe(snapshot.runs);
  });

  test.each<
    [
      verdict: string,
      run: Partial<WorkflowRun>,
      state: Partial<WorkflowRunState>,
      session?: Partial<WorkflowSessionState>,
    ]
  >([
    ["synced", {}, {}],
    ["synced", {}, { connection: "idle" }],
    ["synced", { status: "succeeded" }, { connection: "disconnected" }],
    ["disconnected", { status: "failed" }, { connection: "disconnected", error: { kind: "network", message: "Lost" } }],
    ["reconnecting", {}, { connection: "catching-up" }],
    ["connecting", {}, { connection: "connecting" }],
    ["sync-failed", {}, { connection: "sync-failed" }],
    ["incompatible", { status: "succeeded" }, { connection: "incompatible" }],
    ["disconnected", {}, {}, { status: "error", error: { kind: "network", message: "Lost" } }],
    ["unsupported", {}, {}, { status: "unsupported" }],
    ["connecting", {}, {}, { status: "loading", runs: [] }],
    ["synced", {}, {}, { status: "loading" }],
  ])("%s: %o %o %o", (verdict, run, state, session = {}) => {
    const { adapter, know } = setUp([workflowRun(1, run)], { [RUN]: state });
    know.session = { ...know.session, ...session };
    const { connection, error } = adapter.getSnapshot();
    expect(connection).toBe(verdict);
    expect(error).toBe(state.error || session.error ? "Lost" : null);
  });

  test("the session shows the connection of its worst run", () => {
    const runs = ["a", "b"].map((id) => workflowRun(1, { id }));
    const { adapter } = setUp(runs, { a: { connection: "catching-up" }, b: { connection: "sync-failed" } });
    expect(adapter.getSnapshot().connection).toBe("sync-failed");
  });

  test("live words reach their step alone", () => {
    const nodes = [workflowNode("a", "running"), workflowNode("b")];
    const event = { protocolVersion: 1, type: "workflow.activity", runID: RUN, nodeID: "a" } as const;
    const said = { text: "Reading", updatedAt: 5, attemptID: "t", version: 1 };
    const { adapter } = setUp([workflowRun(1, { nodes })], {
      [RUN]: { activities: new Map([["a", { ...event, ...said }]]) },
    });
    const [run] = adapter.getSnapshot().runs;
    expect(run?.nodes[0]?.activity).toEqual(said);
    expect(run?.nodes[1]).toBe(nodes[1]);
  });
});

test("nothing works while no view holds the adapter, or for a run that is gone", async () => {
  const { adapter, controller } = setUp([workflowRun(1)]);
  await expect(adapter.refresh()).rejects.toMatchObject({ name: "AbortError" });
  const release = adapter.acquire();
  await expect(adapter.command("run_2", { type: "pause" })).rejects.toMatchObject({ status: 404 });
  release();
  release();
  await expect(adapter.command(RUN, { type: "pause" })).rejects.toMatchObject({ name: "AbortError" });

  const without = createSessionWorkflowAdapter(controller, DIRECTORY, undefined);
  without.acquire();
  expect(without.getSnapshot().runs).toEqual([]);
  await expect(without.refresh()).rejects.toMatchObject({ name: "AbortError" });
});

test.each([
  ["pause", "running", 2],
  ["cancel", "running", 2],
  ["cancel", "succeeded", 1],
  ["resume", "running", 1],
] as const)("%s of a run that is %s a step later is sent %i times", async (type, status, times) => {
  const { controller, know } = setUp([workflowRun(1)], { [RUN]: { snapshot: workflowRun(1), revision: 1 } });
  const sent: number[] = [];
  const changed = workflowRun(2, { status });
  const adapter = createSessionWorkflowAdapter(
    {
      ...controller,
      captureCommand: (directory, sessionID, runID, command) => {
        const expectedRevision = know.states.get(RUN)?.revision ?? 0;
        const wire = { ...command, runID, commandID: `c${expectedRevision}`, expectedRevision };
        return { directory, sessionID, runID, command: wire };
      },
      executeCommand: async (target) => {
        const { expectedRevision } = target.command;
        sent.push(expectedRevision);
        if (expectedRevision === 2) return changed;
        const command = { status: "conflict", target } as const;
        know.states.set(RUN, { ...EMPTY_RUN_STATE, snapshot: changed, revision: 2, command });
        throw new Error("Changed");
      },
    },
    DIRECTORY,
    SESSION,
  );
  adapter.acquire();
  const answer = adapter.command(RUN, { type });
  await (times === 2 ? expect(answer).resolves.toBe(changed) : expect(answer).rejects.toThrow("Changed"));
  expect(sent).toEqual([1, 2].slice(0, times));
});

test("a result that comes after the view has gone isn't delivered", async () => {
  const { controller } = setUp([workflowRun(1)]);
  const read = { finish: () => {} };
  const artifact = { id: "result", runID: RUN, nodeID: "a", format: "text", content: "", createdAt: 1 } as const;
  const loadArtifact = () =>
    new Promise<typeof artifact>((resolve) => {
      read.finish = () => resolve(artifact);
    });
  const adapter = createSessionWorkflowAdapter({ ...controller, loadArtifact }, DIRECTORY, SESSION);
  const release = adapter.acquire();
  const reading = adapter.readArtifact(RUN, "result");
  release();
  adapter.acquire();
  read.finish();
  await expect(reading).rejects.toMatchObject({ name: "AbortError" });
});

test("each piece of news about a run reads the session's list once", async () => {
  const { adapter, refreshes, news, listeners } = setUp([workflowRun(3)]);
  const releases = [adapter.acquire(), adapter.acquire()];
  await settle();
  const told: (readonly [string, number])[] = [];
  const tell = async (name: string, ...runs: readonly ReturnType<typeof runSummary>[]) => {
    await news({ runs });
    told.push([name, refreshes.length]);
  };
  await tell("as known", runSummary(RUN, "running", 3));
  await tell("another status", runSummary(RUN, "failed", 3));
  await tell("the same again", runSummary(RUN, "failed", 3));
  await tell("an older revision", runSummary(RUN, "paused", 2));
  await tell("another run", runSummary("run_2", "running", 1));
  expect(told).toEqual([
    ["as known", 0],
    ["another status", 1],
    ["the same again", 1],
    ["an older revision", 1],
    ["another run", 2],
  ]);
  for (const release of releases) release();
  expect(listeners.size).toBe(0);
});

test("commands are the same when they ask for the same", () => {
  const spec = { kind: "agent", id: "a", title: "a", prompt: "x" } as const;
  const revise = { type: "plan.revise", reason: "x" } as const;
  const same = [
    [{ type: "pause" }, { type: "pause" }],
    [revise, { ...revise, add: [], remove: [] }],
    [
      { ...revise, add: [spec] },
      { ...revise, add: [{ ...spec, dependencies: [] }] },
    ],
  ] as const;
  const different = [
    [{ type: "pause" }, { type: "resume" }],
    [
      { type: "retry", nodeID: "a" },
      { type: "retry", nodeID: "b" },
    ],
    [{ type: "continue" }, { type: "continue", timeoutMs: 60_000 }],
    [
      { ...revise, remove: ["a", "b"] },
      { ...revise, remove: ["b", "a"] },
    ],
    [
      { ...revise, add: [spec] },
      { ...revise, add: [{ ...spec, deliver: false }] },
    ],
  ] as const;
  expect(same.map(([a, b]) => sameWorkflowCommand(a, b))).toEqual([true, true, true]);
  expect(different.map(([a, b]) => sameWorkflowCommand(a, b))).toEqual(different.map(() => false));
});
