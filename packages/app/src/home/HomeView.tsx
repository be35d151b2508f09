import { LayoutGrid, Orbit } from "lucide-react";
import { type MouseEvent, memo, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { useRuntime, useRuntimeBoot, useSseState } from "../runtime/provider/hooks";
import { unclaimedBootstrapFlag } from "../runtime/workspace/currentWorkspace";
import { useWorkspaceSessionCatalog } from "../session/lifecycle/hooks";
import { useSessionOverviewSnapshots } from "../session/lists/overviewPoller";
import type { NotificationRecord } from "../session/notices/notificationRecords";
import type { WorkspaceMode } from "../state/activeSession";
import { useProjectGroups } from "../state/projectGroupStore";
import { projectName, readWorkspaceList } from "../state/workspaces";
import { Button } from "../ui/Button";
import { useSameWhileEqual } from "../ui/useKeyed";
import { isTextField, leadFocus } from "../ui/writers";
import { bumpPerformanceAuditCount } from "../util/audit";
import { localPageStorage } from "../util/storage";
import { HomeClock } from "./clock/HomeClock";
import { useHomeClock } from "./clock/useHomeClock";
import { useHomeWeather } from "./clock/useHomeWeather";
import { GalaxyView } from "./galaxy/view/GalaxyView";
import "./HomeView.css";
import { NotificationPage } from "./pages/NotificationPage";
import { PageHead } from "./pages/PageHead";
import { ProjectBoard } from "./pages/ProjectBoard";
import { TemplatePage } from "./pages/TemplatePage";
import { useProjectConcepts } from "./projectConcepts";
import { RecentSessionRow } from "./RecentSessionRow";
import { ActivityStack, ActivityTriggers, type HomeApprovals } from "./stage/ActivityStack";
import { HomeStage } from "./stage/HomeStage";
import { ScratchComposer, useScratch } from "./stage/ScratchComposer";
import { useApprovals } from "./useApprovals";
import { useGalaxyProjects } from "./useHomeProjects";

const NO_DIRECTORIES: readonly string[] = [];
const PAGES_WITH_TIMES: readonly string[] = ["graph", "recent", "notif"];

export interface HomeViewProps {
  readonly mode: WorkspaceMode;
  readonly workspaceAvailable: boolean;
  readonly workspaceHistoryRevision: number;
  /** "graph", "grid", "recent", "notif" or another text for the templates. */
  readonly nav: string;
  readonly onNav: (page: string) => void;
  readonly onOpenProject: (directory: string) => void;
  readonly onWorkspaceContextMenu: (directory: string, event: MouseEvent) => void;
  readonly onSelectSession: (directory: string, sessionID: string) => void;
  readonly onAddWorkspace: () => void;
  readonly onScratchSend: (text: string) => Promise<void>;
  /** A change asks to open the scratch composer. */
  readonly scratchRequest?: number;
  /** Of the projects that are open. */
  readonly approvals: HomeApprovals | null;
  readonly onOpenApprovals?: (() => void) | undefined;
  /** Newest first. */
  readonly notifications: readonly NotificationRecord[];
  readonly onSelectNotification: (notification: NotificationRecord) => void;
  readonly onMarkAllNotificationsRead?: (() => void) | undefined;
  readonly onMarkNotificationRead?: ((id: string) => void) | undefined;
}

function readDirectories(directory: string, mode: WorkspaceMode): readonly string[] {
  const storage = localPageStorage();
  return storage ? readWorkspaceList(storage, unclaimedBootstrapFlag ? undefined : directory, mode) : [];
}

interface ViewToggleProps extends Pick<HomeViewProps, "nav" | "onNav"> {
  /** Each view has its own button: the new one takes the focus from the one that was pressed. */
  readonly wasPressed: { current: boolean };
}

/** From the galaxy to the board and back. */
function ViewToggle({ nav, onNav, wasPressed }: ViewToggleProps) {
  const ref = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (wasPressed.current) ref.current?.focus();
    wasPressed.current = false;
  }, [wasPressed]);
  const isGraph = nav === "graph";
  const Icon = isGraph ? LayoutGrid : Orbit;
  const label = translate(isGraph ? "home.switchToGrid" : "home.switchToGraph");
  return (
    <Button
      ref={ref}
      tone="quiet"
      data-testid="home-project-view-toggle"
      aria-label={`${translate("home.switchView")}, ${label}`}
      tip={label}
      data-home-scene-role="interactive"
      data-home-scene-surface="control"
      onClick={() => {
        wasPressed.current = !isTextField(document.activeElement);
        onNav(isGraph ? "grid" : "graph");
      }}
    >
      <Icon className="i" aria-hidden="true" />
      {translate("home.switchView")}
    </Button>
  );
}

