import { translate } from "../i18n/translate";
import { formatRailRelativeTime } from "../navigation/row/relativeTime";
import type { SessionSummary } from "../session/lifecycle/summaries";
import { listedTitle } from "../session/titles/autoTitle";
import { Initial } from "../ui/Badge";
import { Row } from "../ui/List";
import { StateMark } from "../ui/StateMark";
import { hueForLabel } from "../util/hash";
import { pathBaseName } from "../util/paths";

export interface RecentSessionRowProps {
  readonly session: SessionSummary;
  readonly now: Date;
  readonly onSelect: (directory: string, sessionID: string) => void;
}

const MARK_LABELS = {
  waiting: "task.lifecycle.waiting-permission",
  asking: "task.lifecycle.waiting-question",
  running: "ws.planet.running",
} as const;

function sessionMark({ permissionCount, questionCount, status }: SessionSummary): keyof typeof MARK_LABELS | undefined {
  if (permissionCount > 0) return "waiting";
  if (questionCount > 0) return "asking";
  return status === "busy" ? "running" : undefined;
}

/** A conversation with its project. */
export function RecentSessionRow({ session, now, onSelect }: RecentSessionRowProps) {
  const { id, directory, activity } = session;
  const mark = sessionMark(session);
  const project = pathBaseName(directory);
  const title = listedTitle(session, translate("home.untitledSession"));
  return (
    <Row
      kind="recent-row"
      data-tip={`${title} · ${directory}`}
      data-home-scene-role="interactive"
      data-home-scene-surface="control"
      onClick={() => onSelect(directory, id)}
    >
      <Initial name={project} hue={hueForLabel(project)} />
      <span className="recent-name grow" data-home-scene-role="interactive" data-home-scene-surface="label">
        <span className="cut">{title}</span>
        <span className="cut">{` · ${project}`}</span>
      </span>
      {mark && <StateMark state={mark} label={translate(MARK_LABELS[mark])} />}
      <time data-home-scene-role="secondary" data-home-scene-surface="label">
        {formatRailRelativeTime(activity, now.getTime())}
      </time>
    </Row>
  );
}
