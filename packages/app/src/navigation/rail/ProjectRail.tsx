import type { SessionInfo } from "@ostrel/protocol/engine";
import { BookOpen, SquarePen } from "lucide-react";
import { memo, useCallback, useSyncExternalStore } from "react";
import { ModelQuotaWidget } from "../../account/usage/ModelQuotaWidget";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import { DEFAULT_SESSION_FILTER, type SessionCatalogSnapshot, type SessionFilter } from "../../session/lists/catalogue";
import type { WorkspaceMode } from "../../state/activeSession";
import { loadSettings, onSettingsChange } from "../../state/settings";
import { projectName } from "../../state/workspaces";
import { Initial } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { Wordmark } from "../../ui/brand/Wordmark";
import { isApplePlatform } from "../../ui/shortcuts";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { hueForLabel } from "../../util/hash";
import { pathBaseName } from "../../util/paths";
import { bindListPlace, listMemoryOf } from "./listPlace";
import { type RecentSessionActions, RecentSessionList } from "./RecentSessionList";
import { WorkspaceSessionList } from "./WorkspaceSessionList";
import "./ProjectRail.css";

export interface ProjectRailProps {
  readonly directory: string;
  readonly mode?: WorkspaceMode;
  readonly activeSessionId?: string | undefined;
  readonly onGoHome?: () => void;
  readonly onSelectSession?: (sessionID: string) => void;
  readonly onCreateSession?: () => void;
  readonly creatingSession?: boolean;
  readonly showCreateSession?: boolean;
  readonly onRenameSession?: (session: SessionInfo, returnFocus: HTMLElement | null) => void;
  readonly onOpenSessionWindow?: ((session: SessionInfo) => void) | undefined;
  readonly onForkSession?: ((session: SessionInfo) => void) | undefined;
  readonly onDeleteSession?: (session: SessionInfo) => Promise<void>;
  readonly onOpenKnowledge?: (() => void) | undefined;
  readonly filters?: SessionFilter;
  /** With a catalogue the sidebar lists the conversations of all projects. */
  readonly recentCatalog?: SessionCatalogSnapshot | undefined;
  /** True when the conversation has opened. */
  readonly onSelectRecent?: ((directory: string, sessionID: string) => Promise<boolean>) | undefined;
  readonly recentActions?: RecentSessionActions | undefined;
}

const isQuotaWanted = () => loadSettings().showSidebarQuota === true;

/** The sidebar: the conversations of all projects, or of the one that is open. */
export const ProjectRail = memo(function ProjectRail(props: ProjectRailProps) {
  const { directory, recentCatalog, creatingSession = false, filters = DEFAULT_SESSION_FILTER } = props;
  useLocale();
  bumpPerformanceAuditCount("workspaceSidebarCommits", directory);
  const hasQuota = useSyncExternalStore(onSettingsChange, isQuotaWanted);
  const { places } = listMemoryOf(useRuntime());
  const listID = recentCatalog ? "" : directory;
  const bindList = useCallback(
    (list: HTMLElement | null) => {
      if (!list) return;
      const stops = [bindListPlace(list, places, listID)];
      import("../row/titleScroll").then(
        ({ bindSessionTitleScroll }) => {
          if (list.isConnected) stops.push(bindSessionTitleScroll(list));
        },
        // If the code can't be loaded, long titles just stay cut off.
        () => {},
      );
      return () => {
        for (const stop of stops) stop();
      };
    },
    [places, listID],
  );

  const newSession = props.showCreateSession && (
    <NewSessionButton directory={directory} busy={creatingSession} onClick={props.onCreateSession} />
  );
  return (
    <div className="project-rail" data-testid="project-rail" data-recent={recentCatalog !== undefined}>
      <div className="title">
        <button
          type="button"
          className="rail-home desktop-no-drag"
          data-testid="sidebar-home"
          title={translate("rail.home")}
          onClick={props.onGoHome}
        >
          <Wordmark />
        </button>
        {recentCatalog && newSession}
      </div>
      {!recentCatalog && (
        <>
          <WorkspaceCard directory={directory} onOpenKnowledge={props.onOpenKnowledge} />
          <div className="list-head">
            <h3 className="grow">{translate("rail.sessions")}</h3>
            {newSession}
          </div>
        </>
      )}
      <div className="session-frame">
        <div key={listID} ref={bindList} className="scroll" data-testid="session-list" data-keeps-focus>
          {recentCatalog ? (
            <RecentSessionList
              catalog={recentCatalog}
              directory={directory}
              activeSessionId={props.activeSessionId}
              filters={filters}
              actions={props.recentActions}
              onSelect={props.onSelectRecent}
            />
          ) : (
            <WorkspaceSessionList
              key={props.mode}
              directory={directory}
              activeSessionId={props.activeSessionId}
              filters={filters}
              creatingSession={creatingSession}
              onSelectSession={props.onSelectSession}
              onCreateSession={props.onCreateSession}
              onRenameSession={props.onRenameSession}
              onOpenSessionWindow={props.onOpenSessionWindow}
              onForkSession={props.onForkSession}
              onDeleteSession={props.onDeleteSession}
            />
          )}
        </div>
      </div>
      {hasQuota && <ModelQuotaWidget variant="sidebar" />}
    </div>
  );
});

interface NewSessionButtonProps {
  readonly directory: string;
  readonly busy: boolean;
  readonly onClick: (() => void) | undefined;
}

function NewSessionButton({ directory, busy, onClick }: NewSessionButtonProps) {
  const label = translate("session.newInWorkspace", { name: projectName(directory) });
  return (
    <Button
      icon
      tone="quiet"
      className="desktop-no-drag"
      data-testid="session-new"
      aria-label={label}
      tip={label}
      tipKeys={isApplePlatform() ? "⌘N" : "Ctrl+N"}
      busy={busy}
      disabled={busy}
      onClick={onClick}
    >
      <SquarePen className="i" />
    </Button>
  );
}

interface WorkspaceCardProps {
  readonly directory: string;
  readonly onOpenKnowledge: (() => void) | undefined;
}

function WorkspaceCard({ directory, onOpenKnowledge }: WorkspaceCardProps) {
  const folder = pathBaseName(directory);
  return (
    <div className="workspace-line" title={directory}>
      <Initial name={folder} hue={hueForLabel(folder)} />
      <span className="grow">
        <strong className="cut">{projectName(directory)}</strong>
        <span className="cut muted">{directory}</span>
      </span>
      {onOpenKnowledge && (
        <Button
          icon
          size="s"
          tone="quiet"
          aria-label={translate("workspace.knowledge")}
          tip={translate("workspace.knowledge")}
          onClick={onOpenKnowledge}
        >
          <BookOpen className="i" />
        </Button>
      )}
    </div>
  );
}
