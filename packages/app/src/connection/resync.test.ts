import type { PermissionRequest, ShellRecord, TodoItem } from "@ostrel/protocol/engine";
import { beforeEach, expect, test, vi } from "vitest";
import type { EngineAnswer } from "../../test/engine";
import { DIRECTORY, testMessage, testRuntime, testSession } from "../../test/runtime";
import { getQuestionNoticeStore } from "../session/notices/questionNotices";
import type { RuntimeParts } from "./createOstrelRuntime";
import { resumeInterruptedResync } from "./resync";

const SESSION = "ses_1";
const PAGE = "/session/*/message/page";

const permission = (id: string): PermissionRequest => ({
  id,
  sessionID: SESSION,
  permission: "bash",
  patterns: [],
  always: [],
  metadata: {},
});
const todos = (content: string): TodoItem[] => [{ id: "1", content, status: "pending" }];
const historyPage = (...ids: string[]) => ({
  messages: ids.map((id, index) => testMessage(SESSION, id, index)),
  hasMore: false,
  nextCursor: null,
});

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

/** A window that holds one session. `reconnect` ends with the new connection, when the reads have begun. */
async function setUp(parts: Partial<RuntimeParts> = {}) {
  const window = testRuntime([{ get: PAGE, reply: historyPage("msg_1") }], parts);
  const { runtime, page, stream, send } = window;
  await Promise.all([runtime.actions.hydrate(DIRECTORY, SESSION), page.clock.advance(100)]);
  async function reconnect(...answers: EngineAnswer[]): Promise<void> {
    // After a connection that has delivered, the wait is the shortest.
    send("server.connected", {});
    stream.end();
    page.engine.answer(...answers);
    await page.clock.advance(250);
  }
  return { ...window, instance: runtime.actions.ensureInstance(DIRECTORY), reconnect };
}

test("a request that was missed shows, though another one of its session comes during the read", async () => {
  const { page, send, instance, reconnect } = await setUp();
  await reconnect({ get: "/permission", reply: [permission("per_1")], delayMs: 100 });
  send("permission.asked", permission("per_2"));
  await page.clock.advance(1000);
  expect(instance.permissions[SESSION]?.map(({ id }) => id)).toEqual(["per_2", "per_1"]);
});

test("a request that is answered during the read doesn't come back", async () => {
  const { page, send, instance, reconnect } = await setUp();
  await reconnect({ get: "/permission", reply: [permission("per_1")], delayMs: 100, times: 1 });
  send("permission.replied", { sessionID: SESSION, requestID: "per_1", reply: "once" });
  await page.clock.advance(1000);
  expect(instance.permissions[SESSION]).toEqual([]);
});

test("of two rounds of reads that overlap, the later one counts", async () => {
  const { page, instance, reconnect } = await setUp();
  await reconnect(
    { get: "/session/status", reply: { [SESSION]: { type: "busy" } }, delayMs: 300, times: 1 },
    { get: "/permission", reply: [permission("per_1")], delayMs: 300, times: 1 },
  );
  await reconnect({ get: "/session/status", reply: {}, delayMs: 200 }, { get: "/permission", reply: [], delayMs: 200 });
  await page.clock.advance(1000);
  expect([instance.statuses[SESSION]?.type ?? "idle", instance.permissions[SESSION] ?? []]).toEqual(["idle", []]);
});

test("a shell that ends during the read stays ended", async () => {
  const shell: ShellRecord = {
    id: "sh",
    sessionID: SESSION,
    type: "shell",
    command: "x",
    status: "running",
    startedAt: 1,
  };
  const { page, send, instance, reconnect } = await setUp();
  send("shell.started", { info: shell });
  await reconnect({ get: "/shell", reply: [shell], delayMs: 100 });
  send("shell.exited", { id: "sh", sessionID: SESSION, status: "exited" });
  await page.clock.advance(1000);
  expect(instance.shells).toMatchObject([{ status: "exited" }]);
});

test.each<[string, EngineAnswer]>([
  ["is older", { get: "/session/*/todo", reply: todos("old"), delayMs: 100 }],
  ["fails", { get: "/session/*/todo", status: 500, delayMs: 100 }],
])("the todos of an event stay when the read %s", async (_name, answer) => {
  const { page, send, instance, reconnect } = await setUp();
  await reconnect(answer);
  send("todo.updated", { sessionID: SESSION, todos: todos("new") });
  await page.clock.advance(1000);
  expect(instance.todos[SESSION]).toEqual(todos("new"));
});

test("a list of sessions that was read during the gap doesn't count after it", async () => {
  const { runtime, page, stream, instance } = await setUp();
  stream.end();
  await page.clock.advance(0);
  await runtime.api.listSessions(DIRECTORY);
  page.engine.answer({ get: "/session", reply: [testSession("ses_new")] });
  await page.clock.advance(250);
  expect(instance.sessions).toMatchObject([{ id: "ses_new" }]);
});

test("what happened before a first connection that came late is read", async () => {
  const { runtime, page } = testRuntime([{ get: "/global/event", status: 503, times: 1 }]);
  await Promise.all([runtime.actions.hydrateInstance(DIRECTORY), page.clock.advance(100)]);
  page.engine.answer({ get: "/permission", reply: [permission("per_1")] });
  await page.clock.advance(150);
  expect(runtime.store.get().instances[DIRECTORY]?.permissions[SESSION]).toHaveLength(1);
});

test("what can't be read at the start is read until it is known", async () => {
  const question = { id: "que_1", sessionID: SESSION, questions: [], status: "waiting" };
  const known = { "/permission": [permission("per_1")], "/question": [question], "/command": [{ name: "tidy" }] };
  const paths = Object.entries(known);
  const { runtime, page } = testRuntime([
    ...paths.map(([get]) => ({ get, status: 500, times: 2 })),
    ...paths.map(([get, reply]) => ({ get, reply })),
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  void runtime.actions.hydrate(DIRECTORY);
  await page.clock.advance(10_000);
  expect(instance.permissions[SESSION]).toMatchObject([{ id: "per_1" }]);
  expect(instance.questions[SESSION]).toMatchObject([{ id: "que_1" }]);
  expect(instance.commands).toMatchObject([{ name: "tidy" }]);
});

test("questions raise no notice until the reads after the last of two drops are done", async () => {
  const { runtime, page, send, reconnect } = await setUp();
  send("session.created", { info: testSession(SESSION) });
  const ask = (id: string) => send("question.asked", { id, sessionID: SESSION, kind: "ordinary", questions: [] });
  // The first round of reads ends during the second gap.
  await reconnect({ get: "/session", reply: [testSession(SESSION)] }, { get: "/shell", reply: [], delayMs: 100 });
  await reconnect();
  ask("que_1");
  await page.clock.advance(200);
  ask("que_2");
  await page.clock.advance(20);
  expect(getQuestionNoticeStore(runtime)?.getSnapshot()).toMatchObject([{ requestID: "que_2" }]);
});

test("the messages of a workspace that wasn't on show are read when it is shown", async () => {
  let isActive = false;
  const { runtime, page, instance, reconnect } = await setUp({ isWorkspaceActive: () => isActive });
  await reconnect({ get: PAGE, reply: historyPage("msg_1", "msg_2") });
  expect(instance.messages[SESSION]).toHaveLength(1);
  isActive = true;
  await Promise.all([resumeInterruptedResync(runtime), page.clock.advance(100)]);
  expect(instance.messages[SESSION]).toHaveLength(2);
});
