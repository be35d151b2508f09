import { beforeEach, expect, it } from "vitest";
import {
  clampPdfViewport,
  closeWorkspaceViewState,
  createPdfReadingMemory,
  forgetSessionFileTab,
  forgetSessionViewState,
  getSessionPanelLayout,
  getSessionTabState,
  lastWorkspaceSession,
  type RememberedFileTab,
  rememberSessionPanelLayout,
  rememberWorkbenchLayout,
  rememberWorkspaceSession,
  type SessionTabState,
  unmarkWorkspaceClosed,
} from "./viewMemory";

const W = "/work";
const S = "ses_1";
const reader = { directory: W, sessionID: S, tabID: "file:a", file: "/work/a.pdf", version: "1" };

function fileTab(id: string, selection: Partial<NonNullable<RememberedFileTab["selection"]>> = {}): RememberedFileTab {
  const file = { absolutePath: "/work/a.pdf", relativePath: "a.pdf", directory: W, source: "files" as const };
  return { id, title: id, selection: { ...file, ...selection } };
}

function tabs(fileTabs: RememberedFileTab[], tab: string | null = null): SessionTabState {
  return { tab, openedTools: [], fileTabs, browserTabs: [], subagentTabs: [], terminalTabIDs: [], reviewOpen: false };
}

beforeEach(() => {
  closeWorkspaceViewState(W);
  unmarkWorkspaceClosed(W);
});

it("remembers nothing of a closed workspace until it is opened again", () => {
  const layout = { rightOpen: true, previewExpanded: true, outputOpen: false };
  const remember = () => {
    rememberWorkspaceSession(W, S);
    rememberSessionPanelLayout(W, S, layout);
    rememberWorkbenchLayout(W, S, tabs([fileTab("file:a")]));
  };
  const recall = () => [
    lastWorkspaceSession(W),
    getSessionPanelLayout(W, S).rightOpen,
    getSessionTabState(W, S) !== null,
  ];
  remember();
  rememberWorkspaceSession(`${W}2`, "other");
  expect(recall()).toEqual([S, true, true]);
  const reading = createPdfReadingMemory(reader);
  closeWorkspaceViewState(W);
  remember();
  expect(recall()).toEqual([undefined, false, false]);
  expect(reading.save({ page: 1, offsetX: 0, offsetY: 0 }, 3)).toBe(false);
  expect(lastWorkspaceSession(`${W}2`)).toBe("other");
  unmarkWorkspaceClosed(W);
  remember();
  expect(recall()).toEqual([S, true, true]);
});

it("forgets a deleted session, but not which other one was shown last", () => {
  rememberWorkspaceSession(W, "ses_2");
  rememberWorkbenchLayout(W, S, tabs([]));
  forgetSessionViewState(W, S);
  expect([getSessionTabState(W, S), lastWorkspaceSession(W)]).toEqual([null, "ses_2"]);
  forgetSessionViewState(W, "ses_2");
  expect(lastWorkspaceSession(W)).toBeUndefined();
});

it("keeps attachments only in their own session", () => {
  const attachmentSource = { messageID: "msg_1", partID: "prt_1" };
  const own = fileTab("own", { scope: "external", sessionID: S, attachmentSource });
  const foreign = fileTab("foreign", { scope: "external", sessionID: "ses_2", attachmentSource });
  rememberWorkbenchLayout(W, S, tabs([own, foreign, fileTab("plain")], "foreign"));
  const state = getSessionTabState(W, S);
  expect([state?.tab, state?.fileTabs.map((tab) => tab.id)]).toEqual([null, ["own", "plain"]]);
  forgetSessionFileTab(W, S, "own");
  expect(getSessionTabState(W, S)?.fileTabs.map((tab) => tab.id)).toEqual(["plain"]);
});

it("finds the reading position again, unless the file has changed or another viewer took over", () => {
  rememberWorkbenchLayout(W, S, tabs([fileTab("file:a")]));
  const first = createPdfReadingMemory(reader);
  expect(first.save({ page: 12, offsetX: 3, offsetY: 40, zoom: 1.5 }, 10)).toBe(true);
  rememberWorkbenchLayout(W, S, tabs([fileTab("file:a")]));
  const second = createPdfReadingMemory(reader);
  expect(second.read()).toEqual({ page: 10, offsetX: 3, offsetY: 0, zoom: 1.5 });
  expect([first.read(), first.save({ page: 1, offsetX: 0, offsetY: 0 }, 10)]).toEqual([null, false]);
  first.release();
  expect(second.isCurrent()).toBe(true);
  expect(createPdfReadingMemory({ ...reader, version: "2" }).read()).toBeNull();
  rememberWorkbenchLayout(W, S, tabs([fileTab("file:a", { absolutePath: "/work/b.pdf" })]));
  expect(getSessionTabState(W, S)?.fileTabs[0]?.pdfReading).toBeUndefined();
});

it.each([
  [{ page: 2.7, offsetX: -1, offsetY: Number.NaN, zoom: 0 }, 3, { page: 2, offsetX: 0, offsetY: 0 }],
  [{ page: 0, offsetX: 1, offsetY: 2 }, 3, { page: 1, offsetX: 1, offsetY: 2 }],
  [{ page: Number.NaN, offsetX: 0, offsetY: 0 }, 3, null],
  [{ page: 1, offsetX: 0, offsetY: 0 }, 0, null],
])("clamps %j in %i pages", (viewport, pages, expected) => {
  expect(clampPdfViewport(viewport, pages)).toEqual(expected);
});
