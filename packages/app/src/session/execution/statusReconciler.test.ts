import type { SessionStatus } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { createSessionStatusReconciler } from "./statusReconciler";

const busy = (): SessionStatus => ({ type: "busy" });
const idle = (): SessionStatus => ({ type: "idle" });

function setUp(local: Record<string, SessionStatus>, remote: Record<string, SessionStatus>) {
  const clock = testClock();
  const engine = { remote, fails: false, duringRead: () => {} };
  const page = { statuses: local, canClear: true, canRecover: false, loads: 0, snapshots: 0 };
  const reconciler = createSessionStatusReconciler({
    getProjection: () => ({ statuses: page.statuses, revision: 0 }),
    idleStatus: { type: "idle" },
    async fetchStatuses() {
      await Promise.resolve();
      engine.duringRead();
      if (engine.fails) throw new Error("HTTP 500");
      return structuredClone(engine.remote);
    },
    onSnapshot() {
      page.snapshots += 1;
    },
    canRecoverMissing: () => page.canRecover,
    async recoverMissing() {
      page.loads += 1;
    },
    canClear: () => page.canClear,
    applyStatuses(statuses) {
      page.statuses = statuses;
    },
    timers: clock,
  });
  const pass = async () => {
    await reconciler.reconcile();
    await clock.advance(0);
    return page.statuses["a"]?.type;
  };
  return { clock, engine, page, reconciler, pass };
}

test("a difference counts when it is seen twice, and no event came in between", async () => {
  const { pass, reconciler } = setUp({ a: busy() }, { a: idle() });
  expect(await pass()).toBe("busy");
  reconciler.invalidateSession("a", true);
  expect(await pass()).toBe("busy");
  expect(await pass()).toBe("idle");
});

test("a session without a status here is seen at work, also while another one works", async () => {
  const { pass } = setUp({ b: busy() }, { a: busy(), b: busy() });
  expect([await pass(), await pass()]).toEqual([undefined, "busy"]);
});

test("an event during the read wins", async () => {
  const { pass, engine, page, reconciler } = setUp({ a: idle() }, { a: busy() });
  engine.duringRead = () => {
    page.statuses = { a: idle() };
    reconciler.invalidateSession("a");
  };
  expect(await pass()).toBe("idle");
  engine.duringRead = () => {};
  expect(await pass()).toBe("busy");
});

test("a failed read makes a half-seen difference begin anew", async () => {
  const { pass, engine } = setUp({ a: busy() }, { a: idle() });
  await pass();
  engine.fails = true;
  await pass();
  engine.fails = false;
  expect([await pass(), await pass()]).toEqual(["busy", "idle"]);
});

test("a session that the engine doesn't know any more is idle once its turn has ended", async () => {
  const ended = setUp({ a: busy() }, {});
  expect([await ended.pass(), await ended.pass()]).toEqual(["busy", "idle"]);

  const open = setUp({ a: busy() }, {});
  Object.assign(open.page, { canClear: false, canRecover: true });
  for (let second = 0; second < 60; second += 1) {
    await open.pass();
    await open.clock.advance(1000);
  }
  expect([open.page.statuses["a"]?.type, open.page.loads]).toEqual(["busy", 3]);
  open.page.canClear = true;
  open.reconciler.resetRecovery();
  expect([await open.pass(), await open.pass()]).toEqual(["busy", "idle"]);
});

test("one pass at a time", () => {
  const { reconciler } = setUp({}, {});
  expect(reconciler.reconcile()).toBe(reconciler.reconcile());
});
