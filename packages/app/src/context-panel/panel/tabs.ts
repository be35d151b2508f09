import type { MessageKey } from "../../i18n/catalogue";
import type { OpenChangesRequest, SubagentTarget, WorkflowChildTarget } from "../../state/paneRequests";
import { activateSubagentTab, openSubagentTab, retitleSubagentTab, type SubagentTab } from "../../state/subagentTabs";
import type { SessionTabState } from "../../state/viewMemory";
import { pathCompareKey } from "../../util/paths";
import { normalizeBrowserAddress, showsAddress } from "../browser/address";
import type { MarkdownMode, PreviewSelection } from "../preview/records";
import type { PreviewAttempt, ReviewRequest } from "./requests";

/**
 * The tabs of the right-hand panel: which there are, in which order, and what follows when one is opened or closed.
 * Everything here takes tabs and gives tabs.
 */

export type PanelToolID = "files" | "todos" | "tasks" | "workflow" | "spec" | "diff" | "activity";

export interface PanelTool {
  readonly id: PanelToolID;
  readonly labelKey: MessageKey;
}

/** Tools with one tab each. Terminals, web pages and files get a tab for every one. */
const CONTEXT_PANEL_TOOLS: readonly PanelTool[] = [
  { id: "files", labelKey: "conversation.panel.files" },
  { id: "todos", labelKey: "conversation.panel.plan" },
  { id: "tasks", labelKey: "conversation.panel.tasks" },
  { id: "workflow", labelKey: "workflow.title" },
  { id: "spec", labelKey: "conversation.panel.spec" },
  { id: "diff", labelKey: "conversation.panel.changes" },
  { id: "activity", labelKey: "activity.tab" },
];

export function findPanelTool(id: string | null): PanelTool | undefined {
  return CONTEXT_PANEL_TOOLS.find((tool) => tool.id === id);
}

interface TabTitle {
  readonly id: string;
  readonly title: string;
  /** When set, its text is shown in place of the title. */
  readonly titleKey?: MessageKey | undefined;
}

interface ExternalFolder {
  readonly rootPath: string;
  readonly rootName: string;
  readonly sessionID?: string | undefined;
}

/** A file, an HTML text or a folder outside the workspace. */
export interface FileTab extends TabTitle {
  readonly selection?: PreviewSelection | undefined;
  readonly html?: string | undefined;
  readonly externalDirectory?: ExternalFolder | undefined;
  readonly markdownMode: MarkdownMode;
  readonly fileBrowserVisible?: boolean | undefined;
}

interface BrowserNavigation {
  readonly id: number;
  readonly url: string;
}

export interface BrowserTab extends TabTitle {
  readonly url: string;
  /** To be performed once; another id asks again. */
  readonly navigationRequest?: BrowserNavigation | undefined;
}

export interface TerminalTab extends TabTitle {
  readonly ptyID: string;
}

interface WorkflowChildTab extends TabTitle {
  readonly target: WorkflowChildTarget;
}

export interface PanelTabs {
  /** Nothing while the panel shows its home view. */
  readonly activeTab: string | null;
  readonly openedTools: readonly PanelToolID[];
  readonly fileTabs: readonly FileTab[];
  readonly browserTabs: readonly BrowserTab[];
  /** All terminals of the workspace; only those in `shownTerminalIDs` have a tab. */
  readonly terminals: readonly TerminalTab[];
  readonly shownTerminalIDs: readonly string[];
  readonly workflowChildTabs: readonly WorkflowChildTab[];
  readonly subagentTabs: readonly SubagentTab[];
  readonly review?: ReviewRequest | undefined;
  readonly lastReviewID: number;
  /** The largest number given to a browser tab; never falls. */
  readonly browserCount: number;
  /** Files beside the shown one, while no file tab is active. */
  readonly fileBrowserVisible: boolean;
}

const MAX_FILE_TABS = 10;
const MAX_BROWSER_TABS = 8;
const MAX_WORKFLOW_CHILD_TABS = 4;

