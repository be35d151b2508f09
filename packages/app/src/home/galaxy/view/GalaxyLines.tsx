import { memo, useId } from "react";
import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import {
  type GalaxyEdge,
  type GalaxyHub,
  type GalaxyLayout,
  isGroupCluster,
  isHubShown,
  type Point,
} from "../engine/model";
import { GroupHitRegions } from "./Glyphs";
import type { GalaxyStylePresentation } from "./presentation";

export interface GalaxyRelation {
  readonly a: string;
  readonly b: string;
  readonly kind: "directory" | "knowledge";
}

interface Round extends Point {
  readonly r: number;
}

/** A line between two planets that leads around the hub. */
function relationCurvePath(a: Round, b: Round, hub?: GalaxyHub): string {
  const length = Math.hypot(b.x - a.x, b.y - a.y) || 1;
  const ux = (b.x - a.x) / length;
  const uy = (b.y - a.y) / length;
  const start = { x: a.x + ux * (a.r + 6), y: a.y + uy * (a.r + 6) };
  const end = { x: b.x - ux * (b.r + 6), y: b.y - uy * (b.r + 6) };
  let control = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
  if (hub && Math.hypot(control.x - hub.x, control.y - hub.y) < hub.r + 100) {
    const side = control.x < hub.x ? -1 : 1;
    control = { x: hub.x + side * (hub.r + 180), y: Math.min(a.y, b.y) - 100 };
  }
  return `M ${start.x} ${start.y} Q ${control.x} ${control.y} ${end.x} ${end.y}`;
}

export interface GalaxyLinesProps {
  readonly layout: GalaxyLayout;
  readonly edges: readonly GalaxyEdge[];
  readonly Groups: GalaxyStylePresentation["Groups"];
  readonly haloFamilies: ReadonlyMap<string, number>;
  readonly relations: readonly GalaxyRelation[];
  readonly conceptProjects: readonly string[];
  readonly activeCluster: string | undefined;
}

/** The lines from the hub, those between related projects, and the groups' grounds. */
export const GalaxyLines = memo(function GalaxyLines(props: GalaxyLinesProps) {
  const { layout, edges, Groups, haloFamilies, relations, conceptProjects, activeCluster } = props;
  useLocale();
  const glow = `galaxy-glow-${useId().replace(/[^\w-]/g, "")}`;
  const { hub, clusters, nodes } = layout;
  const emphasised = new Set(nodes.filter(({ id }) => conceptProjects.includes(id)).map(({ clusterId }) => clusterId));
  if (activeCluster) emphasised.add(activeCluster);
  const groups = new Set(clusters.filter(isGroupCluster).map(({ id }) => id));
  const nodeOf = (id: string) => nodes.find((node) => node.id === id);
  return (
    <svg className="galaxy-lines" width={layout.width} height={layout.height} aria-hidden="true">
      <defs>
        <radialGradient id={glow}>
          <stop stopColor="var(--accent)" stopOpacity=".1" />
          <stop offset=".5" stopColor="var(--accent)" stopOpacity=".025" />
          <stop offset="1" stopColor="var(--accent)" stopOpacity="0" />
        </radialGradient>
        {edges.map(({ id, clusterId, start, end }, index) => {
          const isActive = emphasised.has(clusterId);
          const ends = { x1: start.x, y1: start.y, x2: end.x, y2: end.y };
          return (
            <linearGradient key={id} id={`${glow}-spoke-${index}`} gradientUnits="userSpaceOnUse" {...ends}>
              <stop className="galaxy-spoke-stop" stopOpacity=".04" />
              <stop
                className="galaxy-spoke-stop"
                data-active={isActive || undefined}
                offset=".42"
                stopOpacity={isActive ? 0.52 : 0.3}
              />
              <stop className="galaxy-spoke-stop" offset="1" stopOpacity={groups.has(clusterId) ? 0 : 0.17} />
            </linearGradient>
          );
        })}
      </defs>
      {Groups && <Groups layout={layout} paletteIndices={haloFamilies} />}
      <GroupHitRegions layout={layout} />
      {isHubShown(layout) && (
        <ellipse cx={hub.x} cy={hub.y - 24} rx={hub.r + 54} ry={hub.r + 40} fill={`url(#${glow})`} />
      )}
      {edges.map(({ id, clusterId, d, end }, index) => {
        const isActive = emphasised.has(clusterId);
        const emphasis = isActive ? "on" : "off";
        return (
          <g key={id}>
            <path
              className="galaxy-scene-line-underlay"
              data-line="spoke"
              data-emphasis={isActive ? "on" : undefined}
              d={d}
            />
            <path
              className="galaxy-spoke"
              data-testid="galaxy-spoke"
              data-cluster={clusterId}
              data-grouped={groups.has(clusterId) || undefined}
              data-emphasis={emphasised.size > 0 ? emphasis : undefined}
              data-home-scene-role="relation"
              d={d}
              stroke={`url(#${glow}-spoke-${index})`}
            />
            {!groups.has(clusterId) && (
              <circle className="galaxy-spoke-end" cx={end.x} cy={end.y} r="1.7" data-active={isActive || undefined} />
            )}
          </g>
        );
      })}
      {relations.map(({ a, b, kind }) => {
        const [from, to] = [nodeOf(a), nodeOf(b)];
        if (!from || !to) return null;
        const isDirect = kind === "directory" && !isHubShown(layout);
        const d = relationCurvePath(from, to, isDirect ? undefined : hub);
        return (
          <g key={`${kind}:${b}`}>
            <path className="galaxy-scene-line-underlay" data-line="relation" data-kind={kind} d={d} />
            <path className="galaxy-relation" data-kind={kind} data-home-scene-role="relation" d={d}>
              <title>
                {translate(kind === "directory" ? "home.galaxy.directoryRelation" : "home.galaxy.knowledgeRelation")}
              </title>
            </path>
          </g>
        );
      })}
    </svg>
  );
});
