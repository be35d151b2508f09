import type { TaskCompletionInput } from "@ostrel/protocol/bridge";
import { expect, onTestFinished, test, vi } from "vitest";
import { testPage } from "../../test/page";
import { openTestWindow, startTestWorkspace, type TestWindow } from "../../test/sessionWindow";
import { requireRevisionTracker } from "../runtime/revision/revisionTracker";
import { getDesktopBridge } from "../util/bridge";
import { createMessageID } from "../util/ids";
import { startTaskCompletionNotices } from "./execution/desktopNotices";
import { getExecutionTracker } from "./execution/executionTracker";
import { createNotificationCentre, getNotificationCentre } from "./execution/useNotificationCenter";
import { sessionContextOf, startAttentionFeed } from "./lifecycle/attention";
import { getAttentionStore, sessionAttentionKey } from "./lifecycle/attentionStore";
import { deriveListedSessionState } from "./lifecycle/state";
import { getWorkspaceSessionSummaries } from "./lifecycle/summaries";
import { collectOwnedSessionQuestions, respondToQuestion } from "./questions/ownedQuestions";

const { engine, directory } = await startTestWorkspace();

function lifecycleOf({ runtime }: TestWindow, sessionID: string): string {
  return deriveListedSessionState(sessionContextOf(runtime, directory, sessionID)).lifecycle;
}

async function prompt({ runtime }: TestWindow, sessionID: string, text: string): Promise<void> {
  const messageID = createMessageID(Date.now());
  await runtime.actions.sendPrompt(directory, sessionID, { messageID, parts: [{ type: "text", text }] });
}

test("a turn from its prompt to an unread answer", async () => {
  testPage();
  const window = openTestWindow(engine);
  const { runtime } = window;
  const { actions } = runtime;
  await actions.hydrateInstance(directory);
  const { id } = await actions.createSession(directory);
  await actions.hydrateSession(directory, id);
  expect(lifecycleOf(window, id)).toBe("new");

  const attention = getAttentionStore(runtime);
  if (!attention) throw new Error("no storage");
  startAttentionFeed(runtime, attention);
  const seen = new Set<string>();
  runtime.store.subscribe(() => seen.add(lifecycleOf(window, id)));
  const summaries = getWorkspaceSessionSummaries(runtime);
  const tabStates = new Set<string | undefined>();
  summaries.subscribe(() => tabStates.add(summaries.getSnapshot([directory]).directories[0]?.tabState));

  // Long enough for the lists, which take up what has changed once for each frame.
  await engine.steps([{ wait: 1000 }, { say: "Read.", cps: 0 }], id);
  await prompt(window, id, "read README.md");
  await expect.poll(() => lifecycleOf(window, id)).toBe("done");
  expect([...seen]).toEqual(expect.arrayContaining(["working", "done"]));
  expect(attention.getSnapshot()).toEqual(new Set([sessionAttentionKey(directory, id)]));
  await expect.poll(() => summaries.getSnapshot([directory]).directories[0]?.tabState).toBe("done");
  expect(tabStates).toContain("working");

  attention.markRead(directory, id);
  expect(attention.getSnapshot().size).toBe(0);
  await expect.poll(() => summaries.getSnapshot([directory]).directories[0]?.tabState).toBe("none");
});

test("a goal that pauses between two turns asks for attention at the project's tab", async () => {
  testPage();
  const { runtime } = openTestWindow(engine);
  await runtime.actions.hydrateInstance(directory);
  const { id } = await runtime.actions.createSession(directory);
  await runtime.actions.hydrateSession(directory, id);
  const summaries = getWorkspaceSessionSummaries(runtime);
  const tabState = () => summaries.getSnapshot([directory]).directories[0]?.tabState;
  const goal = (body: object) => engine.request("POST", "/goal", { body: { sessionID: id, ...body } });
  await goal({ objective: "Ship it" });
  await expect.poll(tabState).toBe("working");
  await goal({ action: "pause" });
  await expect.poll(tabState).toBe("attention");
});

test("once the user has seen the end of a turn, its entry is read, and the next one is new", async () => {
  testPage();
  const window = openTestWindow(engine);
  const { runtime } = window;
  await runtime.actions.hydrateInstance(directory);
  const { id } = await runtime.actions.createSession(directory);
  await runtime.actions.hydrateSession(directory, id);
  const attention = getAttentionStore(runtime);
  if (!attention) throw new Error("no storage");
  const centre = createNotificationCentre(runtime);
  const stops = [startAttentionFeed(runtime, attention), centre.start()];
  const unread = () => centre.getSnapshot().notifications.map(({ read }) => !read);
  await prompt(window, id, "read README.md");
  await expect.poll(() => unread()).toEqual([true]);
  attention.markRead(directory, id);
  expect(unread()).toEqual([false]);
  await prompt(window, id, "fail");
  await expect.poll(() => unread()).toEqual([true, false]);
  attention.markRead(directory, id);
  expect([unread(), createNotificationCentre(runtime).getSnapshot().unreadCount]).toEqual([[false, false], 0]);
  for (const stop of stops) stop();
});

