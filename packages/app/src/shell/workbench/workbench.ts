import type {
  PanelRequest,
  PreviewAttempt,
  RightPanelOccupancy,
  SubagentTabsRequest,
  WorkbenchLayoutMode,
  WorkbenchPane,
  WorkspacePreview,
} from "../../context-panel/panel/requests";
import {
  isSameRightPanelOwner,
  type OpenChangesRequest,
  type OpenDetailRequest,
  type OpenWorkflowDetail,
  type RightPanelOwner,
  type SubagentTarget,
} from "../../state/paneRequests";
import {
  forgetStartedConversation,
  getSessionPanelLayout,
  hasJustStarted,
  rememberSessionPanelLayout,
} from "../../state/viewMemory";
import { storedSessionKey } from "../../util/ids";
import { createStore, type Store, withFields } from "../../util/store";
import type { SessionNavigation } from "../navigation/sessionNavigation";
import type { ShellContext } from "../navigation/shellContext";
import { type PanelLayout, readPanelLayout, type WidthBounds, within, writePanelLayout } from "./panelLayout";

const SUBAGENT_WIDTH = 520;
const MAX_SUBAGENT_TARGETS = 4;
/** Several wait only while the panel's code is being loaded. */
const MAX_REQUESTS = 20;

/** What the workbench is asked to show. All of it belongs to one session and goes with it. */
interface WorkbenchRequests {
  /** The latest ones, in the order in which they came. */
  readonly requests: readonly PanelRequest[];
  readonly subagentRequest?: SubagentTabsRequest | undefined;
  readonly preview?: WorkspacePreview | undefined;
  readonly previewAttempt?: PreviewAttempt | undefined;
  readonly previewError?: string | undefined;
}

export interface WorkbenchState extends WorkbenchRequests {
  readonly rightOpen: boolean;
  /** The preview takes all the room beside the left column. */
  readonly previewExpanded: boolean;
  /** Whether the summary of the outputs is open. Nothing: the user hasn't chosen, so it is open where it fits. */
  readonly outputOpen?: boolean | undefined;
  /** There is room for the summary beside the conversation. */
  readonly outputFits: boolean;
  readonly layoutMode: WorkbenchLayoutMode;
  readonly subagentActive: boolean;
  readonly subagentWidth: number;
  readonly layout: PanelLayout;
  /** The workbench was needed once; from then on it only hides. */
  readonly isMounted: boolean;
  readonly occupancy?: RightPanelOccupancy | undefined;
  /**
   * The element that had the focus when a key opened the workbench. If it still has it, the focus goes to the chosen
   * tab.
   */
  readonly openedFrom?: Element | null | undefined;
}

const NO_REQUESTS = {
  requests: [],
  subagentRequest: undefined,
  preview: undefined,
  previewAttempt: undefined,
  previewError: undefined,
} satisfies WorkbenchRequests;

export interface Workbench {
  readonly state: Store<WorkbenchState>;
  patch(change: Partial<WorkbenchState>): void;
  start(): () => void;
  owner(): RightPanelOwner;
  openRight(): void;
  closeRight(): void;
  toggleRight(): void;
  /** Opens or closes the workbench for a key press: the focus moves into it, too. */
  toggleRightByKey(): void;
  toggleOutput(): void;
  openOutput(): void;
  closeOutput(): void;
  /** The summary of the outputs stands beside the conversation. */
  isOutputVisible(): boolean;
  openPane(pane: WorkbenchPane, review?: OpenChangesRequest): void;
  openDetail(target: OpenDetailRequest): void;
  openSubagent(target: SubagentTarget, isPending: boolean): void;
  openWorkflow(detail: OpenWorkflowDetail): void;
  openSpec(sessionID: string, changePath?: string): void;
  openBrowserUse(browserID: string): void;
  subagentHandled(requestID: number): void;
  setWidth(width: number, bounds: WidthBounds): void;
  setLayoutMode(mode: WorkbenchLayoutMode): void;
  /** The user has used the workbench: nothing opens there by itself any more. */
  reportUserInteraction(owner?: RightPanelOwner): void;
}

