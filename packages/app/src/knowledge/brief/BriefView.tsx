import { GitBranch, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { projectName } from "../../state/workspaces";
import { useWorkspaceChangeSummary } from "../../thread/changes/useWorkspaceChangeSummary";
import { Button } from "../../ui/Button";
import { ChangeCounts } from "../../ui/ChangeCounts";
import { formatShortcutLabel } from "../../ui/shortcuts";
import { BoardRule } from "../../ui/sketch/decorations";
import { HandDrawnIcon } from "../../ui/sketch/HandDrawnIcon";
import { MemoryNote } from "./BriefNotes";
import { BriefSection } from "./BriefSection";
import { BriefSessionCard } from "./BriefSessionCard";
import { BriefSpecSection } from "./BriefSpecSection";
import "./BriefView.css";
import { BriefWorkingSet } from "./BriefWorkingSet";
import { MonthActivityGrid } from "./MonthActivityGrid";
import { useBrief } from "./useBrief";

export interface BriefViewProps {
  readonly directory: string;
  readonly onSelectSession: (sessionID: string) => void;
  readonly onNewSession: () => void;
  readonly creatingSession?: boolean;
  readonly composer?: ReactNode;
}

/** One workspace on one board: its change, its files, its month, its memory and its conversations. */
export function BriefView({ directory, onSelectSession, onNewSession, creatingSession, composer }: BriefViewProps) {
  useLocale();
  const { sessions, statusOf, busyCount, today, overview, memory } = useBrief(directory);
  return (
    <div className="brief" data-testid="project-brief">
      <div className="brief-board">
        <BoardHead directory={directory} sessionCount={sessions.length} busyCount={busyCount} />
        {overview ? <BriefSpecSection overview={overview} /> : <NoChange isLoading={overview === undefined} />}
        <div className="brief-columns">
          <BriefWorkingSet directory={directory} />
          <MonthActivityGrid sessions={sessions} now={today} />
        </div>
        {memory.length > 0 && (
          <BriefSection
            icon="brain"
            title={translate("brief.memory")}
            note={translate("brief.memory.count", { n: memory.length })}
          >
            <ul className="brief-wall brief-memory">
              {memory.map((entry) => (
                <MemoryNote key={entry.id} entry={entry} />
              ))}
            </ul>
          </BriefSection>
        )}
      </div>
      <aside aria-label={translate("brief.sessions")}>
        <h2 className="brief-line">
          {translate("brief.sess.title")}
          <span className="muted">{translate("brief.sess.order")}</span>
        </h2>
        <div className="brief-sessions">
          {sessions.length === 0 && <p className="muted">{translate("brief.sess.empty")}</p>}
          {sessions.map((session) => (
            <BriefSessionCard
              key={session.id}
              session={session}
              status={statusOf(session.id)}
              onSelect={onSelectSession}
            />
          ))}
        </div>
        <Button size="l" busy={creatingSession} onClick={onNewSession}>
          <Plus className="i" />
          {translate("session.new")}
          <kbd>{formatShortcutLabel({ key: "n", modifiers: ["mod"] })}</kbd>
        </Button>
        <p className="muted">{translate("brief.sess.or")}</p>
        {composer}
      </aside>
    </div>
  );
}

function BoardHead(props: { readonly directory: string; readonly sessionCount: number; readonly busyCount: number }) {
  const { directory, sessionCount, busyCount } = props;
  const changes = useWorkspaceChangeSummary();
  return (
    <header>
      <h1 className="brief-line">
        <HandDrawnIcon name="tape" size={28} />
        {projectName(directory)}
      </h1>
      <p className="brief-facts">
        {changes ? (
          <>
            {!changes.detached && (
              <span className="brief-line">
                <GitBranch className="i i-s" />
                {changes.branch}
              </span>
            )}
            <span className="brief-line">
              {translate("brief.files", { n: changes.changeCount })}
              <ChangeCounts
                additions={changes.additions}
                deletions={changes.deletions}
                unavailable={changes.countsUnavailable && changes.additions + changes.deletions === 0}
              />
            </span>
          </>
        ) : (
          <span className="muted">{translate("brief.board.untracked")}</span>
        )}
        <span>{translate("brief.board.sessions", { n: sessionCount })}</span>
        {busyCount > 0 && <span>{translate("home.busy", { n: busyCount })}</span>}
      </p>
      <BoardRule />
    </header>
  );
}

function NoChange({ isLoading }: { readonly isLoading: boolean }) {
  return (
    <p className="brief-line">
      <HandDrawnIcon name="bulb" size={18} />
      {isLoading ? (
        <span role="status">{translate("brief.spec.loading")}</span>
      ) : (
        <span className="grow">
          {translate("brief.nospec.lead")} <code>/spec</code>
          {translate("brief.nospec.mid")}
          <code>specs/</code>
          {translate("brief.nospec.tail")}
        </span>
      )}
    </p>
  );
}