test("a changed file says nothing of a conversation: another branch changes thousands at once", () => {
  testPage();
  const { runtime } = openTestWindow(engine);
  const attention = getAttentionStore(runtime);
  if (!attention) throw new Error("no storage");
  const consume = vi.fn();
  onTestFinished(startAttentionFeed(runtime, { ...attention, consume }));
  const revisions = requireRevisionTracker(runtime);
  const looksAfter = (type: string) => {
    consume.mockClear();
    revisions.beginContentUpdate(runtime.store.version, { directory, payload: { type, properties: { file: "a.ts" } } });
    runtime.store.update(() => {});
    revisions.endContentUpdate(runtime.store.version);
    return consume.mock.calls.length;
  };
  expect(["file.watcher.updated", "file.edited", "session.status"].map(looksAfter)).toEqual([0, 0, 1]);
});

test("a question waits for the user, in each window, and its answer ends that", async () => {
  testPage();
  const [window, other] = [openTestWindow(engine), openTestWindow(engine)];
  const { actions } = window.runtime;
  await Promise.all([actions.hydrateInstance(directory), other.runtime.actions.hydrateInstance(directory)]);
  const { id } = await actions.createSession(directory);
  await actions.hydrateSession(directory, id);
  await prompt(window, id, "ask");
  for (const each of [window, other]) {
    await expect.poll(() => lifecycleOf(each, id)).toBe("waiting-question");
  }
  const [question] = collectOwnedSessionQuestions(window.runtime, directory).get(id) ?? [];
  if (!question) throw new Error("no question");
  await expect(respondToQuestion(window.runtime, directory, id, { ...question, questions: [] })).rejects.toThrow(
    "Question changed",
  );
  const answers = question.questions.map(({ options }) => [options[0]?.label ?? "yes"]);
  await respondToQuestion(window.runtime, directory, id, question, answers);
  expect(collectOwnedSessionQuestions(window.runtime, directory).get(id)).toBeUndefined();
  for (const each of [window, other]) {
    await expect.poll(() => lifecycleOf(each, id)).not.toBe("waiting-question");
  }
});

test("a conversation doesn't change with what another one streams", async () => {
  testPage();
  // The event of a session's creation, or a list that the window still reads, would change both, too.
  const [quiet, busy] = [await engine.seed(directory, 0), await engine.seed(directory, 0)];
  const window = openTestWindow(engine);
  const { runtime } = window;
  await runtime.actions.hydrateInstance(directory);
  for (const { id } of [quiet, busy]) await runtime.actions.hydrateSession(directory, id);
  await runtime.actions.resync(directory);
  const tracker = requireRevisionTracker(runtime);
  const summaries = getWorkspaceSessionSummaries(runtime);
  const read = (id: string) => [
    tracker.threadSnapshot(directory, id),
    tracker.structureSnapshot(directory, id),
    tracker.contentCacheEpoch(runtime.store.version),
  ];
  const rowOf = (id: string) => summaries.getSnapshot([directory]).recent.find((row) => row.id === id);

  const before = { quiet: read(quiet.id), busy: read(busy.id), row: rowOf(quiet.id) };
  let changes = 0;
  const stop = summaries.subscribe(() => {
    changes += 1;
  });
  await engine.steps([{ say: "One word after the other, and never an end in sight. ".repeat(8), cps: 2000 }], busy.id);
  await prompt(window, busy.id, "talk");
  await expect.poll(() => lifecycleOf(window, busy.id)).toBe("done");
  stop();
  expect(read(busy.id)[0]).not.toBe(before.busy[0]);
  expect(read(quiet.id)).toEqual(before.quiet);
  expect(rowOf(quiet.id)).toBe(before.row);
  // Queued, working, done and the like; not once for each word.
  expect(changes).toBeLessThan(12);
});

test("a workflow shows in its own session, and unsettles no other", async () => {
  testPage();
  const window = openTestWindow(engine);
  const { runtime } = window;
  const { workflows } = runtime;
  await runtime.actions.hydrateInstance(directory);
  const [quiet, busy] = [
    await runtime.actions.createSession(directory),
    await runtime.actions.createSession(directory),
  ];
  for (const { id } of [quiet, busy]) await runtime.actions.hydrateSession(directory, id);
  const stop = workflows.acquireWorkspace(directory);
  await prompt(window, quiet.id, "read README.md");
  await expect.poll(() => lifecycleOf(window, quiet.id)).toBe("done");

  const [seen, others] = [new Set<string>(), new Set<string>()];
  const note = () => {
    seen.add(lifecycleOf(window, busy.id));
    others.add(lifecycleOf(window, quiet.id));
  };
  workflows.subscribeActivity(note);
  runtime.store.subscribe(note);
  const nodes = ["One", "Two"].map((title) => ({ title, steps: [{ say: `${title} `.repeat(20), cps: 400 }] }));
  await engine.steps([{ workflow: { title: "Release", nodes } }], busy.id);
  await prompt(window, busy.id, "go");
  await expect.poll(() => workflows.getWorkspaceSnapshot(directory).runs[0]?.status).toBe("succeeded");
  await expect.poll(() => lifecycleOf(window, busy.id)).toBe("done");
  expect([...seen]).toEqual(expect.arrayContaining(["delegated", "done"]));
  expect([...others]).toEqual(["done"]);
  stop();
});

