/** The runtime with all its services against the stand-in engine. Waits and time-outs pass only when the test says so. */
import { mkdtemp } from "node:fs/promises";
import { join } from "node:path";
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent, MessageEntry, SessionInfo } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Step } from "../../../engine/src/steps";
import { testClock } from "../../test/clock";
import { openEngineLine, STREAM_REQUEST } from "../../test/engineLine";
import { openTestWindow, startTestWorkspace } from "../../test/sessionWindow";
import { getAuthSnapshot, refreshAuthStatus, resetAuthStatus } from "../runtime/account/authStatus";
import { getModelInventoryCoordinator } from "../runtime/account/modelInventory";
import { listModelOptions } from "../runtime/account/modelOptions";
import { getHistoryWindowState } from "../runtime/history/historyWindows";
import { settleFinish } from "../runtime/store/records";
import { workObstacle } from "../runtime/workspace/workObstacle";
import { selectSchedulerDirectory } from "../runtime/wrappers/metadataScheduler";
import { createMessageID } from "../util/ids";

/** Batches of events keep their real time. */
const REAL_TIME_UP_TO_MS = 16;
const SHORTEST_TIMEOUT_MS = 8000;
const NEVER_MS = 600_000;
const LARGEST_FRAME_BYTES = 33_554_432;
const PAGE_REQUEST = /^GET \S+\/message\/page/;

const { engine, directory } = await startTestWorkspace();
const otherDirectory = await mkdtemp(join(engine.home, "other-"));
const thirdDirectory = await mkdtemp(join(engine.home, "third-"));

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

afterEach(async () => {
  vi.restoreAllMocks();
  resetAuthStatus();
  await engine.rules([]);
  // A window loads every conversation that is at work.
  const statuses = await engine.request<object>("GET", "/session/status", { directory });
  for (const id of Object.keys(statuses)) await engine.request("POST", `/session/${id}/abort`, { directory });
});

async function connect() {
  const line = await openEngineLine(engine.url);
  onTestFinished(line.close);
  const clock = testClock(Date.now());
  const waits: number[] = [];
  const timers: Timers = {
    now: clock.now,
    after(delayMs, call) {
      if (delayMs <= REAL_TIME_UP_TO_MS) return systemTimers.after(delayMs, call);
      if (delayMs < SHORTEST_TIMEOUT_MS) waits.push(delayMs);
      return clock.after(delayMs, call);
    },
  };
  const logStart = (await engine.log()).length;
  // Copies, since the store goes on changing the records that it takes.
  const applied: EngineEvent["payload"][] = [];
  const { runtime } = openTestWindow(
    { url: line.url, password: engine.password },
    { timers, onEvent: ({ payload }) => applied.push(structuredClone(payload)) },
  );
  return {
    ...runtime,
    runtime,
    line,
    clock,
    waits,
    applied: (type: string) => applied.filter((payload) => payload.type === type).map(({ properties }) => properties),
    instance: runtime.actions.ensureInstance(directory),
    reaches: (state: string) => expect.poll(() => runtime.sseState.get().state).toBe(state),
    asked: async (path: RegExp) => (await engine.log()).slice(logStart).filter((entry) => path.test(entry.path)),
  };
}

async function openSession() {
  const window = await connect();
  await window.reaches("connected");
  const { id } = await window.actions.createSession(directory);
  await window.actions.hydrate(directory, id);
  return { ...window, id };
}

const prompt = (sessionID: string, text: string) =>
  engine.request("POST", `/session/${sessionID}/prompt_async`, {
    directory,
    body: { parts: [{ type: "text", text }] },
  });

const createSession = async () => (await engine.request<SessionInfo>("POST", "/session", { directory, body: {} })).id;

async function play(sessionID: string, steps: Step[]): Promise<void> {
  await engine.steps(steps, sessionID);
  await prompt(sessionID, "go");
}

/** A session of one question and its answer. */
async function seedAnswer() {
  const { id } = await engine.seed(directory, 2);
  const [, answer] = await engine.request<MessageEntry[]>("GET", `/session/${id}/message`, { directory });
  return { id, answerID: answer?.info.id ?? "", part: answer?.parts[0] };
}

