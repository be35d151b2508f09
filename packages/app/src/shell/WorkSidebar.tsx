import type { SessionInfo } from "@ostrel/protocol/engine";
import { Suspense, useMemo } from "react";
import { translate } from "../i18n/translate";
import { getSessionCatalogLoader } from "../session/lists/catalogue";
import { useStoreValue } from "../ui/hooks";
import type { Shell } from "./createShell";
import type { LayoutProps } from "./layoutProps";
import { ProjectRail } from "./lazyViews";
import type { SessionEntries } from "./navigation/sessionEntries";
import { useRecentCatalog } from "./rails/useRecentCatalog";

/** What the user can do with the conversations in the sidebar. */
function createSidebarActions(
  { context, navigation, sessions, overlays, forkSession }: Shell,
  entries: SessionEntries,
) {
  const { directory, runtime, bridge } = context;
  const loader = getSessionCatalogLoader(runtime);
  const rename = (target: string, session: SessionInfo, returnFocus: HTMLElement | null) =>
    overlays.patch({ rename: { directory: target, session, returnFocus } });
  const openWindow =
    bridge && ((target: string, session: SessionInfo) => void navigation.openSessionWindow(target, session.id));
  // `forkSession` has already shown what went wrong.
  const fork = (target: string, session: SessionInfo) => void forkSession(target, session.id).catch(() => {});
  return {
    onSelectSession: (sessionID: string) => void navigation.navigateToSession(directory, sessionID),
    onRenameSession: (session: SessionInfo, returnFocus: HTMLElement | null) => rename(directory, session, returnFocus),
    onOpenSessionWindow: openWindow && ((session: SessionInfo) => openWindow(directory, session)),
    onForkSession: (session: SessionInfo) => fork(directory, session),
    onDeleteSession: (session: SessionInfo) => sessions.deleteSession(directory, session.id),
    onOpenKnowledge: bridge?.knowledge && (() => overlays.patch({ workspaceKnowledge: true })),
    onSelectRecent: async (target: string, sessionID: string) => {
      const row = loader
        .getSnapshot()
        .rows.find(({ directory: owner, session }) => owner === target && session.id === sessionID);
      if (!row || row.session.time.archived) return false;
      return entries.openRecent(target, sessionID);
    },
    recentActions: {
      rename,
      openWindow,
      fork,
      remove: async (target: string, session: SessionInfo) => {
        await sessions.deleteSession(target, session.id);
        loader.applyEvent(target, "session.deleted", session.id);
      },
    },
  };
}

export interface WorkSidebarProps extends Pick<LayoutProps, "shell" | "layout" | "notifications" | "onNewSession"> {
  readonly sessionID: string | undefined;
}

/** The conversations: of all projects, or of the one on show. */
export function WorkSidebar({ shell, layout, notifications, sessionID, onNewSession }: WorkSidebarProps) {
  const { context, navigation } = shell;
  const { entries } = notifications;
  const { mode, creatingSession } = useStoreValue(context.state);
  const { recentCatalogOpen, sessionFilter } = useStoreValue(context.page.frame);
  const catalog = useRecentCatalog(context, layout.isLeftOpen);
  const actions = useMemo(() => createSidebarActions(shell, entries), [shell, entries]);
  return (
    <aside
      className="sidebar"
      id="ostrel-sidebar"
      data-testid="conversation-sidebar"
      data-scope={recentCatalogOpen ? "all-workspaces" : "workspace"}
      aria-label={translate("shell.conversations")}
      inert={!layout.isLeftOpen}
    >
      {/* One pixel more: the current row covers the sheet's line. */}
      <div className="sidebar-content" style={{ width: layout.column.expandedWidth + 1 }}>
        <Suspense fallback={null}>
          <ProjectRail
            {...actions}
            directory={context.directory}
            mode={mode}
            activeSessionId={sessionID}
            filters={sessionFilter}
            recentCatalog={recentCatalogOpen ? catalog : undefined}
            onGoHome={navigation.goHome}
            onCreateSession={onNewSession}
            creatingSession={creatingSession}
            showCreateSession
          />
        </Suspense>
      </div>
    </aside>
  );
}
