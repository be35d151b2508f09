import { Suspense, useCallback, useDeferredValue, useMemo } from "react";
import { approvalsHere } from "../home/useApprovals";
import { useLocale } from "../i18n/useLocale";
import { useRuntime, useStableRuntimeSelector } from "../runtime/provider/hooks";
import { useWorkspaceSessionCatalog } from "../session/lifecycle/hooks";
import { getQuestionOwnershipResolver } from "../session/questions/ownedQuestions";
import { homeProjectViewOf, loadSettings } from "../state/settings";
import { useStoreValue } from "../ui/hooks";
import type { LayoutProps } from "./layoutProps";
import { HomeView } from "./lazyViews";
import { ShellAlerts } from "./overlays/ShellAlerts";
import { AccountRail } from "./rails/AccountRail";
import { HomeRail } from "./rails/HomeRail";
import { ShellNotices } from "./ShellNotices";
import { StartupPlaceholder, useHasStarted } from "./start/StartupOverlay";

/** All projects: the home view with its navigation. */
export function HomeLayout(props: LayoutProps & { readonly scratchRequest: number }) {
  const { shell, layout, notifications, scratchRequest, onWorkspaceMenu } = props;
  const { centre, entries } = notifications;
  const { context, navigation, tabs } = shell;
  const { homeNav, mode, workspaceAvailable, workspaceHistoryRevision } = useStoreValue(context.state);
  // `workspaceHistoryRevision` tells when the stored list has changed.
  const workspaces = useMemo(
    () => (workspaceAvailable ? context.readWorkspaces() : []),
    [context, workspaceAvailable, workspaceHistoryRevision],
  );
  const { resume } = useWorkspaceSessionCatalog(workspaces);
  const resumeDirectory = resume?.directory;
  const resumeID = resume?.id;
  const showPage = useCallback(
    (page: string) => {
      if (page !== "recent") navigation.showHomePage(page);
      else if (resumeDirectory !== undefined && resumeID !== undefined)
        void entries.selectRecent(resumeDirectory, resumeID);
      else void (workspaceAvailable ? navigation.openNewSession() : tabs.addWorkspace());
    },
    [navigation, tabs, entries, workspaceAvailable, resumeDirectory, resumeID],
  );
  /** The entry for the projects opens the view of them that the user prefers. */
  const showSection = useCallback(
    (page: string) => showPage(page === "graph" ? homeProjectViewOf(loadSettings(context.storage)) : page),
    [context, showPage],
  );
  const openSession = useCallback(
    (directory: string, sessionID: string) => void entries.selectRecent(directory, sessionID),
    [entries],
  );
  const resolver = getQuestionOwnershipResolver(useRuntime());
  const approvals = useStableRuntimeSelector((state) => approvalsHere(state, resolver), [resolver, useLocale()]);
  // At the start the way back to the last conversation comes first: the projects take a while to arrange.
  const showsPage = useDeferredValue(true, useHasStarted());
  return (
    <>
      <AccountRail shell={shell} showModeSwitcher={!workspaceAvailable} homeExpanded={layout.isLeftOpen}>
        <HomeRail
          key={workspaceHistoryRevision}
          mode={mode}
          resume={resume}
          onSelectSession={openSession}
          notificationUnreadCount={centre.unreadCount}
          homeNav={homeNav}
          homeExpanded={layout.isLeftOpen}
          onHomeNav={showSection}
          onOpenPalette={props.onOpenPalette}
        />
      </AccountRail>
      <main className="sheet">
        <ShellNotices shell={shell} notifications={notifications} hasWorkspace={workspaceAvailable} />
        <ShellAlerts shell={shell} />
        {showsPage && (
          <Suspense fallback={<StartupPlaceholder initialOnly />}>
            <HomeView
              mode={mode}
              workspaceAvailable={workspaceAvailable}
              workspaceHistoryRevision={workspaceHistoryRevision}
              nav={homeNav}
              onNav={showPage}
              onOpenProject={tabs.openProject}
              onWorkspaceContextMenu={onWorkspaceMenu}
              onSelectSession={openSession}
              onAddWorkspace={() => void tabs.addWorkspace()}
              onScratchSend={shell.scratchSend}
              scratchRequest={scratchRequest}
              approvals={approvals}
              onOpenApprovals={
                approvals ? () => void navigation.navigateToSession(approvals.dir, approvals.sessionID) : undefined
              }
              notifications={centre.notifications}
              onSelectNotification={entries.selectNotification}
              onMarkNotificationRead={centre.markRead}
              onMarkAllNotificationsRead={centre.markAllRead}
            />
          </Suspense>
        )}
      </main>
    </>
  );
}
