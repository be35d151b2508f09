import type { AutoModeState, Pty } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, testRuntime, testSession } from "../../../test/runtime";

const SESSION = "ses_1";
const MANUAL: AutoModeState = { active: false, optIn: true, trust: false };
const AUTO: AutoModeState = { ...MANUAL, active: true };
const TRUST: AutoModeState = { ...MANUAL, trust: true };

/** The engine is told to change or asked at 0 ms and answers at 500 ms; meanwhile events come. */
test.each<[string, "read" | "auto on" | "trust on", AutoModeState, readonly AutoModeState[], AutoModeState]>([
  ["a read that nothing disturbs", "read", AUTO, [], AUTO],
  ["a read that is late", "read", MANUAL, [AUTO], AUTO],
  ["a change that nothing disturbs", "trust on", TRUST, [], TRUST],
  ["a change with a rename before it", "trust on", TRUST, [MANUAL], TRUST],
  ["a change that another client takes back", "trust on", TRUST, [TRUST, MANUAL], MANUAL],
  ["auto mode with a rename before it", "auto on", AUTO, [MANUAL], AUTO],
  ["auto mode that another client takes back", "auto on", AUTO, [AUTO, MANUAL], MANUAL],
])("the permission level after %s", async (_name, request, reply, events, expected) => {
  const { runtime, page, send } = testRuntime([
    { get: "/session", reply: [testSession(SESSION, { autoMode: MANUAL })] },
    { get: "/session/*/auto-mode", reply, delayMs: 500 },
    { post: "/session/*/auto-mode", reply, delayMs: 500 },
    { post: "/session/*/trust-mode", reply, delayMs: 500 },
  ]);
  const { actions } = runtime;
  const instance = actions.ensureInstance(DIRECTORY);
  void actions.hydrateInstance(DIRECTORY);
  await page.clock.advance(0);
  const answer =
    request === "read"
      ? actions.refreshAutoMode(DIRECTORY, SESSION)
      : request === "auto on"
        ? actions.setAutoMode(DIRECTORY, SESSION, true)
        : actions.setTrustMode(DIRECTORY, SESSION, true);
  await page.clock.advance(100);
  for (const autoMode of events) {
    send("session.updated", { info: testSession(SESSION, { autoMode }) });
    await page.clock.advance(50);
  }
  await page.clock.advance(1000);
  await answer;
  expect(instance.autoModes[SESSION]).toMatchObject(expected);
});

test.each([
  ["renamed after it", 5, "renamed"],
  ["renamed before it", 3, "reverted"],
])("the late answer to a revert of a conversation that was %s", async (_name, updated, title) => {
  const reverted = testSession(SESSION, { title: "reverted", time: { created: 1, updated: 4 } });
  const { runtime, page, send } = testRuntime([
    { get: "/session", reply: [testSession(SESSION)] },
    { post: "/session/*/revert", reply: reverted, delayMs: 500 },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  void runtime.actions.hydrateInstance(DIRECTORY);
  await page.clock.advance(0);
  const revert = runtime.actions.revertToMessage(DIRECTORY, SESSION, "msg_1");
  await page.clock.advance(100);
  send("session.updated", { info: testSession(SESSION, { title: "renamed", time: { created: 1, updated } }) });
  await page.clock.advance(1000);
  await revert;
  expect(instance.sessions.map((session) => session.title)).toEqual([title]);
});

test("what events say while a workspace is loaded for the first time stays", async () => {
  const pty = (id: string): Pty => ({ id, status: "running" });
  const { runtime, page, send } = testRuntime([
    { get: "/pty", reply: [pty("pty_1"), pty("pty_2")], delayMs: 500 },
    { get: "/vcs", reply: { branch: "old" }, delayMs: 500 },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  void runtime.actions.hydrateInstance(DIRECTORY);
  await page.clock.advance(100);
  send("pty.created", { info: pty("pty_3") });
  send("vcs.branch.updated", { branch: "new" });
  await page.clock.advance(1000);
  expect(instance.ptys.map(({ id }) => id)).toEqual(["pty_1", "pty_2", "pty_3"]);
  expect(instance.vcs).toEqual({ branch: "new" });
});
