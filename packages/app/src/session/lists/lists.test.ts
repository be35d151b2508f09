import type { EngineEvent, MessageInfo, SessionInfo } from "@ostrel/protocol/engine";
import { beforeEach, expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testPage } from "../../../test/page";
import {
  DIRECTORY,
  event,
  partsByMessage,
  question,
  reply,
  SESSION,
  stateOf,
  testInstance,
  testSession,
  text,
  user,
} from "../../../test/sessionRecords";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { createEngineClient } from "../../runtime/wire/engineClient";
import { wrapFetch } from "../../runtime/wire/transport";
import { storedSessionKey } from "../../util/ids";
import { markSessionActivity, orderRootSessions, resetSessionActivityTimes } from "./activity";
import { createSessionCatalogLoader, DEFAULT_SESSION_FILTER } from "./catalogue";
import { findSession, getSessionIndex, reconcileSessionMetadata } from "./metadataIndex";
import { applyOverviewEvent, type OverviewMetadata } from "./overviewEvents";
import { readRecentSessionUsage, updateRecentSessionUsage } from "./recentUsage";
import { createSessionSearchIndex } from "./search";
import { findRootSessionID, sessionSubtreeIds } from "./sessionTree";
import { createSharedSessionLists } from "./sharedLists";

beforeEach(resetSessionActivityTimes);

// The index of one workspace

function openIndex(instance: EngineInstance) {
  const state = stateOf(instance);
  const apply = (applied?: EngineEvent) => reconcileSessionMetadata(state, applied, undefined);
  apply();
  const index = getSessionIndex(instance);
  if (!index) throw new Error("no index");
  return { state, index, apply };
}

test("rows stay the same until they show something else", () => {
  testPage();
  const instance = testInstance();
  const { state, index, apply } = openIndex(instance);
  const row = findSession(instance, SESSION);
  Object.assign(instance.sessions[0] ?? {}, { ultraMode: true });
  apply(event("session.updated", { info: testSession(SESSION) }));
  expect([findSession(instance, SESSION), index.revision]).toEqual([row, 1]);
  expect(findSession(instance, SESSION)).toBe(row);

  reconcileSessionMetadata(state, undefined, { directory: DIRECTORY, sessionMetadata: "unchanged" });
  expect([index.revision, index.lifecycle]).toEqual([1, 3]);
  instance.sessions = [testSession(SESSION, { title: "New" }), testSession("ses_2", { parentID: SESSION })];
  apply(event("session.updated", { info: testSession(SESSION) }));
  apply(event("session.created", { info: testSession("ses_2") }));
  expect(findSession(instance, SESSION)?.title).toBe("New");
  expect(index.childrenOf(SESSION).map(({ id }) => id)).toEqual(["ses_2"]);
  instance.sessions.pop();
  apply(event("session.deleted", { info: { id: "ses_2" } }));
  expect([index.childrenOf(SESSION), index.snapshot().length]).toEqual([[], 1]);
});

test("request and answer times: only what the user asked and could have seen", () => {
  const page = testPage();
  const old = [user("u1", 100), reply("a1", "u1", 110)];
  const parts = partsByMessage(
    text("u1", "Hi"),
    text("a1", "Hello"),
    text("u2", "note", { synthetic: true }),
    text("u3", "More"),
    text("a3", "Sure"),
  );
  const instance = testInstance({ messages: { [SESSION]: old }, parts });
  const { index, apply } = openIndex(instance);
  expect([index.userTime(SESSION), index.responseTime(SESSION)]).toEqual([100, undefined]);

  const add = (message: MessageInfo) => {
    instance.messages[SESSION]?.push(message);
    apply(event("message.updated", { info: message }));
  };
  add(user("u2", 200));
  expect(index.userTime(SESSION)).toBe(100);
  add(user("u3", 300));
  add(reply("a3", "u3", 310));
  expect([index.userTime(SESSION), index.responseTime(SESSION)]).toEqual([300, 315]);

  // Taken back to the first prompt: what came later doesn't count.
  instance.sessions = [testSession(SESSION, { revert: { messageID: "u1" } })];
  apply(event("session.updated", { info: testSession(SESSION) }));
  expect([index.userTime(SESSION), index.responseTime(SESSION)]).toEqual([100, undefined]);
  instance.sessions = [testSession(SESSION)];
  apply(event("session.updated", { info: testSession(SESSION) }));

  // After a new start the times are known without the messages, too.
  const next = openIndex(testInstance({ messages: {}, parts: {} }));
  expect([next.index.userTime(SESSION), next.index.responseTime(SESSION)]).toEqual([300, 315]);
  apply(event("session.deleted", { info: { id: SESSION } }));
  expect(readRecentSessionUsage(page.storage).size).toBe(0);
});

