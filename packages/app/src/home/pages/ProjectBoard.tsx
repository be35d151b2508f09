import { Plus } from "lucide-react";
import { type MouseEvent, memo, type ReactNode, useEffect } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { WorkspaceSummary } from "../../session/lifecycle/summaries";
import { isWorkspacePinned, projectName } from "../../state/workspaces";
import { StateMark } from "../../ui/StateMark";
import { HandDrawnIcon } from "../../ui/sketch/HandDrawnIcon";
import { seededFraction } from "../../ui/sketch/seededFraction";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { hueForLabel } from "../../util/hash";
import { pathBaseName } from "../../util/paths";
import { localPageStorage } from "../../util/storage";
import { projectSessionState } from "../useHomeProjects";
import { PageHead } from "./PageHead";

const STATE_TEXTS = {
  error: "session.loadFailed",
  loading: "session.loading",
  unloaded: "ws.unloaded",
} as const;

function statusLine(summary: WorkspaceSummary): string {
  const state = projectSessionState(summary);
  return summary.count === 0 && state !== "ready"
    ? translate(STATE_TEXTS[state])
    : translate("home.sessionCount", { n: summary.count });
}

interface ProjectNoteCardProps {
  readonly name: string;
  readonly summary: WorkspaceSummary;
  readonly pinned: boolean;
  readonly onOpen: (directory: string) => void;
  readonly onContextMenu: (directory: string, event: MouseEvent) => void;
}

/** A paper note, fastened and tilted the same way at all times. */
const ProjectNoteCard = memo(function ProjectNoteCard(props: ProjectNoteCardProps) {
  const { name, summary, pinned, onOpen, onContextMenu } = props;
  const { directory, busy, tabState } = summary;
  useLocale();
  useEffect(() => bumpPerformanceAuditCount("workspaceProjectCardCommits", directory));
  const tilt = (seededFraction(directory) * 3.6 - 1.8).toFixed(2);
  const hasPin = pinned || seededFraction(`${directory}#pin`) < 0.5;
  return (
    <button
      type="button"
      className="project-note hue"
      data-testid="home-project-note"
      data-dir={directory}
      data-tip={directory}
      data-pinned={pinned || undefined}
      style={{ "--tilt": `${tilt}deg`, "--agent-hue": hueForLabel(pathBaseName(directory)) }}
      onClick={() => onOpen(directory)}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
        onContextMenu(directory, event);
      }}
    >
      <HandDrawnIcon name={hasPin ? "pin" : "tape"} size={22} />
      <strong className="cut">{name}</strong>
      <span className="project-note-path cut muted">
        <bdi dir="ltr">{directory}</bdi>
      </span>
      <span className="project-note-state">
        {tabState === "attention" ? (
          <StateMark state="waiting" label={translate("ws.planet.waiting")} />
        ) : (
          busy > 0 && <StateMark state="running" label={translate("home.busy", { n: busy })} />
        )}
        {statusLine(summary)}
      </span>
    </button>
  );
});

export interface ProjectBoardProps {
  readonly summaries: readonly WorkspaceSummary[];
  readonly running: number;
  readonly viewToggle: ReactNode;
  readonly onOpenProject: (directory: string) => void;
  readonly onWorkspaceContextMenu: (directory: string, event: MouseEvent) => void;
  readonly onAddWorkspace: () => void;
}

/** All projects as notes on a board. */
export function ProjectBoard(props: ProjectBoardProps) {
  const { summaries, running, viewToggle, onOpenProject, onWorkspaceContextMenu, onAddWorkspace } = props;
  const storage = localPageStorage();
  return (
    <div className="home-page">
      <PageHead
        className="project-board-head"
        title={translate("home.navProjects")}
        hint={translate("home.gridHint", { n: summaries.length, b: running })}
      >
        {viewToggle}
      </PageHead>
      <div className="project-board" data-testid="home-board">
        {summaries.map((summary) => (
          <ProjectNoteCard
            key={summary.directory}
            name={projectName(summary.directory)}
            summary={summary}
            pinned={storage !== undefined && isWorkspacePinned(storage, summary.directory)}
            onOpen={onOpenProject}
            onContextMenu={onWorkspaceContextMenu}
          />
        ))}
        <button type="button" className="project-note add" data-testid="home-add-workspace" onClick={onAddWorkspace}>
          <Plus className="i" aria-hidden="true" />
          {translate("workspace.add")}
        </button>
      </div>
    </div>
  );
}