test("the end of a turn is told once, on the desktop and in the list", async () => {
  const told: TaskCompletionInput[] = [];
  testPage({
    bridge: { notifyTaskComplete: (input) => Promise.resolve({ notified: true, unreadCount: told.push(input) }) },
  });
  const window = openTestWindow(engine);
  const { runtime, registry } = window;
  await runtime.actions.hydrateInstance(directory);
  const { id } = await runtime.actions.createSession(directory);
  await runtime.actions.hydrateSession(directory, id);
  const centre = getNotificationCentre(runtime);
  const notify = getDesktopBridge()?.notifyTaskComplete;
  const stops = [
    centre.start(),
    startTaskCompletionNotices(runtime, { registry, isEnabled: () => centre.getSnapshot().enabled, notify }),
  ];
  // A first turn could end before the engine has said how it tells of ends.
  await expect.poll(() => getExecutionTracker(runtime)?.mode()).toBe("legacy");
  const entries = () => centre.getSnapshot().notifications.map(({ kind, sessionTitle }) => `${kind}: ${sessionTitle}`);

  await prompt(window, id, "read README.md");
  await expect.poll(() => told).toMatchObject([{ sessionID: id, title: "read README.md" }]);
  expect(entries()).toEqual(["task: read README.md"]);
  await prompt(window, id, "ask");
  await expect.poll(() => entries()[0]).toContain("question");
  const [question] = collectOwnedSessionQuestions(runtime, directory).get(id) ?? [];
  if (!question) throw new Error("no question");
  await respondToQuestion(runtime, directory, id, question);
  await expect.poll(() => told).toHaveLength(2);
  expect(entries()).toHaveLength(2);
  await prompt(window, id, "fail");
  await expect.poll(() => entries()[0]).toContain("error");
  const release = runtime.workflows.acquireWorkspace(directory);
  const error = { name: "APIError", data: { message: "Overloaded" } };
  await engine.steps([{ workflow: { title: "Release", nodes: [{ title: "One", steps: [{ fail: error }] }] } }], id);
  await prompt(window, id, "go");
  await expect.poll(() => entries().filter((entry) => entry.startsWith("error"))).toHaveLength(2);
  release();
  expect(told).toHaveLength(2);

  await runtime.actions.deleteSession(directory, id);
  await expect.poll(() => entries()).toEqual([]);
  expect(createNotificationCentre(runtime).getSnapshot().notifications).toEqual([]);
  for (const stop of stops) stop();
});

test.each([
  ["in the list", true],
  ["that the page doesn't know yet", false],
])("where the engine tells of its executions, the end of a subagent %s is no news", async (_name, isListed) => {
  const told: string[] = [];
  const notify = async ({ sessionID }: TaskCompletionInput) => told.push(sessionID);
  testPage();
  const { runtime, registry } = openTestWindow(engine);
  await runtime.actions.hydrateInstance(directory);
  const parent = await runtime.actions.createSession(directory);
  const stop = startTaskCompletionNotices(runtime, { registry, isEnabled: () => true, notify });
  const child = { ...parent, id: "ses_child", parentID: parent.id };
  const finish = ({ id: sessionID, projectID }: typeof parent) => {
    const ids = { protocolVersion: 1, sessionID, executionID: `exe_${sessionID}`, ownerEpoch: 1, step: 0 };
    const running = { ...ids, source: "user", phase: "executing" };
    const execution = {
      ...running,
      projectID,
      directory,
      inputID: "u",
      created: 1,
      updated: 1,
      workRevision: 0,
      work: [],
    };
    const result = { messageID: "a", parentID: "u", completed: 1, failed: false, finish: "stop" };
    const end = { outcome: "succeeded", phase: "finished", completionID: `cmp_${ids.executionID}_a`, result };
    const updates = [
      {
        execution: { ...execution, revision: 1, workComplete: false },
        current: { ...running, sessionRevision: 1, status: { type: "busy" } },
      },
      { execution: { ...execution, ...end, revision: 2, workComplete: true } },
    ];
    return updates.map((update) => ({ emit: "session.execution.updated", properties: { sessionID, ...update } }));
  };
  const last = finish(parent);
  // The page also asks, and tells of no end that the engine doesn't know then.
  const executions = last.slice(-1).map(({ properties }) => properties.execution);
  await engine.rules([
    { route: `GET /session/${child.id}`, body: child },
    { route: `GET /session/${parent.id}/execution`, body: { protocolVersion: 1, executions, missing: [] } },
  ]);
  const created = { emit: "session.created", properties: { sessionID: child.id, info: child } };
  await engine.steps([...(isListed ? [created] : []), ...finish(child), ...last], parent.id);
  await runtime.actions.sendPrompt(directory, parent.id, {
    messageID: createMessageID(Date.now()),
    parts: [{ type: "text", text: "go" }],
  });
  await expect.poll(() => told).toContain(parent.id);
  expect(told).toEqual([parent.id]);
  stop();
});