/** All of the user's projects, whatever is going on in them. */
export const HomeView = memo(function HomeView(props: HomeViewProps) {
  const { mode, workspaceAvailable, workspaceHistoryRevision, nav, onNav, onAddWorkspace, onSelectSession } = props;
  const locale = useLocale();
  useEffect(() => bumpPerformanceAuditCount("workspaceHomeCommits", nav));

  const { directory } = useRuntimeBoot();
  // `workspaceHistoryRevision` tells when the stored list has changed.
  const directories = useMemo(
    () => (workspaceAvailable ? readDirectories(directory, mode) : []),
    [workspaceAvailable, directory, mode, workspaceHistoryRevision],
  );
  const overview = useSessionOverviewSnapshots(useRuntime(), directories, useSseState() === "connected");
  const catalog = useWorkspaceSessionCatalog(directories, true, overview);
  const { recent } = catalog;
  const approvals = useApprovals(props.approvals, overview, catalog);
  const openApprovals = approvals ? () => onSelectSession(approvals.dir, approvals.sessionID) : undefined;
  const now = useHomeClock(PAGES_WITH_TIMES.includes(nav));
  const projects = useGalaxyProjects(directories, catalog.directories, now);
  const running = projects.reduce((total, { busy }) => total + busy, 0);
  const projectGroups = useProjectGroups();
  const groups = useSameWhileEqual(projectGroups, [projectGroups.galaxy, projectGroups.canUndo, projectGroups.error]);
  const { weather, info, fx } = useHomeWeather(nav === "graph");
  const [hasConcepts, setHasConcepts] = useState(false);
  const toggleConcepts = useCallback(() => setHasConcepts((isOn) => !isOn), []);
  const concepts = useProjectConcepts(hasConcepts ? directories : NO_DIRECTORIES);
  const scratch = useScratch({
    workspaceAvailable,
    request: props.scratchRequest ?? 0,
    onSend: props.onScratchSend,
    onAddWorkspace,
  });

  const [hasRecap, setHasRecap] = useState(false);
  const [isPanelOpen, setPanelOpen] = useState(false);
  // When the user comes back to the galaxy, the panel is closed.
  useEffect(() => {
    if (nav !== "graph") setPanelOpen(false);
  }, [nav]);
  const approvalCount = approvals?.count ?? 0;
  const showRecent = useCallback(() => onNav("recent"), [onNav]);
  const closePanel = () => {
    setPanelOpen(false);
    leadFocus(document.querySelector<HTMLElement>('[data-testid="home-approvals-trigger"]'));
  };
  const wasTogglePressed = useRef(false);
  // The words follow the language.
  const viewToggle = useMemo(
    () => <ViewToggle nav={nav} onNav={onNav} wasPressed={wasTogglePressed} />,
    [nav, onNav, locale],
  );
  // The words follow the language.
  const activityActions = useMemo(
    () => (
      <ActivityTriggers
        approvals={approvalCount}
        recent={recent.length}
        isPanelOpen={isPanelOpen}
        onTogglePanel={() => setPanelOpen((isOpen) => !isOpen)}
        onShowRecent={showRecent}
      />
    ),
    [approvalCount, recent.length, isPanelOpen, showRecent, locale],
  );

  const page = () => {
    switch (nav) {
      case "graph":
        return (
          <HomeStage now={now} weather={weather} fx={fx} isScratchOpen={scratch.isOpen}>
            <GalaxyView
              projects={projects}
              usageRevision={workspaceHistoryRevision}
              concepts={concepts}
              conceptsOn={hasConcepts}
              onToggleConcepts={toggleConcepts}
              onOpenProject={props.onOpenProject}
              onAddWorkspace={onAddWorkspace}
              onProjectContextMenu={props.onWorkspaceContextMenu}
              onHubAction={showRecent}
              groups={groups}
              headerAction={viewToggle}
              activityActions={activityActions}
            />
            <aside className="home-side">
              <HomeClock
                now={now}
                weather={weather}
                info={info}
                running={running}
                approvals={approvalCount}
                hasRecap={hasRecap}
                onToggleRecap={() => setHasRecap(!hasRecap)}
              />
              <ActivityStack
                approvals={approvals}
                onOpenApprovals={props.onOpenApprovals ?? openApprovals}
                recent={recent}
                now={now}
                onSelectSession={props.onSelectSession}
                onShowRecent={showRecent}
                isPanelOpen={isPanelOpen}
                onClosePanel={closePanel}
              />
            </aside>
            {scratch.isOpen && <ScratchComposer scratch={scratch} project={projectName(directory)} />}
          </HomeStage>
        );
      case "grid":
        return (
          <ProjectBoard
            summaries={catalog.directories}
            running={running}
            viewToggle={viewToggle}
            onOpenProject={props.onOpenProject}
            onWorkspaceContextMenu={props.onWorkspaceContextMenu}
            onAddWorkspace={onAddWorkspace}
          />
        );
      case "recent":
        return (
          <div className="home-page">
            <PageHead title={translate("home.navRecent")} hint={translate("home.recentHint")} />
            <div className="home-recent-list">
              {recent.map((session) => (
                <RecentSessionRow
                  key={`${session.directory}\n${session.id}`}
                  session={session}
                  now={now}
                  onSelect={props.onSelectSession}
                />
              ))}
            </div>
          </div>
        );
      case "notif":
        return (
          <NotificationPage
            notifications={props.notifications}
            now={now}
            onSelect={props.onSelectNotification}
            onMarkRead={props.onMarkNotificationRead}
            onMarkAllRead={props.onMarkAllNotificationsRead}
          />
        );
      default:
        return <TemplatePage onAddWorkspace={onAddWorkspace} />;
    }
  };
  return (
    <div className="home-view" data-testid="home-view" data-home-nav={nav}>
      {page()}
    </div>
  );
});
