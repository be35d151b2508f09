import type { MouseEvent } from "react";
import { translate } from "../i18n/translate";
import { currentWorkspaceDirectory, unclaimedBootstrapFlag } from "../runtime/workspace/currentWorkspace";
import type { NotificationRecord } from "../session/notices/notificationCentre";
import type { WorkspaceMode } from "../state/activeSession";
import { readWorkspaceList } from "../state/workspaces";
import { Button } from "../ui/Button";
import { pathBaseName } from "../util/paths";
import { localPageStorage } from "../util/storage";

export interface HomeApprovals {
  readonly count: number;
  readonly title: string;
  readonly dir: string;
  readonly sessionID: string;
}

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
  readonly approvals: HomeApprovals | null;
  readonly onOpenApprovals?: (() => void) | undefined;
  /** Newest first. */
  readonly notifications: readonly NotificationRecord[];
  readonly onSelectNotification: (notification: NotificationRecord) => void;
  readonly onMarkAllNotificationsRead?: (() => void) | undefined;
  readonly onMarkNotificationRead?: ((id: string) => void) | undefined;
}

/** All of the user's workspaces. */
export function HomeView(props: HomeViewProps) {
  const storage = localPageStorage();
  const current = unclaimedBootstrapFlag ? undefined : currentWorkspaceDirectory;
  const directories = props.workspaceAvailable && storage ? readWorkspaceList(storage, current, props.mode) : [];
  return (
    <div data-testid="home-view" style={{ display: "grid", placeContent: "center", gap: 8, height: "100%" }}>
      {directories.map((directory) => (
        <Button
          key={directory}
          tip={directory}
          onClick={() => props.onOpenProject(directory)}
          onContextMenu={(event) => props.onWorkspaceContextMenu(directory, event)}
        >
          {pathBaseName(directory)}
        </Button>
      ))}
      <Button tone="primary" data-testid="workspace-empty-add" onClick={props.onAddWorkspace}>
        {translate("home.addProject")}
      </Button>
    </div>
  );
}
