import type { QuestionRecord } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { event, question, SESSION, testInstance, testSession } from "../../../test/sessionRecords";
import type { EngineState } from "../../runtime/store/engineStore";
import { directoryOfNewestSession, pickCurrentQuestionRevision, resolveQuestionOwner } from "./lookup";
import { createQuestionOwnershipResolver } from "./resolver";

const at = (directory: string, updated: number) => testSession(SESSION, { directory, time: { created: 1, updated } });

test.each<[owner: string | undefined, sessions: readonly ReturnType<typeof at>[]]>([
  [undefined, []],
  ["/a", [at("/a", 1), at("/a", 2)]],
  ["/b", [at("/a", 1), at("/b", 2)]],
  [undefined, [at("/a", 2), at("/b", 2)]],
  [undefined, [at("/a", Number.NaN), at("/b", 2)]],
])("owner %s", (owner, sessions) => {
  expect(directoryOfNewestSession(sessions)).toBe(owner);
});

test.each<[revision: number | undefined, copies: readonly QuestionRecord[]]>([
  [4, [question("q", { revision: 3 }), question("q", { revision: 4 })]],
  [undefined, [question("q", { revision: 3 }), question("q", { revision: 4, status: "answered" })]],
  [3, [question("q", { revision: 3, serverTime: 1 }), question("q", { revision: 3, serverTime: 2 })]],
  [undefined, [question("q", { revision: 3 }), question("q", { revision: 3, deadline: 9 })]],
  [undefined, []],
])("revision %s of a question counts", (revision, copies) => {
  expect(pickCurrentQuestionRevision(copies)?.revision).toBe(revision);
});

function setUp(engine: Parameters<typeof testPage>[0] = {}) {
  const page = testPage(engine);
  const state: EngineState = {
    instances: { "/a": testInstance({ sessions: [], questions: { [SESSION]: [question("q")] } }) },
  };
  const resolver = createQuestionOwnershipResolver(() => state, page.engine, page.clock);
  let changes = 0;
  resolver.subscribe(() => {
    changes += 1;
  });
  return { page, state, resolver, owner: () => resolver.owner(state, SESSION), changes: () => changes };
}

test("the engine is asked once for a session that no list holds", async () => {
  const { page, state, resolver, owner, changes } = setUp({
    engine: [{ get: "/session/*", reply: at("/b", 1), delayMs: 5 }],
  });
  expect(resolveQuestionOwner(state, SESSION)).toBeUndefined();
  resolver.refresh();
  resolver.refresh();
  await page.clock.advance(5);
  expect([owner(), changes(), page.engine.requests.length]).toEqual(["/b", 1, 1]);
  state.instances["/a"] = testInstance({ sessions: [] });
  resolver.refresh();
  expect(owner()).toBeUndefined();
});

test("a session that couldn't be asked for is asked for again while its question is open", async () => {
  const answers = [
    { get: "/session/*", status: 500, times: 1 },
    { get: "/session/*", reply: at("/b", 1) },
  ];
  const { page, state, resolver, owner } = setUp({ engine: answers });
  resolver.refresh();
  await page.clock.advance(29_000);
  expect(owner()).toBeUndefined();
  await page.clock.advance(1_000);
  expect(owner()).toBe("/b");
  state.instances["/a"] = testInstance({ sessions: [] });
  resolver.refresh();
  expect(page.clock.pending).toBe(0);
});

test("an event that names the owner wins over the answer under way; a deleted session has none", async () => {
  const { page, resolver, owner } = setUp({ engine: [{ get: "/session/*", reply: at("/b", 1), delayMs: 5 }] });
  resolver.refresh();
  resolver.observe(event("session.updated", { info: at("/c", 3) }, "/c"));
  await page.clock.advance(10);
  expect(owner()).toBe("/c");
  resolver.observe(event("session.deleted", { info: { id: SESSION } }));
  expect(owner()).toBeUndefined();
});

test("a question is settled by its answer, not by the refusal of one that has run out of time", () => {
  const { state, resolver, changes } = setUp();
  const reject = () => resolver.observe(event("question.rejected", { sessionID: SESSION, requestID: "q" }));
  Object.assign(state.instances["/a"]?.questions ?? {}, { [SESSION]: [question("q", { status: "timed-out" })] });
  reject();
  expect(resolver.resolved(SESSION, "q")).toBe(false);
  resolver.observeQuestions([question("q", { status: "answered" })]);
  resolver.observeQuestions([question("q", { status: "answered" })]);
  expect([resolver.resolved(SESSION, "q"), changes()]).toEqual([true, 1]);
});
