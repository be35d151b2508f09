import { expect, test } from "vitest";
import type { SubagentTarget, WorkflowChildTarget } from "../../state/paneRequests";
import type { PreviewSelection } from "../preview/records";
import {
  closeTab,
  EMPTY_TABS,
  openBrowser,
  openChanges,
  openFilePreview,
  openFolder,
  openHtml,
  openSubagent,
  openTool,
  openWorkflowChild,
  type PanelTabs,
  rememberedTabs,
  restoreTabs,
  showTerminal,
  tabOrder,
  updateBrowserTab,
} from "./tabs";

const file = (name: string, requestID = 1): PreviewSelection => ({
  request: { requestID, absolutePath: `/w/${name}`, relativePath: name },
  directory: "/w",
  workspaceGeneration: 1,
  invalidationRequestID: 1,
  source: "files",
});
const subagent = (partID: string): SubagentTarget => ({ kind: "subagent", requestID: 1, partID, agent: partID });
const child = (attemptID: string): WorkflowChildTarget => ({
  kind: "workflow-child",
  directory: "/w",
  parentSessionID: "ses",
  runID: "run",
  nodeID: "node",
  attemptID,
  attemptNumber: 1,
  childSessionID: "ses_child",
  title: attemptID,
  status: "running",
});
const build = (...steps: ((tabs: PanelTabs) => PanelTabs)[]) => steps.reduce((tabs, step) => step(tabs), EMPTY_TABS);
const count = (length: number) => Array.from({ length }, (_, index) => index + 1);

test("each kind of tab has its place, whatever was opened first", () => {
  const tabs = build(
    (now) => openSubagent(now, subagent("prt_1")),
    (now) => openWorkflowChild(now, child("att_1")),
    (now) => openFilePreview(now, file("a.ts")),
    (now) => showTerminal(now, { id: "pty_1" }),
    (now) => openTool(now, "files"),
    (now) => openBrowser(now, "example.com"),
    (now) => openChanges(now, { scope: "uncommitted" }),
  );
  expect(tabOrder(tabs)).toEqual([
    "diff",
    "browser:1",
    "files",
    "terminal:pty_1",
    "file:workspace:/w/a.ts",
    "workflow-child:run:node:att_1",
    "subagent:prt_1",
    "workflow",
  ]);
});

test("a file of a Windows project has one tab, however its path is written", () => {
  const open = (absolutePath: string) => (now: PanelTabs) =>
    openFilePreview(now, { ...file("a.ts"), request: { requestID: 1, absolutePath, relativePath: "a.ts" } });
  expect(build(open("C:\\w\\a.ts"), open("c:/w/A.ts")).fileTabs).toHaveLength(1);
  expect(build(open("/w/a.ts"), open("/w/A.ts")).fileTabs).toHaveLength(2);
});

test("files, folders and HTML share ten places; what is open already keeps its own", () => {
  const full = build(
    (now) => openHtml(now, "<p>", "first"),
    (now) => openFolder(now, { path: "/x", name: "" }),
    ...count(8).map((name) => (now: PanelTabs) => openFilePreview(now, file(`${name}`))),
  );
  const again = openHtml(full, "<b>", "first");
  expect(again.fileTabs).toHaveLength(10);
  expect(again.fileTabs[0]).toMatchObject({ id: "html:first", html: "<b>" });
  const more = openFilePreview(again, file("9"));
  expect(more.fileTabs.map(({ id }) => id)).toEqual([
    "directory:/x",
    ...count(9).map((name) => `file:workspace:/w/${name}`),
  ]);
});

test("an address that a tab shows already leads to that tab, also with a place inside the page", () => {
  const one = openBrowser(EMPTY_TABS, "https://example.com/a");
  const moved = updateBrowserTab(one, "browser:1", { url: "https://example.com/a#part" });
  expect(openBrowser(moved, "example.com/a").browserTabs).toHaveLength(1);
  expect(openBrowser(moved, "example.com/a#other").browserTabs).toHaveLength(2);
  expect(openBrowser(openBrowser(EMPTY_TABS)).browserTabs).toHaveLength(2);
  const nine = count(9).reduce((tabs, name) => openBrowser(tabs, `https://example.com/${name}`), EMPTY_TABS);
  expect(nine.browserTabs.map(({ id }) => id)).toEqual(count(8).map((name) => `browser:${name + 1}`));
});

test("the fifth child goes in place of the oldest, the fifth subagent in place of the least used", () => {
  const children = ["1", "2", "1", "3", "4", "5"].reduce((tabs, id) => openWorkflowChild(tabs, child(id)), EMPTY_TABS);
  expect(children.workflowChildTabs.map(({ title }) => title)).toEqual(["1", "3", "4", "5"]);
  const agents = ["1", "2", "3", "4", "1", "5"].reduce((tabs, id) => openSubagent(tabs, subagent(id)), EMPTY_TABS);
  expect(agents.subagentTabs.map(({ title }) => title)).toEqual(["1", "3", "4", "5"]);
  expect(agents.activeTab).toBe("subagent:5");
});

const three = build(
  (now) => openTool(now, "diff"),
  (now) => openTool(now, "activity"),
  (now) => openTool(now, "files"),
);
test.each<[string, PanelTabs, string, string | null, string | null | undefined]>([
  ["the active one: its left neighbour", { ...three, activeTab: "activity" }, "activity", "diff", "diff"],
  ["the first: the new first", { ...three, activeTab: "diff" }, "diff", "activity", "activity"],
  ["another: the active one stays", { ...three, activeTab: "files" }, "diff", "files", "activity"],
  ["the only one: home", openTool(EMPTY_TABS, "diff"), "diff", null, null],
  ["the pinned one that nobody opened", three, "workflow", "files", undefined],
])("after closing %s", (_, tabs, id, active, next) => {
  const closed = closeTab(tabs, id);
  expect(closed?.next).toBe(next);
  expect((closed?.tabs ?? tabs).activeTab).toBe(active);
});

test("a session's tabs come back, with pages loaded anew and without workflow children", () => {
  const left = build(
    (now) => openChanges(now, { scope: "lastTurn" }),
    (now) => openBrowser(now, "https://example.com/"),
    (now) => openBrowser(now),
    (now) => openFilePreview(now, file("src/a.ts")),
    (now) => openFolder(now, { path: "/x", name: "x", sessionID: "ses_1" }),
    (now) => openWorkflowChild(now, child("att")),
    (now) => ({ ...now, activeTab: "file:workspace:/w/src/a.ts" }),
  );
  let requestID = -4;
  const restored = restoreTabs({ ...EMPTY_TABS, browserCount: 7 }, rememberedTabs(left), {
    directory: "/w",
    beginAttempt: () => ({ requestID: 12, directory: "/w", workspaceGeneration: 3 }),
    nextRequestID: () => --requestID,
  });
  expect(tabOrder(restored)).toEqual(["diff", "browser:1", "file:workspace:/w/src/a.ts", "directory:/x", "workflow"]);
  expect(restored.fileTabs[1]?.externalDirectory).toEqual({ rootPath: "/x", rootName: "x", sessionID: "ses_1" });
  expect(restored.activeTab).toBe("file:workspace:/w/src/a.ts");
  expect(restored.fileTabs[0]?.selection).toMatchObject({
    request: { requestID: -5, absolutePath: "/w/src/a.ts", relativePath: "src/a.ts" },
    workspaceGeneration: 3,
    invalidationRequestID: 12,
  });
  expect(restored.browserTabs[0]?.navigationRequest).toEqual({ id: 8, url: "https://example.com/" });
  expect(restored.review).toMatchObject({ scope: "uncommitted" });
});
