import type { EngineEvent } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { DIRECTORY, runSummary, SESSION } from "../../../test/workflowRuns";
import { createWorkflowHttpClient } from "./http";
import { createWorkflowActivityStore } from "./workspaceActivity";

const PATH = "/workflow/activity";
const page = (runs: readonly object[], next?: string) => ({ protocolVersion: 1, runs, ...(next && { next }) });
const event = (type: string, directory = DIRECTORY): EngineEvent => ({ directory, payload: { type, properties: {} } });

function setUp(...script: EngineAnswer[]) {
  const clock = testClock();
  const engine = testEngine(script, clock);
  const store = createWorkflowActivityStore(createWorkflowHttpClient(engine, { timers: clock }), clock);
  const seen: string[] = [];
  store.subscribe(() => {
    const { status, runs } = store.getSnapshot(DIRECTORY);
    seen.push(`${status} ${runs.length}`);
  });
  return { clock, engine, store, seen };
}

test.each([
  [404, "unsupported", 1],
  [501, "unsupported", 1],
  [400, "error", 1],
  [429, "error", 4],
  [503, "error", 4],
])("an answer of %i gives %s after %i requests", async (status, expected, requests) => {
  const { clock, engine, store } = setUp({ get: PATH, status, reply: {} });
  store.acquire(DIRECTORY);
  await clock.advance(60_000);
  expect(store.getSnapshot(DIRECTORY).status).toBe(expected);
  expect(engine.requests).toHaveLength(requests);
});

test("pages are read to the end, or to the fourth; of each run the newest state counts", async () => {
  const { clock, engine, store } = setUp(
    { get: `${PATH}?limit=256`, reply: page([runSummary("a", "running", 2), runSummary("b")], "2") },
    { get: `${PATH}?limit=256&after=2`, reply: page([runSummary("a", "paused", 3), runSummary("b", "failed", 0)]) },
  );
  await store.refresh(DIRECTORY);
  const { status, runs, truncated } = store.getSnapshot(DIRECTORY);
  expect([status, truncated, ...runs.map((run) => `${run.id} ${run.status}`)]).toEqual([
    "ready",
    false,
    "a paused",
    "b running",
  ]);

  engine.answer({ get: PATH, reply: (request: { path: string }) => page([runSummary("a")], `${request.path.length}`) });
  await store.refresh(DIRECTORY);
  // The cursor comes a second time: that would never end.
  expect(store.getSnapshot(DIRECTORY).status).toBe("error");
  let cursor = 0;
  engine.answer({ get: PATH, reply: () => page([runSummary("a")], `${cursor++}`) });
  await store.refresh(DIRECTORY);
  expect([store.getSnapshot(DIRECTORY).truncated, cursor]).toEqual([true, 4]);
  await clock.advance(60_000);
  expect(cursor).toBe(4);
});

test("many changes of a run cost one request, and show only what is new", async () => {
  const { clock, engine, store, seen } = setUp({ get: PATH, reply: page([runSummary("a")]) });
  store.acquire(DIRECTORY);
  await clock.advance(0);
  for (let count = 0; count < 20; count += 1) store.onEvent(event("workflow.updated"));
  await clock.advance(1000);
  expect(engine.requests).toHaveLength(2);
  expect(seen).toEqual(["loading 0", "ready 1"]);

  engine.answer({ get: PATH, reply: page([runSummary("a"), runSummary("b")]) });
  store.onEvent(event("workflow.started"));
  await clock.advance(1000);
  expect(seen.slice(2)).toEqual(["loading 1", "ready 2"]);

  // An event that names the run says enough: nothing is uncertain.
  const properties = { sessionID: SESSION, runID: "c" };
  store.onEvent({ directory: DIRECTORY, payload: { type: "workflow.started", properties } });
  expect(store.getSnapshot(DIRECTORY).runs.at(-1)).toMatchObject({ id: "c", status: "running" });
  expect(seen.slice(4)).toEqual(["ready 3"]);
});

test("a change during a load leads to another load", async () => {
  const { clock, store, seen } = setUp(
    { get: PATH, reply: page([runSummary("a")]), delayMs: 50, times: 1 },
    { get: PATH, reply: page([runSummary("a", "succeeded", 2)]) },
  );
  store.acquire(DIRECTORY);
  await clock.advance(10);
  store.onEvent(event("workflow.updated"));
  await clock.advance(1000);
  expect(seen).toEqual(["loading 0", "ready 1"]);
  expect(store.getSnapshot(DIRECTORY).runs[0]?.status).toBe("succeeded");
});

test("the end of a turn may have taken the results of a run", async () => {
  const { clock, engine, store } = setUp({ get: PATH, reply: page([{ ...runSummary("a"), pendingDelivery: true }]) });
  await store.refresh(DIRECTORY);
  for (const sessionID of ["ses_other", SESSION]) {
    store.onEvent({ directory: DIRECTORY, payload: { type: "session.idle", properties: { sessionID } } });
    await clock.advance(1000);
  }
  expect(engine.requests).toHaveLength(2);
});

test("a lost connection makes all uncertain until it is back", async () => {
  const { clock, store, seen } = setUp({ get: PATH, reply: page([runSummary("a")]) });
  const release = store.acquire(DIRECTORY);
  await clock.advance(0);
  store.onConnectionState("reconnecting");
  store.onConnectionState("connected");
  await clock.advance(1000);
  expect(seen).toEqual(["loading 0", "ready 1", "loading 1", "ready 1"]);
  store.onConnectionState("reconnecting");
  release();
  release();
  expect(store.getSnapshot(DIRECTORY).status).toBe("idle");
  expect(clock.pending).toBe(0);
});

test("sixteen workspaces are kept, and those that are in use", async () => {
  const { clock, store } = setUp({ get: PATH, reply: page([]) });
  const release = store.acquire("/held");
  for (let count = 0; count < 20; count += 1) store.onEvent(event("workflow.updated", `/w${count}`));
  await clock.advance(1000);
  const statuses = ["/held", "/w0", "/w5", "/w19"].map((directory) => store.getSnapshot(directory).status);
  expect(statuses).toEqual(["ready", "idle", "ready", "ready"]);
  release();
  store.dispose();
  expect(clock.pending).toBe(0);
});
