import type { SessionInfo } from "@ostrel/protocol/engine";
import { type ReactNode, useCallback, useMemo } from "react";
import { leadToComposer } from "../../navigation/leadToComposer";
import { useRuntimeSelector } from "../../runtime/provider/hooks";
import { getSessionCatalogLoader, type SessionFilter } from "../../session/lists/catalogue";
import type { NotificationRecord } from "../../session/notices/notificationRecords";
import { rowTitle } from "../../session/titles/autoTitle";
import { sendQueue } from "../../state/sendQueue";
import { useStoreValue } from "../../ui/hooks";
import type { Shell } from "../createShell";
import { Palette, SessionFilterDialog, SessionSearchDialog, ShortcutHelp } from "../lazyViews";
import { shownConversation } from "../navigation/shellContext";
import { useRecentCatalog } from "../rails/useRecentCatalog";
import type { ShellNotifications } from "./useNotifications";

interface FinderProps {
  readonly shell: Shell;
  readonly notifications: ShellNotifications;
  readonly onNewSession: () => void;
  readonly onClose: () => void;
}

const isUnreadIn = (notifications: readonly NotificationRecord[], directory: string, sessionID: string) =>
  notifications.some((each) => !each.read && each.directory === directory && each.sessionID === sessionID);

function ShellPalette({ shell, notifications, onNewSession, onClose }: FinderProps) {
  const { context, navigation, tabs, workbench, overlays } = shell;
  const { directory, runtime } = context;
  const { view, workspaceAvailable, selectedSessionID } = useStoreValue(context.state);
  const { rows } = useRecentCatalog(context, true);
  const { centre, entries } = notifications;
  const sessions = useMemo(
    () =>
      rows.map(({ directory: owner, projectName, session, activity }) => ({
        id: session.id,
        directory: owner,
        title: rowTitle(runtime.store.get().instances[session.directory], session),
        workspace: projectName,
        updatedAt: activity,
        unread: isUnreadIn(centre.notifications, owner, session.id),
      })),
    [runtime, rows, centre.notifications],
  );
  const sessionID = view === "home" ? "" : (selectedSessionID ?? "");
  const busy = useRuntimeSelector(
    (state) => state.instances[directory]?.statuses[sessionID]?.type === "busy",
    [directory, sessionID],
  );
  const stop = () => {
    sendQueue.pauseSession(directory, sessionID);
    // If the turn can't be stopped, the conversation shows that it goes on.
    runtime.actions.stop(directory, sessionID).catch(() => {});
  };
  return (
    <Palette
      sessions={workspaceAvailable ? sessions : []}
      busy={busy}
      onClose={onClose}
      onNewSession={workspaceAvailable ? onNewSession : undefined}
      onAddWorkspace={() => void tabs.addWorkspace()}
      onToggleRight={view === "home" ? undefined : workbench.toggleRight}
      onStop={stop}
      onOpenMarket={(market) => overlays.patch({ market })}
      onOpenMemory={(returnFocus) => overlays.patch({ memory: { returnFocus } })}
      onOpenTemplates={() => {
        navigation.goHome();
        context.patch({ homeNav: "template" });
      }}
      onSearchAllSessions={() => overlays.patch({ finder: "session-search" })}
      onSelectSession={(owner, id) => {
        leadToComposer(owner === directory && id === shownConversation(context));
        void entries.selectRecent(owner, id);
      }}
    />
  );
}

function ShellSessionSearch({
  shell,
  onClose,
  ...filter
}: Omit<FinderProps, "notifications" | "onNewSession"> & FilterProps) {
  const { context, navigation } = shell;
  const { mode } = useStoreValue(context.state);
  const directories = useMemo(() => context.readWorkspaces(), [context]);
  const titleOf = useCallback(
    (session: SessionInfo) => rowTitle(context.runtime.store.get().instances[session.directory], session),
    [context],
  );
  return (
    <SessionSearchDialog
      {...filter}
      catalog={getSessionCatalogLoader(context.runtime)}
      titleOf={titleOf}
      directories={directories}
      currentDirectory={context.directory}
      mode={mode}
      onSelect={(directory, sessionID, wanted) => {
        leadToComposer(directory === context.directory && sessionID === shownConversation(context));
        void navigation.navigateToSession(directory, sessionID, undefined, wanted);
      }}
      onClose={onClose}
    />
  );
}

interface FilterProps {
  readonly filters: SessionFilter;
  readonly onFiltersChange: (filters: SessionFilter) => void;
}

/** The dialogs that find something; one at a time. */
export function FinderDialogs(props: Omit<FinderProps, "onClose">): ReactNode {
  const { shell } = props;
  const { page } = shell.context;
  const { finder } = useStoreValue(shell.overlays);
  const { sessionFilter } = useStoreValue(page.frame);
  const onClose = useCallback(() => shell.overlays.patch({ finder: undefined }), [shell]);
  const setFilter = useCallback((filters: SessionFilter) => page.patchFrame({ sessionFilter: filters }), [page]);
  switch (finder) {
    case "palette":
      return <ShellPalette {...props} onClose={onClose} />;
    case "session-search":
      return <ShellSessionSearch shell={shell} filters={sessionFilter} onFiltersChange={setFilter} onClose={onClose} />;
    case "session-filter":
      return <SessionFilterDialog filters={sessionFilter} onChange={setFilter} onClose={onClose} />;
    case "shortcut-help":
      return <ShortcutHelp onClose={onClose} />;
    default:
      return null;
  }
}
