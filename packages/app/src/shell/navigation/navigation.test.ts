import { expect, test, vi } from "vitest";
import { type TestWindow, testWindow } from "../../../test/shellWindow";
import { readComposerDraft, writeComposerDraft } from "../../composer/drafts/composerDraft";
import { readComposerPrefs } from "../../composer/rules/preferences";
import { storeActiveSession } from "../../state/activeSession";
import { DEFAULT_SETTINGS } from "../../state/settings";
import { readOpenProjectTabs, readWorkspaceList } from "../../state/workspaces";
import { createScratchSend } from "./scratchPrompt";
import { createSessionEntries } from "./sessionEntries";

const LISTED = { "ostrel.workspaces": ["/a", "/b", "/c"] };
const SESSIONS = { "/a": ["ses_a1", "ses_a2"], "/b": ["ses_b1"], "/c": ["ses_c1"] };

test("the address decides where a window starts", async () => {
  const cases = [
    ["", { directory: "/a", view: "home", session: null }],
    ["#/d/%2Fb", { directory: "/b", view: "home", session: null }],
    ["#/p/%2Fa/t/ses_a1", { directory: "/a", view: "work", session: "ses_a1" }],
    ["#/p/%2Fb/t/ses_b1", { directory: "/b", view: "work", session: "ses_b1" }],
    // A session that isn't in the other workspace's list: nothing is opened in its place.
    ["#/p/%2Fb/t/ses_x", { directory: "/b", view: "work", session: null }],
  ] as const;
  for (const [hash, expected] of cases) {
    const window = testWindow({ hash, storage: LISTED, sessions: SESSIONS });
    await window.settle();
    expect(window.shown, hash).toMatchObject(expected);
  }
});

test("after a restart the workspace shows the conversation that it showed last", async () => {
  const first = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS });
  await first.mounted.navigation.navigateToSession("/a", "ses_a1");
  await first.settle();

  const again = testWindow({ hash: "#/p/%2Fa", storage: first.page.storage.content, sessions: SESSIONS });
  await again.settle();
  expect(again.shown).toMatchObject({ directory: "/a", view: "work", session: "ses_a1", tabs: ["/a"] });

  const withoutMemory = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS });
  await withoutMemory.settle();
  expect(withoutMemory.shown.session).toBe("ses_a2");
});

test("signed in again, a window shows the conversation that it showed, whatever others show", async () => {
  const window = testWindow({ hash: "#/p/%2Fa/t/ses_a1", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  storeActiveSession("/a", "code", "ses_a2", window.page.storage);
  writeComposerDraft("/a", "", "an idea");
  await window.mounted.tabs.openProject("/a");
  window.signInAgain();
  await window.settle();
  expect(window.shown).toMatchObject({ view: "work", session: "ses_a1" });
});

test("a page that comes back after a failure opens no conversation by itself, and after the next reload it does", async () => {
  const failed = testWindow({ hash: "#/p/%2Fb", search: "?recovered", storage: LISTED, sessions: SESSIONS });
  await failed.settle();
  expect(failed.shown).toMatchObject({ directory: "/b", view: "work", session: null });
  const { hash, search } = failed.location;
  expect([hash, search]).toEqual(["#/p/%2Fb", ""]);
  const again = testWindow({ hash, search, directory: "/b", storage: LISTED, sessions: SESSIONS });
  await again.settle();
  expect(again.shown.session).toBe("ses_b1");
});

test("a session of another workspace opens there; of two quick choices the later one counts", async () => {
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  const [first, second] = [
    window.mounted.navigation.navigateToSession("/b", "ses_b1"),
    window.mounted.navigation.navigateToSession("/c", "ses_c1"),
  ];
  await window.settle();
  expect(await Promise.all([first, second])).toEqual([false, true]);
  expect(window.shown).toMatchObject({ directory: "/c", view: "work", session: "ses_c1", tabs: ["/a", "/b", "/c"] });

  // Coming back while another workspace is being opened stays here.
  const away = window.mounted.navigation.navigateToSession("/b", "ses_b1");
  const back = window.mounted.navigation.navigateToSession("/c", "ses_c1");
  await window.settle();
  expect(await Promise.all([away, back])).toEqual([false, true]);
  expect(window.shown).toMatchObject({ directory: "/c", session: "ses_c1" });
});

test("a conversation that can't be opened is told of, one that is left for another isn't", async () => {
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS, refused: ["/c"] });
  await window.settle();
  const told: unknown[] = [];
  const { context, navigation } = window.mounted;
  const entries = createSessionEntries(context, navigation, {
    markRead() {},
    showFailure: (text) => told.push(text),
  });
  const choices = [entries.openRecent("/b", "ses_b1"), entries.openRecent("/a", "ses_a1")];
  await window.settle();
  expect(await Promise.all(choices)).toEqual([true, true]);
  expect(window.shown).toMatchObject({ directory: "/a", session: "ses_a1" });

  void entries.selectRecent("/c", "ses_c1");
  await window.settle();
  expect(told).toEqual([undefined, "session.openFailed"]);
  void entries.openDesktopNotice({ directory: "/a", sessionID: "ses_gone" });
  await window.settle();
  expect(told.slice(2)).toEqual([undefined, "session.openFailed"]);
  void entries.openDesktopNotice({ directory: "/a", sessionID: "ses_a2" });
  await window.settle();
  expect([window.shown.session, ...told.slice(4)]).toEqual(["ses_a2", undefined]);
});

