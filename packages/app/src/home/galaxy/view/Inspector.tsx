import { Orbit } from "lucide-react";
import { useDeferredValue } from "react";
import { joinList } from "../../../i18n/format";
import { getLocale, translate } from "../../../i18n/translate";
import type { ProjectUsage } from "../../../state/projectUsage";
import type { GalaxyLayout, Size } from "../engine/model";
import { type GalaxyLightStore, useLight } from "./pointing";
import { type GalaxyProject, relativesOf } from "./projects";
import { type GalaxyCameraControl, useMovingView } from "./useGalaxyCamera";
import "./Inspector.css";

/** The box at the lower left in which a project is described, with some room for its planet. */
const ROOM = { width: 360, height: 340 };

export interface GalaxyInspectorProps {
  readonly light: GalaxyLightStore;
  readonly projects: ReadonlyMap<string, GalaxyProject>;
  readonly layout: GalaxyLayout;
  readonly usage: ReadonlyMap<string, ProjectUsage>;
  readonly camera: GalaxyCameraControl;
  readonly viewport: Size;
}

function sessionsText({ sessionState, sessions, activityCounts, busy }: GalaxyProject): string {
  if (sessionState === "unloaded") return translate("ws.unloaded");
  if (sessionState === "loading") return translate("session.loading");
  if (sessionState === "error") return translate("session.loadFailed");
  const count = translate("home.sessionCount", { n: sessions });
  return activityCounts || busy === 0 ? count : `${count} · ${translate("home.galaxy.running", { n: busy })}`;
}

/** All about the project that is pointed at. It goes to the right where the project itself stands at the lower left. */
export function GalaxyInspector(props: GalaxyInspectorProps) {
  const { projects, layout, viewport } = props;
  // Deferred, so that the planet lights up first, and the pointer can pass over many planets without a delay.
  const id = useDeferredValue(useLight(props.light, (light) => light.project));
  const project = id === undefined ? undefined : projects.get(id);
  const node = layout.nodes.find((each) => each.id === id);
  const isAside = useMovingView(
    props.camera,
    ({ offsetX, offsetY, scale }) =>
      node !== undefined &&
      offsetX + node.x * scale < ROOM.width &&
      offsetY + node.y * scale > viewport.height - ROOM.height,
  );
  if (!project) return null;
  const { activityCounts, last } = project;
  const cluster = layout.clusters.find(({ id }) => id === node?.clusterId);
  const usage = props.usage.get(project.id);
  const relatives = relativesOf(projects, project);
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
