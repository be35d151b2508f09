import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { storeAuthStatus } from "../account/authStatus";
import { getModelInventoryCoordinator } from "../account/modelInventory";
import { keepWorkspaceReady } from "./keepReady";
import { createWorkspaceSwitchController, registerWorkspaceSwitchController } from "./switchController";
import { onWorkObstacle, workObstacle } from "./workObstacle";

const NEXT = "/next";

async function setUp(answers: readonly EngineAnswer[] = [], { isRead = false } = {}) {
  const { runtime, page, stream, send } = testRuntime(answers);
  await page.clock.advance(0);
  const show = (directory = DIRECTORY) => {
    const stop = keepWorkspaceReady(runtime, directory, { isRead, timers: page.clock });
    onTestFinished(stop);
    return stop;
  };
  const obstacle = (directory = DIRECTORY) => workObstacle(runtime, directory);
  const startedAt = page.clock.now();
  const asked = (path = "/provider") => page.engine.requests.filter((request) => request.path === path).length;
  return { runtime, page, stream, send, show, obstacle, asked, startedAt };
}

test.each<[string, EngineAnswer, string | undefined]>([
  ["with a user and a model", {}, undefined],
  ["nobody is signed in to", { get: "/auth/status", reply: { status: "expired" } }, "signed-out"],
  ["whose sign-in can't be read", { get: "/auth/status", status: 500 }, "sign-in-unknown"],
  ["without models", { get: "/provider", reply: { connected: [], default: {}, all: [] } }, "no-models"],
  ["whose models can't be read", { get: "/provider", status: 500 }, "no-models"],
  ["whose models take too long", { get: "/provider", delayMs: 600_000 }, "models-timeout"],
])("a workspace %s", async (_name, answer, expected) => {
  const { page, show, obstacle } = await setUp([answer]);
  expect(obstacle()).toBe("checking");
  show();
  await page.clock.advance(expected === "models-timeout" ? 30_000 : 100);
  expect(obstacle()).toBe(expected);
});

test.each<[string, string, EngineAnswer]>([
  ["a sign-in that can't be read", "/auth/status", { status: 503 }],
  ["models that can't be read", "/provider", { status: 503 }],
  ["a list without models", "/provider", { reply: { connected: [], default: {}, all: [] } }],
])("%s: it is asked for until it is there, and work may go on by itself", async (_name, path, answer) => {
  const { runtime, page, show, obstacle, asked } = await setUp([{ get: path, times: 8, ...answer }]);
  let changes = 0;
  show();
  await page.clock.advance(0);
  onTestFinished(onWorkObstacle(runtime, DIRECTORY, () => changes++));
  const counts = [];
  for (const ms of [999, 1, 2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    await page.clock.advance(ms);
    counts.push(asked(path));
  }
  expect(counts).toEqual([1, 2, 3, 4, 5, 6, 7, 8]);
  expect([obstacle() !== undefined, changes]).toEqual([true, 0]);
  await page.clock.advance(30_000);
  expect([obstacle(), changes]).toEqual([undefined, 1]);
  await page.clock.advance(600_000);
  expect(asked(path)).toBe(9);
});

test("a hidden window asks for nothing; its return and a new connection ask at once", async () => {
  const { page, show, stream, asked } = await setUp([{ get: "/provider", status: 503 }]);
  show();
  await page.clock.advance(8000);
  page.setHidden(true);
  const before = asked();
  await page.clock.advance(300_000);
  expect(asked()).toBe(before);
  page.setHidden(false);
  await page.clock.advance(0);
  expect(asked()).toBe(before + 1);
  await page.clock.advance(8000);
  const beforeLoss = asked();
  stream.end();
  await page.clock.advance(250);
  expect(asked()).toBeGreaterThan(beforeLoss);
});

test("an expired sign-in waits for the user", async () => {
  const { page, show, asked } = await setUp([{ get: "/auth/status", reply: { status: "expired" } }]);
  show();
  await page.clock.advance(600_000);
  expect(asked("/auth/status")).toBe(1);
});

test("work can be sent once other code has read the missing models", async () => {
  const { runtime, page, show, obstacle } = await setUp([{ get: "/provider", status: 500, times: 3 }]);
  show();
  await page.clock.advance(5000);
  expect(obstacle()).toBe("no-models");
  await runtime.api.getProviders(DIRECTORY);
  expect(obstacle()).toBeUndefined();
});

test("models stay in use while they are read again, and when that fails", async () => {
  const { runtime, page, show, obstacle, send } = await setUp([
    { get: "/provider", reply: { connected: ["p"], default: {}, all: [{ id: "p", models: { m: {} } }] }, times: 1 },
    { get: "/provider", status: 500, delayMs: 500, times: 3 },
  ]);
  show();
  await page.clock.advance(100);
  const seen = new Set<string | undefined>();
  onTestFinished(runtime.store.subscribe(() => seen.add(obstacle())));
  send("provider.updated", {}, "");
  await page.clock.advance(20_000);
  expect([...seen, obstacle()]).toEqual([undefined, undefined]);
  expect(getModelInventoryCoordinator(runtime).hasFailed(DIRECTORY)).toBe(false);
});

test.each<[string, AuthStatusSnapshot, string | undefined]>([
  ["the same user with another name", { status: "ready", user: { id: "1", name: "Ada L." } }, undefined],
  ["a failed look at the account", { status: "network_error" }, undefined],
  ["another user", { status: "ready", user: { id: "2" } }, "checking"],
  ["nobody", { status: "missing" }, "signed-out"],
])("%s: whether the models stay", async (_name, status, expected) => {
  const { page, show, obstacle } = await setUp([
    { get: "/auth/status", reply: { status: "ready", user: { id: "1", name: "Ada" } } },
  ]);
  show();
  await page.clock.advance(100);
  expect(obstacle()).toBeUndefined();
  storeAuthStatus(DIRECTORY, status);
  expect(obstacle()).toBe(expected);
});

test("a workspace is read again after a minute at the earliest, and stays usable meanwhile", async () => {
  const { page, show, obstacle, asked } = await setUp();
  for (const directory of [DIRECTORY, NEXT]) {
    const stop = show(directory);
    await page.clock.advance(0);
    stop();
  }
  expect(asked()).toBe(2);
  show();
  await page.clock.advance(0);
  expect(asked()).toBe(2);
  await page.clock.advance(60_000);
  show(NEXT);
  expect(obstacle(NEXT)).toBeUndefined();
  await page.clock.advance(0);
  expect(asked()).toBe(3);
});

test("while host and page are brought together, nothing is sent", async () => {
  const { runtime, page, show, obstacle } = await setUp();
  let bind = (_answer: boolean) => {};
  const controller = createWorkspaceSwitchController({
    isValid: () => true,
    getCurrent: () => DIRECTORY,
    invoke: () => new Promise((resolve) => (bind = resolve)),
    commit: () => {},
    timers: page.clock,
  });
  registerWorkspaceSwitchController(runtime, controller);
  show();
  await page.clock.advance(0);
  const change = controller.change(NEXT);
  await page.clock.advance(0);
  expect(obstacle()).toBe("switching");
  bind(true);
  await change;
  expect(obstacle()).toBeUndefined();
});
