import { translate } from "../i18n/translate";
import { relativeTimeLabel } from "../navigation/row/relativeTime";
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

/** A conversation with its project. */
export function RecentSessionRow({ session, now, onSelect }: RecentSessionRowProps) {
  const { id, directory, status, activity } = session;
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
      <span className="cut grow" data-home-scene-role="interactive" data-home-scene-surface="label">
        {`${title} · ${project}`}
      </span>
      {status === "busy" && <StateMark state="running" label={translate("ws.planet.running")} />}
      <time data-home-scene-role="secondary" data-home-scene-surface="label">
        {relativeTimeLabel(activity, now.getTime())}
      </time>
    </Row>
  );
}
