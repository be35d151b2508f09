import { lazy, Suspense, useState } from "react";
import { translate } from "../../i18n/translate";
import { focusRightPanelTab } from "../../state/paneRequests";
import { subagentPanelElementId, subagentTabElementId } from "../../state/subagentTabs";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import { isTextField } from "../../ui/writers";
import type { ChildWorkspacePreview } from "../conversations/ChildThread";
import { ChildPanelErrorBoundary } from "./ChildPanelErrorBoundary";
import { PaneLoading } from "./PaneLoading";
import type { PanelController } from "./panelController";
import type { PaneLayersProps } from "./paneProps";
import { latestRequest } from "./requests";
import { renameActiveSubagent } from "./tabs";
import "./panel.css";

const WorkflowPane = lazy(async () => ({
  default: (await import("../../workflow/panel/WorkflowPanel")).WorkflowPanel,
}));
const SpecPane = lazy(async () => ({
  default: (await import("../../knowledge/spec/SpecPanelContainer")).SpecPanelContainer,
}));
const SubagentPanel = lazy(async () => ({ default: (await import("../conversations/SubagentPanel")).SubagentPanel }));
const WorkflowChildPanel = lazy(async () => ({
  default: (await import("../conversations/WorkflowChildPanel")).WorkflowChildPanel,
}));

/** What the panes of child conversations tell and ask the panel. */
function useChildCallbacks(panel: PanelController) {
  const [callbacks] = useState(() => ({
    onPreviewOwnerChange: (owner: string | null) => panel.setPreviewOwner(owner ?? undefined),
    onTitleChange: (title: string) => panel.update((now) => renameActiveSubagent(now, title)),
    onWorkspacePreview: ((directory, rawTarget, trustedArtifactPaths, contextPaths) => {
      void panel.previewFromChild({ directory, rawTarget, trustedArtifactPaths, contextPaths });
    }) satisfies ChildWorkspacePreview,
  }));
  return callbacks;
}

/** Panes that are built anew each time their tab is chosen. */
export function OpenedPane(props: PaneLayersProps) {
  const { panel, state, requests } = props;
  const { directory, sessionID, tabs } = state;
  const { activeTab } = tabs;
  const callbacks = useChildCallbacks(panel);
  const owner = `${directory}:${sessionID}`;
  const own = requests.filter((request) => request.directory === directory && request.sessionID === sessionID);

  if (activeTab === "workflow") {
    return (
      <div className="panel-layer">
        <FeatureErrorBoundary
          name={translate("workflow.title")}
          resetKey={owner}
          onDismiss={() => panel.activate(null)}
        >
          {!sessionID && (
            <p className="panel-loading" role="status">
              {translate("workflow.empty")}
            </p>
          )}
          <Suspense fallback={<PaneLoading text={translate("workflow.loading")} />}>
            <WorkflowPane
              sessionID={sessionID || undefined}
              active
              request={latestRequest(own, "workflow")}
              onOpenChild={panel.openWorkflowChild}
            />
          </Suspense>
        </FeatureErrorBoundary>
      </div>
    );
  }
  if (activeTab === "spec") {
    return (
      <div className="panel-layer">
        <FeatureErrorBoundary
          name={translate("conversation.panel.spec")}
          resetKey={owner}
          onDismiss={() => panel.activate(null)}
        >
          <Suspense fallback={<PaneLoading text={translate("conversation.panel.loadingSpec")} />}>
            <SpecPane directory={directory} sessionID={sessionID} active request={latestRequest(own, "spec")} />
          </Suspense>
        </FeatureErrorBoundary>
      </div>
    );
  }
  const child = tabs.workflowChildTabs.find(({ id }) => id === activeTab);
  if (child) {
    return (
      <div
        key={child.id}
        className="panel-layer"
        role="tabpanel"
        aria-label={translate("conversation.panel.workflowChild", { name: child.title })}
      >
        <ChildPanelErrorBoundary onClose={() => panel.close(child.id)}>
          <Suspense fallback={<PaneLoading text={translate("conversation.panel.loadingChild")} />}>
            <WorkflowChildPanel
              target={child.target}
              mode={props.mode}
              expanded={props.previewExpanded}
              onExpandedChange={props.onPreviewExpandedChange}
              onBack={() => {
                panel.openTool("workflow");
                leadBack(() => focusRightPanelTab("workflow"));
              }}
              onPreviewOwnerChange={callbacks.onPreviewOwnerChange}
              onWorkspacePreview={callbacks.onWorkspacePreview}
            />
          </Suspense>
        </ChildPanelErrorBoundary>
      </div>
    );
  }
  const subagent = tabs.subagentTabs.find(({ id }) => id === activeTab);
  if (!subagent) return null;
  const { target } = subagent;
  const { partID } = target;
  return (
    <div
      key={subagent.id}
      className="panel-layer"
      role="tabpanel"
      id={subagentPanelElementId(partID)}
      aria-labelledby={subagentTabElementId(partID)}
    >
      <ChildPanelErrorBoundary onClose={() => panel.close(subagent.id)}>
        <Suspense fallback={<PaneLoading text={translate("subagent.loading")} />}>
          <SubagentPanel
            directory={directory}
            target={target}
            parentSessionID={sessionID || undefined}
            onBack={() => {
              panel.openTool("tasks");
              leadBack(() => focusListEntry(partID));
            }}
            {...callbacks}
          />
        </Suspense>
      </ChildPanelErrorBoundary>
    </div>
  );
}

/** Gives the focus back to where the user came from, unless they are writing. */
function leadBack(focus: () => void): void {
  requestAnimationFrame(() => {
    if (!isTextField(document.activeElement)) focus();
  });
}

const LIST_WAIT_MS = 3_000;

/** Focuses the tab of the list, then the row that leads to this subagent: the list may still have to load. */
function focusListEntry(partID: string): void {
  focusRightPanelTab("tasks");
  const tab = document.activeElement;
  const deadline = performance.now() + LIST_WAIT_MS;
  const look = () => {
    if (document.activeElement !== tab) return;
    const entry = document.querySelector<HTMLElement>(`[data-subagent-list-part="${CSS.escape(partID)}"]`);
    if (entry) entry.focus({ preventScroll: true });
    else if (performance.now() < deadline) requestAnimationFrame(look);
  };
  look();
}
