import type { PermissionRequest, QuestionRecord } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test, vi } from "vitest";
import { DIRECTORY, testMessage, testRuntime, testSession } from "../../test/runtime";
import { getAuthSnapshot } from "../runtime/account/authStatus";
import { getHistoryWindowState } from "../runtime/history/historyWindows";
import { requireRevisionTracker } from "../runtime/revision/revisionTracker";
import { sendQueue } from "../state/sendQueue";
import { recordStopRequest } from "../state/stopRequests";
import { writeWorkspaceList } from "../state/workspaces";

const SESSION = "ses_1";
const PAGE = "/session/*/message/page";

const permission = (id: string, sessionID = SESSION): PermissionRequest => ({
  id,
  sessionID,
  permission: "bash",
  patterns: [],
  always: [],
  metadata: {},
});
const question = (id: string, fields: Partial<QuestionRecord> = {}): QuestionRecord => ({
  id,
  sessionID: SESSION,
  kind: "ordinary",
  questions: [],
  ...fields,
});
const historyPage = (messages: readonly unknown[], hasMore = false) => ({
  messages,
  hasMore,
  nextCursor: hasMore ? "older" : null,
});

test("a session opened while its answer streams shows page and stream without gap or repeat", async () => {
  const { runtime, page, send } = testRuntime([
    { get: PAGE, reply: historyPage([testMessage(SESSION, "msg_1", 1, "Hel")]), delayMs: 500 },
  ]);
  await page.clock.advance(0);
  const load = runtime.actions.hydrateSession(DIRECTORY, SESSION);
  await page.clock.advance(100);
  const [part] = testMessage(SESSION, "msg_1", 1, "Hello").parts;
  if (part) send("message.part.updated", { part, delta: "lo" });
  const [info] = [testMessage(SESSION, "msg_2", 2).info];
  send("message.updated", { info });
  await page.clock.advance(1000);
  await load;
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  expect(instance.messages[SESSION]?.map((message) => message.id)).toEqual(["msg_1", "msg_2"]);
  expect(instance.parts["msg_1"]).toEqual([part]);
});

test("an event that contradicts the page fails the load, and the next one succeeds", async () => {
  const { runtime, page, send } = testRuntime([
    { get: PAGE, reply: historyPage([testMessage(SESSION, "msg_1", 1, "one")]), delayMs: 500 },
  ]);
  await page.clock.advance(0);
  const load = runtime.actions.hydrateSession(DIRECTORY, SESSION);
  const outcome = expect(load).rejects.toThrow(
    "Conflicting transcript snapshots while loading; retry loading the conversation",
  );
  await page.clock.advance(100);
  const [part] = testMessage(SESSION, "msg_1", 1, "two").parts;
  if (part) send("message.part.updated", { part });
  await page.clock.advance(1000);
  await outcome;
  expect(getHistoryWindowState(DIRECTORY, SESSION)).toMatchObject({ loading: false, failedRequest: "latest" });
  const retry = runtime.actions.hydrateSession(DIRECTORY, SESSION);
  await page.clock.advance(1000);
  await retry;
  expect(getHistoryWindowState(DIRECTORY, SESSION).error).toBeUndefined();
});

