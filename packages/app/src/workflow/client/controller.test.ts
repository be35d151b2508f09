import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { describe, expect, test } from "vitest";
import { settle, testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine, testStream } from "../../../test/engine";
import { DIRECTORY, RUN, SESSION, snapshotEvent, workflowNode, workflowRun } from "../../../test/workflowRuns";
import { createWorkflowController, type WorkflowControllerOptions } from "./controller";

const IDS = [DIRECTORY, SESSION, RUN] as const;
const LIST = "/workflow";
const GET = `/workflow/${RUN}`;
const HISTORY = `/workflow/${RUN}/history`;
const EVENTS = `/workflow/${RUN}/events`;
const COMMAND = `/workflow/${RUN}/command`;

function setUp(script: readonly EngineAnswer[] = [], options: WorkflowControllerOptions = {}) {
  const clock = testClock();
  const stream = testStream();
  const engine = testEngine(
    [
      ...script,
      { get: GET, reply: workflowRun(4) },
      { get: HISTORY, reply: { events: [] } },
      { get: EVENTS, stream },
      { get: `/session/${SESSION}`, reply: { id: SESSION } },
    ],
    clock,
  );
  let id = 0;
  const controller = createWorkflowController(engine, {
    createCommandID: () => `cmd_${id++}`,
    timers: clock,
    ...options,
  });
  const seen: string[] = [];
  controller.subscribe(() => {
    const { connection, revision } = controller.getRunSnapshot(...IDS);
    const text = `${connection} ${revision}`;
    if (seen.at(-1) !== text) seen.push(text);
  });
  const state = () => controller.getRunSnapshot(...IDS);
  const asked = (path: string) => engine.requests.filter((request) => request.path.split("?")[0] === path).length;
  const send = async (...events: readonly object[]) => {
    for (const event of events) stream.send(event);
    await settle();
  };
  return { clock, stream, engine, controller, seen, state, asked, send };
}

async function open(script?: readonly EngineAnswer[], options?: WorkflowControllerOptions) {
  const parts = setUp(script, options);
  const release = parts.controller.acquireRun(...IDS);
  await settle();
  return { ...parts, release };
}

const revision = (number: number, fields?: Partial<WorkflowRun>) => snapshotEvent(workflowRun(number, fields));

