import { Play, Shapes } from "lucide-react";
import { memo, useEffect, useState } from "react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { unclaimedBootstrapFlag } from "../../runtime/workspace/currentWorkspace";
import { useRowTitle } from "../../session/titles/useListedTitle";
import type { WorkspaceMode } from "../../state/activeSession";
import { chooseActiveWorkspace, projectName, readWorkspaceList } from "../../state/workspaces";
import { Badge } from "../../ui/Badge";
import { Wordmark } from "../../ui/brand/Wordmark";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { readHashWorkspaceDirectory } from "../../util/route";
import { localPageStorage } from "../../util/storage";
import { RailIcon } from "./RailIcon";
import "../../ui/List.css";
import "./rails.css";

/** The conversation that was used last, in whichever project. */
interface ResumeSession {
  readonly directory: string;
  readonly id: string;
  readonly title: string;
}

export interface HomeRailProps {
  readonly mode: WorkspaceMode;
  readonly resume: ResumeSession | null;
  readonly onSelectSession: (directory: string, sessionID: string) => void;
  readonly notificationUnreadCount: number;
  /** The page of the home view that is on show. */
  readonly homeNav: string;
  readonly homeExpanded?: boolean;
  readonly onHomeNav: (page: string) => void;
  readonly onOpenPalette?: (() => void) | undefined;
}

/** The window starts in the workspace that was used last, unless its address names one. */
function chooseStartWorkspace(current: string, mode: WorkspaceMode): string {
  const storage = localPageStorage();
  if (!storage) return current;
  const list = readWorkspaceList(storage, unclaimedBootstrapFlag ? undefined : current, mode);
  const isNamed = !unclaimedBootstrapFlag && readHashWorkspaceDirectory() === current;
  return chooseActiveWorkspace(storage, current, list, isNamed, mode);
}

const PAGES = [
  { id: "graph", label: "home.navProjects", covers: ["graph", "grid"] },
  { id: "recent", label: "home.navRecent", covers: ["recent"] },
  { id: "notif", label: "home.navNotif", covers: ["notif"] },
] as const;

/** The home view's pages, and the way back to the last conversation. */
export const HomeRail = memo(function HomeRail(props: HomeRailProps) {
  const { mode, resume, homeNav, homeExpanded = true, notificationUnreadCount, onHomeNav, onOpenPalette } = props;
  useLocale();
  bumpPerformanceAuditCount("workspaceSidebarCommits", "home");
  const { directory, changeDirectory } = useRuntimeBoot();
  const [startWorkspace] = useState(() => chooseStartWorkspace(directory, mode));
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, at the start
  useEffect(() => {
    if (startWorkspace !== directory) void changeDirectory(startWorkspace);
  }, []);

  const pageButton = ({ id, label, covers }: (typeof PAGES)[number]) => {
    const isCurrent = covers.some((page) => page === homeNav);
    return (
      <button
        key={id}
        type="button"
        className="nav-row"
        data-testid={`home-nav-${id}`}
        data-rail-tooltip={translate(label)}
        aria-current={isCurrent ? "page" : undefined}
        onClick={() => onHomeNav(id)}
      >
        <RailIcon name={id} selected={isCurrent} />
        <span className="nav-text cut">{translate(label)}</span>
        {id === "notif" && notificationUnreadCount > 0 && <Badge count={notificationUnreadCount} />}
      </button>
    );
  };

  return (
    <aside data-testid="workspace-sidebar">
      <div className="home-rail" data-testid="home-rail-nav">
        {resume ? <Resume {...props} resume={resume} homeExpanded={homeExpanded} /> : <StillWordmark />}
        <nav data-testid="home-nav-work" aria-label={translate("home.navLabel")}>
          {PAGES.slice(0, 2).map(pageButton)}
          {onOpenPalette && (
            <button
              type="button"
              className="nav-row"
              data-testid="home-nav-tools"
              data-rail-tooltip={translate("palette.title")}
              aria-label={translate("palette.title")}
              onClick={onOpenPalette}
            >
              <Shapes className="i i-l" />
              <span className="nav-text cut">{translate("palette.title")}</span>
            </button>
          )}
          {PAGES.slice(2).map(pageButton)}
        </nav>
      </div>
    </aside>
  );
});

function StillWordmark() {
  return (
    <div className="resume resume-still" role="img" aria-label="Orvane">
      <Wordmark />
    </div>
  );
}

function Resume({ resume, homeExpanded, onSelectSession }: HomeRailProps & { readonly resume: ResumeSession }) {
  const title = useRowTitle(resume, translate("home.untitledSession"));
  const place = `${title} · ${projectName(resume.directory)}`;
  const label = joinLabel(translate("home.resume"), place);
  const open = () => onSelectSession(resume.directory, resume.id);
  return (
    <div className="resume">
      <button
        type="button"
        data-testid="home-resume"
        title={label}
        aria-label={label}
        data-rail-tooltip={label}
        onClick={open}
      >
        <Play className="i" />
        <Wordmark />
      </button>
      <button
        type="button"
        className="what cut"
        data-testid="home-resume-description"
        title={label}
        aria-label={label}
        inert={!homeExpanded}
        aria-hidden={!homeExpanded}
        onClick={open}
      >
        <b>{translate("home.resume")}</b> {place}
      </button>
    </div>
  );
}
