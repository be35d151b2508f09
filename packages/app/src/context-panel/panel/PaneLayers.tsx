import { lazy, type ReactNode, Suspense } from "react";
import { translate } from "../../i18n/translate";
import type { WorkspaceMode } from "../../state/activeSession";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import { Spinner } from "../../ui/StateMark";
import { ExternalDirectoryPane } from "../files/ExternalDirectoryPane";
import { FilesPanel } from "../files/FilesPanel";
import { PreviewPane } from "../files/PreviewPane";
import { ActivityTracePane } from "../panes/ActivityPane";
import { PlanPane } from "../panes/PlanPane";
import { ChangesReviewPane } from "../review/ChangesReviewPane";
import { isFileBrowserVisible } from "./FileActions";
import type { PanelController, PanelState } from "./panelController";
import type { PaneRequest, PreviewAttempt } from "./requests";
import { RightPanelHome } from "./TabStrip";
import { type FileTab, type PanelToolID, tabOrder, updateFileTab } from "./tabs";
import "./panel.module.css";

const HtmlPreview = lazy(() => import("../viewers/HtmlPreview"));

export interface PaneLayersProps {
  readonly panel: PanelController;
  readonly state: PanelState;
  /** The panel can be seen. */
  readonly active: boolean;
  readonly mode: WorkspaceMode;
  readonly previewAttempt: PreviewAttempt | undefined;
  readonly previewExpanded: boolean;
  readonly onBeginPreviewRequest: () => PreviewAttempt;
  readonly onPreviewExpandedChange: (expanded: boolean) => void;
  /** A new request builds a pane anew that has failed. */
  readonly paneRequest: PaneRequest | undefined;
}

export function PaneLoading({ text }: { readonly text: string }) {
  return (
    <p className="panel-loading" role="status" aria-live="polite">
      <Spinner /> {text}
    </p>
  );
}

/** The pane of the active tab, and those that keep their state behind it. */
export function PaneLayers(props: PaneLayersProps) {
  const { panel, state, active, mode, paneRequest } = props;
  const { tabs, directory } = state;
  const { activeTab } = tabs;
  const sessionID = state.sessionID || undefined;
  const owner = `${directory}:${state.sessionID}`;
  const requestID = (pane: string) => (paneRequest?.pane === pane ? paneRequest.id : 0);
  /** A tool's pane stays while its tab is there. */
  const toolLayer = (id: PanelToolID, pane: ReactNode, scrolls = false) =>
    active &&
    tabs.openedTools.includes(id) && (
      <Layer key={id} isShown={activeTab === id} scrolls={scrolls}>
        {pane}
      </Layer>
    );
  const fileTab = tabs.fileTabs.find(({ id }) => id === activeTab);
  const isHome = activeTab === null || !tabOrder(tabs).includes(activeTab);
  return (
    <div className="panel-body">
      {isHome && (
        <div className="panel-layer scrolls">
          <RightPanelHome panel={panel} mode={mode} />
        </div>
      )}
      {toolLayer(
        "files",
        <FeatureErrorBoundary
          name={translate("conversation.panel.files")}
          resetKey={`${owner}:${requestID("files")}`}
          onDismiss={() => panel.close("files")}
        >
          <FilesPanel sessionID={sessionID} onPreview={panel.openWorkspaceFile} />
        </FeatureErrorBoundary>,
      )}
      {toolLayer("todos", <PlanPane sessionID={sessionID} />, true)}
      {toolLayer(
        "diff",
        <FeatureErrorBoundary
          name={translate("conversation.panel.changes")}
          resetKey={`${owner}:${tabs.review?.id ?? 0}`}
          onDismiss={() => panel.close("diff")}
        >
          <ChangesReviewPane
            active={active && activeTab === "diff"}
            sessionID={sessionID}
            request={tabs.review}
            fileBrowserVisible={isFileBrowserVisible(tabs)}
            onWorkspacePreview={panel.openWorkspaceFile}
          />
        </FeatureErrorBoundary>,
      )}
      {toolLayer("activity", <ActivityTracePane sessionID={sessionID} />, true)}
      {active && fileTab && (
        <Layer key={fileTab.id} isShown>
          <FileTabPane {...props} tab={fileTab} />
        </Layer>
      )}
    </div>
  );
}

export function Layer(props: { readonly isShown: boolean; readonly scrolls?: boolean; readonly children: ReactNode }) {
  const { isShown, scrolls = false, children } = props;
  return (
    <div className={scrolls ? "panel-layer scrolls" : "panel-layer"} hidden={!isShown}>
      {children}
    </div>
  );
}

function FileTabPane(props: PaneLayersProps & { readonly tab: FileTab }) {
  const { panel, state, mode, tab, previewAttempt, previewExpanded } = props;
  const { directory, sessionID, tabs } = state;
  const { id, selection, html, externalDirectory } = tab;
  if (externalDirectory) {
    const { rootPath, rootName, sessionID: folderSession } = externalDirectory;
    const name = tab.titleKey ? translate(tab.titleKey) : rootName;
    return <ExternalDirectoryPane rootPath={rootPath} rootName={name} sessionID={folderSession} />;
  }
  const close = () => panel.close(id);
  if (html !== undefined) {
    return (
      <FeatureErrorBoundary name={translate("conversation.panel.htmlPreview")} resetKey={id} onDismiss={close}>
        <Suspense fallback={<PaneLoading text={translate("preview.loading")} />}>
          <HtmlPreview html={html} title={tab.title} />
        </Suspense>
      </FeatureErrorBoundary>
    );
  }
  return (
    <FeatureErrorBoundary name={translate("conversation.panel.filePreview")} resetKey={id} onDismiss={close}>
      <PreviewPane
        hideFileList
        independentRequest
        readingOwner={sessionID ? { directory, sessionID, tabID: id } : undefined}
        sessionID={selection?.sessionID}
        emptyMessage={mode === "doc" ? translate("doc.preview.empty") : undefined}
        requestedPreview={selection}
        latestAttempt={previewAttempt}
        onBeginPreviewRequest={props.onBeginPreviewRequest}
        fileBrowserVisible={isFileBrowserVisible(tabs)}
        onClose={close}
        onOpenPreview={panel.openFilePreview}
        markdownMode={tab.markdownMode}
        onMarkdownModeChange={(markdownMode) => panel.update((now) => updateFileTab(now, id, { markdownMode }))}
        expanded={previewExpanded}
        onExpandedChange={props.onPreviewExpandedChange}
      />
    </FeatureErrorBoundary>
  );
}
