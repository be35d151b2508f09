import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { refreshWorkspaceFileStatus } from "../../runtime/store/gitStatus";
import {
  focusRightPanelTab,
  focusSubagentDockTab,
  focusSubagentEntry,
  type OpenChangesRequest,
  type OpenDetailRequest,
  type WorkflowChildTarget,
} from "../../state/paneRequests";
import { clearOpenSubagentPanels } from "../../state/subagentTabs";
import {
  forgetSessionFileTab,
  getSessionTabState,
  hasJustStarted,
  rememberedTerminalTabs,
  rememberWorkbenchLayout,
} from "../../state/viewMemory";
import { resolveWorkspaceReference } from "../../thread/models/referenceResolver";
import { resolveSubagentTarget, sessionOfTarget } from "../../thread/models/tasks/subagents";
import { isByMouse, isTextField } from "../../ui/writers";
import { joinWorkspacePath, workspaceRelativePath } from "../../util/paths";
import { windowStorage } from "../../util/storage";
import { createStore, type Store } from "../../util/store";
import type { PreviewSelection } from "../preview/records";
import { newTerminals } from "../terminal/newTerminals";
import { createOpenedFocus } from "./openedFocus";
import type { PanelRequest, PreviewAttempt, SubagentTabsRequest, WorkbenchPane, WorkspacePreview } from "./requests";
import * as model from "./tabs";

/** Whose tabs are on show. */
export interface PanelPlace {
  readonly directory: string;
  /** Empty for a new conversation. */
  readonly sessionID: string;
}

export interface PanelState extends PanelPlace {
  /** Tells the tabs of different conversations apart, also where their ids are the same. */
  readonly owner: string;
  readonly tabs: model.PanelTabs;
  readonly isMenuOpen: boolean;
}

/** What the panel asks of the shell around it. */
interface PanelHost {
  readonly active: boolean;
  readonly workspacePreviewAttempt?: PreviewAttempt | undefined;
  readonly onBeginPreviewRequest: () => PreviewAttempt;
  readonly onRequestClose: () => void;
  readonly onSubagentRequestHandled: (requestID: number) => void;
  readonly onSubagentRequestResolved: (requestID: number) => void;
}

interface ChildPreviewRequest {
  readonly directory: string;
  readonly rawTarget: string;
  readonly trustedArtifactPaths?: readonly string[] | undefined;
  readonly contextPaths?: readonly string[] | undefined;
}

export interface PanelController {
  readonly state: Store<PanelState>;
  /** Shows the tabs of a session as they were left. */
  show(place: PanelPlace): void;
  dispose(): void;

  update(change: (tabs: model.PanelTabs) => model.PanelTabs): void;
  activate(id: string | null): void;
  openTool(id: model.PanelToolID): void;
  openChanges(request: OpenChangesRequest): void;
  openBrowser(address?: string): void;
  createTerminal(): Promise<void>;
  openFilePreview(selection: PreviewSelection): void;
  /** A file of the workspace by its path there. */
  openWorkspaceFile(path: string): void;
  openWorkflowChild(target: WorkflowChildTarget): void;
  close(id: string): void;
  setMenuOpen(isOpen: boolean): void;
  discoverTerminals(): void;

  /** Opens what was asked for since the last time. */
  apply(requests: readonly PanelRequest[]): void;
  applySubagentRequest(request: SubagentTabsRequest): void;
  applyWorkspacePreview(preview: WorkspacePreview): void;

  /** What the user has opened takes the focus as soon as it is drawn: call this whenever something may be there. */
  focusOpened(): void;
  /** The child conversation that may open files now, if there is one. */
  setPreviewOwner(owner: string | undefined): void;
  previewFromChild(request: ChildPreviewRequest): Promise<void>;
  /** Drops the answers to earlier calls of `previewFromChild`. */
  dropChildPreviews(): void;
}

export interface PanelParts {
  readonly runtime: EngineRuntime;
  /** The panel's latest props. */
  readonly host: () => PanelHost;
}

/** Kept beyond the panel, which goes while the home view is on show: the shell still has its requests afterwards. */
const applied = new WeakSet<PanelRequest | WorkspacePreview>();
/** Marks the terminals that this window has made: closing one also ends it in other windows. */
const OWN_TERMINAL_PREFIX = "ostrel.terminal:";