test("a refused change of the workspace leaves everything as it was", async () => {
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS, refused: ["/b"] });
  await window.settle();
  const before = window.shown;
  const opening = window.mounted.navigation.navigateToSession("/b", "ses_b1");
  await window.settle();
  expect(await opening).toBe(false);
  expect(window.shown).toMatchObject({ directory: before.directory, view: before.view, session: before.session });
  void window.mounted.tabs.openProject("/c");
  await window.settle();
  expect(window.shown).toMatchObject({ directory: "/c", view: "work" });
});

test("a switch that is tried again shows what was wanted, and only there", async () => {
  const refused = ["/b", "/c"];
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS, refused });
  await window.settle();
  void window.mounted.navigation.navigateToSession("/b", "ses_b1");
  await window.settle();
  window.mounted.navigation.goHome();
  refused.length = 0;
  expect(window.shown).toMatchObject({ directory: "/a", view: "home" });
  void window.mounted.navigation.navigateToSession("/b", "ses_b1");
  refused.push("/b");
  await window.settle();
  refused.length = 0;
  await window.settle();
  void window.retrySwitch();
  await window.settle();
  expect(window.shown).toMatchObject({ directory: "/b", view: "work", session: "ses_b1" });
});

test("the history has a step for each place, and steps lead there and back", async () => {
  const window = testWindow({ storage: LISTED, sessions: SESSIONS });
  await window.settle();
  const open = async (directory: string, sessionID: string) => {
    void window.mounted.navigation.navigateToSession(directory, sessionID);
    await window.settle();
  };
  await open("/a", "ses_a1");
  await open("/a", "ses_a2");
  await open("/b", "ses_b1");
  const entries = ["#/d/%2Fa", "#/p/%2Fa/t/ses_a1", "#/p/%2Fa/t/ses_a2", "#/p/%2Fb/t/ses_b1"];
  expect(window.steps).toEqual({ entries, at: 3 });
  for (const [steps, expected] of [
    [-1, { directory: "/a", session: "ses_a2" }],
    [-1, { directory: "/a", session: "ses_a1" }],
    [2, { directory: "/b", view: "work", session: "ses_b1" }],
    [-3, { directory: "/a", view: "home" }],
    [3, { directory: "/b", session: "ses_b1" }],
  ] as const) {
    await window.go(steps);
    expect(window.shown).toMatchObject(expected);
    expect(window.steps.entries).toEqual(entries);
  }
});