test("the stored usage takes valid entries, the last used of them, and those of other windows", () => {
  const page = testPage();
  const key = (id: string) => storedSessionKey(DIRECTORY, id);
  const broken = [
    [key("a"), { requests: Array.from({ length: 33 }, (_, at) => [`m${at}`, 1]) }],
    [key("b"), { requests: [], responses: [["m", 5, 4]] }],
    [key("c"), { requests: [["m", 5]] }],
  ];
  page.writeElsewhere("ostrel.recentSessionUsage.v1", broken);
  expect([...readRecentSessionUsage().keys()]).toEqual([key("c")]);
  for (let index = 0; index < 501; index += 1)
    updateRecentSessionUsage(page.storage, DIRECTORY, [[`s${index}`, { opened: 1 }]]);
  const usage = readRecentSessionUsage();
  expect([usage.size, usage.has(key("s0")), usage.has(key("s500"))]).toEqual([500, false, true]);
});

test("trees of sessions, even broken ones", () => {
  const sessions = [
    { id: "root" },
    { id: "a", parentID: "root" },
    { id: "b", parentID: "a" },
    { id: "x", parentID: "y" },
    { id: "y", parentID: "x" },
    null,
  ];
  expect(["b", "x", "gone"].map((id) => findRootSessionID(sessions, id))).toEqual(["root", undefined, undefined]);
  expect(sessionSubtreeIds(sessions, "a")).toEqual(["root", "a", "b"]);
  expect(sessionSubtreeIds(sessions, "x")).toEqual(["x"]);
});

// Order and search

const at = (id: string, created: number, title = id, directory = DIRECTORY): SessionInfo =>
  testSession(id, { title, directory, time: { created, updated: created } });

test("sessions are ordered by their use here, not by the engine's times", () => {
  const sessions = [at("a", 1), at("b", 1), at("c", 2), testSession("child", { parentID: "a" })];
  const order = () => orderRootSessions(sessions, DIRECTORY).map(({ id }) => id);
  expect(order()).toEqual(["c", "b", "a"]);
  Object.assign(sessions[0]?.time ?? {}, { updated: 99 });
  expect(order()).toEqual(["c", "b", "a"]);
  markSessionActivity(DIRECTORY, "a", 50);
  markSessionActivity(DIRECTORY, "a", 40);
  expect(order()).toEqual(["a", "c", "b"]);
});

test("search finds titles and projects; days begin at midnight", () => {
  const now = new Date(2026, 4, 12, 9).getTime();
  const yesterday = new Date(2026, 4, 11, 23).getTime();
  const index = createSessionSearchIndex();
  const sources = [
    { directory: "/src/abc", sessions: [at("ses_1", now, "One", "/src/abc")] },
    {
      directory: "/src/other",
      sessions: [at("ses_2", yesterday, "Lab", "/src/other"), at("ses_3", yesterday, "Three", "/src/other")],
    },
  ];
  expect([index.update(sources), index.update(sources)]).toEqual([true, false]);
  const find = (words: string, filter = {}) =>
    index.query(words, { ...DEFAULT_SESSION_FILTER, ...filter }, 40, now).rows.map(({ session }) => session.id);
  expect(find(" AB ")).toEqual(["ses_1", "ses_2"]);
  expect(find("", { date: "today", sort: "created" })).toEqual(["ses_1"]);
  expect(find("", { sort: "created", direction: "asc" })).toEqual(["ses_2", "ses_3", "ses_1"]);
  find(" ab");
  expect(index.stats).toEqual({ indexBuilds: 1, sorts: 3 });
});

// The lists of all projects