export const EMPTY_TABS: PanelTabs = {
  activeTab: null,
  openedTools: [],
  fileTabs: [],
  browserTabs: [],
  terminals: [],
  shownTerminalIDs: [],
  workflowChildTabs: [],
  subagentTabs: [],
  lastReviewID: 0,
  browserCount: 0,
  fileBrowserVisible: false,
};

// Order

export function shownTerminals({ terminals, shownTerminalIDs }: PanelTabs): readonly TerminalTab[] {
  return shownTerminalIDs.flatMap((id) => terminals.find((terminal) => terminal.id === id) ?? []);
}

/** The order of the tabs, in the strip and for the keys. The workflows stand last, opened or not. */
export function tabOrder(tabs: PanelTabs): readonly string[] {
  const { openedTools } = tabs;
  const idsOf = (list: readonly { readonly id: string }[]) => list.map(({ id }) => id);
  return [
    ...openedTools.filter((id) => id !== "files" && id !== "workflow"),
    ...idsOf(tabs.browserTabs),
    ...openedTools.filter((id) => id === "files"),
    ...idsOf(shownTerminals(tabs)),
    ...idsOf(tabs.fileTabs),
    ...idsOf(tabs.workflowChildTabs),
    ...idsOf(tabs.subagentTabs),
    "workflow",
  ];
}

/** The tabs that can be closed. */
function closeOrder(tabs: PanelTabs): readonly string[] {
  const order = tabOrder(tabs);
  return tabs.openedTools.includes("workflow") ? order : order.slice(0, -1);
}

/** The left neighbour, else the new first one. `undefined`: there is no such tab. */
function nextTabAfterClose(order: readonly string[], id: string): string | null | undefined {
  const index = order.indexOf(id);
  if (index < 0) return undefined;
  const rest = order.filter((other) => other !== id);
  return rest[Math.max(0, index - 1)] ?? null;
}

// Opening

/** Puts a tab in the place of the one with the same id, else at the end; the oldest go when there are too many. */
function putTab<T extends TabTitle>(list: readonly T[], tab: T, limit: number): readonly T[] {
  if (list.some(({ id }) => id === tab.id)) return list.map((each) => (each.id === tab.id ? tab : each));
  return [...list, tab].slice(-limit);
}

export function activateTab(tabs: PanelTabs, activeTab: string | null): PanelTabs {
  const subagentTabs = tabs.subagentTabs.some(({ id }) => id === activeTab)
    ? activateSubagentTab(tabs.subagentTabs, activeTab ?? "")
    : tabs.subagentTabs;
  return { ...tabs, activeTab, subagentTabs };
}

export function openTool(tabs: PanelTabs, id: PanelToolID): PanelTabs {
  const openedTools = tabs.openedTools.includes(id) ? tabs.openedTools : [...tabs.openedTools, id];
  return { ...tabs, openedTools, activeTab: id };
}

export function openChanges(tabs: PanelTabs, request: OpenChangesRequest): PanelTabs {
  const lastReviewID = tabs.lastReviewID + 1;
  return openTool({ ...tabs, lastReviewID, review: { ...request, id: lastReviewID } }, "diff");
}

function openFileTab(tabs: PanelTabs, tab: FileTab): PanelTabs {
  return { ...tabs, fileTabs: putTab(tabs.fileTabs, tab, MAX_FILE_TABS), activeTab: tab.id };
}

export function openFilePreview(tabs: PanelTabs, selection: PreviewSelection): PanelTabs {
  const { absolutePath, relativePath } = selection.request;
  const id = `file:${selection.scope ?? "workspace"}:${pathCompareKey(absolutePath, absolutePath)}`;
  const title = relativePath.split(/[/\\]/).at(-1) || relativePath;
  const known = tabs.fileTabs.find((tab) => tab.id === id);
  const shown = known ?? { markdownMode: "preview" };
  return openFileTab(tabs, { fileBrowserVisible: false, ...shown, id, title, selection });
}

export function openHtml(tabs: PanelTabs, html: string, title: string): PanelTabs {
  return openFileTab(tabs, { id: `html:${title}`, title, html, markdownMode: "preview" });
}

