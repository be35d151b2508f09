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
import { type GalaxyLightStore, useLight } from "./pointing";
import type { GalaxyStylePresentation } from "./presentation";
import { type GalaxyConcept, type GalaxyProject, relativesOf } from "./projects";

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
  readonly projects: ReadonlyMap<string, GalaxyProject>;
  readonly concept: GalaxyConcept | undefined;
  readonly light: GalaxyLightStore;
}

/** The lines from the hub, those between related projects, and the groups' grounds. */
export const GalaxyLines = memo(function GalaxyLines(props: GalaxyLinesProps) {
  const { layout, edges, Groups, haloFamilies, concept, light } = props;
  useLocale();
  const glow = `galaxy-glow-${useId().replace(/[^\w-]/g, "")}`;
  const { hub, clusters, nodes } = layout;
  const shared = new Set(nodes.filter(({ id }) => concept?.projectIds.includes(id)).map(({ clusterId }) => clusterId));
  const groups = new Set(clusters.filter(isGroupCluster).map(({ id }) => id));
  return (
    <svg className="galaxy-lines" width={layout.width} height={layout.height} aria-hidden="true">
      <defs>
        <radialGradient id={glow}>
          <stop stopColor="var(--accent)" stopOpacity=".1" />
          <stop offset=".5" stopColor="var(--accent)" stopOpacity=".025" />
          <stop offset="1" stopColor="var(--accent)" stopOpacity="0" />
        </radialGradient>
      </defs>
      {Groups && <Groups layout={layout} paletteIndices={haloFamilies} />}
      <GroupHitRegions layout={layout} />
      {isHubShown(layout) && (
        <ellipse cx={hub.x} cy={hub.y - 24} rx={hub.r + 54} ry={hub.r + 40} fill={`url(#${glow})`} />
      )}
      {edges.map((edge) => (
        <Spoke
          key={edge.id}
          edge={edge}
          isGrouped={groups.has(edge.clusterId)}
          isShared={shared.has(edge.clusterId)}
          hasShared={shared.size > 0}
          light={light}
        />
      ))}
      <Relations {...props} />
    </svg>
  );
});

interface Relation {
  readonly a: string;
  readonly b: string;
  readonly kind: "directory" | "knowledge";
}

/** From the project that is pointed at to its relatives, and between those that share the selected concept. */
function Relations({ layout, projects, concept, light }: GalaxyLinesProps) {
  const active = useLight(light, ({ project }) => project);
  const { hub, nodes } = layout;
  const nodeOf = (id: string) => nodes.find((node) => node.id === id);
  const project = active === undefined ? undefined : projects.get(active);
  const relatives = project ? relativesOf(projects, project) : [];
  const [first = "", ...others] = concept?.projectIds.filter((id) => projects.has(id) && nodeOf(id)) ?? [];
  const relations: readonly Relation[] = [
    ...relatives.map(({ id }) => ({ a: active ?? "", b: id, kind: "directory" as const })),
    ...others.map((id) => ({ a: first, b: id, kind: "knowledge" as const })),
  ];
  return relations.map(({ a, b, kind }) => {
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
  });
}

interface SpokeProps {
  readonly edge: GalaxyEdge;
  /** The line leads to a group, not to a single planet. */
  readonly isGrouped: boolean;
  /** A project of its cluster has the selected concept. */
  readonly isShared: boolean;
  readonly hasShared: boolean;
  readonly light: GalaxyLightStore;
}

/** On a shorter line its end would be all that is seen. */
const MIN_LENGTH_WITH_END = 12;

/** A line from the hub to a cluster. */
const Spoke = memo(function Spoke({ edge, isGrouped, isShared, hasShared, light }: SpokeProps) {
  const { clusterId, d, start, end } = edge;
  const gradient = `galaxy-spoke-${useId().replace(/[^\w-]/g, "")}`;
  const isActive = useLight(light, ({ cluster }) => cluster === clusterId) || isShared;
  const isAnyActive = useLight(light, ({ cluster }) => cluster !== undefined) || hasShared;
  const emphasis = isActive ? "on" : "off";
  const hasEnd = !isGrouped && Math.hypot(end.x - start.x, end.y - start.y) >= MIN_LENGTH_WITH_END;
  return (
    <g>
      <linearGradient id={gradient} gradientUnits="userSpaceOnUse" x1={start.x} y1={start.y} x2={end.x} y2={end.y}>
        <stop className="galaxy-spoke-stop" stopOpacity=".04" />
        <stop
          className="galaxy-spoke-stop"
          data-active={isActive || undefined}
          offset=".42"
          stopOpacity={isActive ? 0.52 : 0.3}
        />
        <stop className="galaxy-spoke-stop" offset="1" stopOpacity={isGrouped ? 0 : 0.17} />
      </linearGradient>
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
        data-grouped={isGrouped || undefined}
        data-emphasis={isAnyActive ? emphasis : undefined}
        data-home-scene-role="relation"
        d={d}
        stroke={`url(#${gradient})`}
      />
      {hasEnd && (
        <circle className="galaxy-spoke-end" cx={end.x} cy={end.y} r="1.7" data-active={isActive || undefined} />
      )}
    </g>
  );
});