test("a step to the start of a new conversation elsewhere opens none of the old ones", async () => {
  const window = testWindow({ hash: "#/p/%2Fb/t/ses_b1", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  await window.mounted.navigation.openNewSession();
  await window.settle();
  void window.mounted.tabs.openProject("/c");
  await window.settle();
  const entries = ["#/p/%2Fb/t/ses_b1", "#/p/%2Fb", "#/p/%2Fc"];
  await window.go(-1);
  expect(window.shown).toMatchObject({ directory: "/b", view: "work", session: null });
  expect(window.steps).toEqual({ entries, at: 1 });
});

test("a step to a workspace that can't be opened keeps what is on show", async () => {
  const refused: string[] = [];
  const window = testWindow({ hash: "#/p/%2Fb/t/ses_b1", storage: LISTED, sessions: SESSIONS, refused });
  await window.settle();
  void window.mounted.navigation.navigateToSession("/a", "ses_a1");
  await window.settle();
  refused.push("/b");
  await window.go(-1);
  expect(window.shown).toMatchObject({ directory: "/a", session: "ses_a1" });
  expect(window.steps).toEqual({ entries: ["#/p/%2Fa/t/ses_a1", "#/p/%2Fa/t/ses_a1"], at: 0 });
});

test("a step to a conversation that is gone leaves the ways back and forward open", async () => {
  const sessions = { "/a": ["ses_a1", "ses_a2", "ses_a3"] };
  const window = testWindow({ hash: "#/p/%2Fa/t/ses_a1", storage: LISTED, sessions });
  await window.settle();
  for (const id of ["ses_a2", "ses_a3"]) {
    void window.mounted.navigation.navigateToSession("/a", id);
    await window.settle();
  }
  window.gone.add("ses_a2");
  window.changeList("/a", (listed) => listed.filter(({ id }) => id !== "ses_a2"));
  await window.go(-1);
  await window.settle(600);
  expect(window.shown.session).toBe("ses_a3");
  expect(window.steps).toEqual({
    entries: ["#/p/%2Fa/t/ses_a1", "#/p/%2Fa/t/ses_a3", "#/p/%2Fa/t/ses_a3"],
    at: 1,
  });
  await window.go(-1);
  expect(window.shown.session).toBe("ses_a1");
});

test("a new conversation starts empty, here and elsewhere, and its first prompt shows it", async () => {
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  await window.mounted.navigation.openNewSession();
  await window.settle();
  expect(window.shown).toMatchObject({ view: "work", session: null });

  const opening = window.mounted.navigation.openNewSession("/b");
  await window.settle();
  expect(await opening).toBe(true);
  expect(window.shown).toMatchObject({ directory: "/b", view: "work", session: null });

  const start = window.mounted.navigation.startConversation();
  const created = await start.create();
  expect(start.isStillThere()).toBe(true);
  start.show(created);
  await window.settle();
  expect(window.shown.session).toBe(created);
});

test("in a workspace without conversations the first one that begins opens nothing by itself", async () => {
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: { "/a": [] } });
  await window.settle();
  const start = window.mounted.navigation.startConversation();
  await start.create();
  await window.settle();
  expect(window.shown.session).toBe(null);
  expect(start.isStillThere()).toBe(true);
});

test("a conversation that was created late doesn't move the user, and is there when he comes back", async () => {
  const ways = {
    "the tab on show": ({ mounted }: TestWindow) => mounted.tabs.selectProject("/a"),
    "another conversation": ({ mounted }: TestWindow) => mounted.navigation.navigateToSession("/a", "ses_a1"),
    "a new one": ({ mounted }: TestWindow) => mounted.navigation.openNewSession("/a"),
    "the home view": ({ mounted }: TestWindow) => mounted.navigation.goHome(),
    "another project": ({ mounted }: TestWindow) => mounted.tabs.selectProject("/b"),
  };
  const cases: readonly [way: readonly (keyof typeof ways)[], shown: object, afterReturn: string | null][] = [
    [["the tab on show"], { directory: "/a", session: "new" }, "new"],
    [["another conversation"], { directory: "/a", session: "ses_a1" }, "ses_a1"],
    [["a new one"], { directory: "/a", view: "work", session: null }, null],
    [["the home view"], { directory: "/a", view: "home", session: null }, null],
    [["another project"], { directory: "/b" }, "new"],
    [["another project", "the tab on show"], { directory: "/a", session: "new" }, "new"],
    [["another project", "a new one"], { directory: "/a", session: null }, null],
    [["another project", "another conversation"], { directory: "/a", session: "ses_a1" }, "ses_a1"],
    [["another project", "another conversation", "another project"], { directory: "/b" }, "ses_a1"],
  ];
  for (const [way, shown, afterReturn] of cases) {
    for (const isOnTheWay of [true, false]) {
      const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS });
      await window.settle();
      await window.mounted.navigation.openNewSession();
      const start = window.mounted.navigation.startConversation();
      for (const [index, step] of way.entries()) {
        void ways[step](window);
        if (!isOnTheWay || index < way.length - 1) await window.settle();
      }
      const created = await start.create();
      if (start.isStillThere()) start.show(created);
      await window.settle();
      const seen = () => ({
        ...window.shown,
        session: window.shown.session === created ? "new" : window.shown.session,
      });
      const name = `${way.join(", ")}${isOnTheWay ? ", on the way" : ""}`;
      expect(seen(), name).toMatchObject(shown);
      void window.mounted.tabs.selectProject("/a");
      await window.settle();
      expect(seen().session, `${name}, and back`).toBe(afterReturn);
    }
  }
});

