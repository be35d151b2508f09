import type {
  BrowserUseRequest,
  DetailRequest,
  PaneRequest,
  PreviewAttempt,
  RightPanelOccupancy,
  SpecRequest,
  SubagentTabsRequest,
  WorkbenchLayoutMode,
  WorkbenchPane,
  WorkflowRequest,
  WorkspacePreview,
} from "../../context-panel/panel/requests";
import {
  isSameRightPanelOwner,
  nextOpenWorkflowRequestId,
  type OpenChangesRequest,
  type OpenDetailRequest,
  type OpenWorkflowDetail,
  type RightPanelOwner,
  type SubagentTarget,
} from "../../state/paneRequests";
import { getSessionPanelLayout, hasJustStarted, rememberSessionPanelLayout } from "../../state/viewMemory";
import { storedSessionKey } from "../../util/ids";
import { createStore, type Store } from "../../util/store";
import type { SessionNavigation } from "../navigation/sessionNavigation";
import type { ShellContext } from "../navigation/shellContext";
import { createEventReplay, type EventReplay } from "./eventReplay";
import { type PanelLayout, readPanelLayout, type WidthBounds, within, writePanelLayout } from "./panelLayout";

const SUBAGENT_WIDTH = 520;
const MAX_SUBAGENT_TARGETS = 4;

/** What the workbench is asked to show. All of it belongs to one session and goes with it. */
interface WorkbenchRequests {
  readonly paneRequest?: PaneRequest | undefined;
  readonly detailRequest?: DetailRequest | undefined;
  readonly subagentRequest?: SubagentTabsRequest | undefined;
  readonly workflowRequest?: WorkflowRequest | undefined;
  readonly specRequest?: SpecRequest | undefined;
  readonly browserUseRequest?: BrowserUseRequest | undefined;
  readonly preview?: WorkspacePreview | undefined;
  readonly previewAttempt?: PreviewAttempt | undefined;
  readonly previewError?: string | undefined;
}

export interface WorkbenchState extends WorkbenchRequests {
  readonly rightOpen: boolean;
  /** The preview takes all the room beside the left column. */
  readonly previewExpanded: boolean;
  /** The summary of the outputs. Nothing: it is open where it fits. */
  readonly outputOpen?: boolean | undefined;
  /** There is room for it beside the conversation. */
  readonly outputFits: boolean;
  readonly layoutMode: WorkbenchLayoutMode;
  readonly subagentActive: boolean;
  readonly subagentWidth: number;
  readonly layout: PanelLayout;
  /** The workbench was needed once; from then on it only hides. */
  readonly isMounted: boolean;
  readonly occupancy?: RightPanelOccupancy | undefined;
}

const NO_REQUESTS = {
  paneRequest: undefined,
  detailRequest: undefined,
  subagentRequest: undefined,
  workflowRequest: undefined,
  specRequest: undefined,
  browserUseRequest: undefined,
  preview: undefined,
  previewAttempt: undefined,
  previewError: undefined,
} satisfies WorkbenchRequests;

export interface Workbench {
  readonly state: Store<WorkbenchState>;
  readonly replay: EventReplay;
  patch(change: Partial<WorkbenchState>): void;
  start(): () => void;
  owner(): RightPanelOwner;
  openRight(): void;
  closeRight(): void;
  toggleRight(): void;
  toggleOutput(): void;
  openOutput(): void;
  closeOutput(): void;
  /** The summary of the outputs stands beside the conversation. */
  isOutputVisible(): boolean;
  openPane(pane: WorkbenchPane, review?: OpenChangesRequest): void;
  openDetail(target: OpenDetailRequest): void;
  openSubagent(target: SubagentTarget, isPending: boolean): void;
  openWorkflow(detail: OpenWorkflowDetail): void;
  openSpec(directory: string, sessionID: string, changePath?: string): void;
  openBrowserUse(browserID: string, sessionID: string): void;
  subagentHandled(requestID: number): void;
  setWidth(width: number, bounds: WidthBounds): void;
  setLayoutMode(mode: WorkbenchLayoutMode): void;
  /** The user has taken the workbench in hand: nothing opens there by itself any more. */
  reportUserInteraction(owner?: RightPanelOwner): void;
}

