import { memo, useEffect, useLayoutEffect, useMemo, useState } from "react";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useRuntimeBoot, useRuntimeSelector } from "../../runtime/provider/hooks";
import type { WorkspaceMode } from "../../state/activeSession";
import { focusRightPanelTab, type RightPanelOwner } from "../../state/paneRequests";
import { subagentTargetsFingerprint } from "../../thread/models/tasks/subagents";
import { useLatest, useStoreValue } from "../../ui/hooks";
import { endTyping } from "../../ui/typing";
import { isPaneLeavingKey, LEAVING_KEY_LABEL } from "../leavingKey";
import { FileActions } from "./FileActions";
import { PaneLayers } from "./PaneLayers";
import { createPanelController, type PanelController, type PanelState } from "./panelController";
import type {
  PanelRequest,
  PreviewAttempt,
  RightPanelOccupancy,
  SubagentTabsRequest,
  WorkbenchLayoutMode,
  WorkspacePreview,
} from "./requests";
import { runningToolsText } from "./runningTools";
import { TabStrip } from "./TabStrip";
import { hasAnyTab, type PanelTabs } from "./tabs";
import "./panel.css";

export interface ContextPanelProps {
  /** The panel can be seen. */
  readonly active: boolean;
  readonly sessionID?: string | undefined;
  readonly mode?: WorkspaceMode;
  readonly ownerEpoch?: number;
  readonly workflowRunningCount?: number;
  /** What was asked for in this session, in that order. */
  readonly requests?: readonly PanelRequest[];
  readonly subagentRequest?: SubagentTabsRequest | undefined;
  readonly workspacePreview?: WorkspacePreview | undefined;
  readonly workspacePreviewAttempt?: PreviewAttempt | undefined;
  readonly previewExpanded?: boolean;
  readonly onBeginPreviewRequest: () => PreviewAttempt;
  readonly onOccupancyChange: (occupancy: RightPanelOccupancy) => void;
  readonly onUserInteraction: (owner: RightPanelOwner) => void;
  readonly onLayoutModeChange: (mode: WorkbenchLayoutMode) => void;
  readonly onSubagentActiveChange: (active: boolean) => void;
  readonly onRequestClose: () => void;
  readonly onSubagentRequestHandled: (requestID: number) => void;
  readonly onSubagentRequestResolved: (requestID: number) => void;
  readonly onPreviewExpandedChange: (expanded: boolean) => void;
}

const NO_REQUESTS: readonly PanelRequest[] = [];

const INTERACTION_KEYS: ReadonlySet<string> = new Set([
  "Enter",
  " ",
  "ArrowLeft",
  "ArrowRight",
  "Home",
  "End",
  "Delete",
]);

interface PanelProps extends ContextPanelProps {
  readonly directory: string;
}

/** The tools and documents of the shown session, as tabs. */
export const ContextPanel = memo(function ContextPanel(props: ContextPanelProps) {
  return <Panel {...props} directory={useRuntimeBoot().directory} />;
});

function Panel(props: PanelProps) {
  useLocale();
  const { directory, active, sessionID = "", mode = "code", ownerEpoch = 0, workflowRunningCount = 0 } = props;
  const { requests = NO_REQUESTS, onUserInteraction } = props;
  const { panel, state } = usePanel(props);
  const isShown = state.directory === directory && state.sessionID === sessionID;
  useLayoutEffect(() => panel.apply(requests), [panel, requests]);
  useSubagentRequest(panel, props);
  usePreviewRequest(panel, props);
  useTerminalDiscovery(panel, directory, active);
  useReports(props, state, isShown);
  useEffect(() => {
    if (active) panel.focusOpened();
  });

  const running = useRuntimeSelector(
    (all) => (active ? runningToolsText(all, { directory, sessionID }) : "000"),
    [active, directory, sessionID],
  );
  const exited = useRuntimeSelector(
    (all) => {
      const ptys = all.instances[directory]?.ptys ?? [];
      return ptys.flatMap(({ id, status }) => (status === "exited" ? id : [])).join("\0");
    },
    [directory],
  );
  const exitedPtyIDs = useMemo(() => new Set(exited.split("\0")), [exited]);
  const report = () => onUserInteraction({ directory, sessionID, epoch: ownerEpoch });
  return (
    <div
      className="context-panel"
      data-testid="context-panel"
      onPointerDownCapture={report}
      onClickCapture={report}
      onKeyDownCapture={(event) => {
        if (INTERACTION_KEYS.has(event.key)) report();
        const { activeTab } = state.tabs;
        if (isPaneLeavingKey(event) && activeTab !== null) {
          event.preventDefault();
          event.stopPropagation();
          endTyping(); // what is typed next is a prompt, not the rest of a command
          focusRightPanelTab(activeTab);
        }
      }}
    >
      <TabStrip
        panel={panel}
        state={state}
        mode={mode}
        running={{
          todos: running[0] === "1",
          tasks: running[1] === "1",
          activity: running[2] === "1",
          workflows: workflowRunningCount,
        }}
        exitedPtyIDs={exitedPtyIDs}
      >
        <FileActions panel={panel} state={state} active={active} ownerEpoch={ownerEpoch} />
      </TabStrip>
      <PaneLayers
        panel={panel}
        state={state}
        active={active}
        mode={mode}
        previewAttempt={props.workspacePreviewAttempt}
        previewExpanded={props.previewExpanded ?? false}
        onBeginPreviewRequest={props.onBeginPreviewRequest}
        onPreviewExpandedChange={props.onPreviewExpandedChange}
        requests={requests}
      />
      <kbd className="leaving-key">{LEAVING_KEY_LABEL}</kbd>
    </div>
  );
}