export function createWorkbench(context: ShellContext, navigation: SessionNavigation): Workbench {
  const { directory, storage } = context;
  const shell = context.state;
  const rememberedLayout = (sessionID: string | null) =>
    sessionID
      ? getSessionPanelLayout(directory, sessionID)
      : { rightOpen: false, previewExpanded: false, outputOpen: undefined };
  const state = createStore<WorkbenchState>({
    ...NO_REQUESTS,
    ...rememberedLayout(shell.getSnapshot().selectedSessionID),
    outputFits: false,
    layoutMode: "utility",
    subagentActive: false,
    subagentWidth: SUBAGENT_WIDTH,
    layout: readPanelLayout(storage),
    isMounted: false,
  });
  const patch = (change: Partial<WorkbenchState>) => state.update(withFields(change));
  let shownSession = shell.getSnapshot().selectedSessionID;
  let lastRequestID = 0;

  const owner = (): RightPanelOwner => {
    const { selectedSessionID, ownerEpoch } = shell.getSnapshot();
    return { directory, sessionID: selectedSessionID ?? "", epoch: ownerEpoch };
  };

  const reportUserInteraction = (by = owner()) => {
    if (!by.sessionID || !isSameRightPanelOwner(by, owner())) return;
    context.page.workflowAutoOpenLedger.set(storedSessionKey(by.directory, by.sessionID), "suppressed");
  };

  const openRight = () => {
    if (shell.getSnapshot().workspaceAvailable) patch({ rightOpen: true, isMounted: true });
  };

  const closeRight = () => {
    reportUserInteraction();
    patch({ previewExpanded: false, rightOpen: false });
  };

  const isOutputVisible = () => shownSession !== null && isOutputOpen(state.getSnapshot());

  const openOutput = () => patch({ outputOpen: true, rightOpen: false, previewExpanded: false });

  const newRequest = () => {
    lastRequestID += 1;
    return { id: lastRequestID, directory, sessionID: shell.getSnapshot().selectedSessionID ?? undefined };
  };
  /** The panel opens it as soon as it is there. */
  const ask = (request: PanelRequest) => {
    const requests = [...state.getSnapshot().requests, request].slice(-MAX_REQUESTS);
    patch({ requests, subagentActive: false, isMounted: true });
    openRight();
  };

  const followSession = () => {
    const { selectedSessionID } = shell.getSnapshot();
    if (selectedSessionID === shownSession) return;
    if (shownSession) {
      const { rightOpen, previewExpanded, outputOpen } = state.getSnapshot();
      rememberSessionPanelLayout(directory, shownSession, { rightOpen, previewExpanded, outputOpen });
    }
    const isStarted = shownSession === null && hasJustStarted(directory, selectedSessionID ?? "");
    shownSession = selectedSessionID;
    if (isStarted) return rememberLayout();
    const layout = rememberedLayout(selectedSessionID);
    patch({
      ...NO_REQUESTS,
      ...layout,
      subagentActive: false,
      isMounted: state.getSnapshot().isMounted || layout.rightOpen,
    });
  };

  const rememberLayout = () => {
    const { rightOpen, previewExpanded, outputOpen, layout } = state.getSnapshot();
    if (shownSession) rememberSessionPanelLayout(directory, shownSession, { rightOpen, previewExpanded, outputOpen });
    if (layout !== writtenLayout) writePanelLayout(layout, storage);
    writtenLayout = layout;
  };
  let writtenLayout: PanelLayout | undefined;

  return {
    state,
    patch,
    owner,
    start() {
      rememberLayout();
      followSession();
      const stops = [shell.subscribe(followSession), state.subscribe(rememberLayout)];
      return () => {
        for (const stop of stops) stop();
        forgetStartedConversation();
      };
    },
    openRight,
    closeRight,
    toggleRight: () => (state.getSnapshot().rightOpen ? closeRight() : openRight()),
    toggleRightByKey() {
      if (state.getSnapshot().rightOpen) return closeRight();
      patch({ openedFrom: document.activeElement });
      openRight();
    },
    toggleOutput() {
      if (!shownSession) return;
      if (isOutputVisible()) patch({ outputOpen: false });
      else openOutput();
    },
    openOutput,
    isOutputVisible,
    closeOutput: () => patch({ outputOpen: false }),
    openPane(pane, review) {
      const { view, selectedSessionID } = shell.getSnapshot();
      if (view !== "work" && (selectedSessionID || pane === "workflow")) navigation.setView("work");
      reportUserInteraction();
      ask({ ...newRequest(), kind: "pane", pane, review });
    },
    openDetail(target) {
      reportUserInteraction();
      ask({ ...newRequest(), kind: "detail", target });
    },
    openSubagent(target, isPending) {
      reportUserInteraction();
      const targets = [...(state.getSnapshot().subagentRequest?.targets ?? []), target].slice(-MAX_SUBAGENT_TARGETS);
      patch({ subagentRequest: { id: target.requestID, targets }, isMounted: true });
      // If the session isn't loaded yet, the workbench opens later, when it knows that the session can be shown.
      if (!isPending) openRight();
    },
    openWorkflow: ({ section = "steps", ...detail }) => ask({ ...newRequest(), kind: "workflow", ...detail, section }),
    openSpec: (sessionID, changePath) => ask({ ...newRequest(), kind: "spec", sessionID, changePath }),
    openBrowserUse(browserID) {
      reportUserInteraction();
      ask({ ...newRequest(), kind: "browserUse", browserID });
    },
    subagentHandled(requestID) {
      if (state.getSnapshot().subagentRequest?.id === requestID) patch({ subagentRequest: undefined });
    },
    setWidth(wanted, bounds) {
      const width = within(wanted, bounds);
      const { layoutMode, subagentActive, layout } = state.getSnapshot();
      if (layoutMode === "utility" && subagentActive) patch({ subagentWidth: width });
      else if (layoutMode === "utility") patch({ layout: { ...layout, utilityWidth: width } });
      else if (layoutMode === "browser") patch({ layout: { ...layout, browserWidth: width } });
      else patch({ layout: { ...layout, previewWidth: width } });
    },
    setLayoutMode(layoutMode) {
      const { previewExpanded } = state.getSnapshot();
      patch({ layoutMode, previewExpanded: previewExpanded && layoutMode === "preview" });
    },
    reportUserInteraction,
  };
}

/** The workbench stands in the summary's place. */
export function isOutputOpen({ outputOpen, outputFits, rightOpen }: WorkbenchState): boolean {
  return (outputOpen ?? outputFits) && !rightOpen;
}

/** The width on show, from what the user chose for the kind of content. */
export function workbenchWidth(state: WorkbenchState, available: number, bounds: WidthBounds): number {
  const { layoutMode, layout, subagentActive, subagentWidth, previewExpanded } = state;
  if (previewExpanded && layoutMode === "preview") return available;
  const { utilityWidth, browserWidth, previewWidth } = layout;
  const chosen = {
    utility: subagentActive ? subagentWidth : utilityWidth,
    browser: browserWidth,
    preview: previewWidth ?? browserWidth,
  }[layoutMode];
  return within(chosen ?? bounds.defaultWidth, bounds);
}