export interface WorkbenchParts {
  /** Loads the code of the workbench ahead of its use. */
  readonly preload?: (() => void) | undefined;
  readonly page?: EventTarget;
}

export function createWorkbench(
  context: ShellContext,
  navigation: SessionNavigation,
  { preload = () => {}, page = window }: WorkbenchParts = {},
): Workbench {
  const { directory, storage } = context;
  const shell = context.state;
  const rememberedLayout = (sessionID: string | null) =>
    sessionID
      ? getSessionPanelLayout(directory, sessionID)
      : { rightOpen: false, previewExpanded: false, outputOpen: undefined };
  const state = createStore<WorkbenchState>({
    ...rememberedLayout(shell.getSnapshot().selectedSessionID),
    outputFits: false,
    layoutMode: "utility",
    subagentActive: false,
    subagentWidth: SUBAGENT_WIDTH,
    layout: readPanelLayout(storage),
    isMounted: false,
  });
  const patch = (change: Partial<WorkbenchState>) => state.update((current) => ({ ...current, ...change }));
  const replay = createEventReplay(page, preload);
  let shownSession = shell.getSnapshot().selectedSessionID;
  let requests = 0;
  const nextId = () => ++requests;

  const owner = (): RightPanelOwner => {
    const { selectedSessionID, ownerEpoch } = shell.getSnapshot();
    return { directory, sessionID: selectedSessionID ?? "", epoch: ownerEpoch };
  };

  const reportUserInteraction = (by = owner()) => {
    if (!by.sessionID || !isSameRightPanelOwner(by, owner())) return;
    context.page.workflowAutoOpenLedger.set(storedSessionKey(by.directory, by.sessionID), "suppressed");
  };

  const openRight = () => {
    if (shell.getSnapshot().workspaceAvailable && !replay.isReplaying()) patch({ rightOpen: true, isMounted: true });
  };

  const closeRight = () => {
    reportUserInteraction();
    patch({ previewExpanded: false, rightOpen: false });
  };

  const isOutputVisible = () => shownSession !== null && isOutputOpen(state.getSnapshot());

  const openOutput = () => patch({ outputOpen: true, rightOpen: false, previewExpanded: false });

  /** A request of the user, for the session that is selected now. */
  const request = (make: (place: { id: number; directory: string; sessionID?: string }) => WorkbenchRequests) => {
    reportUserInteraction();
    const { selectedSessionID } = shell.getSnapshot();
    const place = { id: nextId(), directory, ...(selectedSessionID && { sessionID: selectedSessionID }) };
    patch({ ...make(place), subagentActive: false, isMounted: true });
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
    replay.drop();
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
    replay,
    patch,
    owner,
    start() {
      rememberLayout();
      followSession();
      const stops = [shell.subscribe(followSession), state.subscribe(rememberLayout), replay.start()];
      return () => {
        for (const stop of stops) stop();
      };
    },
    openRight,
    closeRight,
    toggleRight: () => (state.getSnapshot().rightOpen ? closeRight() : openRight()),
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
      request((place) => ({ paneRequest: { ...place, pane, review } }));
    },
    openDetail: (target) => request((place) => ({ detailRequest: { ...place, target } })),
    openSubagent(target, isPending) {
      reportUserInteraction();
      const targets = [...(state.getSnapshot().subagentRequest?.targets ?? []), target].slice(-MAX_SUBAGENT_TARGETS);
      patch({ subagentRequest: { id: target.requestID, targets }, isMounted: true });
      // Of a session that isn't loaded the workbench tells later whether it can be shown.
      if (!isPending) openRight();
    },
    openWorkflow(detail) {
      const { section = "steps", ...rest } = detail;
      patch({ workflowRequest: { ...rest, section, id: nextOpenWorkflowRequestId() }, subagentActive: false });
      openRight();
    },
    openSpec(target, sessionID, changePath) {
      patch({ specRequest: { id: nextId(), directory: target, sessionID, changePath }, subagentActive: false });
      openRight();
    },
    openBrowserUse(browserID, sessionID) {
      reportUserInteraction();
      openRight();
      patch({ browserUseRequest: { id: nextId(), browserID, sessionID } });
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