test("from the sign-in status to an answer of 200 pieces, which shows whole", async () => {
  const { actions, api, instance, id } = await openSession();
  await refreshAuthStatus(api, directory);
  expect(getAuthSnapshot(directory)?.status).toBe("ready");
  await api.getProviders(directory);
  expect(listModelOptions(instance.providers).length).toBeGreaterThan(0);

  const text = Array.from({ length: 200 }, (_each, index) => `${index}`.padEnd(4)).join("");
  await engine.steps([{ say: text, cps: 4000 }], id);
  const messageID = createMessageID(Date.now());
  await actions.sendPrompt(directory, id, { messageID, parts: [{ type: "text", text: "count" }] });
  await expect.poll(() => instance.messages[id]?.at(-1)?.finish).toBe("stop");
  const [asked, answer] = instance.messages[id] ?? [];
  expect(asked?.id).toBe(messageID);
  expect(instance.parts[answer?.id ?? ""]?.filter((part) => part.type === "text")).toMatchObject([{ text }]);
  await expect.poll(() => instance.statuses[id]?.type).toBe("idle");
});

test("three refusals, then a connection that delivers and drops", async () => {
  await engine.rules([{ route: "GET /global/event", status: 503, times: 3 }]);
  const { clock, waits, line, reaches } = await connect();
  for (const [index, waitMs] of [250, 500, 1000].entries()) {
    await expect.poll(() => waits[index]).toBe(waitMs);
    await clock.advance(waitMs);
  }
  await reaches("connected");
  line.refuse(true);
  line.cut();
  await expect.poll(() => waits[3]).toBe(2000);
  await clock.advance(2000);
  await expect.poll(() => waits[4]).toBe(250);
});

test("a frame cut between its two line feeds arrives once", async () => {
  const { line, applied, id } = await openSession();
  const stream = line.hold(STREAM_REQUEST);
  const names = ["whole", "cut", "last"];
  await play(
    id,
    names.map((name) => ({ emit: "probe", properties: { name } })),
  );
  await expect.poll(() => stream.waiting).toContain('"last"');

  stream.pass(stream.waiting.indexOf("\n\n", stream.waiting.indexOf('"cut"')) + 1);
  await expect.poll(() => applied("probe")).toEqual([{ name: "whole" }]);
  stream.release();
  await expect.poll(() => applied("probe")).toEqual(names.map((name) => ({ name })));
});

test("a frame one byte above the limit is skipped, and the same connection delivers the next", async () => {
  const { line, applied, id, asked } = await openSession();
  const frame = (name: string, padding: string) =>
    `data: ${JSON.stringify({ directory, payload: { type: "probe", properties: { name }, padding } })}`;
  for (const [name, bytes] of [
    ["largest", LARGEST_FRAME_BYTES],
    ["too large", LARGEST_FRAME_BYTES + 1],
  ] as const) {
    line.inject(`${frame(name, "x".repeat(bytes - Buffer.byteLength(frame(name, ""))))}\n\n`);
  }
  await play(id, [{ emit: "probe", properties: { name: "next" } }]);
  // A busy machine takes its time with 64 MB.
  await expect.poll(() => applied("probe")).toEqual([{ name: "largest" }, { name: "next" }]);
  expect(console.warn).toHaveBeenCalledWith("[sse] skipped one 32.0 MB event frame above the 32 MB limit");
  expect(await asked(/^\/global\/event$/)).toHaveLength(1);
});

test("three pieces of one part, one of another and one more of the first apply as three events", async () => {
  const { id, answerID } = await seedAnswer();
  const { actions, line, instance, applied, reaches } = await connect();
  await reaches("connected");
  await actions.hydrateSession(directory, id);
  const stream = line.hold(STREAM_REQUEST);
  const piece = (partID: string, text: string) => ({
    part: { id: partID, sessionID: id, messageID: answerID, type: "text", text },
    delta: text.slice(-1),
  });
  const pieces = [
    piece("prt_a", "a"),
    piece("prt_a", "ab"),
    piece("prt_a", "abc"),
    piece("prt_b", "x"),
    piece("prt_a", "abcd"),
  ];
  await play(
    await createSession(),
    pieces.map((properties) => ({ emit: "message.part.updated", properties })),
  );
  await expect.poll(() => stream.waiting).toContain('"abcd"');
  stream.release();

  // The turn that sends them ends with words of its own.
  const received = () =>
    applied("message.part.updated").filter((event) => asPlainRecord(event?.["part"])?.["sessionID"] === id);
  await expect.poll(received).toEqual(pieces.slice(2));
  expect(instance.parts[answerID]?.filter((part) => /^prt_[ab]$/.test(part.id))).toEqual([
    pieces[4]?.part,
    pieces[3]?.part,
  ]);
});

