import { translate } from "../i18n/translate";
import { formatRailRelativeTime } from "../navigation/row/relativeTime";
import { sessionMark } from "../navigation/row/SessionItem";
import { taskLifecycleLabelKey } from "../session/lifecycle/state";
import type { SessionSummary } from "../session/lifecycle/summaries";
import { useRowTitle } from "../session/titles/useListedTitle";
import { projectName } from "../state/workspaces";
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

/** A conversation with its project. */
export function RecentSessionRow({ session, now, onSelect }: RecentSessionRowProps) {
  const { id, directory, activity, lifecycle } = session;
  const mark = sessionMark(lifecycle);
  const folder = pathBaseName(directory);
  const title = useRowTitle(session, translate("home.untitledSession"));
  return (
    <Row
      kind="recent-row"
      data-tip={`${title} · ${directory}`}
      data-home-scene-role="interactive"
      data-home-scene-surface="control"
      onClick={() => onSelect(directory, id)}
    >
      <Initial name={folder} hue={hueForLabel(folder)} />
      <span className="recent-name grow" data-home-scene-role="interactive" data-home-scene-surface="label">
        <span className="cut" dir="auto">
          {title}
        </span>
        <span className="cut">{` · ${projectName(directory)}`}</span>
      </span>
      {mark !== "idle" && <StateMark state={mark} label={translate(taskLifecycleLabelKey(lifecycle))} />}
      <time data-home-scene-role="secondary" data-home-scene-surface="label">
        {formatRailRelativeTime(activity, now.getTime())}
      </time>
    </Row>
  );
}
