import type { ExecutionRecord, ExecutionReference } from "@ostrel/protocol/engine";
import { expect, test, vi } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { testPage } from "../../../test/page";
import { DIRECTORY, event, reply, SESSION, stateOf, testInstance, text, user } from "../../../test/sessionRecords";
import { type TestStorage, testStorage } from "../../../test/storage";
import { createExecutionCompletionNotifier } from "./executionNotices";
import { executionReadiness, parseExecutionRecord } from "./executionRecords";
import { createExecutionTracker, serviceIdentity } from "./executionTracker";

const scope = { projectID: "prj", directory: DIRECTORY, sessionID: SESSION };

const reference = (sessionRevision: number, fields: Partial<ExecutionReference> = {}): ExecutionReference => ({
  protocolVersion: 1,
  sessionID: SESSION,
  executionID: "exe_1",
  turnID: "u1",
  ownerEpoch: 1,
  step: 0,
  sessionRevision,
  phase: "executing",
  source: "user",
  status: { type: "busy" },
  ...fields,
});

const record = (revision: number, fields: Partial<ExecutionRecord> = {}): ExecutionRecord => ({
  ...scope,
  protocolVersion: 1,
  executionID: "exe_1",
  turnID: "u1",
  inputID: "u1",
  ownerEpoch: 1,
  revision,
  step: 0,
  created: 1,
  updated: 2,
  workRevision: 0,
  workComplete: false,
  source: "user",
  phase: "executing",
  work: [],
  ...fields,
});

const finished = record(2, {
  phase: "finished",
  outcome: "succeeded",
  workComplete: true,
  completionID: "cmp_exe_1_a1",
  result: { messageID: "a1", parentID: "u1", completed: 5, failed: false, finish: "stop" },
});

const work = (status: "waiting" | "failed") =>
  [{ id: "w", incarnation: "1", ownerExecutionID: "exe_1", ownerTurnID: "u1", kind: "child", status }] as const;

test.each([
  ["ready", finished],
  ["ready", { ...finished, result: { ...finished.result, finish: "length" } }],
  ["silent", { ...finished, outcome: "cancelled" }],
  ["pending-evidence", { ...finished, completionID: "cmp_other" }],
  ["waiting-work", { ...finished, work: [...work("waiting")] }],
  ["silent", { ...finished, work: [...work("failed")] }],
  ["silent", { ...finished, source: "compaction" }],
] as const)("%s", (readiness, given) => {
  expect(executionReadiness(parseExecutionRecord(given, scope) ?? record(1))).toBe(readiness);
});

const CAPABILITIES = { protocolVersion: 1, maxExecutionIDs: 16, maxResponseBytes: 524_288 };

function setUp(answers: readonly EngineAnswer[] = [], storage?: TestStorage) {
  const page = testPage({
    engine: [...answers, { get: "/session/execution/capabilities", reply: CAPABILITIES }],
  });
  const instance = testInstance({ messages: { [SESSION]: [user("u1", 1), reply("a1", "u1", 2)] } });
  instance.parts = { a1: [text("a1", " **All** done ")] };
  const state = stateOf(instance);
  const applied: string[] = [];
  const tracker = createExecutionTracker(
    {
      transport: page.engine,
      getState: () => state,
      getProject: async () => ({ id: "prj", worktree: "/", sandboxes: [] }),
      localEngine: true,
      storage: storage ?? page.storage,
      applyReference: (_directory, { status }) => applied.push(status.type),
    },
    page.clock,
  );
  const status = (given: ExecutionReference) => event("session.status", given);
  const update = (execution: ExecutionRecord, current?: ExecutionReference) =>
    tracker.gate(event("session.execution.updated", { sessionID: SESSION, execution, ...(current && { current }) }));
  return { page, state, tracker, applied, status, update };
}

test("a completion is handed on once, also over a restart", async () => {
  const first = setUp([{ get: "/session/*/execution", reply: { protocolVersion: 1, executions: [], missing: [] } }]);
  expect(first.tracker.gate(first.status(reference(1)))).toBe(true);
  expect(first.tracker.mode()).toBe("v1");
  expect(first.update(record(1))).toBe(true);
  expect(first.tracker.ledger.ready()).toEqual([]);
  first.tracker.dispose();

  // The execution ended while the page was away: the engine must confirm that.
  const current = reference(2, { phase: "finished", status: { type: "idle" } });
  const snapshot = { protocolVersion: 1, current, executions: [finished], missing: [] };
  const next = setUp([{ get: "/session/*/execution", reply: snapshot }], first.page.storage);
  expect(next.tracker.ledger.ready()).toEqual([]);
  await next.page.clock.advance(5000);
  expect(next.applied).toEqual(["idle"]);

  const notices: object[] = [];
  const notify = async (request: object) => notices.push(request);
  const preferences = () => ({ enabled: true, taskCompletion: "background" as const });
  const open = (tracker: typeof next.tracker) =>
    createExecutionCompletionNotifier({ ledger: tracker.ledger, state: () => next.state, preferences, notify });
  const notifier = open(next.tracker);
  notifier.consume();
  await expect.poll(() => notices).toHaveLength(1);
  expect(notices[0]).toMatchObject({ sessionID: SESSION, finalReply: "**All** done", foreground: false });
  next.tracker.dispose();

  const last = setUp([{ get: "/session/*/execution", reply: snapshot }], first.page.storage);
  last.update(finished);
  expect(last.tracker.ledger.ready()).toEqual([]);
});