export interface FolderRequest {
  readonly path: string;
  readonly name: string;
  readonly sessionID?: string | undefined;
}

export function openFolder(tabs: PanelTabs, { path, name, sessionID }: FolderRequest): PanelTabs {
  const title = name || "文件夹";
  return openFileTab(tabs, {
    id: `directory:${path}`,
    title,
    ...(!name && { titleKey: "conversation.panel.folder" }),
    externalDirectory: { rootPath: path, rootName: title, sessionID },
    markdownMode: "preview",
  });
}

/** The tab that shows the address already, else a new one. */
export function openBrowser(tabs: PanelTabs, address = ""): PanelTabs {
  const url = normalizeBrowserAddress(address);
  const number = tabs.browserCount + 1;
  const shown = tabs.browserTabs.find((tab) => showsAddress(tab.url, url));
  if (shown) {
    const asked = { ...shown, navigationRequest: { id: number, url } };
    const browserTabs = putTab(tabs.browserTabs, asked, MAX_BROWSER_TABS);
    return { ...tabs, browserTabs, browserCount: number, activeTab: shown.id };
  }
  const host = URL.parse(url)?.hostname;
  const title: Omit<TabTitle, "id"> =
    url === ""
      ? { title: "新标签页", titleKey: "conversation.panel.blankTab" }
      : host
        ? { title: host }
        : { title: "浏览器", titleKey: "conversation.panel.browser" };
  const tab: BrowserTab = {
    id: `browser:${number}`,
    ...title,
    url,
    ...(url !== "" && { navigationRequest: { id: number, url } }),
  };
  const browserTabs = putTab(tabs.browserTabs, tab, MAX_BROWSER_TABS);
  return { ...tabs, browserTabs, browserCount: number, activeTab: tab.id };
}

function browserNumber(id: string): number {
  const number = Number(/^browser:(\d+)$/.exec(id)?.[1] ?? 0);
  return Number.isSafeInteger(number) ? number : 0;
}

/** The tab that the agent drives. */
export function openAutomatedBrowser(tabs: PanelTabs, id: string): PanelTabs {
  if (!id.startsWith("browser:")) return tabs;
  const tab: BrowserTab = { id, title: "自动浏览", titleKey: "conversation.panel.autoBrowser", url: "" };
  const isOpen = tabs.browserTabs.some((each) => each.id === id);
  return {
    ...tabs,
    browserTabs: isOpen ? tabs.browserTabs : putTab(tabs.browserTabs, tab, MAX_BROWSER_TABS),
    browserCount: Math.max(tabs.browserCount, browserNumber(id)),
    activeTab: id,
  };
}

/** What the page in a browser tab tells. The same tabs when nothing changes. */
export function updateBrowserTab(
  tabs: PanelTabs,
  id: string,
  change: Partial<Pick<BrowserTab, "title" | "titleKey" | "url">>,
): PanelTabs {
  const tab = tabs.browserTabs.find((each) => each.id === id);
  const next = tab && { ...tab, ...change };
  const isSame = tab?.title === next?.title && tab?.titleKey === next?.titleKey && tab?.url === next?.url;
  if (!next || isSame) return tabs;
  return { ...tabs, browserTabs: tabs.browserTabs.map((each) => (each.id === id ? next : each)) };
}

export function activeFileTab({ fileTabs, activeTab }: PanelTabs): FileTab | undefined {
  return fileTabs.find(({ id }) => id === activeTab);
}

/** Whether other files are listed beside the shown one. */
export function isFileBrowserVisible(tabs: PanelTabs): boolean {
  const file = activeFileTab(tabs);
  return file?.selection ? file.fileBrowserVisible === true : tabs.fileBrowserVisible;
}

export function updateFileTab(
  tabs: PanelTabs,
  id: string | null,
  change: Partial<Pick<FileTab, "markdownMode" | "fileBrowserVisible">>,
): PanelTabs {
  return { ...tabs, fileTabs: tabs.fileTabs.map((tab) => (tab.id === id ? { ...tab, ...change } : tab)) };
}