describe("a run that is followed", () => {
  test("a gap is filled from the history, and seen as one change", async () => {
    const { send, seen, state, asked, engine } = await open();
    expect(state()).toMatchObject({ connection: "synced", revision: 4, status: "ready" });
    seen.length = 0;
    engine.answer({ get: `${HISTORY}?after=4`, reply: { events: [revision(5)] } });
    await send(revision(6));
    expect(seen).toEqual(["synced 4", "catching-up 4", "synced 6"]);
    await send(revision(5), revision(6));
    expect([state().revision, asked(HISTORY)]).toEqual([6, 1]);
  });

  test("a history that brings nothing new leads to a read of the whole run", async () => {
    const { send, state, engine } = await open();
    engine.answer({ get: GET, reply: workflowRun(9) });
    await send({ protocolVersion: 1, type: "workflow.heartbeat", headRevision: 9 });
    expect(state()).toMatchObject({ connection: "synced", revision: 9, headRevision: 9 });
  });

  test("a run that goes back can't be followed any more", async () => {
    const { clock, send, state, asked, engine, controller } = await open();
    engine.answer({ get: GET, reply: workflowRun(2) });
    await send({ protocolVersion: 1, type: "workflow.resync_required", reason: "" });
    expect(state()).toMatchObject({ connection: "incompatible", status: "incompatible", revision: 4 });
    const before = asked(GET);
    await controller.refreshRun(...IDS);
    await clock.advance(60_000);
    expect(asked(GET)).toBe(before);
  });

  test("an older answer doesn't undo a newer event", async () => {
    const { send, state, engine, clock, controller } = await open();
    engine.answer({ get: GET, reply: workflowRun(4), delayMs: 20 });
    const refreshed = controller.refreshRun(...IDS);
    await send(revision(5, { title: "New" }));
    await clock.advance(20);
    await refreshed;
    expect(state()).toMatchObject({ revision: 5, status: "ready", snapshot: { title: "New" } });
  });

  test("a silent stream is opened again", async () => {
    const { clock, state, asked, stream } = await open();
    await clock.advance(14_999);
    expect(stream.connections).toBe(1);
    await clock.advance(1);
    expect(state()).toMatchObject({ connection: "disconnected", error: { kind: "network" } });
    await clock.advance(1000);
    expect([state().connection, asked(EVENTS)]).toEqual(["connecting", 2]);
  });

  test("five connections that break at once are enough", async () => {
    const { clock, state, asked } = await open([{ get: EVENTS, status: 500, reply: { message: "Out of order" } }]);
    await clock.advance(60_000);
    expect(state().error?.message).toBe("Live updates stopped after 5 reconnect attempts. Out of order");
    expect([state().connection, asked(EVENTS)]).toEqual(["sync-failed", 5]);
  });

  test.each([
    [404, 1],
    [403, 1],
    [409, 5],
  ])("an answer of %i to the stream: %i attempts", async (status, attempts) => {
    const { clock, asked } = await open([{ get: EVENTS, status }]);
    await clock.advance(60_000);
    expect(asked(EVENTS)).toBe(attempts);
    // After a conflict each attempt begins with the whole run.
    expect(asked(GET)).toBe(attempts);
  });

  test("a run isn't followed once it has ended, or while no view shows it", async () => {
    const first = await open();
    await first.send(revision(5, { status: "succeeded" }));
    expect(first.stream.connections).toBe(0);
    const second = await open();
    second.release();
    await settle();
    expect([second.stream.connections, second.clock.pending]).toEqual([0, 0]);
    expect(second.state()).toMatchObject({ connection: "disconnected", revision: 4 });
  });

  test("many runs at once leave connections for the requests", async () => {
    let text = "Reads";
    const nodes = () => [workflowNode("n", "running", { activity: { text, updatedAt: clock.now() } })];
    const { controller, clock, engine, stream } = setUp([
      { get: "/workflow/*", reply: ({ path }: { path: string }) => workflowRun(2, { id: path.slice(10) }), times: 5 },
      {
        get: "/workflow/*",
        reply: ({ path }: { path: string }) => workflowRun(3, { id: path.slice(10), nodes: nodes() }),
      },
      { get: "/workflow/*/events", stream: testStream() },
    ]);
    const ids = ["a", "b", "c", "d", "e"];
    for (const id of ids) controller.acquireRun(DIRECTORY, SESSION, id);
    await settle();
    const streams = engine.requests.filter(({ path }) => path.includes("/events")).length;
    expect([streams, stream.connections]).toEqual([3, 0]);
    await clock.advance(2000);
    const states = ids.map((id) => controller.getRunSnapshot(DIRECTORY, SESSION, id));
    expect(states.map(({ revision }) => revision)).toEqual([2, 2, 2, 3, 3]);
    expect(states.at(-1)?.connection).toBe("synced");
    // What a step does changes without a new revision.
    text = "Waits for the user";
    await clock.advance(2000);
    expect(controller.getRunSnapshot(DIRECTORY, SESSION, "e").snapshot?.nodes[0]?.activity?.text).toBe(text);
  });

  test("only news of the current attempt counts as activity", async () => {
    const attempt = { id: "two", number: 2, status: "running", startedAt: 1, requirementsVersion: 0 } as const;
    const spec = { id: "n", title: "N", kind: "agent", prompt: "Go" } as const;
    const node = { id: "n", spec, status: "running", planVersion: 1, attempts: [attempt] } as const;
    const { send, state } = await open([{ get: GET, reply: workflowRun(4, { nodes: [node] }) }]);
    const activity = (attemptID: string, version: number, text: string) => ({
      ...{ protocolVersion: 1, type: "workflow.activity", runID: RUN, nodeID: "n" },
      ...{ attemptID, version, text, updatedAt: 1 },
    });
    const text = () => state().activities.get("n")?.text;
    await send(activity("one", 9, "old"));
    expect(text()).toBe(undefined);
    await send(activity("two", 2, "second"), activity("two", 1, "first"));
    expect(text()).toBe("second");
    await send(revision(5, { nodes: [{ ...node, status: "succeeded" }] }));
    expect(text()).toBe(undefined);
  });
});

