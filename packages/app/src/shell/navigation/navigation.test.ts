import { expect, test } from "vitest";
import { testWindow } from "../../../test/shellWindow";
import { readOpenProjectTabs, readWorkspaceList } from "../../state/workspaces";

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

test("the history has a step for each place, and steps lead back", async () => {
  const window = testWindow({ storage: LISTED, sessions: SESSIONS });
  await window.settle();
  await window.mounted.navigation.navigateToSession("/a", "ses_a1");
  await window.mounted.navigation.navigateToSession("/a", "ses_a2");
  await window.settle();
  expect(window.steps).toEqual(["#/d/%2Fa", "#/p/%2Fa/t/ses_a1", "#/p/%2Fa/t/ses_a2"]);
  await window.go("#/p/%2Fa/t/ses_a1");
  expect(window.shown).toMatchObject({ view: "work", session: "ses_a1" });
  await window.go("#/d/%2Fa");
  expect(window.shown.view).toBe("home");
  await window.go("#/p/%2Fb/t/ses_b1");
  expect(window.shown).toMatchObject({ directory: "/b", view: "work", session: "ses_b1" });
});

test("a new conversation starts empty, here and elsewhere, and is created once for its first prompt", async () => {
  const window = testWindow({ hash: "#/p/%2Fa", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  await window.mounted.navigation.openNewSession();
  await window.settle();
  expect(window.shown).toMatchObject({ view: "work", session: null });

  const opening = window.mounted.navigation.openNewSession("/b");
  await window.settle();
  expect(await opening).toBe(true);
  expect(window.shown).toMatchObject({ directory: "/b", view: "work", session: null });

  const { ensureSession } = window.mounted.navigation;
  const [one, two] = await Promise.all([ensureSession(), ensureSession()]);
  expect(one).toBe(two);
  await window.settle();
  expect(window.shown.session).toBe(one);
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

test("tabs: closing the current one shows its neighbour, closing the last one the home view", async () => {
  const storage = { ...LISTED, "ostrel.projectTabs.v1": ["/a", "/b"] };
  const window = testWindow({ hash: "#/p/%2Fa", storage, sessions: SESSIONS });
  await window.settle();
  void window.mounted.tabs.closeProject("/a");
  await window.settle();
  expect(window.shown).toMatchObject({ directory: "/b", view: "work", tabs: ["/b"] });
  await window.mounted.tabs.closeProject("/b");
  expect(window.shown).toMatchObject({ view: "home", session: null, tabs: [] });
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
    bridge: { pickWorkspaceDirectory: async () => " /new ", setDirectory: async () => true },
  });
  await picked.settle();
  const adding = picked.mounted.tabs.addWorkspace();
  await picked.settle();
  expect(await adding).toBe(true);
  expect(picked.shown).toMatchObject({ directory: "/new", view: "home" });

  const typed = testWindow({ storage: LISTED, sessions: SESSIONS });
  await typed.settle();
  expect(await typed.mounted.tabs.addWorkspace()).toBe(false);
  const opening = typed.mounted.tabs.addWorkspace("/typed");
  await typed.settle();
  expect(await opening).toBe(true);
  expect(typed.shown.directory).toBe("/typed");
});

test("deleting the session on show moves to its neighbour, and back when the engine refuses", async () => {
  const window = testWindow({ hash: "#/p/%2Fa/t/ses_a1", storage: LISTED, sessions: SESSIONS });
  await window.settle();
  const refused = window.mounted.actions.deleteSession("/a", "ses_a1");
  await window.settle();
  expect(window.shown.session).toBe("ses_a2");
  window.deletions[0]?.reject(new Error("refused"));
  await expect(refused).rejects.toThrow("refused");
  await window.settle();
  expect(window.shown.session).toBe("ses_a1");

  void window.mounted.actions.deleteSession("/a", "ses_a1");
  await window.settle();
  window.deletions[1]?.resolve();
  await window.settle();
  void window.mounted.actions.deleteSession("/a", "ses_a2");
  await window.settle();
  window.deletions[2]?.resolve();
  await window.settle();
  expect(window.shown).toMatchObject({ view: "work", session: null });
  expect(window.page.storage.getItem("ostrel.lastSession./a")).toBeNull();
});