/** How the engine names a terminal. */
export interface TerminalRecord {
  readonly id: string;
  readonly title?: string | undefined;
}

export function terminalTabOf({ id: ptyID, title = "" }: TerminalRecord): TerminalTab {
  const id = `terminal:${ptyID}`;
  const name = title.trim();
  return name ? { id, ptyID, title: name } : { id, ptyID, title: "终端", titleKey: "conversation.panel.terminal" };
}

/** Makes terminals known. The same tabs when all are. */
export function discoverTerminals(tabs: PanelTabs, records: readonly TerminalRecord[]): PanelTabs {
  const known = new Set(tabs.terminals.map(({ ptyID }) => ptyID));
  const found = records.filter(({ id }) => !known.has(id)).map(terminalTabOf);
  return found.length > 0 ? { ...tabs, terminals: [...tabs.terminals, ...found] } : tabs;
}

export function showTerminal(tabs: PanelTabs, record: TerminalRecord): PanelTabs {
  const { id } = terminalTabOf(record);
  const { shownTerminalIDs } = tabs;
  return {
    ...discoverTerminals(tabs, [record]),
    shownTerminalIDs: shownTerminalIDs.includes(id) ? shownTerminalIDs : [...shownTerminalIDs, id],
    activeTab: id,
  };
}

export function workflowChildTabID({ runID, nodeID, attemptID }: WorkflowChildTarget): string {
  return `workflow-child:${runID}:${nodeID}:${attemptID}`;
}

export function openWorkflowChild(tabs: PanelTabs, target: WorkflowChildTarget): PanelTabs {
  const id = workflowChildTabID(target);
  const others = tabs.workflowChildTabs.filter((tab) => tab.id !== id);
  const workflowChildTabs = [...others, { id, title: target.title, target }].slice(-MAX_WORKFLOW_CHILD_TABS);
  return { ...tabs, workflowChildTabs, activeTab: id };
}

export function openSubagent(tabs: PanelTabs, target: SubagentTarget): PanelTabs {
  const { tabs: subagentTabs } = openSubagentTab(tabs.subagentTabs, target);
  const opened = subagentTabs.reduce((latest, tab) => (tab.activation > latest.activation ? tab : latest));
  return { ...tabs, subagentTabs, activeTab: opened.id };
}

export function renameActiveSubagent(tabs: PanelTabs, title: string): PanelTabs {
  const subagentTabs = retitleSubagentTab(tabs.subagentTabs, tabs.activeTab ?? "", title);
  return subagentTabs === tabs.subagentTabs ? tabs : { ...tabs, subagentTabs };
}

// Closing

export interface ClosedTab {
  readonly tabs: PanelTabs;
  /** Nothing: no tab is left. */
  readonly next: string | null;
  readonly wasActive: boolean;
}

/** Nothing when there is no such tab. */
export function closeTab(tabs: PanelTabs, id: string): ClosedTab | undefined {
  const next = nextTabAfterClose(closeOrder(tabs), id);
  if (next === undefined) return undefined;
  const without = <T extends { readonly id: string }>(list: readonly T[]) => list.filter((tab) => tab.id !== id);
  const wasActive = tabs.activeTab === id;
  const { review: _review, ...rest } = tabs;
  const closed: PanelTabs = {
    ...(id === "diff" ? rest : tabs),
    openedTools: tabs.openedTools.filter((tool) => tool !== id),
    fileTabs: without(tabs.fileTabs),
    browserTabs: without(tabs.browserTabs),
    terminals: without(tabs.terminals),
    shownTerminalIDs: tabs.shownTerminalIDs.filter((terminal) => terminal !== id),
    workflowChildTabs: without(tabs.workflowChildTabs),
    subagentTabs: without(tabs.subagentTabs),
    activeTab: wasActive ? next : tabs.activeTab,
  };
  return { tabs: closed, next, wasActive };
}

// Remembering