/**
 * The panel's tabs. Views take session and workspace from their state: until the tabs of a new session are there, which
 * is before anything is painted, they go on with those of the last one.
 */
function usePanel(props: PanelProps): { readonly panel: PanelController; readonly state: PanelState } {
  const { directory, sessionID = "", active } = props;
  const runtime = useRuntime();
  const host = useLatest(props);
  const [panel] = useState(() => createPanelController({ runtime, host: () => host.current }));
  const state = useStoreValue(panel.state);
  useLayoutEffect(() => panel.show({ directory, sessionID }), [panel, directory, sessionID]);
  useEffect(() => panel.dispose, [panel]);
  // Hidden or shown again, the panel no longer opens the files that a subagent's conversation has asked for.
  useEffect(() => panel.dropChildPreviews(), [panel, active]);
  return { panel, state };
}

function usePreviewRequest(panel: PanelController, props: PanelProps): void {
  const { workspacePreview, workspacePreviewAttempt } = props;
  // The panel opens a preview only while its attempt is the latest: either may come first.
  useEffect(() => {
    if (workspacePreview) panel.applyWorkspacePreview(workspacePreview);
  }, [panel, workspacePreview, workspacePreviewAttempt]);
}

/** Subagents that are to be shown wait until their conversation has been read. */
function useSubagentRequest(panel: PanelController, { subagentRequest, directory, sessionID }: PanelProps): void {
  const targets = subagentRequest?.targets;
  const fingerprint = useRuntimeSelector(
    (state) => {
      const instance = state.instances[directory];
      if (!targets || !sessionID || !instance) return "";
      const messages = instance.messages[sessionID] ?? [];
      const hydrated = instance.hydrated[sessionID] === true;
      return subagentTargetsFingerprint({ targets, messages, partsByMessageID: instance.parts, hydrated });
    },
    [directory, sessionID, targets],
  );
  // `fingerprint` changes when the subagents that the request waits for may have been read.
  useEffect(() => {
    if (subagentRequest) panel.applySubagentRequest(subagentRequest);
  }, [panel, subagentRequest, sessionID, fingerprint]);
}

/** Makes all terminals known that the engine runs, also those that weren't started here. */
function useTerminalDiscovery(panel: PanelController, directory: string, active: boolean): void {
  const signature = useRuntimeSelector(
    (state) => {
      const ptys = active ? state.instances[directory]?.ptys : undefined;
      return JSON.stringify(ptys?.map(({ id, status, title }) => [id, status, title]) ?? []);
    },
    [active, directory],
  );
  // `signature` stands for the engine's list of terminals.
  useEffect(() => {
    if (active) panel.discoverTerminals();
  }, [panel, active, signature]);
}

function layoutModeOf({ activeTab, fileTabs, workflowChildTabs, browserTabs }: PanelTabs): WorkbenchLayoutMode {
  const isIn = (list: readonly { readonly id: string }[]) => list.some(({ id }) => id === activeTab);
  if (activeTab === "diff" || isIn(fileTabs) || isIn(workflowChildTabs)) return "preview";
  return isIn(browserTabs) ? "browser" : "utility";
}

/** Tells the shell what is on show, once that belongs to the session on show. */
function useReports(props: PanelProps, { tabs, isMenuOpen }: PanelState, isShown: boolean): void {
  const { directory, sessionID = "", ownerEpoch = 0 } = props;
  const { onOccupancyChange, onLayoutModeChange, onSubagentActiveChange } = props;
  const { activeTab: tab } = tabs;
  const occupied = hasAnyTab(tabs) || isMenuOpen;
  useEffect(() => {
    if (isShown) onOccupancyChange({ directory, sessionID, epoch: ownerEpoch, tab, occupied });
  }, [isShown, directory, sessionID, ownerEpoch, tab, occupied, onOccupancyChange]);
  const layoutMode = layoutModeOf(tabs);
  useEffect(() => {
    if (isShown) onLayoutModeChange(layoutMode);
  }, [isShown, layoutMode, onLayoutModeChange]);
  const isChildActive = [...tabs.subagentTabs, ...tabs.workflowChildTabs].some(({ id }) => id === tab);
  useEffect(() => onSubagentActiveChange(isChildActive), [isChildActive, onSubagentActiveChange]);
}