test("a session opened while its answer streams has its text without gap or repeat at every moment", async () => {
  const { actions, store, instance, reaches } = await connect();
  await reaches("connected");
  const id = await createSession();
  const text = Array.from({ length: 600 }, (_each, index) => `${index}`.padEnd(4)).join("");
  const events = await engine.events();
  onTestFinished(events.close);
  await engine.steps([{ say: text, cps: 2400 }], id);
  await engine.rules([{ route: "GET /session/*/message/page", delayMs: 100 }]);
  await prompt(id, "count");
  await events.next("message.part.updated", ({ delta, part }) => part.sessionID === id && delta !== undefined);

  const seen: string[] = [];
  store.subscribe(() => {
    const part = instance.parts[instance.messages[id]?.[1]?.id ?? ""]?.find((each) => each.type === "text");
    if (part) seen.push(part.text);
  });
  await actions.hydrateSession(directory, id);
  await expect.poll(() => seen.at(-1)).toBe(text);
  expect(seen.filter((each) => !text.startsWith(each))).toEqual([]);
});

test("a reply that ends while the page is under way shows as ended", async () => {
  const { actions, line, instance, applied, reaches } = await connect();
  await reaches("connected");
  const id = await createSession();
  const page = line.hold(PAGE_REQUEST);
  await prompt(id, "run echo one");
  const request = await vi.waitUntil(() => instance.permissions[id]?.[0], 15_000);
  const load = actions.hydrateSession(directory, id);
  await expect.poll(() => page.waiting).toContain("echo one");
  await actions.replyPermission(directory, id, request, "once");
  await expect.poll(() => applied("session.idle")).toContainEqual({ sessionID: id });
  page.release();
  await load;
  const fresh = await engine.request<MessageEntry[]>("GET", `/session/${id}/message`, { directory });
  for (const { info } of fresh) settleFinish(info);
  expect(instance.messages[id]?.map((info) => ({ info, parts: instance.parts[info.id] }))).toEqual(fresh);
});

test("pictures and outputs that a page leaves out for their size stay when the conversation is loaded again", async () => {
  const { actions, instance, id } = await openSession();
  const messageID = createMessageID(Date.now());
  const url = `data:image/jpeg;base64,${"A".repeat(4_000_000)}`;
  const parts = ["a.jpg", "b.jpg"].map((filename) => ({ type: "file" as const, mime: "image/jpeg", filename, url }));
  await engine.steps([{ tool: "bash", input: { command: "make" }, output: "A".repeat(8_000_000) }], id);
  await actions.sendPrompt(directory, id, { messageID, parts });
  await expect.poll(() => instance.messages[id]?.at(-1)?.finish).toBe("stop");
  const sizes = () =>
    instance.messages[id]?.flatMap((message) => instance.parts[message.id]?.map((part) => JSON.stringify(part).length));
  const sent = sizes();
  await actions.hydrateSession(directory, id);
  expect(sent).toHaveLength(4);
  expect(sizes()).toEqual(sent);
  expect(getHistoryWindowState(directory, id).deferred).toEqual([]);
});

test("an event that contradicts the page under way fails the load, and a retry shows the engine's own", async () => {
  const { id, answerID, part } = await seedAnswer();
  const { actions, line, instance, applied, reaches } = await connect();
  await reaches("connected");
  const page = line.hold(PAGE_REQUEST);
  const conflict = "Conflicting transcript snapshots while loading; retry loading the conversation";
  const load = expect(actions.hydrateSession(directory, id)).rejects.toThrow(conflict);
  await expect.poll(() => page.waiting).toContain("Answer 1");
  await play(await createSession(), [
    { emit: "message.part.updated", properties: { part: { ...part, text: "Something else" }, delta: "else" } },
    { emit: "probe", properties: {} },
  ]);
  await expect.poll(() => applied("probe")).toHaveLength(1);
  page.release();
  await load;
  expect(instance.messages[id] ?? []).toEqual([]);
  expect(instance.hydrationErrors[id]?.message).toBe(conflict);
  expect(getHistoryWindowState(directory, id)).toMatchObject({
    error: { message: conflict },
    failedRequest: "latest",
  });

  await actions.hydrateSession(directory, id);
  expect(instance.parts[answerID]).toEqual([part]);
  expect([instance.hydrationErrors[id], getHistoryWindowState(directory, id).error]).toEqual([undefined, undefined]);
});

test("a request and a message that came while the stream was down are there afterwards", async () => {
  const { line, clock, instance, id, reaches } = await openSession();
  line.cut();
  await reaches("reconnecting");
  const events = await engine.events();
  onTestFinished(events.close);
  await prompt(id, "run echo one");
  await events.next("permission.asked", (request) => request.sessionID === id);
  expect(instance.messages[id]).toEqual([]);
  await clock.advance(250);
  await expect.poll(() => instance.permissions[id]).toHaveLength(1);
  await expect.poll(() => instance.messages[id]?.map(({ role }) => role)).toEqual(["user", "assistant"]);
});