/** What the page remembers of a session's tabs. Workflow children don't come back. */
export function rememberedTabs(tabs: PanelTabs): SessionTabState {
  const isChild = tabs.workflowChildTabs.some(({ id }) => id === tabs.activeTab);
  return {
    tab: isChild ? "workflow" : tabs.activeTab,
    openedTools: tabs.openedTools,
    fileTabs: tabs.fileTabs.map(({ id, title, titleKey, selection, ...tab }) => ({
      id,
      title,
      markdownMode: tab.markdownMode,
      ...(titleKey && { titleKey }),
      ...(selection && { selection: rememberedSelection(selection) }),
      ...(tab.html !== undefined && { html: tab.html }),
      ...(tab.externalDirectory && { externalDirectory: tab.externalDirectory }),
      ...(tab.fileBrowserVisible !== undefined && { fileBrowserVisible: tab.fileBrowserVisible }),
    })),
    browserTabs: tabs.browserTabs
      .filter(({ url }) => url !== "")
      .map(({ id, title, titleKey, url }) => ({ id, title, url, ...(titleKey && { titleKey }) })),
    subagentTabs: tabs.subagentTabs,
    terminalTabIDs: tabs.shownTerminalIDs,
    reviewOpen: tabs.review !== undefined,
  };
}

function rememberedSelection(selection: PreviewSelection) {
  const { request, workspaceGeneration: _generation, invalidationRequestID: _request, ...rest } = selection;
  const { absolutePath, relativePath } = request;
  return { ...rest, absolutePath, relativePath };
}

export interface RestoreContext {
  readonly directory: string;
  /** Begun only when there is something to restore. */
  readonly beginAttempt: () => PreviewAttempt;
  /** Numbers of the panel's own requests. */
  readonly nextRequestID: () => number;
}

/** The tabs of another session. Counters and known terminals go on. */
export function restoreTabs(current: PanelTabs, state: SessionTabState | null, context: RestoreContext): PanelTabs {
  const { terminals, lastReviewID, browserCount } = current;
  const empty: PanelTabs = { ...EMPTY_TABS, terminals, lastReviewID, browserCount };
  if (!state) return empty;
  const attempt = context.beginAttempt();
  let count = Math.max(browserCount, ...state.browserTabs.map(({ id }) => browserNumber(id)));
  const browserTabs = state.browserTabs.map((tab): BrowserTab => {
    count += 1;
    return { ...tab, navigationRequest: { id: count, url: tab.url } };
  });
  const restored: PanelTabs = {
    ...empty,
    openedTools: state.openedTools.flatMap((id) => findPanelTool(id)?.id ?? []),
    fileTabs: state.fileTabs.map(({ selection, pdfReading: _reading, ...tab }): FileTab => {
      const shown = { fileBrowserVisible: false, markdownMode: "preview" as const, ...tab };
      if (!selection) return shown;
      const { absolutePath, relativePath, ...rest } = selection;
      return {
        ...shown,
        selection: {
          ...rest,
          request: { requestID: context.nextRequestID(), absolutePath, relativePath },
          directory: selection.directory || context.directory,
          workspaceGeneration: attempt.workspaceGeneration,
          invalidationRequestID: attempt.requestID,
        },
      };
    }),
    browserTabs,
    browserCount: count,
    subagentTabs: state.subagentTabs,
    shownTerminalIDs: state.terminalTabIDs,
    ...(state.reviewOpen && { review: { scope: "uncommitted", id: lastReviewID + 1 } }),
    lastReviewID: state.reviewOpen ? lastReviewID + 1 : lastReviewID,
  };
  const isThere =
    state.tab !== null && (closeOrder(restored).includes(state.tab) || state.terminalTabIDs.includes(state.tab));
  return { ...restored, activeTab: isThere ? state.tab : null };
}

/** Whether the panel holds anything that the shell should keep open for it. */
export function hasAnyTab(tabs: PanelTabs): boolean {
  return (
    tabs.activeTab !== null ||
    [tabs.openedTools, tabs.fileTabs, tabs.browserTabs, tabs.workflowChildTabs, tabs.subagentTabs, tabs.terminals].some(
      (list) => list.length > 0,
    )
  );
}
