import { mkdtemp, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { systemTimers } from "@ostrel/protocol/async";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { type StandIn, startEngine } from "../../../../engine/test/standin";
import type { EngineAnswer } from "../../../test/engine";
import { DIRECTORY, testMessage, testRuntime, testSession } from "../../../test/runtime";
import { TEST_RUNTIME_PARTS } from "../../../test/runtimeParts";
import { testStorage } from "../../../test/storage";
import { createOstrelRuntime } from "../../connection/createOstrelRuntime";
import { setCurrentWorkspace } from "../../runtime/workspace/currentWorkspace";
import type { KnowledgeSelection } from "../../state/knowledgeSelection";
import { createSendQueueStore, hasQueueFailure, type SendQueueStore } from "../../state/sendQueue";
import { createSendQueueDispatcher } from "./dispatcher";

let engine: StandIn;
let directory: string;

beforeAll(async () => {
  engine = await startEngine();
  directory = await mkdtemp(join(tmpdir(), "ostrel-workspace-"));
});

afterAll(async () => {
  await engine?.stop();
  await rm(directory, { recursive: true, force: true });
});

/** A page: its own runtime, queue and dispatcher. */
async function openPage(queue: SendQueueStore = createSendQueueStore(), server = engine, timers = systemTimers) {
  const runtime = createOstrelRuntime({
    ...TEST_RUNTIME_PARTS,
    baseUrl: server.url,
    password: server.password,
  });
  const stop = createSendQueueDispatcher({ runtime, queue, timers });
  let isOpen = true;
  const close = () => {
    if (!isOpen) return;
    isOpen = false;
    stop();
    runtime.dispose();
  };
  onTestFinished(close);
  const { actions } = runtime;
  await actions.hydrateInstance(directory);
  return {
    runtime,
    queue,
    close,
    async openSession() {
      const { id } = await actions.createSession(directory);
      await actions.hydrateSession(directory, id);
      return id;
    },
    send: (sessionID: string, text: string) =>
      queue.enqueue({ directory, sessionID, text, request: { parts: [{ type: "text", text }] } }),
  };
}

/** What the engine itself has of the user's prompts, in its order. */
async function promptsOf(sessionID: string, server = engine): Promise<string[]> {
  const { messages } = await server.request<{
    messages: { info: { role: string }; parts: { type: string; text?: string }[] }[];
  }>("GET", `/session/${sessionID}/message/page?limit=50`, { directory });
  return messages.filter(({ info }) => info.role === "user").map(({ parts }) => parts[0]?.text ?? "");
}

const isEmpty = (queue: SendQueueStore) => expect.poll(() => queue.getSnapshot()).toEqual([]);

test("prompts of one session go out one by one, each after the reply to the one before", async () => {
  const { queue, send, openSession, runtime } = await openPage();
  const sessionID = await openSession();
  await engine.steps([{ wait: 300 }, { say: "First answer", cps: 0 }], sessionID);
  const texts = ["one", "two", "three"];
  for (const text of texts) send(sessionID, text);
  await isEmpty(queue);
  await expect.poll(() => promptsOf(sessionID)).toEqual(texts);
  const roles = () => runtime.store.get().instances[directory]?.messages[sessionID]?.map(({ role }) => role);
  await expect.poll(roles).toEqual(["user", "assistant", "user", "assistant", "user", "assistant"]);
});

test("a prompt whose answer was lost is neither lost nor doubled", async () => {
  const { queue, send, openSession } = await openPage();
  const sessionID = await openSession();
  await engine.rules([{ route: "POST /session/*/prompt_async", drop: "after", times: 1 }]);
  send(sessionID, "only once");
  await isEmpty(queue);
  expect(await promptsOf(sessionID)).toEqual(["only once"]);
});

test("a prompt that never arrived can be sent again once that is certain", async () => {
  const { queue, send, openSession } = await openPage();
  const sessionID = await openSession();
  const body = { message: "The disk is full" };
  await engine.rules([{ route: "POST /session/*/prompt_async", status: 500, body, times: 1 }]);
  const { id } = send(sessionID, "try again");
  const head = () => queue.getSnapshot()[0];
  await expect.poll(() => head()?.deliveryUnknown).toBe(true);
  // While it is unknown whether the engine has the message, neither a retry nor a removal is possible.
  queue.retry(id);
  queue.remove(id);
  expect(head()).toMatchObject({ state: "failed", deliveryUnknown: true });
  await expect.poll(() => head()?.deliveryUnknown).toBeUndefined();
  expect(head()).toMatchObject({ state: "failed", error: "The disk is full" });
  queue.retry(id);
  await isEmpty(queue);
  expect(await promptsOf(sessionID)).toEqual(["try again"]);
});

/** A window that has never shown the project, with a clock that moves only when told. The engine takes every prompt. */
function openElsewhere(answers: readonly EngineAnswer[] = []) {
  const { runtime, page } = testRuntime([
    ...answers,
    { get: "/session", reply: [testSession("ses_1")] },
    { get: "/session/*/message/page", reply: { messages: [], hasMore: false } },
    { post: "/session/*/prompt_async" },
  ]);
  const storage = testStorage();
  const load = () => {
    const queue = createSendQueueStore({ storage, now: page.clock.now });
    const stop = createSendQueueDispatcher({ runtime, queue, timers: page.clock });
    onTestFinished(stop);
    return { queue, stop };
  };
  const first = load();
  const parts = [{ type: "text" as const, text: "hello" }];
  first.queue.enqueue({ directory: DIRECTORY, sessionID: "ses_1", text: "hello", request: { parts } });
  const posts = () => page.engine.requests.filter(({ path }) => path.endsWith("/prompt_async")).length;
  return { ...first, clock: page.clock, engine: page.engine, posts, load };
}

test.each([
  ["the page waits", false],
  ["the page waits after a reload, too", true],
])("a prompt that the engine has taken may begin up to a minute later: %s", async (_name, isReloaded) => {
  const { clock, engine, posts, load, ...page } = openElsewhere();
  await clock.advance(5_000);
  const { messageID = "" } = page.queue.getSnapshot()[0] ?? {};
  if (isReloaded) page.stop();
  const { queue } = isReloaded ? load() : page;
  await clock.advance(50_000);
  expect(queue.getSnapshot()).toHaveLength(1);
  expect(hasQueueFailure(queue.getSnapshot())).toBe(false);
  const messages = [testMessage("ses_1", messageID, clock.now(), "hello", "user")];
  engine.answer({ get: "/session/*/message/page", reply: { messages, hasMore: false } });
  await clock.advance(60_000);
  expect([queue.getSnapshot(), posts()]).toEqual([[], 1]);
});

test("a prompt counts as delivered, too, when later messages fill the page that is read first", async () => {
  const { clock, engine, posts, load, ...page } = openElsewhere();
  await clock.advance(5_000);
  const { messageID = "" } = page.queue.getSnapshot()[0] ?? {};
  page.stop();
  const later = [testMessage("ses_1", "msg_later", clock.now())];
  const sent = [testMessage("ses_1", messageID, clock.now(), "hello", "user")];
  engine.answer(
    { get: "/session/*/message/page?limit=50&cursor=older", reply: { messages: sent, hasMore: false } },
    { get: "/session/*/message/page", reply: { messages: later, hasMore: true, nextCursor: "older" } },
  );
  const { queue } = load();
  await clock.advance(5_000);
  expect([queue.getSnapshot(), posts()]).toEqual([[], 1]);
});

test.each(["/session", "/provider", "/auth/status"])(
  "a prompt goes out from a window that has never shown its project, though %s can't be read at first",
  async (path) => {
    const { clock, posts } = openElsewhere([{ get: path, status: 503, times: 4 }]);
    await clock.advance(100);
    expect(posts()).toBe(0);
    await clock.advance(30_000);
    expect(posts()).toBe(1);
  },
);

test("a prompt that a full disk refuses stays, says why and can be sent again", async () => {
  const own = await startEngine();
  onTestFinished(() => own.stop());
  const { queue, runtime, openSession, send } = await openPage(createSendQueueStore(), own);
  const sessionID = await openSession();
  send(sessionID, "before");
  await isEmpty(queue);
  await expect.poll(() => own.request<object>("GET", "/session/status", { directory })).toEqual({});
  const folder = join(own.home, ".local/share/orvane/standin/sessions");
  await rename(folder, `${folder}.away`);
  const { id } = send(sessionID, "with a full disk");
  const head = () => queue.getSnapshot()[0];
  await expect.poll(() => head()?.state).toBe("failed");
  expect(head()?.error).toContain("could not be stored");
  const { messageID = "" } = head() ?? {};
  // An engine may announce a message before it stores it: so this one is on show, although it was refused.
  runtime.actions.insertMessage(directory, {
    info: { id: messageID, sessionID, role: "user", time: { created: Date.now() } },
    parts: [{ id: "prt_1", sessionID, messageID, type: "text", text: "with a full disk" }],
  });
  const asked = async () => (await own.log()).filter(({ path }) => path.endsWith("/message/page")).length;
  const before = await asked();
  await expect.poll(asked).toBeGreaterThan(before + 1);
  expect(head()).toMatchObject({ id, state: "failed", error: expect.stringContaining("could not be stored") });
  await rename(`${folder}.away`, folder);
  queue.retry(id);
  await isEmpty(queue);
  expect(await promptsOf(sessionID, own)).toEqual(["before", "with a full disk"]);
});

test("what is queued when the user stops a turn waits until it is resumed", async () => {
  const { queue, send, openSession, runtime } = await openPage();
  const sessionID = await openSession();
  await engine.steps(
    [{ tool: "read", input: {}, output: "", ms: 1_000 }, { say: "Next" }, { wait: 60_000 }],
    sessionID,
  );
  send(sessionID, "long work");
  await isEmpty(queue);
  const instance = () => runtime.store.get().instances[directory];
  const status = () => instance()?.statuses[sessionID]?.type ?? "idle";
  await expect.poll(status).toBe("busy");
  send(sessionID, "later");
  await expect.poll(() => queue.getSnapshot()[0]?.releaseAfterParentID).toBeDefined();
  // The first step ends, and the turn goes on.
  await expect.poll(() => instance()?.messages[sessionID]?.some(({ finish }) => finish === "tool-calls")).toBe(true);
  const release = queue.pauseForOperation(directory, sessionID);
  await runtime.actions.stop(directory, sessionID);
  await expect.poll(status).toBe("idle");
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect(queue.getSnapshot()).toMatchObject([{ text: "later", state: "queued" }]);
  queue.resumeSession(directory, sessionID);
  release();
  await isEmpty(queue);
  expect(await promptsOf(sessionID)).toEqual(["long work", "later"]);
});

test("a prompt that is held back just before it goes out keeps its place in the queue", async () => {
  const { queue, send, openSession } = await openPage();
  const sessionID = await openSession();
  const stop = queue.subscribe(() => {
    if (queue.getSnapshot()[0]?.state !== "sending") return;
    stop();
    queue.pauseSession(directory, sessionID);
  });
  send(sessionID, "in a moment");
  await expect.poll(() => queue.isSessionPaused(directory, sessionID)).toBe(true);
  await expect.poll(() => queue.getSnapshot()[0]?.state).toBe("queued");
  queue.resumeSession(directory, sessionID);
  await isEmpty(queue);
  expect(await promptsOf(sessionID)).toEqual(["in a moment"]);
});

test("a conversation that left the page's memory still gets its prompts", async () => {
  const { queue, send, openSession, runtime } = await openPage();
  const sessionID = await openSession();
  // The page keeps only a few conversations in memory: these six push the first one out.
  for (let count = 0; count < 6; count += 1) await openSession();
  expect(runtime.store.get().instances[directory]?.hydrated[sessionID]).toBeUndefined();
  send(sessionID, "first");
  send(sessionID, "second");
  await isEmpty(queue);
  expect(await promptsOf(sessionID)).toEqual(["first", "second"]);
});

test("an engine that is killed gets each prompt once after its return", async () => {
  const home = await mkdtemp(join(tmpdir(), "ostrel-engine-"));
  let own = await startEngine({ home });
  onTestFinished(async () => {
    await own.stop();
    await rm(home, { recursive: true, force: true });
  });
  const { queue, send, openSession } = await openPage(createSendQueueStore(), own);
  const sessionID = await openSession();
  const texts = ["before the crash", "after it", "and one more"];
  send(sessionID, texts[0] ?? "");
  await isEmpty(queue);
  await expect.poll(() => own.request<object>("GET", "/session/status", { directory })).toEqual({});
  const port = Number(new URL(own.url).port);
  await own.kill("SIGKILL");
  send(sessionID, texts[1] ?? "");
  send(sessionID, texts[2] ?? "");
  own = await startEngine({ home, port });
  await expect
    .poll(() => {
      const head = queue.getSnapshot()[0];
      // As a user would, once the page says that it didn't arrive.
      if (head) queue.retry(head.id);
      return queue.getSnapshot().length;
    })
    .toBe(0);
  expect(await promptsOf(sessionID, own)).toEqual(texts);
});

test.each([
  ["of the page an interrupted send is proved, or offered again a minute later", 60_000, undefined],
  ["of everything it is offered again at once", 5_000, "http://127.0.0.1:1"],
])("after a crash %s", async (_, laterMs, engineUrl) => {
  const storage = testStorage();
  const first = await openPage(createSendQueueStore({ storage }));
  const [arrived, lost] = [await first.openSession(), await first.openSession()];
  await engine.rules([{ route: `POST /session/${lost}/prompt_async`, delayMs: 30_000, times: 1 }]);
  first.send(lost, "in the air");
  await expect.poll(() => first.queue.getSnapshot()[0]?.state).toBe("sending");
  const { request, messageID } = first.queue.getSnapshot()[0] ?? {};
  expect(request?.messageID).toBe(messageID);
  first.close();
  // A second entry, as if the page had ended at the same moment; but the engine already had this one's message.
  const stored = storage.getItem("ostrel.composerQueue.v1") ?? "";
  const document = JSON.parse(stored);
  const item = { ...document.items[0], engineUrl };
  const copy = { ...item, id: "queue_copy", sessionID: arrived, text: "arrived" };
  storage.setItem("ostrel.composerQueue.v1", JSON.stringify({ version: 1, items: [item, copy] }));
  await engine.request("POST", `/session/${arrived}/prompt_async`, {
    directory,
    body: { parts: [{ type: "text", text: "arrived" }], messageID },
  });

  const later = { ...systemTimers, now: () => Date.now() + laterMs };
  const second = await openPage(createSendQueueStore({ storage }), engine, later);
  expect(second.queue.getSnapshot().every(({ recoveredAfterRestart }) => recoveredAfterRestart)).toBe(true);
  await expect.poll(() => second.queue.getSnapshot().map(({ text }) => text)).toEqual(["in the air"]);
  const head = () => second.queue.getSnapshot()[0];
  await expect.poll(() => head()?.recoveredAfterRestart).toBeUndefined();
  expect(head()?.state).toBe("failed");
  expect(await promptsOf(arrived)).toEqual(["arrived"]);
});

test("after a reload a waiting prompt doesn't go into the turn that still runs", async () => {
  const storage = testStorage();
  const first = await openPage(createSendQueueStore({ storage }));
  const sessionID = await first.openSession();
  await engine.steps([{ wait: 2_500 }], sessionID);
  first.send(sessionID, "long work");
  await isEmpty(first.queue);
  first.close();
  const queue = createSendQueueStore({ storage });
  queue.enqueue({ directory, sessionID, text: "next", request: { parts: [{ type: "text", text: "next" }] } });
  await engine.rules([{ route: "GET /session/status", delayMs: 500, times: 5 }]);
  const second = await openPage(queue);
  await isEmpty(second.queue);
  await engine.rules([]);
  const { messages } = await engine.request<{
    messages: { info: { time: { created: number; completed?: number } } }[];
  }>("GET", `/session/${sessionID}/message/page?limit=5`, { directory });
  const [, reply, next] = messages.map(({ info }) => info.time);
  expect(next?.created).toBeGreaterThanOrEqual(reply?.completed ?? Number.POSITIVE_INFINITY);
});

test("two windows send what was written in them, each once and in order", async () => {
  const storage = testStorage();
  const taken = new Set<string>();
  const claims = {
    claim: async (name: string) => {
      if (taken.has(name)) return undefined;
      taken.add(name);
      return () => taken.delete(name);
    },
    inherit: () => new Promise<never>(() => {}), // neither window is closed
  };
  const open = () => openPage(createSendQueueStore({ storage, claims }));
  const [one, other] = [await open(), await open()];
  const sessionID = await one.openSession();
  await other.runtime.actions.refreshSessions(directory);
  await other.runtime.actions.hydrateSession(directory, sessionID);
  const texts = ["a1", "a2", "b1", "b2"];
  for (const text of texts) (text.startsWith("a") ? one : other).send(sessionID, text);
  await isEmpty(one.queue);
  await isEmpty(other.queue);
  const prompts = await promptsOf(sessionID);
  expect([...prompts].sort()).toEqual(texts);
  expect(prompts.indexOf("a1")).toBeLessThan(prompts.indexOf("a2"));
  expect(prompts.indexOf("b1")).toBeLessThan(prompts.indexOf("b2"));
});

test("a prompt with project knowledge goes out with its context, from the window of its workspace only", async () => {
  const asked: unknown[] = [];
  vi.stubGlobal("ostrel", {
    knowledge: async (request: unknown) => {
      asked.push(request);
      return { ok: true, value: { system: "What the project knows" } };
    },
  });
  onTestFinished(() => {
    vi.unstubAllGlobals();
    setCurrentWorkspace("/", false);
  });
  const { queue, openSession, runtime } = await openPage();
  const sessionID = await openSession();
  const knowledge: KnowledgeSelection = {
    projectId: "prj_0123abcd-0123-0123-0123-0123456789ab",
    projectName: "Notes",
    endpoint: "https://k.example",
    actorID: "actor",
    accountVersion: 1,
    generation: 2,
    scope: "once",
  };
  const request = { parts: [{ type: "text" as const, text: "what do we know?" }], system: "Be brief" };
  queue.enqueue({ directory, sessionID, text: "what do we know?", request, knowledge });
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect([queue.getSnapshot()[0]?.state, asked]).toEqual(["queued", []]);

  setCurrentWorkspace(directory, false);
  await runtime.actions.refreshSessions(directory);
  await isEmpty(queue);
  expect(asked).toMatchObject([{ action: "prepare-context", sessionID, selection: { generation: 2 } }]);
  const { messages } = await engine.request<{ messages: { info: { system?: string } }[] }>(
    "GET",
    `/session/${sessionID}/message/page?limit=5`,
    { directory },
  );
  expect(messages[0]?.info.system).toBe("Be brief\n\nWhat the project knows");
});

test("a prompt that the engine refuses as too early goes out a moment later", async () => {
  const { queue, send, openSession } = await openPage();
  const sessionID = await openSession();
  const body = { message: "Session is busy" };
  await engine.rules([{ route: "POST /session/*/prompt_async", status: 409, body, times: 1 }]);
  send(sessionID, "too early");
  await isEmpty(queue);
  expect(await promptsOf(sessionID)).toEqual(["too early"]);
});
