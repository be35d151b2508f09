import { lazy, type ReactNode, Suspense, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";
import { ExternalDirectoryPane } from "../files/ExternalDirectoryPane";
import { FilesPanel } from "../files/FilesPanel";
import { PreviewPane } from "../files/PreviewPane";
import { ActivityTracePane } from "../panes/ActivityPane";
import { PlanPane } from "../panes/PlanPane";
import { TasksPane } from "../panes/TasksPane";
import { ChangesReviewPane } from "../review/ChangesReviewPane";
import { OpenedPane } from "./OpenedPane";
import { PaneLoading } from "./PaneLoading";
import type { PaneLayersProps } from "./paneProps";
import type { WorkbenchPane } from "./requests";
import { RightPanelHome } from "./TabStrip";
import {
  type BrowserTab,
  type FileTab,
  isFileBrowserVisible,
  type PanelToolID,
  tabOrder,
  updateBrowserTab,
  updateFileTab,
} from "./tabs";
import "./panel.css";

const HtmlPreview = lazy(() => import("../viewers/HtmlPreview"));
const TerminalPanel = lazy(() => import("../terminal/TerminalPanel"));
const BrowserPane = lazy(() => import("../browser/BrowserPane"));

/** The pane of the active tab, and those that keep their state behind it. */
export function PaneLayers(props: PaneLayersProps) {
  const { panel, state, active, mode, requests } = props;
  const { tabs, directory, owner } = state;
  const { activeTab } = tabs;
  const sessionID = state.sessionID || undefined;
  /** A new request builds a pane anew that has failed. */
  const requestID = (pane: WorkbenchPane) =>
    requests.findLast((request) => request.kind === "pane" && request.pane === pane)?.id ?? 0;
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
          <FilesPanel directory={directory} sessionID={sessionID} onPreview={panel.openWorkspaceFile} />
        </FeatureErrorBoundary>,
      )}
      {tabs.browserTabs.map((tab) => (
        // The tabs of different sessions may have the same ids, but never the same page.
        <StayingLayer key={`${owner}:${tab.id}`} isShown={active && activeTab === tab.id}>
          <BrowserTabPane {...props} tab={tab} requestID={requestID("browser")} />
        </StayingLayer>
      ))}
      {tabs.terminals.map(({ id, ptyID }) => (
        <StayingLayer key={id} isShown={active && activeTab === id}>
          <Suspense fallback={null}>
            <TerminalPanel
              directory={directory}
              ptyID={ptyID}
              active={active && activeTab === id}
              onShown={panel.focusOpened}
            />
          </Suspense>
        </StayingLayer>
      ))}
      {toolLayer("todos", <PlanPane directory={directory} sessionID={sessionID} />, true)}
      {toolLayer("tasks", <TasksPane directory={directory} sessionID={sessionID} />, true)}
      {toolLayer(
        "diff",
        <FeatureErrorBoundary
          name={translate("conversation.panel.changes")}
          resetKey={`${owner}:${tabs.review?.id ?? 0}`}
          onDismiss={() => panel.close("diff")}
        >
          <ChangesReviewPane
            // The review's questions, notices and running requests belong to one project.
            key={directory}
            directory={directory}
            active={active && activeTab === "diff"}
            sessionID={sessionID}
            request={tabs.review}
            fileBrowserVisible={isFileBrowserVisible(tabs)}
            onWorkspacePreview={panel.openWorkspaceFile}
          />
        </FeatureErrorBoundary>,
      )}
      {toolLayer("activity", <ActivityTracePane directory={directory} sessionID={sessionID} />, true)}
      {active && <OpenedPane {...props} />}
      {active && fileTab && (
        <Layer key={fileTab.id} isShown>
          <FileTabPane {...props} tab={fileTab} />
        </Layer>
      )}
    </div>
  );
}

function Layer(props: { readonly isShown: boolean; readonly scrolls?: boolean; readonly children: ReactNode }) {
  const { isShown, scrolls = false, children } = props;
  return (
    <div className={scrolls ? "panel-layer scrolls" : "panel-layer"} hidden={!isShown}>
      {children}
    </div>
  );
}

/** Keeps its page or its connection as long as its tab is there. */
function StayingLayer({ isShown, children }: { readonly isShown: boolean; readonly children: ReactNode }) {
  return (
    <div className="panel-layer stays" data-shown={isShown} aria-hidden={!isShown} inert={!isShown}>
      {children}
    </div>
  );
}

function BrowserTabPane(props: PaneLayersProps & { readonly tab: BrowserTab; readonly requestID: number }) {
  const { panel, state, active, tab, requestID } = props;
  const { directory, sessionID, tabs } = state;
  const { id, navigationRequest } = tab;
  const [report] = useState(() => ({
    title: (title: string, titleKey?: MessageKey) =>
      panel.update((now) => updateBrowserTab(now, id, { title, titleKey })),
    url: (url: string) => panel.update((now) => updateBrowserTab(now, id, { url })),
  }));
  return (
    <FeatureErrorBoundary
      name={translate("conversation.panel.browser")}
      resetKey={[directory, sessionID, requestID, navigationRequest?.id ?? 0].join(":")}
      onDismiss={() => panel.close(id)}
    >
      <Suspense fallback={null}>
        <BrowserPane
          browserID={id}
          active={active && tabs.activeTab === id}
          sessionID={sessionID}
          navigationRequest={navigationRequest}
          onTitleChange={report.title}
          onURLChange={report.url}
          onShown={panel.focusOpened}
        />
      </Suspense>
    </FeatureErrorBoundary>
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
        sessionID={selection?.scope === "external" ? selection.sessionID : sessionID || undefined}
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