describe("the runs of a session", () => {
  const ended = (count: number) =>
    Array.from({ length: count }, (_, at) => workflowRun(1, { id: `e${at}`, status: "succeeded", createdAt: at }));

  test("live runs come first, and old ones are left out", async () => {
    const live = [1, 2, 3].map((at) => workflowRun(1, { id: `l${at}`, createdAt: at }));
    const { controller } = setUp([{ get: LIST, reply: { runs: [...ended(70), ...live] } }]);
    controller.acquireSession(DIRECTORY, SESSION);
    await settle();
    const { runs, truncated, status } = controller.getSessionSnapshot(DIRECTORY, SESSION);
    expect([status, runs.length, truncated]).toEqual(["ready", 64, 9]);
    expect(runs.slice(0, 4).map(({ id }) => id)).toEqual(["l3", "l2", "l1", "e69"]);
  });

  test("its live runs are followed as long as a view shows them", async () => {
    const { controller, stream, send } = setUp([{ get: LIST, reply: { runs: [workflowRun(4)] } }]);
    const release = controller.acquireSession(DIRECTORY, SESSION);
    await settle();
    await send(revision(5, { title: "Live" }));
    expect(controller.getSessionSnapshot(DIRECTORY, SESSION).runs[0]?.title).toBe("Live");
    release();
    await settle();
    expect(stream.connections).toBe(0);
  });

  test.each([
    ["the engine has no workflows", { get: LIST, status: 404 }, "unsupported"],
    ["another session's run", { get: LIST, reply: { runs: [workflowRun(1, { sessionID: "x" })] } }, "error"],
    ["another protocol", { get: LIST, reply: { runs: [{ protocolVersion: 2 }] } }, "incompatible"],
  ])("%s", async (_name, answer, status) => {
    const { controller } = setUp([answer]);
    await controller.refreshSession(DIRECTORY, SESSION);
    expect(controller.getSessionSnapshot(DIRECTORY, SESSION).status).toBe(status);
  });

  test("a run that starts during a load is not missed", async () => {
    const { controller, clock, engine } = setUp([
      { get: LIST, reply: { runs: [] }, delayMs: 10, times: 1 },
      { get: LIST, reply: { runs: [workflowRun(4)] } },
    ]);
    controller.acquireSession(DIRECTORY, SESSION);
    const started = { type: "workflow.started", properties: { sessionID: SESSION } };
    controller.onEvent({ directory: DIRECTORY, payload: started });
    controller.onEvent({ directory: "/other", payload: started });
    await clock.advance(50);
    expect(controller.getSessionSnapshot(DIRECTORY, SESSION).runs).toHaveLength(1);
    expect(engine.requests.filter(({ path }) => path.startsWith(`${LIST}?`))).toHaveLength(2);
  });
});