export function createPanelController({ runtime, host }: PanelParts): PanelController {
  const { api, store } = runtime;
  const state = createStore<PanelState>({
    directory: "",
    sessionID: "",
    owner: "",
    tabs: model.EMPTY_TABS,
    isMenuOpen: false,
  });
  let lastSubagentRequest = 0;
  let lastRequestID = 0;
  let isShown = false;
  let isCreatingTerminal = false;
  /** Terminals that were closed here. The engine still lists them for a moment. */
  const closedTerminals = new Set<string>();
  let childPreviews = 0;
  let previewOwner: string | undefined;
  const openedFocus = createOpenedFocus(() => document.querySelector<HTMLElement>('[data-testid="context-panel"]'));

  const tabs = () => state.getSnapshot().tabs;
  const instance = () => store.get().instances[state.getSnapshot().directory];
  const liveTerminals = () =>
    instance()?.ptys.filter(({ id, status }) => status !== "exited" && !closedTerminals.has(id)) ?? [];
  /** Negative numbers, which never equal the shell's. */
  const nextRequestID = () => {
    lastRequestID -= 1;
    return lastRequestID;
  };
  const isShownPlace = (place: {
    readonly directory?: string | undefined;
    readonly sessionID?: string | undefined;
  }) => {
    const { directory, sessionID } = state.getSnapshot();
    return place.directory === directory && (place.sessionID ?? "") === sessionID;
  };

  const remember = () => {
    const { directory, sessionID, tabs: shown } = state.getSnapshot();
    if (isShown) rememberWorkbenchLayout(directory, sessionID, model.rememberedTabs(shown));
  };
  const update: PanelController["update"] = (change) => {
    const before = state.getSnapshot();
    const next = change(before.tabs);
    if (next === before.tabs) return;
    if (next.activeTab !== before.tabs.activeTab) childPreviews += 1;
    state.set({ ...before, tabs: next });
    remember();
    const isReviewAsked = before.tabs.activeTab !== "diff" || next.review !== before.tabs.review;
    if (next.activeTab === "diff" && isReviewAsked) refreshChanges();
  };
  /** Opening anything closes the menu of the "+" button. */
  const open: PanelController["update"] = (change) => {
    setMenuOpen(false);
    update(change);
  };
  const setMenuOpen = (isMenuOpen: boolean) =>
    state.update((current) => (current.isMenuOpen === isMenuOpen ? current : { ...current, isMenuOpen }));
  const refreshChanges = () => {
    const { directory } = state.getSnapshot();
    void refreshWorkspaceFileStatus(runtime, directory);
  };

  const focusWhenDrawn = (tab: string, focus: () => boolean) => {
    openedFocus.begin();
    openedFocus.aim(() => tabs().activeTab === tab && focus());
  };
  /** Moves the focus to a tab, unless the user is writing in a field. */
  const leadToTab = (tab: string, focus: () => boolean) => {
    if (!isTextField(document.activeElement)) focusWhenDrawn(tab, focus);
  };
  const showTerminal = (record: model.TerminalRecord) => {
    update((now) => model.showTerminal(now, record));
    const { activeTab } = tabs();
    openedFocus.aim(() => tabs().activeTab === activeTab && focusTerminal(record.id));
  };

  const openFilePreview = (selection: PreviewSelection) => update((now) => model.openFilePreview(now, selection));
  /** Opens the file for this attempt: a newer one cancels it. */
  const previewUnder = (
    selection: Omit<PreviewSelection, "directory" | "workspaceGeneration" | "invalidationRequestID">,
    { directory, workspaceGeneration, requestID }: PreviewAttempt,
    workspace = directory,
  ) => openFilePreview({ ...selection, directory: workspace, workspaceGeneration, invalidationRequestID: requestID });

  const createTerminal = async () => {
    setMenuOpen(false);
    if (isCreatingTerminal) return;
    isCreatingTerminal = true;
    openedFocus.begin();
    const place = state.getSnapshot();
    try {
      const { id } = await api.createPty(place.directory);
      newTerminals.add(id);
      windowStorage.write(OWN_TERMINAL_PREFIX + id, "own");
      if (state.getSnapshot().owner !== place.owner) return;
      if (tabs().activeTab === place.tabs.activeTab) showTerminal({ id });
      // Something else was opened meanwhile, and stays on show.
      else update((now) => ({ ...model.showTerminal(now, { id }), activeTab: now.activeTab }));
    } catch {
      // No terminal came to be: the panel stays as it was.
      if (tabs().activeTab === place.tabs.activeTab) openedFocus.end();
    } finally {
      isCreatingTerminal = false;
    }
  };

  const openTerminalPane = () => {
    const hasExited = (ptyID: string) => instance()?.ptys.some(({ id, status }) => id === ptyID && status === "exited");
    const shown = model.shownTerminals(tabs()).find(({ ptyID }) => !hasExited(ptyID));
    const live = shown ? { id: shown.ptyID } : liveTerminals()[0];
    if (!live) return void createTerminal();
    openedFocus.begin();
    if (!shown) {
      // Those of this window that no session shows come along: nothing else leads back to what runs in them.
      const elsewhere = rememberedTerminalTabs(state.getSnapshot().directory);
      const forgotten = liveTerminals().filter(
        (record) =>
          windowStorage.read(OWN_TERMINAL_PREFIX + record.id) && !elsewhere.has(model.terminalTabOf(record).id),
      );
      update((now) => [live, ...forgotten].reduce(model.showTerminal, now));
    }
    showTerminal(live);
  };

  /** A tab without a page gives the focus to its address field. */
  const openBrowser = (change: (now: model.PanelTabs) => model.PanelTabs) => {
    open(change);
    const { activeTab, browserTabs } = tabs();
    const shown = browserTabs.find(({ id }) => id === activeTab);
    if (shown?.url === "") focusWhenDrawn(shown.id, focusAddress);
  };

  const openPane = (pane: WorkbenchPane, review?: OpenChangesRequest) => {
    if (pane === "diff") return open((now) => model.openChanges(now, review ?? { scope: "uncommitted" }));
    if (pane === "terminal") return openTerminalPane();
    if (pane === "browser") {
      const [first] = tabs().browserTabs;
      return openBrowser((now) => (first ? model.activateTab(now, first.id) : model.openBrowser(now)));
    }
    open((now) => model.openTool(now, pane));
  };

  const openDetail = (target: OpenDetailRequest) => {
    if (target.kind === "url") {
      const url = target.url.trim();
      if (url !== "") open((now) => model.openBrowser(now, url));
    } else if (target.kind === "html") {
      open((now) => model.openHtml(now, target.html, target.title));
    } else if (target.kind === "directory") {
      const { absolutePath: path, name, sessionID } = target;
      open((now) => model.openFolder(now, { path, name, sessionID }));
    } else openFile(target);
  };
  const openFile = (target: Extract<OpenDetailRequest, { kind: "file" }>) => {
    const { scope, absolutePath, name, mime, sessionID, attachmentSource } = target;
    const attempt = host().onBeginPreviewRequest();
    if (scope === "workspace") {
      const relativePath = workspaceRelativePath(attempt.directory, absolutePath);
      if (relativePath === undefined) return;
      const request = { requestID: nextRequestID(), absolutePath, relativePath };
      previewUnder({ request, source: "files", scope }, attempt);
      return;
    }
    const request = { requestID: nextRequestID(), absolutePath, relativePath: name };
    const origin = {
      ...(mime !== undefined && { mime }),
      ...(sessionID !== undefined && { sessionID }),
      ...(attachmentSource && { attachmentSource }),
    };
    previewUnder({ request, source: "attachment", scope, ...origin }, attempt);
  };

  const isKnownWorkflowChild = (target: WorkflowChildTarget) => {
    const { directory, parentSessionID: sessionID } = target;
    if (!isShownPlace({ directory, sessionID })) return false;
    const { runs } = runtime.workflows.getSessionSnapshot(directory, sessionID);
    const run = runs.find(({ id }) => id === target.runID);
    const attempt = run?.nodes
      .find(({ id }) => id === target.nodeID)
      ?.attempts.find(({ id }) => id === target.attemptID);
    return attempt?.childSessionID === target.childSessionID && attempt.number === target.attemptNumber;
  };
  const openWorkflowChild = (target: WorkflowChildTarget) => {
    if (!isKnownWorkflowChild(target)) return;
    const tab = model.workflowChildTabID(target);
    leadToTab(tab, () => focusRightPanelTab(tab));
    update((now) => model.openWorkflowChild(now, target));
  };

  const openRequested = (request: PanelRequest) => {
    if (request.kind === "pane") openPane(request.pane, request.review);
    else if (request.kind === "detail") openDetail(request.target);
    else if (request.kind === "browserUse") open((now) => model.openAutomatedBrowser(now, request.browserID));
    else if (request.kind === "workflow" && request.child) openWorkflowChild(request.child);
    else open((now) => model.openTool(now, request.kind));
  };

  const dropChildPreviews = () => {
    childPreviews += 1;
  };

  /** What is typed next is a command. */
  const leadIntoTerminal = (id: string | null) => {
    const terminal = model.shownTerminals(tabs()).find((tab) => tab.id === id);
    if (!terminal) return;
    focusWhenDrawn(terminal.id, () => focusTerminal(terminal.ptyID));
    openedFocus.settle(); // it may have been on show already
  };

  const close = (id: string) => {
    const closed = model.closeTab(tabs(), id);
    if (!closed) return;
    const { directory, sessionID, tabs: before } = state.getSnapshot();
    const terminal = before.terminals.find((tab) => tab.id === id);
    const subagent = before.subagentTabs.find((tab) => tab.id === id);
    const isChild = subagent !== undefined || before.workflowChildTabs.some((tab) => tab.id === id);
    if (isChild) dropChildPreviews();
    const isByKey = document.activeElement?.getAttribute("data-right-tab-id") === id;
    const isInTerminal = document.activeElement?.closest('[data-testid="terminal-panel"]') && closed.wasActive;
    // Who types in a terminal goes on in another one, also if other tabs stand to the left.
    const others = isInTerminal ? model.shownTerminals(closed.tabs) : [];
    const nextTerminal = others.find((tab) => tab.id === closed.next) ?? others[0];
    update(() => (nextTerminal ? model.activateTab(closed.tabs, nextTerminal.id) : closed.tabs));
    if (before.fileTabs.some((tab) => tab.id === id)) forgetSessionFileTab(directory, sessionID, id);
    if (terminal) {
      closedTerminals.add(terminal.ptyID);
      // The tab is gone, whatever the engine says; what runs on can be opened again.
      api.deletePty(directory, terminal.ptyID).catch(() => closedTerminals.delete(terminal.ptyID));
    }
    if ((isChild && closed.wasActive) || isByKey) moveFocusAfterClose(closed.next, subagent?.target.partID);
    if (nextTerminal) leadIntoTerminal(nextTerminal.id);
    if (closed.next === null) host().onRequestClose();
  };

  return {
    state,
    show(place) {
      if (isShown && isShownPlace(place)) return;
      remember();
      const before = state.getSnapshot();
      const { directory, sessionID } = place;
      if (isShown && isShownPlace({ directory }) && hasJustStarted(directory, sessionID)) {
        state.set({ ...before, sessionID });
        remember();
        return;
      }
      const isOtherWorkspace = before.directory !== directory;
      isShown = true;
      lastSubagentRequest = 0;
      openedFocus.end();
      dropChildPreviews();
      clearOpenSubagentPanels();
      const remembered = getSessionTabState(directory, sessionID);
      const kept = isOtherWorkspace ? { ...before.tabs, terminals: [] } : before.tabs;
      const restored = model.restoreTabs(kept, remembered, {
        directory,
        beginAttempt: host().onBeginPreviewRequest,
        nextRequestID,
      });
      state.set({ ...place, owner: `${directory}:${sessionID}`, tabs: restored, isMenuOpen: false });
      if (restored.activeTab === "diff") refreshChanges();
    },
    dispose() {
      remember();
      openedFocus.end();
      dropChildPreviews();
      clearOpenSubagentPanels();
    },

    update,
    activate(id) {
      update((now) => model.activateTab(now, id));
      // With the arrows one goes on from tab to tab.
      if (isByMouse()) leadIntoTerminal(id);
    },
    openTool: (id) => open((now) => model.openTool(now, id)),
    openChanges: (request) => open((now) => model.openChanges(now, request)),
    openBrowser: (address) => openBrowser((now) => model.openBrowser(now, address)),
    createTerminal,
    openFilePreview,
    openWorkspaceFile(path) {
      const attempt = host().onBeginPreviewRequest();
      const relativePath = workspaceRelativePath(attempt.directory, path);
      if (relativePath === undefined) return;
      const absolutePath = joinWorkspacePath(attempt.directory, relativePath);
      const request = { requestID: nextRequestID(), absolutePath, relativePath };
      previewUnder({ request, source: "files", scope: "workspace" }, attempt);
    },
    openWorkflowChild,
    close,
    setMenuOpen,
    discoverTerminals() {
      update((now) => model.discoverTerminals(now, liveTerminals()));
    },

    apply(requests) {
      for (const request of requests) {
        if (applied.has(request)) continue;
        applied.add(request);
        if (isShownPlace(request)) openRequested(request);
      }
    },
    applySubagentRequest({ id, targets }) {
      const { directory, sessionID } = state.getSnapshot();
      const fresh = targets.filter(({ requestID }) => requestID > lastSubagentRequest);
      if (fresh.length === 0) return;
      const held = instance();
      const resolutions = fresh.map((target) => {
        const parentSessionID = sessionOfTarget(held?.parts, target, sessionID);
        const resolution = resolveSubagentTarget({
          directory,
          hydrated: held?.hydrated[parentSessionID] === true,
          messages: held?.messages[parentSessionID],
          partsByMessageID: held?.parts,
          target,
        });
        return { target, resolution };
      });
      // The conversation is still being read: this is called again when it is there.
      if (resolutions.some(({ resolution }) => resolution.kind === "pending")) return;
      lastSubagentRequest = id;
      const resolved = resolutions.filter(({ resolution }) => resolution.kind === "resolved");
      for (const { target, resolution } of resolved) {
        if (resolution.kind !== "resolved") continue;
        open((now) => model.openSubagent(now, { ...target, ...resolution.target }));
        const { activeTab } = tabs();
        if (activeTab !== null) leadToTab(activeTab, () => focusSubagentDockTab(target.partID));
      }
      if (resolved.length > 0) host().onSubagentRequestResolved(id);
      host().onSubagentRequestHandled(id);
    },
    applyWorkspacePreview(preview) {
      const { request, attempt, sessionID } = preview;
      const latest = host().workspacePreviewAttempt;
      const isCurrent =
        isShownPlace({ directory: attempt.directory, sessionID }) &&
        request.requestID === attempt.requestID &&
        latest?.requestID === attempt.requestID &&
        latest.workspaceGeneration === attempt.workspaceGeneration &&
        latest.directory === attempt.directory;
      if (!isCurrent || applied.has(preview)) return;
      applied.add(preview);
      previewUnder({ request, source: "assistant", scope: "workspace" }, attempt);
    },

    focusOpened: openedFocus.settle,
    setPreviewOwner(owner) {
      dropChildPreviews();
      previewOwner = owner;
    },
    dropChildPreviews,
    async previewFromChild({ directory, rawTarget, trustedArtifactPaths = [], contextPaths = [] }) {
      dropChildPreviews();
      const { activeTab, subagentTabs, workflowChildTabs } = tabs();
      const isChildActive = [...subagentTabs, ...workflowChildTabs].some(({ id }) => id === activeTab);
      if (!host().active || !isChildActive || previewOwner === undefined) return;
      const requestID = childPreviews;
      const isCurrent = () => childPreviews === requestID && host().active;
      try {
        const { request } = await resolveWorkspaceReference({
          requestID,
          directory,
          rawTarget,
          trustedArtifactPaths,
          contextPaths,
          isCurrent,
          listFiles: (folder, path) => api.listFiles(folder, path),
          findFiles: (folder, name, limit) => api.findFiles(folder, name, limit),
        }).then((resolution) => (resolution.ok ? resolution : { request: undefined }));
        if (!request || !isCurrent()) return;
        const attempt = host().onBeginPreviewRequest();
        const own = { ...request, requestID: attempt.requestID };
        previewUnder({ request: own, source: "assistant", scope: "workspace" }, attempt, directory);
      } catch {
        // The file can't be found, so nothing opens.
      }
    },
  };
}

export const LAUNCHER_ATTRIBUTE = "data-right-panel-launcher";

const focusTerminal = (ptyID: string) =>
  focusField(`[data-testid="terminal-panel"][data-pty-id="${CSS.escape(ptyID)}"] textarea`);

const focusAddress = () => focusField('[data-shown="true"] [data-testid="browser-pane"] input');

function focusField(selector: string): boolean {
  const input = document.querySelector<HTMLElement>(selector);
  input?.focus({ preventScroll: true });
  // A field behind another tab can't take the focus.
  return input !== null && input === document.activeElement;
}

/** Moves the focus to the next tab, or back to where the closed one was opened. */
function moveFocusAfterClose(next: string | null, subagentPartID: string | undefined): void {
  requestAnimationFrame(() => {
    if (isTextField(document.activeElement)) return;
    if (next !== null && focusRightPanelTab(next)) return;
    if (next === null && subagentPartID === undefined) return;
    if (next === null && subagentPartID !== undefined && focusSubagentEntry(subagentPartID)) return;
    document.querySelector<HTMLElement>(`[${LAUNCHER_ATTRIBUTE}]`)?.focus();
  });
}
