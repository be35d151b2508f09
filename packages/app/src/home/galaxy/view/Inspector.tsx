import { Orbit } from "lucide-react";
import { joinList } from "../../../i18n/format";
import { getLocale, translate } from "../../../i18n/translate";
import type { ProjectUsage } from "../../../state/projectUsage";
import type { GalaxyCluster } from "../engine/model";
import type { GalaxyProject } from "./projects";
import "./Inspector.css";

export interface GalaxyInspectorProps {
  readonly project: GalaxyProject;
  readonly cluster: GalaxyCluster | undefined;
  readonly usage: ProjectUsage | undefined;
  /** On the right, where the project itself stands at the lower left. */
  readonly isAside: boolean;
  /** Projects whose directory holds this one, or lies in it. */
  readonly relatives: readonly GalaxyProject[];
}

function sessionsText({ sessionState, sessions, activityCounts, busy }: GalaxyProject): string {
  if (sessionState === "unloaded") return translate("ws.unloaded");
  if (sessionState === "loading") return translate("session.loading");
  if (sessionState === "error") return translate("session.loadFailed");
  const count = translate("home.sessionCount", { n: sessions });
  return activityCounts || busy === 0 ? count : `${count} · ${translate("home.galaxy.running", { n: busy })}`;
}

/** All about the project under the pointer. */
export function GalaxyInspector({ project, cluster, usage, relatives, isAside }: GalaxyInspectorProps) {
  const { activityCounts, last } = project;
  const lastOpened = usage && new Date(usage.last);
  return (
    <aside className="galaxy-inspector" data-testid="graph-inspector" data-aside={isAside || undefined} aria-live="off">
      <strong>
        <Orbit className="i i-s" />
        <span className="cut">{project.label}</span>
      </strong>
      <p className="galaxy-inspector-path">{project.sub || project.id}</p>
      <p>{sessionsText(project)}</p>
      {activityCounts && (
        <p data-testid="galaxy-project-activity" title={translate("ws.galaxy.activityHint")}>
          {translate("ws.galaxy.activity", { ...activityCounts })}
        </p>
      )}
      <p>{usage ? translate("ws.galaxy.opened", { n: usage.days.length }) : translate("ws.galaxy.new")}</p>
      {lastOpened && (
        <p>
          {translate("ws.galaxy.lastOpened")}
          <time dateTime={lastOpened.toISOString()} title={lastOpened.toISOString()}>
            {lastOpened.toLocaleString(getLocale())}
          </time>
        </p>
      )}
      {last && (
        <p>
          {translate("ws.galaxy.engineActivity")}
          {last}
        </p>
      )}
      <p data-testid="galaxy-project-classification">
        {cluster?.manual
          ? `${translate("home.galaxy.manualGroup")} · ${cluster.label}`
          : translate("home.galaxy.automatic")}
      </p>
      {relatives.length > 0 && (
        <p>
          {translate("home.galaxy.directoryRelation")} · {joinList(relatives.map(({ label }) => label))}
        </p>
      )}
    </aside>
  );
}
