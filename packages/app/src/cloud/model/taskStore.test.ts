import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { PAIRED, testCloud } from "../../../test/cloudService";
import { testPage } from "../../../test/page";
import { CloudTaskError } from "./client";
import { createCloudTaskStore } from "./taskStore";

async function attach() {
  const page = testPage();
  const cloud = testCloud({ tasks: [{ id: "t", status: "running", sessionID: "ses_box" }], timers: page.clock });
  const { store } = cloud.services;
  const detach = store.attach(page.engine, "/a");
  await settle();
  /** Keeps the engine's lists back until the returned function is called. */
  const holdList = () => {
    let release = () => {};
    const held = new Promise<void>((resolve) => {
      release = resolve;
    });
    cloud.replies["engine-list"] = () => held;
    return release;
  };
  return { ...page, cloud, store, detach, holdList, passes: () => cloud.asked("engine-list").length };
}

test("as released, the store stops at the engine's refusal and asks nobody else", async () => {
  const asked: unknown[] = [];
  const cloudTaskOperation = async (input: unknown) => ({ ok: true, value: asked.push(input) }) as const;
  const { clock, engine } = testPage({ bridge: { cloudTaskOperation } });
  const store = createCloudTaskStore({ timers: clock });
  store.attach(engine, "/a");
  await clock.advance(20_000);
  expect(store.getSnapshot()).toEqual({ tasks: [], loaded: true, error: "暂时无法连接云端服务" });
  expect([...asked, ...engine.requests]).toEqual([]);
});

test("an engine without a cloud is no error, and another account's tasks are dropped", async () => {
  const { cloud, store } = await attach();
  store.acceptStatus({ ...PAIRED, user: { id: "u2" } });
  expect(store.getSnapshot()).toMatchObject({ tasks: [], loaded: false });
  cloud.replies["engine-status"] = () => Promise.reject(new CloudTaskError(404, "", ""));
  await store.refresh();
  expect(store.getSnapshot()).toEqual({
    tasks: [],
    loaded: true,
    status: expect.objectContaining({ code: "unsupported" }),
  });
});

test("it polls faster after a dispatch, and not at all without a view", async () => {
  const { clock, store, detach, passes } = await attach();
  await clock.advance(15_000);
  expect(passes()).toBe(4);
  const end = store.followDispatch("/a");
  await clock.advance(15_000);
  expect(passes()).toBe(10);
  end();
  await clock.advance(15_000);
  expect(passes()).toBe(13);
  detach();
  expect(clock.pending).toBe(0);
});

test("requests during a pass share one more pass", async () => {
  const { store, holdList, passes } = await attach();
  const release = holdList();
  void store.refresh();
  await settle();
  const waiting = [store.refresh(), store.refresh(), store.refresh()];
  release();
  await Promise.all(waiting);
  expect(passes()).toBe(3);
});

test("a late list of the last workspace is dropped", async () => {
  const { cloud, engine, store, holdList } = await attach();
  const release = holdList();
  const late = store.refresh();
  await settle();
  cloud.state.status = { paired: false, reachable: true };
  store.attach(engine, "/b");
  await settle();
  release();
  await late;
  expect(store.getSnapshot().tasks).toEqual([]);
});

test("each question and each finished run is told once", async () => {
  const { cloud, store } = await attach();
  const told: string[] = [];
  store.onTransitions((changes) => told.push(...changes.map(({ kind }) => kind)));
  const asks = (requestID: string) => ({ status: "waiting-question", question: { requestID, questions: [] } }) as const;
  for (const change of [asks("1"), {}, asks("2"), { status: "ready" } as const, {}, { runs: 2 }]) {
    cloud.change("t", change);
    await store.refresh();
  }
  expect(told).toEqual(["question", "question", "ready", "ready"]);
});

test("a task's origin outlives the page, for its account alone", async () => {
  const { cloud, engine, store } = await attach();
  store.associate({ id: "t", status: "running" }, "/a", "ses_mine");
  const later = createCloudTaskStore({ ...cloud.services, timers: { now: () => 0, after: () => () => {} } });
  later.attach(engine, "/b");
  await later.refresh();
  expect(later.getSnapshot().tasks).toEqual([
    { id: "t", status: "running", directory: "/a", sourceSessionID: "ses_mine", source: "remote" },
  ]);
  cloud.state.status = { ...PAIRED, user: { id: "u2" } };
  await later.refresh();
  expect(later.getSnapshot().tasks).toEqual(cloud.state.tasks);
});