test("after a reply that timed out, the list is read before it is sent again", async () => {
  const { actions, instance, id, asked, clock } = await openSession();
  await prompt(id, "run echo one");
  const request = await vi.waitUntil(() => instance.permissions[id]?.[0], 15_000);
  const reply = () => actions.replyPermission(directory, id, request, "reject", "not now");
  await engine.rules([
    { route: "POST /permission/*/reply", delayMs: NEVER_MS, times: 1 },
    { route: "GET /permission", status: 503, times: 1 },
  ]);
  const first = expect(reply()).rejects.toThrow("提交结果尚未确认，说明已保留；恢复连接后重试将先核对请求状态");
  await expect.poll(() => asked(/^\/permission\/.+/)).toHaveLength(1);
  await clock.advance(30_000);
  await first;

  expect(await reply()).toBe(true);
  const requests = (await asked(/^\/permission/)).slice(-4);
  expect(requests.map(({ method }) => method)).toEqual(["POST", "GET", "GET", "POST"]);
  expect(requests.at(-1)?.body).toEqual({ reply: "reject", message: "not now" });
});

test("an engine without pages is asked for 100 messages, and for 250 once 150 are loaded", async () => {
  const { id } = await engine.seed(directory, 400);
  await engine.rules([{ route: "GET /session/*/message/page", status: 404 }]);
  const { actions, instance, asked } = await connect();
  await actions.hydrateSession(directory, id);
  const messages = await engine.request("GET", `/session/${id}/message?limit=150`, { directory });
  for (const entry of Array.isArray(messages) ? messages : []) actions.insertMessage(directory, entry);
  await actions.hydrateSession(directory, id);
  expect(getHistoryWindowState(directory, id)).toMatchObject({ loadedCount: 150, strategy: "legacy" });
  await actions.loadOlderSessionMessages(directory, id);
  expect((await asked(/\/message$/)).map(({ query }) => query["limit"])).toEqual(["100", "150", "100", "250"]);
  expect(instance.messages[id]).toHaveLength(250);
});

test("behind three reads of another workspace, the selected one is served at once", async () => {
  await engine.rules([{ route: "GET /agent", delayMs: NEVER_MS }]);
  const { runtime, api, asked } = await connect();
  const reads = Promise.allSettled([api.listAgents(directory), api.listAgents(directory), api.listAgents(directory)]);
  const next = Promise.allSettled([api.listSkills(directory)]);
  selectSchedulerDirectory(runtime, otherDirectory);
  await api.listCommands(otherDirectory);
  await expect.poll(() => asked(/^\/agent$/)).toHaveLength(3);
  expect(await asked(/^\/skill$/)).toEqual([]);
  runtime.dispose();
  await Promise.all([reads, next]);
});

test("during a sign-out nothing may be sent; afterwards every workspace loads again, though some fail", async () => {
  const { runtime, actions, api, asked } = await connect();
  const directories = [directory, otherDirectory, thirdDirectory];
  for (const each of directories) {
    await actions.hydrateInstance(each);
    await Promise.all([refreshAuthStatus(api, each), api.getProviders(each)]);
  }
  const obstacles = () => directories.map((each) => workObstacle(runtime, each));
  expect(obstacles()).toEqual([undefined, undefined, undefined]);

  const coordinator = getModelInventoryCoordinator(runtime);
  const mutation = coordinator.beginMutation();
  const before = (await asked(/^\/provider$/)).length;
  expect(obstacles()).toEqual(["checking", "checking", "checking"]);
  await engine.rules([{ route: "GET /provider", status: 500, times: 2 }]);
  await expect(coordinator.finishMutation(mutation)).rejects.toThrow();
  expect((await asked(/^\/provider$/)).length - before).toBe(3);
  expect(obstacles().sort()).toEqual(["no-models", "no-models", undefined]);
});

test("a runtime that ends during a load leaves no write, no connection and no timer", async () => {
  const { runtime, actions, store, line, clock, id, asked } = await openSession();
  await engine.rules([{ route: "GET /session/*/message/page", delayMs: NEVER_MS }]);
  const load = expect(actions.hydrateSession(directory, id)).rejects.toThrow("Session history request cancelled");
  await expect.poll(() => asked(/\/page$/)).toHaveLength(2);
  runtime.dispose();
  const { version } = store;
  await load;
  await prompt(id, "think");
  await expect.poll(() => line.streams).toBe(0);
  // What was read beside it ends a little later.
  await expect.poll(() => clock.pending).toBe(0);
  expect(store.version).toBe(version);
});