test("what came while the stream was down is there after the reconnect", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { runtime, page, stream } = testRuntime([
    { get: PAGE, reply: historyPage([testMessage(SESSION, "msg_1", 1)]), times: 1 },
    { get: "/permission", reply: [], times: 1 },
    { get: PAGE, reply: historyPage([testMessage(SESSION, "msg_1", 1), testMessage(SESSION, "msg_2", 2)]) },
    { get: "/permission", reply: [permission("per_1")] },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  const load = runtime.actions.hydrate(DIRECTORY, SESSION);
  await page.clock.advance(100);
  await load;
  expect(instance.permissions).toEqual({});
  stream.end(new Error("gone"));
  await page.clock.advance(5000);
  expect(runtime.sseState.get().state).toBe("connected");
  expect(instance.permissions[SESSION]?.map((request) => request.id)).toEqual(["per_1"]);
  expect(instance.messages[SESSION]?.map((message) => message.id)).toEqual(["msg_1", "msg_2"]);
});

test("after all that was loaded has been taken back, what came before it is read", async () => {
  const latest = testMessage(SESSION, "msg_3", 3);
  const { runtime, page, send } = testRuntime([
    { get: PAGE, reply: historyPage([testMessage(SESSION, "msg_2", 2)], true), times: 1 },
    { get: PAGE, reply: historyPage([testMessage(SESSION, "msg_1", 1), latest]) },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  const load = runtime.actions.hydrate(DIRECTORY, SESSION);
  await page.clock.advance(100);
  await load;
  send("message.removed", { sessionID: SESSION, messageID: "msg_2" });
  send("message.updated", { info: latest.info });
  await page.clock.advance(1000);
  expect(instance.messages[SESSION]?.map((message) => message.id)).toEqual(["msg_1", "msg_3"]);
});

test("a request that comes while the lists are read again stays", async () => {
  const { runtime, page, send } = testRuntime([
    { get: "/permission", reply: [], times: 1 },
    { get: "/permission", reply: [], delayMs: 500 },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  const load = runtime.actions.hydrateInstance(DIRECTORY);
  await page.clock.advance(100);
  await load;
  const resync = runtime.actions.resync(DIRECTORY);
  await page.clock.advance(100);
  send("permission.asked", permission("per_1"));
  await page.clock.advance(1000);
  await resync;
  expect(instance.permissions[SESSION]).toHaveLength(1);
});

test.each([
  ["asked for", true, { name: "MessageAbortedError", data: { message: "Aborted" } }, undefined],
  ["asked for", true, { name: "Unknown", data: { message: "prompt was cancelled" } }, undefined],
  ["asked for elsewhere", false, { name: "MessageAbortedError", data: { message: "Aborted" } }, undefined],
])("the error of a stop that was %s", async (_name, isAsked, error, shown) => {
  const { runtime, page, send } = testRuntime();
  await page.clock.advance(0);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  send("session.status", { sessionID: SESSION, status: { type: "busy" } });
  send("question.asked", question("que_1"));
  if (isAsked) recordStopRequest(DIRECTORY, SESSION);
  send("session.error", { sessionID: SESSION, error });
  // A late copy must not open the question again.
  if (isAsked) send("question.updated", question("que_1"));
  await page.clock.advance(100);
  expect(instance.errors[SESSION]?.message).toBe(shown);
  expect(instance.questions[SESSION]).toHaveLength(0);
  expect(instance.statuses[SESSION]).toEqual({ type: "idle" });
});

test("a turn that fails because the sign-in has run out leads to the sign-in", async () => {
  const { page, send } = testRuntime([{ get: "/auth/status", reply: { status: "expired" } }]);
  await page.clock.advance(0);
  send("session.error", { sessionID: SESSION, error: { name: "UnknownError", data: { message: "Token expired" } } });
  await page.clock.advance(100);
  expect(getAuthSnapshot(DIRECTORY)?.status).toBe("expired");
});

test("a question goes with its turn, also when another window has stopped it", async () => {
  const { runtime, page, send } = testRuntime([{ get: "/question", reply: [] }]);
  await page.clock.advance(0);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  send("session.status", { sessionID: SESSION, status: { type: "busy" } });
  send("question.asked", question("que_1"));
  await page.clock.advance(100);
  expect(instance.questions[SESSION]).toHaveLength(1);
  send("session.status", { sessionID: SESSION, status: { type: "idle" } });
  await page.clock.advance(100);
  expect(instance.questions[SESSION]).toHaveLength(0);
});

test("a status that changes while the list is read wins over it", async () => {
  const { runtime, page, send } = testRuntime([
    { get: "/session/status", reply: { ses_1: { type: "idle" } }, delayMs: 500 },
  ]);
  await page.clock.advance(0);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  send("session.status", { sessionID: "ses_2", status: { type: "busy" } });
  await page.clock.advance(100);
  const read = runtime.api.sessionStatuses(DIRECTORY);
  await page.clock.advance(100);
  send("session.status", { sessionID: "ses_1", status: { type: "busy" } });
  await page.clock.advance(1000);
  expect(await read).toMatchObject({ ses_1: { type: "busy" }, ses_2: { type: "idle" } });
  expect(instance.statuses["ses_1"]).toEqual({ type: "busy" });
});

test("the sixth session drops the one held longest, never the selected one", async () => {
  const { runtime, page } = testRuntime([{ get: PAGE, reply: historyPage([]) }]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  runtime.actions.selectSessionHistory(DIRECTORY, "ses_1");
  for (const id of ["ses_1", "ses_2", "ses_3", "ses_4", "ses_5", "ses_6"]) {
    const load = runtime.actions.hydrateSession(DIRECTORY, id);
    await page.clock.advance(100);
    await load;
  }
  expect(Object.keys(instance.hydrated)).toEqual(["ses_1", "ses_3", "ses_4", "ses_5", "ses_6"]);
});

test("an engine without pages gives its newest messages, more of them each time", async () => {
  const messages = Array.from({ length: 150 }, (_each, index) => testMessage(SESSION, `msg_${index + 1000}`, index));
  const { runtime, page } = testRuntime([
    { get: "/session/*", reply: testSession(SESSION) },
    { get: "/session/*/message?limit=100", reply: messages.slice(50) },
    {
      get: "/session/*/message",
      reply: ({ path }: { path: string }) =>
        messages.slice(-Number(new URL(path, "http://x").searchParams.get("limit"))),
    },
  ]);
  const latest = runtime.actions.hydrateSession(DIRECTORY, SESSION);
  await page.clock.advance(100);
  await latest;
  expect(getHistoryWindowState(DIRECTORY, SESSION)).toMatchObject({ loadedCount: 100, hasOlder: true });
  const older = runtime.actions.loadOlderSessionMessages(DIRECTORY, SESSION);
  await page.clock.advance(100);
  await older;
  expect(page.engine.requests.filter((request) => request.path.includes("/message?")).map(({ path }) => path)).toEqual([
    `/session/${SESSION}/message?limit=100`,
    `/session/${SESSION}/message?limit=200`,
  ]);
  expect(getHistoryWindowState(DIRECTORY, SESSION)).toMatchObject({ loadedCount: 150, hasOlder: false });
});

test("when a page of a conversation would be too large, a smaller one is read", async () => {
  const messages = Array.from({ length: 100 }, (_each, index) => testMessage(SESSION, `msg_${index}`, index));
  messages[0] = testMessage(SESSION, "msg_0", 0, "x".repeat(9_000_000));
  const { runtime, page } = testRuntime([
    {
      get: PAGE,
      reply: ({ path }: { path: string }) => {
        const limit = Number(new URL(path, "http://x").searchParams.get("limit"));
        return historyPage(messages.slice(-limit), limit < messages.length);
      },
    },
  ]);
  const load = runtime.actions.hydrateSession(DIRECTORY, SESSION);
  await page.clock.advance(100);
  await load;
  expect(getHistoryWindowState(DIRECTORY, SESSION)).toMatchObject({ loadedCount: 25, hasOlder: true });
});

test("an engine that never answers fails the load after 20 seconds", async () => {
  const { runtime, page } = testRuntime([{ get: PAGE, delayMs: 1_000_000 }]);
  const load = runtime.actions.hydrateSession(DIRECTORY, SESSION);
  const outcome = expect(load).rejects.toThrow("Session history request timed out");
  await page.clock.advance(19_000);
  expect(getHistoryWindowState(DIRECTORY, SESSION).loading).toBe(true);
  await page.clock.advance(1000);
  await outcome;
});

test("a disposed runtime leaves no timer, no event and no late write", async () => {
  const onEvent = vi.fn();
  const { runtime, page, send } = testRuntime(
    [{ get: PAGE, reply: historyPage([testMessage(SESSION, "msg_1", 1)]), delayMs: 500 }],
    { onEvent },
  );
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  const load = runtime.actions.hydrateSession(DIRECTORY, SESSION);
  const outcome = expect(load).rejects.toThrow("Session history request cancelled");
  await page.clock.advance(100);
  send("session.status", { sessionID: SESSION, status: { type: "busy" } });
  runtime.dispose();
  const { version } = runtime.store;
  await page.clock.advance(0);
  await outcome;
  expect(page.clock.pending).toBe(0);
  await page.clock.advance(60_000);
  expect(runtime.store.version).toBe(version);
  expect(instance.hydrated[SESSION]).toBeUndefined();
  expect(onEvent).not.toHaveBeenCalled();
});

test("a change of the auto mode shows once the engine has confirmed it", async () => {
  const { runtime, page } = testRuntime([
    { post: "/session/*/auto-mode", status: 500, reply: { error: "no" }, times: 1 },
    { post: "/session/*/auto-mode" },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  instance.autoModes[SESSION] = { active: true, optIn: true };
  const change = runtime.actions.setAutoMode(DIRECTORY, SESSION, false);
  expect(instance.autoModes[SESSION]?.active).toBe(true);
  const outcome = expect(change).rejects.toThrow("HTTP 500");
  await page.clock.advance(0);
  await outcome;
  expect(instance.autoModes[SESSION]).toEqual({ active: true, optIn: true });
  await runtime.actions.setAutoMode(DIRECTORY, SESSION, false);
  expect(instance.autoModes[SESSION]).toEqual({ active: false, optIn: true });
});

test("new files and models redraw nothing of a conversation; whatever else changes may", async () => {
  const { runtime, page } = testRuntime([{ get: PAGE, reply: historyPage([]) }]);
  const { contentCacheEpoch } = requireRevisionTracker(runtime);
  const load = runtime.actions.hydrate(DIRECTORY, SESSION);
  await page.clock.advance(100);
  await load;
  const { version } = runtime.store;
  const epoch = contentCacheEpoch(version);
  const providers = runtime.api.getProviders(DIRECTORY);
  await page.clock.advance(100);
  await providers;
  expect(runtime.store.version).toBeGreaterThan(version);
  expect(contentCacheEpoch(runtime.store.version)).toBe(epoch);
  runtime.store.update(() => {});
  await runtime.actions.refreshProviders(DIRECTORY);
  expect(contentCacheEpoch(runtime.store.version)).not.toBe(epoch);
});

test("an answer that comes after the end of the runtime isn't written", async () => {
  const { runtime, page } = testRuntime([{ delete: "/session/*", delayMs: 100 }]);
  runtime.actions.ensureInstance(DIRECTORY);
  const deletion = runtime.actions.deleteSession(DIRECTORY, SESSION);
  await page.clock.advance(50);
  runtime.dispose();
  const { version } = runtime.store;
  await page.clock.advance(50);
  await deletion;
  expect(runtime.store.version).toBe(version);
});

test("queued messages are lost if another client deletes their conversation, dropped if this one does", async () => {
  const { runtime, page, send } = testRuntime([{ delete: "/session/*", delayMs: 500 }]);
  const lost: string[] = [];
  onTestFinished(sendQueue.onLoss((entries) => lost.push(...entries.map(({ text }) => text))));
  for (const sessionID of [SESSION, "ses_2"]) {
    sendQueue.enqueue({ directory: DIRECTORY, sessionID, text: `for ${sessionID}`, request: { parts: [] } });
  }
  await page.clock.advance(0);
  const deletion = runtime.actions.deleteSession(DIRECTORY, "ses_2");
  for (const sessionID of [SESSION, "ses_2"]) send("session.deleted", { info: testSession(sessionID) });
  await page.clock.advance(1000);
  await deletion;
  expect([lost, sendQueue.getSnapshot()]).toEqual([[`for ${SESSION}`], []]);
});

test("a revert that the engine has done is no failure when the messages can't be read", async () => {
  const reverted = testSession(SESSION, { revert: { messageID: "msg_1" } });
  const { runtime, page } = testRuntime([
    { post: "/session/*/revert", reply: reverted },
    { get: "/session", reply: [reverted] },
    { get: PAGE, status: 500 },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  await Promise.all([runtime.actions.revertToMessage(DIRECTORY, SESSION, "msg_1"), page.clock.advance(100)]);
  expect(instance.sessions).toEqual([reverted]);
  expect(getHistoryWindowState(DIRECTORY, SESSION).failedRequest).toBe("latest");
});

test("a broken event costs none of those that came with it", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const onEvent = vi.fn().mockImplementationOnce(() => {
    throw new Error("a listener's own fault");
  });
  const { runtime, page, stream, send } = testRuntime([], { onEvent });
  await page.clock.advance(0);
  send("permission.asked", permission("per_1"));
  for (const broken of [{ directory: DIRECTORY }, "data: null\n\n"]) stream.send(broken);
  send("permission.asked", permission("per_2"));
  await page.clock.advance(20);
  expect(runtime.store.get().instances[DIRECTORY]?.permissions[SESSION]).toEqual([permission("per_2")]);
});

test("on Windows an engine may write a folder in its own way", async () => {
  const directory = "C:\\work";
  const unopened = "D:\\tides";
  const { runtime, page, send } = testRuntime([{ get: PAGE, reply: historyPage([]) }]);
  await page.clock.advance(100);
  send("permission.asked", permission("per_0"), "c:/work"); // before the folder is a project
  await page.clock.advance(100);
  writeWorkspaceList(page.storage, [directory, unopened]);
  const load = runtime.actions.hydrate(directory, SESSION);
  await page.clock.advance(100);
  await load;
  send("session.created", { info: testSession(SESSION, { directory: "c:/work" }) }, "c:/work");
  send("message.updated", { info: testMessage(SESSION, "msg_1", 1).info }, "c:/work");
  send("permission.asked", permission("per_1"), "d:/tides");
  await page.clock.advance(100);
  const { sessions, messages } = runtime.actions.ensureInstance(directory);
  expect(sessions).toEqual([testSession(SESSION, { directory })]);
  expect(messages[SESSION]).toHaveLength(1);
  expect(runtime.store.get().instances[unopened]?.permissions[SESSION]).toHaveLength(1);
});

test("what a subagent asks shows in its conversation, even when the engine's list leaves the subagent out", async () => {
  const conversation = testSession(SESSION);
  const { runtime, page, send } = testRuntime([
    { get: "/session", reply: [conversation] },
    { get: "/session/ses_3", reply: testSession("ses_3", { parentID: "ses_2" }) },
    { get: "/session/ses_2", reply: testSession("ses_2", { parentID: SESSION }) },
  ]);
  await runtime.actions.hydrateInstance(DIRECTORY);
  const listed = () => runtime.store.get().instances[DIRECTORY]?.sessions.map(({ id }) => id);
  expect(listed()).toEqual([SESSION]);
  send("permission.asked", permission("per_1", "ses_3"));
  await page.clock.advance(1000);
  expect(listed()).toEqual([SESSION, "ses_2", "ses_3"]);
  await runtime.actions.refreshSessions(DIRECTORY);
  expect(listed()).toEqual([SESSION, "ses_2", "ses_3"]);
});