describe("commands", () => {
  const pause = { type: "pause" } as const;
  const failing = (promise: Promise<unknown>) =>
    promise.then(
      () => "done",
      (error: Error) => error.message,
    );

  test("a captured command is sent once, however often it is executed", async () => {
    const { controller, asked, state, engine } = await open([
      { post: COMMAND, reply: workflowRun(5, { status: "paused" }) },
    ]);
    const capture = controller.captureCommand(...IDS, pause);
    await Promise.all([controller.executeCommand(capture), controller.executeCommand(capture)]);
    await controller.executeCommand(capture);
    expect(asked(COMMAND)).toBe(1);
    expect(engine.requests.find(({ body }) => body)?.body).toEqual({
      command: { type: "pause", runID: RUN, commandID: "cmd_0", expectedRevision: 4 },
    });
    expect(state()).toMatchObject({ revision: 5, command: { status: "succeeded" } });
  });

  test("after a conflict the user decides anew, on what is there now", async () => {
    const { controller, engine, state } = await open([{ post: COMMAND, status: 409, reply: { message: "Moved on" } }]);
    const capture = controller.captureCommand(...IDS, pause);
    engine.answer({ get: GET, reply: workflowRun(6) });
    expect(await failing(controller.executeCommand(capture))).toBe("Moved on");
    expect(state()).toMatchObject({ revision: 6, command: { status: "conflict" } });
    expect(await failing(controller.executeCommand(capture))).toContain("selection has changed");
    expect(controller.captureCommand(...IDS, pause).command.expectedRevision).toBe(6);
  });

  test("a lost answer is asked for again, with the same words and before anything else", async () => {
    const { controller, engine, state, release } = await open([
      { post: COMMAND, cut: "before", times: 1 },
      { post: COMMAND, reply: workflowRun(5) },
    ]);
    const capture = controller.captureCommand(...IDS, pause);
    const other = controller.captureCommand(...IDS, { type: "cancel" });
    await failing(controller.executeCommand(capture));
    expect(state().command.status).toBe("unknown");
    expect(await failing(controller.executeCommand(other))).toContain("Confirm or replay");
    release();
    controller.acquireRun(...IDS);
    expect(await failing(controller.executeCommand(other))).toContain("selection has changed");
    expect(await failing(controller.retryCommand(capture))).toBe("done");
    const [first, second] = engine.requests.filter(({ path }) => path === COMMAND);
    expect(second?.body).toEqual(first?.body);
  });

  test.each([
    [503, "unknown", 1],
    [400, "error", 0],
  ])("an answer of %i gives %s", async (status, expected, reloads) => {
    const { controller, state, asked } = await open([{ post: COMMAND, status }]);
    const before = asked(GET);
    await failing(controller.executeCommand(controller.captureCommand(...IDS, pause)));
    expect([state().command.status, asked(GET) - before]).toEqual([expected, reloads]);
  });

  test("the outcome of a command is unknown if the last view goes while it is on its way", async () => {
    const { controller, clock, state, release } = await open([
      { post: COMMAND, reply: workflowRun(5), delayMs: 10, times: 1 },
    ]);
    const sent = failing(controller.executeCommand(controller.captureCommand(...IDS, pause)));
    release();
    await clock.advance(10);
    expect(await sent).toContain("aborted");
    expect(state().command).toMatchObject({ status: "unknown", error: { kind: "network" } });
  });

  test("a run that isn't loaded takes none", () => {
    const { controller } = setUp();
    expect(() => controller.captureCommand(...IDS, pause)).toThrow("selection has changed");
  });
});

describe("history and artifacts", () => {
  const events = Array.from({ length: 25 }, (_, at) => revision(at + 1));
  const paged: EngineAnswer = {
    get: HISTORY,
    reply({ path }: { path: string }) {
      const after = Number(new URLSearchParams(path.split("?")[1]).get("after"));
      return { events: events.slice(after, after + 10).reverse() };
    },
  };

  test.each([
    [0, 1000, 25],
    [20, 1000, 5],
    [0, 12, 12],
  ])("the history after %i, at most %i", async (after, maxHistoryEvents, length) => {
    const { controller } = setUp([paged], { maxHistoryEvents });
    const read = await controller.loadHistory(...IDS, { after });
    expect(read.map((event) => event.revision)).toEqual(Array.from({ length }, (_, at) => after + at + 1));
  });

  test("a cursor must be a count", async () => {
    await expect(setUp().controller.loadHistory(...IDS, { after: 1.5 })).rejects.toThrow("cursor");
  });

  test("an artifact is read only for a run of this session", async () => {
    const artifact = { id: "a", runID: RUN, nodeID: "n", format: "text", content: "Hi", createdAt: 1 };
    const answer: EngineAnswer = { get: `${GET}/artifact/a`, reply: artifact };
    expect((await setUp([answer]).controller.loadArtifact(...IDS, "a")).content).toBe("Hi");
    const other = setUp([answer]).controller.loadArtifact(DIRECTORY, "ses_other", RUN, "a");
    await expect(other).rejects.toThrow("different workspace");
  });
});

test("a controller that is gone says so, and leaves nothing running", async () => {
  const { controller, clock, stream, state } = await open();
  controller.dispose();
  await settle();
  expect([state().revision, clock.pending, stream.connections]).toEqual([0, 0, 0]);
  expect(() => controller.acquireSession(DIRECTORY, SESSION)).toThrow("disposed");
  await expect(controller.refreshRun(...IDS)).rejects.toThrow("disposed");
});
