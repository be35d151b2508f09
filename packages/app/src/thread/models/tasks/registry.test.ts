import type { EngineEvent } from "@ostrel/protocol/engine";
import { expect, test, vi } from "vitest";
import { createBackgroundTaskRegistry } from "./registry";
import { normalizeBackgroundTaskSnapshot } from "./taskRecord";

const event = (
  kind: string,
  timestamp: number,
  fields: object = {},
  directory: string | undefined = "/w",
): EngineEvent => ({
  ...(directory && { directory }),
  payload: {
    type: `background_task.${kind}`,
    properties: { id: "t1", parentSessionID: "ses_p", sessionID: "ses_c", timestamp, ...fields },
  },
});
const snapshot = (...tasks: object[]) => normalizeBackgroundTaskSnapshot({ tasks }, "/w") ?? [];

function setUp(...events: EngineEvent[]) {
  const registry = createBackgroundTaskRegistry();
  for (const each of events) registry.dispatch(each);
  return { registry, task: () => registry.get("t1", "/w") };
}

test("the end of a task is final; later news only fills gaps", () => {
  const { registry, task } = setUp(event("started", 1), event("completed", 5, { completedAt: 5 }));
  registry.dispatch(event("started", 6));
  registry.dispatch(event("failed", 7));
  registry.dispatch(event("completed", 8, { completedAt: 5, result: "done" }));
  expect(task()).toMatchObject({ status: "completed", updatedAt: 5, result: "done" });
});

test("the end of another attempt doesn't count", () => {
  const { registry, task } = setUp(event("started", 1, { attempt: 2 }));
  registry.dispatch(event("failed", 2, { attempt: 1 }));
  expect(task()?.status).toBe("running");
  registry.dispatch(event("failed", 3));
  expect(task()?.status).toBe("failed");
});

test("a list doesn't undo what events said while it was read", () => {
  const { registry, task } = setUp(event("started", 1), event("started", 1, { id: "lost" }));
  const old = registry.beginSnapshot("/w");
  const ticket = registry.beginSnapshot("/w");
  registry.dispatch(event("activity", 9, { message: "again" }));
  const ended = { id: "t1", status: "completed", completedAt: 5, startedAt: 1 };
  registry.applySnapshot("/w", old, []);
  expect(registry.get("lost", "/w")?.status).toBe("running");
  registry.applySnapshot("/w", ticket, snapshot(ended));
  expect(task()).toMatchObject({ status: "running", activity: "again" });
  expect(registry.get("lost", "/w")?.status).toBe("unknown");
});

test("after a reconnect a live task is unknown until the engine lists it", () => {
  const { registry, task } = setUp(event("warning", 9));
  registry.reconnect();
  expect(task()?.status).toBe("unknown");
  registry.applySnapshot("/w", registry.beginSnapshot("/w"), snapshot({ id: "t1", status: "running", startedAt: 1 }));
  expect(task()?.status).toBe("running");
});

test("an event that came before its launch finds its workspace", () => {
  const { registry, task } = setUp(event("started", 5, { agent: "general" }, ""));
  registry.registerLaunch({
    taskId: "t1",
    directory: "/w",
    status: "running",
    source: "launch",
    updatedAt: 1,
    agent: "x",
    parentSessionId: "ses_p",
  });
  expect(task()).toMatchObject({ agent: "general", updatedAt: 5 });
  expect(registry.list()).toHaveLength(1);
});

test("a parent's list stays the same until one of its tasks changes", () => {
  const { registry } = setUp(event("started", 1));
  const listener = vi.fn();
  registry.subscribeForParent("/w", "ses_p", listener);
  const list = registry.getParentSnapshot("/w", "ses_p");
  registry.dispatch(event("started", 1, { id: "t2", parentSessionID: "ses_other" }));
  registry.dispatch(event("started", 1));
  expect(registry.getParentSnapshot("/w", "ses_p")).toBe(list);
  expect(listener).not.toHaveBeenCalled();
  registry.confirmPromotion("t1", "/w", "ses_p");
  registry.dispatch(event("activity", 2, { mode: "foreground" }));
  expect(registry.getParentSnapshot("/w", "ses_p")).toMatchObject([{ mode: "background" }]);
  expect(registry.getParentSnapshot("/w", "nobody")).toBe(registry.getParentSnapshot("/w", "nobody else"));
});
