import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { isEngineBelowUltraVersion } from "./ultraRequests";
import { createUltraModeStore } from "./ultraStore";

const ULTRA = "/session/*/ultra";
const reply = (enabled: boolean, sessionID = "ses_root") => ({ sessionID, enabled });

function setUp(...answers: EngineAnswer[]) {
  const clock = testClock();
  const engine = testEngine(answers, clock);
  const ultra = createUltraModeStore(engine, { timers: clock });
  const methods = () => engine.requests.map((request) => `${request.method} ${request.path.split("/")[2]}`);
  return { clock, engine, ultra, methods };
}

test("a change shows in the whole tree, and changes go out one after another", async () => {
  const { clock, ultra, methods } = setUp(
    { get: ULTRA, reply: reply(false) },
    { post: ULTRA, reply: reply(true), delayMs: 100, times: 1 },
    { post: ULTRA, reply: reply(false), delayMs: 100 },
  );
  ultra.acquire("/w", "ses_root");
  ultra.acquire("/w", "ses_child");
  await clock.advance(0);
  const first = ultra.set("/w", "ses_child", true);
  const second = ultra.set("/w", "ses_root", false);
  expect(ultra.getSnapshot("/w", "ses_root")).toMatchObject({ enabled: false, pending: true });
  await clock.advance(100);
  expect(methods()).toEqual(["GET ses_root", "GET ses_child", "POST ses_child", "POST ses_root"]);
  await clock.advance(100);
  expect(await Promise.all([first, second])).toEqual([reply(true), reply(false)]);
  const settled = { enabled: false, pending: false, stale: false, status: "ready", rootSessionID: "ses_root" };
  expect(ultra.getSnapshot("/w", "ses_child")).toEqual(settled);
  expect(ultra.getSnapshot("/w", "ses_root")).toEqual(settled);
});

test.each([
  ["3.3.19", "unsupported", "当前引擎 3.3.19 不支持 Ultra"],
  ["3.3.20", "error", "HTTP 404"],
])("a missing route on engine %s", async (version, status, message) => {
  const { ultra } = setUp(
    { get: ULTRA, status: 404 },
    { get: "/session/*", reply: { id: "ses_1" } },
    { get: "/global/health", reply: { healthy: true, version } },
  );
  await expect(ultra.load("/w", "ses_1")).rejects.toThrow(message);
  expect(ultra.getSnapshot("/w", "ses_1")).toMatchObject({ status, error: { cause: { message } } });
});

test("an answer that doesn't confirm the change is an error", async () => {
  const { ultra } = setUp({ post: ULTRA, reply: reply(false) });
  await expect(ultra.set("/w", "ses_1", true)).rejects.toThrow("未确认");
  expect(ultra.getSnapshot("/w", "ses_1")).toMatchObject({ status: "error", error: { during: "change" } });
});

test("a value that can't be read is asked for again while it is held", async () => {
  const { clock, ultra, methods } = setUp(
    { get: ULTRA, status: 503, times: 3 },
    { get: ULTRA, reply: reply(true, "ses_1") },
  );
  const release = ultra.acquire("/w", "ses_1");
  const seen = new Set<string>();
  await clock.advance(0);
  ultra.subscribe(() => seen.add(ultra.getSnapshot("/w", "ses_1").status));
  expect(ultra.getSnapshot("/w", "ses_1")).toMatchObject({ status: "error", error: { during: "read" } });
  await clock.advance(7000);
  expect(methods()).toHaveLength(4);
  expect([...seen]).toEqual(["error", "ready"]);
  release();
  await clock.advance(60_000);
  expect(methods()).toHaveLength(4);
});

test("held values are read again after a reconnect and after a change elsewhere", async () => {
  const { clock, ultra, methods } = setUp({ get: ULTRA, reply: reply(false, "ses_1") });
  const release = ultra.acquire("/w", "ses_1");
  await clock.advance(0);
  ultra.onConnectionState("reconnecting");
  expect(ultra.getSnapshot("/w", "ses_1").stale).toBe(true);
  ultra.onConnectionState("connected");
  await clock.advance(0);
  expect(methods()).toHaveLength(2);
  const update = (ultraMode: boolean, updated: number) =>
    ultra.onEvent({
      directory: "/w",
      payload: { type: "session.updated", properties: { info: { id: "ses_1", ultraMode, time: { updated } } } },
    });
  update(false, 5);
  update(true, 4);
  expect(ultra.getSnapshot("/w", "ses_1").stale).toBe(false);
  update(true, 6);
  await clock.advance(0);
  expect(methods()).toHaveLength(3);
  release();
  expect(ultra.getSnapshot("/w", "ses_1")).toEqual({ status: "idle", pending: false, stale: true });
  ultra.dispose();
  expect(clock.pending).toBe(0);
});

test.each([
  ["3.3.19", true],
  ["v2.9.99", true],
  ["3.3.20-beta.1", false],
  ["3.4.0", false],
  ["3.3", false],
])("version %s is below: %s", (version, expected) => expect(isEngineBelowUltraVersion(version)).toBe(expected));