test("a session that is gone from the engine is let go, one that is only missing from the list stays", async () => {
  const window = testWindow({ hash: "#/p/%2Fa/t/ses_a1", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  window.changeList("/a", (sessions) => sessions.filter(({ id }) => id !== "ses_a1"));
  await window.settle(600);
  expect(window.shown.session).toBe("ses_a1");
  window.gone.add("ses_a1");
  window.changeList("/a", (sessions) => sessions.filter(({ id }) => id !== "ses_a1"));
  await window.settle(600);
  expect(window.shown.session).toBe("ses_a2");
});

test("the draft of a conversation that is gone moves to a new one", async () => {
  const window = testWindow({ hash: "#/p/%2Fa/t/ses_a1", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  writeComposerDraft("/a", "ses_a1", "half a thought");
  window.gone.add("ses_a1");
  window.changeList("/a", (sessions) => sessions.filter(({ id }) => id !== "ses_a1"));
  await window.settle(600);
  expect([window.shown.session, readComposerDraft("/a", "")]).toEqual([null, "half a thought"]);
});

test("tabs: closing the current one shows its neighbour, closing the last one the home view", async () => {
  const storage = { ...LISTED, "ostrel.projectTabs.v1": ["/a", "/b"] };
  const window = testWindow({ hash: "#/p/%2Fa", storage, sessions: SESSIONS });
  await window.settle();
  void window.mounted.tabs.closeProject("/a");
  await window.settle();
  expect(window.shown).toMatchObject({ directory: "/b", view: "work", tabs: ["/b"] });
  const { page } = window.mounted.context;
  const earlier = page.beginNavigationIntent();
  await window.mounted.tabs.closeProject("/b");
  expect(window.shown).toMatchObject({ view: "home", session: null, tabs: [] });
  expect(page.isNavigationIntentCurrent(earlier), "what ends late shows nothing").toBe(false);
});

test("a project whose tab is closed keeps it while the next project can't be opened", async () => {
  const storage = { ...LISTED, "ostrel.projectTabs.v1": ["/a", "/b"] };
  const refused = ["/b"];
  const window = testWindow({ hash: "#/p/%2Fa/t/ses_a1", storage, sessions: SESSIONS, refused });
  await window.settle();
  void window.mounted.tabs.closeProject("/a");
  await window.settle();
  expect(window.shown).toMatchObject({ directory: "/a", session: "ses_a1", tabs: ["/a", "/b"] });
  refused.length = 0;
  void window.mounted.tabs.closeProject("/a");
  void window.mounted.tabs.selectProject("/c");
  await window.settle();
  expect(window.shown).toMatchObject({ directory: "/c", tabs: ["/b", "/c"] });
});

test("removing the current workspace goes on to the next one, or takes everything back", async () => {
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS, refused: ["/b"] });
  await window.settle();
  window.mounted.tabs.togglePin("/a");
  const tabs = readOpenProjectTabs(window.page.storage);
  void window.mounted.tabs.removeWorkspace("/a");
  await window.settle();
  expect(readWorkspaceList(window.page.storage)).toEqual(["/a", "/b", "/c"]);
  expect(window.shown).toMatchObject({ directory: "/a", tabs });

  void window.mounted.tabs.removeWorkspace("/b");
  await window.settle();
  void window.mounted.tabs.removeWorkspace("/a");
  await window.settle();
  expect(window.shown).toMatchObject({ directory: "/c", tabs: ["/c"] });
  await window.mounted.tabs.removeWorkspace("/c");
  expect(window.shown).toMatchObject({ view: "home", tabs: [] });
  expect(window.mounted.context.state.getSnapshot().workspaceAvailable).toBe(false);
});

test("a picked folder becomes a workspace; without a dialog for folders a typed one does", async () => {
  const picked = testWindow({
    storage: LISTED,
    sessions: SESSIONS,
    bridge: { pickWorkspaceDirectory: async () => "/new ", setDirectory: async () => true },
  });
  await picked.settle();
  const adding = picked.mounted.tabs.addWorkspace();
  await picked.settle();
  expect(await adding).toBe(true);
  expect(picked.shown).toMatchObject({ directory: "/new ", view: "home" });
  // To a worktree and back.
  for (const directory of ["/new -work", "/new "]) {
    void picked.mounted.tabs.selectEnvironment(directory);
    await picked.settle();
    expect(picked.shown.directory).toBe(directory);
  }

  const typed = testWindow({ storage: LISTED, sessions: SESSIONS });
  await typed.settle();
  expect(await typed.mounted.tabs.addWorkspace()).toBe(false);
  const opening = typed.mounted.tabs.addWorkspace("/typed");
  await typed.settle();
  expect(await opening).toBe(true);
  expect(typed.shown.directory).toBe("/typed");
});

test.each([
  ["selectEnvironment", "C:/work"], // as git writes it
  ["addWorkspace", "c:\\WORK\\"], // as a user may type it
] as const)("on Windows a project opens only once, however its folder is written: %s", async (open, named) => {
  const window = testWindow({ storage: { "ostrel.workspaces": ["C:/work-pine", "C:\\work"] } });
  await window.settle();
  void window.mounted.tabs[open](named);
  await window.settle();
  expect(window.shown.directory).toBe("C:\\work");
});

test("deleting the session on show moves to its neighbour, and back when the engine refuses", async () => {
  const window = testWindow({ hash: "#/p/%2Fa/t/ses_a1", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  const refused = window.mounted.sessions.deleteSession("/a", "ses_a1");
  await window.settle();
  expect(window.shown.session).toBe("ses_a2");
  window.deletions[0]?.reject(new Error("refused"));
  await expect(refused).rejects.toThrow("refused");
  await window.settle();
  expect(window.shown.session).toBe("ses_a1");

  void window.mounted.sessions.deleteSession("/a", "ses_a1");
  await window.settle();
  window.deletions[1]?.resolve();
  await window.settle();
  void window.mounted.sessions.deleteSession("/a", "ses_a2");
  await window.settle();
  window.deletions[2]?.resolve();
  await window.settle();
  expect(window.shown).toMatchObject({ view: "work", session: null });
  expect(window.page.storage.getItem("ostrel.lastSession./a")).toBeNull();
});

test.each([
  [{}, undefined, true],
  [{ executionIntent: "plan" }, "plan", false],
  [{ executionIntent: "plan", planAutoApproval: true }, "plan", true],
])("a question begun at home takes what was chosen for new conversations: %j", async (chosen, agent, isAuto) => {
  const storage = {
    ...LISTED,
    "ostrel.settings": { ...DEFAULT_SETTINGS, composerPermissionLevel: "auto" },
    "ostrel.prefs.global": { model: "p/small", variant: "low", ...chosen },
  };
  const window = testWindow({ hash: "#/home", storage, sessions: SESSIONS });
  await window.settle();
  const { context, navigation } = window.mounted;
  const setAutoMode = vi.fn(async () => {});
  Object.assign(context.runtime.actions, { setAutoMode });
  Object.assign(context.runtime.api, { getAutoMode: async () => ({ active: isAuto }) });
  const enqueue = vi.fn();
  await createScratchSend(context, navigation, { enqueue })("What does this error mean?");
  const [{ sessionID, request }] = enqueue.mock.lastCall ?? [{}];
  expect(request).toMatchObject({ model: { providerID: "p", modelID: "small" }, variant: "low" });
  expect([request.agent, readComposerPrefs(sessionID).executionIntent]).toEqual([agent, agent ?? "build"]);
  expect(setAutoMode).toHaveBeenCalledExactlyOnceWith("/a", sessionID, isAuto);
});