test("what events say while a list is being read holds", async () => {
  const clock = testClock();
  const reads: { directory: string; answer: (sessions: SessionInfo[]) => void; fail: (error: Error) => void }[] = [];
  const loader = createSessionCatalogLoader(
    (directory) => new Promise((answer, fail) => reads.push({ directory, answer, fail })),
    clock,
  );
  loader.activate();
  loader.setDirectories(["/a", "/b", "/c"]);
  void loader.ensureLoaded();
  await clock.advance(0);
  expect(reads.map(({ directory }) => directory)).toEqual(["/a", "/b"]);
  loader.applyEvent("/a", "session.updated", at("new", 5, "New", "/a"));
  loader.applyEvent("/a", "session.deleted", "gone");
  loader.applyEvent("/a", "session.created", at("gone", 5, "", "/a"));
  loader.applyEvent("/a", "session.updated", at("moved", 5, "Moved", "/elsewhere"));
  reads[0]?.answer([at("gone", 1, "", "/a"), at("moved", 1, "", "/a"), at("kept", 1, "", "/a")]);
  reads[1]?.fail(new Error("HTTP 500"));
  await clock.advance(0);
  expect(loader.getSnapshot().rows.map(({ session }) => session.id)).toEqual(["kept", "new"]);
  expect(loader.getSnapshot()).toMatchObject({ errors: ["/b"], loaded: 1, loading: true });

  // A failed list is only read again when that is asked for; a slow one fails.
  void loader.ensureLoaded(["/b"]);
  await clock.advance(30_000);
  expect(loader.getSnapshot()).toMatchObject({ errors: ["/b", "/c"], loading: false });
  // A list that other code has read takes its place.
  loader.seed("/b", [at("seeded", 1, "", "/b")]);
  expect(loader.getSnapshot().errors).toEqual(["/c"]);
  loader.invalidate();
  await clock.advance(0);
  expect(reads.slice(3).map(({ directory }) => directory)).toEqual(["/a", "/b"]);
});

test("readers of one list share a request, and each gets its own copy", async () => {
  const { engine, clock } = testPage({
    engine: [{ get: "/session", reply: [testSession(SESSION)], delayMs: 10 }, { delete: "/session/*" }],
  });
  const { load, noteEvent, wrap, dispose } = createSharedSessionLists(engine, clock.now);
  const api = createEngineClient(wrapFetch(engine, wrap));
  const count = () => engine.requests.filter(({ method }) => method === "GET").length;
  const read = async () => {
    const reading = load(DIRECTORY);
    await clock.advance(10);
    return reading;
  };
  const leaving = new AbortController();
  const [first, second] = [load(DIRECTORY), load(DIRECTORY, leaving.signal)];
  leaving.abort(new Error("gone"));
  await expect(second).rejects.toThrow("gone");
  await clock.advance(10);
  const list = await first;
  list.pop();
  expect([(await read()).length, count()]).toEqual([1, 1]);

  // A list whose read began before a change isn't shared with later callers.
  await clock.advance(60_000);
  const before = load(DIRECTORY);
  noteEvent(event("session.updated", { info: testSession(SESSION) }));
  await Promise.all([read(), before]);
  expect(count()).toBe(3);
  await api.deleteSession(DIRECTORY, SESSION);
  await read();
  expect(count()).toBe(4);
  dispose();
  await expect(load(DIRECTORY)).rejects.toThrow("disposed");
});

test("the overview follows events between its reads", () => {
  const start: OverviewMetadata = {
    statuses: { a: { type: "busy" } },
    permissions: [],
    questions: [],
    observedAt: 1,
    settledAt: {},
  };
  const apply = (applied: EngineEvent, from = start) => applyOverviewEvent(from, applied, 7);
  const idle = apply(event("session.idle", { sessionID: "a" }));
  expect(idle).toMatchObject({ statuses: { a: { type: "idle" } }, settledAt: { a: 7 } });
  const asked = { id: "p", sessionID: "a", permission: "edit", patterns: [], always: [], metadata: {} };
  const waiting = apply(event("permission.asked", asked), idle);
  const timed = question("q2", { sessionID: "a", deadline: 9 });
  const asking = { ...waiting, questions: [question("q1", { sessionID: "a" }), timed] };
  const stopped = apply(event("session.idle", { sessionID: "a" }), asking);
  expect([stopped.permissions, stopped.questions]).toEqual([[], [timed]]);
  expect(
    apply(event("permission.replied", { sessionID: "a", requestID: "p", reply: "once" }), waiting).permissions,
  ).toEqual([]);
  const deleted = apply(event("session.deleted", { info: { id: "a" } }), waiting);
  expect([deleted.permissions, deleted.statuses["a"], deleted.settledAt["a"]]).toEqual([[], undefined, undefined]);
  expect(apply(event("todo.updated", { sessionID: "a", todos: [] }))).toBe(start);
});
