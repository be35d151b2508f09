import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { DIRECTORY, event } from "../../../test/sessionRecords";
import { createBackgroundTaskRegistry } from "../../thread/models/tasks/registry";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { createBackgroundTaskSync } from "./backgroundSync";

const task = (taskId: string, fields: Partial<BackgroundTaskRecord> = {}): BackgroundTaskRecord => ({
  taskId,
  directory: DIRECTORY,
  parentSessionId: "ses_1",
  sessionId: `ses_${taskId}`,
  status: "running",
  source: "snapshot",
  mode: "background",
  startedAt: 1,
  updatedAt: 1,
  ...fields,
});

async function setUp(...tasks: readonly BackgroundTaskRecord[]) {
  const clock = testClock();
  const registry = createBackgroundTaskRegistry();
  const engine = { tasks, snapshots: 0, reads: [] as string[], fails: false };
  const sync = createBackgroundTaskSync(
    {
      registry,
      canRecoverExecution: () => true,
      fetchSnapshot: async () => {
        engine.snapshots += 1;
        return engine.tasks;
      },
      fetchTask: async (_directory, taskID) => {
        engine.reads.push(taskID);
        if (engine.fails) throw new Error("HTTP 500");
        return engine.tasks.find((each) => each.taskId === taskID);
      },
    },
    clock,
  );
  sync.activate(DIRECTORY);
  await clock.advance(0);
  return { clock, registry, engine, sync };
}

test("a result that hasn't come is looked for twice, and taken when it has", async () => {
  const { clock, registry, engine } = await setUp(
    task("a", { status: "completed", completedAt: 2, delivery: "pending" }),
  );
  expect(engine.reads).toEqual(["a"]);
  engine.tasks = [task("a", { status: "completed", completedAt: 2, delivery: "reminder" })];
  await clock.advance(1000);
  expect([engine.reads, registry.get("a", DIRECTORY)?.delivery]).toEqual([["a", "a"], "reminder"]);
  await clock.advance(60_000);
  expect(engine.reads).toHaveLength(2);
});

test("nothing is read while the connection is broken; then the whole list", async () => {
  const { clock, registry, engine, sync } = await setUp(task("a"));
  sync.connectionState("reconnecting", DIRECTORY);
  await clock.advance(10_000);
  expect([registry.get("a", DIRECTORY)?.status, engine.snapshots, engine.reads]).toEqual(["unknown", 1, []]);
  sync.connectionState("connected", DIRECTORY);
  await clock.advance(0);
  expect([registry.get("a", DIRECTORY)?.status, engine.snapshots]).toEqual(["running", 2]);
});

test("a running task whose sessions are idle is read again, three times when that fails", async () => {
  const { clock, engine, sync } = await setUp(task("a"));
  engine.fails = true;
  for (let second = 0; second < 60; second += 1) {
    sync.reconcileExecutions(DIRECTORY, {});
    await clock.advance(1000);
  }
  expect(engine.reads).toHaveLength(3);
  sync.reconcileExecutions(DIRECTORY, { ses_1: { type: "busy" } });
  sync.resetExecutionRecovery(DIRECTORY);
  engine.fails = false;
  for (let second = 0; second < 20; second += 1) {
    sync.reconcileExecutions(DIRECTORY, {});
    await clock.advance(1000);
  }
  expect(engine.reads.length).toBeGreaterThanOrEqual(6);
  expect(engine.reads.length).toBeLessThanOrEqual(8);
});

test("an answer about another task or another start of it is ignored", async () => {
  const { clock, registry, engine } = await setUp(task("a", { status: "unknown" }));
  engine.tasks = [task("a", { status: "completed", startedAt: 99, completedAt: 100 })];
  await clock.advance(1000);
  expect(registry.get("a", DIRECTORY)?.status).toBe("unknown");
});

test("sessions that end together ask for one list", async () => {
  const done = { status: "completed", completedAt: 2, delivery: "pending" } as const;
  const { clock, engine, sync } = await setUp(task("a", done), task("b", { ...done, parentSessionId: "ses_2" }));
  for (const sessionID of ["ses_1", "ses_2"]) sync.afterEvent(event("session.idle", { sessionID }));
  await clock.advance(0);
  expect(engine.snapshots).toBe(2);
});