test("with executions, plain statuses and older references are ignored", () => {
  const { tracker, status } = setUp();
  expect(tracker.gate(event("session.idle", { sessionID: SESSION }))).toBe(true);
  const newest = status(reference(5));
  expect(tracker.gate(newest)).toBe(true);
  expect(newest.payload.properties?.["status"]).toMatchObject({
    type: "busy",
    executionID: "exe_1",
    sessionRevision: 5,
  });
  expect(tracker.gate(status(reference(4)))).toBe(false);
  expect(tracker.gate(status(reference(5, { phase: "waiting" })))).toBe(false);
  expect(tracker.gate(event("session.idle", { sessionID: SESSION }))).toBe(false);
  expect(tracker.gate(event("session.status", { sessionID: SESSION, status: { type: "idle" } }))).toBe(false);
  expect(tracker.gate(event("session.deleted", { info: { id: SESSION } }))).toBe(true);
  expect(tracker.gate(status(reference(6)))).toBe(false);
});

test("an update brings the session's status along, before its own event repeats it", () => {
  const { applied, status, update } = setUp();
  const idle = reference(2, { phase: "finished", status: { type: "idle" } });
  expect(update(finished, idle)).toBe(true);
  expect(applied).toEqual(["idle"]);
  expect(setUp().tracker.gate(status(idle))).toBe(true);
});

test.each([
  ["an execution that the engine has lost", { reply: { protocolVersion: 1, executions: [], missing: ["exe_1"] } }],
  ["one whose session is gone", { status: 404 }],
])("%s is given up after a while", async (_, answer) => {
  const { page, tracker, status, update } = setUp([{ get: "/session/*/execution", ...answer }]);
  tracker.gate(status(reference(1)));
  update(record(1));
  for (let round = 0; round < 30; round += 1) await page.clock.advance(5000);
  expect(tracker.ledger.observed(scope)).toEqual([]);
  expect(page.engine.requests.length).toBeLessThan(15);
});

test("what one window has handed on stays so when another one writes", () => {
  const first = setUp();
  const second = setUp([], first.page.storage);
  for (const { tracker, status, update } of [first, second]) {
    tracker.gate(status(reference(1)));
    update(finished);
  }
  const [completion] = first.tracker.ledger.ready();
  expect(first.tracker.ledger.handledCandidate(completion?.key ?? "")).toBe(true);
  second.tracker.gate(second.status(reference(3, { executionID: "exe_2", turnID: "u2" })));
  expect(second.tracker.ledger.ready()).toEqual([]);
  const stored = setUp([], first.page.storage).tracker.ledger;
  expect(stored.observed(scope)).toEqual(["exe_2"]);
});

test("what one window waits for outlives all that another one writes", () => {
  const first = setUp();
  const second = setUp([], first.page.storage);
  first.tracker.gate(first.status(reference(1)));
  second.tracker.gate(second.status(reference(1, { executionID: "exe_2", turnID: "u2" })));
  for (const revision of [1, 2, 3]) first.update(record(revision));
  const stored = setUp([], first.page.storage).tracker.ledger;
  expect([...stored.observed(scope)].sort()).toEqual(["exe_1", "exe_2"]);
});

test("an execution that ended before this window saw it isn't reported", () => {
  const { tracker, update } = setUp();
  expect(update(finished, reference(1, { phase: "finished", status: { type: "idle" } }))).toBe(true);
  expect(tracker.ledger.ready()).toEqual([]);
});

test("an older engine: only turns that this window has started count", async () => {
  vi.stubGlobal("sessionStorage", testStorage());
  const { tracker, state, page } = setUp([{ get: "/session/execution/capabilities", status: 404 }]);
  const undo = tracker.beginRequest(DIRECTORY, SESSION, "u2");
  await page.clock.advance(0);
  expect([tracker.mode(), tracker.legacyAllowed(DIRECTORY, SESSION)]).toEqual(["legacy", false]);
  state.instances[DIRECTORY]?.messages[SESSION]?.push(user("u2", 9));
  expect(tracker.legacyAllowed(DIRECTORY, SESSION)).toBe(true);
  // After a reload the turn is still this window's.
  const reloaded = setUp([{ get: "/session/execution/capabilities", status: 404 }]);
  reloaded.state.instances[DIRECTORY]?.messages[SESSION]?.push(user("u2", 9));
  await reloaded.tracker.refresh();
  expect(reloaded.tracker.legacyAllowed(DIRECTORY, SESSION)).toBe(true);
  undo();
  expect(tracker.legacyAllowed(DIRECTORY, SESSION)).toBe(false);
  const plain = { [SESSION]: { type: "busy" } } as const;
  expect(await tracker.statuses(DIRECTORY, plain, {})).toBe(plain);
  tracker.reconnect();
  expect(tracker.mode()).toBe("unknown");
});

test("long lists are read in pieces, and smaller ones when the engine says so", async () => {
  const empty = { protocolVersion: 1, executions: [], missing: [] };
  const { tracker, page, status } = setUp([{ get: "/session/*/execution", reply: empty }]);
  for (let index = 1; index <= 17; index += 1) tracker.gate(status(reference(index, { executionID: `exe_${index}` })));
  await page.clock.advance(0);
  page.engine.answer({ get: "/session/*/execution", status: 413, times: 1 });
  await page.clock.advance(5000);
  const counts = page.engine.requests
    .filter(({ path }) => path.includes("executionIDs"))
    .map(({ path }) => new URL(path, "http://x").searchParams.get("executionIDs")?.split(",").length);
  expect(counts).toEqual(expect.arrayContaining([16, 8, 8, 1]));
});

test("the host's own engine is known again on another port", () => {
  expect(serviceIdentity("http://127.0.0.1:4177", true)).toBe("desktop:local-engine");
  expect(serviceIdentity("http://127.0.0.1:4177/x/", false)).toBe("http://127.0.0.1:4177/x");
});
