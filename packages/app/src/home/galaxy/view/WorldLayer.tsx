import { Plus } from "lucide-react";
import { type FocusEvent, type KeyboardEvent, type MouseEvent, memo, useId } from "react";
import { translate } from "../../../i18n/translate";
import { hueForLabel } from "../../../util/hash";
import { clusterExtents } from "../engine/geometry";
import { type GalaxyCluster, type GalaxyLayout, type GalaxyNode, isGroupCluster, isHubShown } from "../engine/model";
import { relationCurvePath } from "../placement/appearance";
import type { GalaxyDragFeedback } from "../placement/useGalaxyInteraction";
import { GroupHitRegions } from "./Glyphs";
import type { GalaxyStylePresentation } from "./presentation";
import { type GalaxyProject, isProjectRunning } from "./projects";
import "./WorldLayer.css";

export interface GalaxyRelation {
  readonly a: string;
  readonly b: string;
  readonly kind: "directory" | "knowledge";
}

/** What the pointer and the keyboard point at. */
export interface GalaxyHover {
  /** With `byKeyboard` it also holds while the pointer is elsewhere. */
  project(id: string | undefined, byKeyboard: boolean): void;
  cluster(id: string | undefined, byKeyboard: boolean): void;
}

export interface WorldLayerProps {
  /** As it is shown. */
  readonly layout: GalaxyLayout;
  readonly scale: number;
  /** Clusters whose title stands below them. */
  readonly belowHub: ReadonlySet<string>;
  readonly projects: ReadonlyMap<string, GalaxyProject>;
  readonly presentation: GalaxyStylePresentation;
  readonly planetFamilies: ReadonlyMap<string, number>;
  readonly haloFamilies: ReadonlyMap<string, number>;
  readonly relations: readonly GalaxyRelation[];
  readonly activeProject: string | undefined;
  readonly activeCluster: string | undefined;
  readonly conceptProjects: readonly string[];
  readonly conceptCounts: ReadonlyMap<string, number>;
  readonly feedback: GalaxyDragFeedback | undefined;
  readonly paused: boolean;
  readonly hover: GalaxyHover;
  readonly reveal: (x: number, y: number, width: number, height: number) => void;
  readonly onOpenProject: (id: string) => void;
  readonly onOpenCluster: (id: string) => void;
  readonly onManageGroup: (clusterId: string) => void;
  readonly onFilterConcepts: (projectId: string) => void;
  readonly onProjectContextMenu: (id: string, event: MouseEvent) => void;
  readonly onAddWorkspace: () => void;
}

const STARTER = "@starter";
const isKeyboardFocus = ({ target }: FocusEvent) => target.matches(":focus-visible");
const MIN_SPOKE = 40;
const twoDigits = (count: number) => String(count).padStart(2, "0");

/** Everything that stands in the galaxy, in layout units. */
export const WorldLayer = memo(function WorldLayer(props: WorldLayerProps) {
  const { layout, scale } = props;
  const titleSize = `calc(var(--ui-font-size) * ${Math.max(13, 11.5 / scale) / 14})`;
  return (
    <>
      <GalaxyLines {...props} />
      {layout.clusters.map((cluster) => (
        <ClusterRegion key={cluster.id} {...props} cluster={cluster} titleSize={titleSize} />
      ))}
      {layout.nodes.map((node) => (
        <Planet key={node.id} {...props} node={node} />
      ))}
      {layout.clusters
        .filter(({ collapsedCount }) => collapsedCount > 0)
        .map(({ id, entry, collapsedCount }) => (
          <button
            key={id}
            type="button"
            className="galaxy-more"
            data-testid="galaxy-cluster-more"
            data-cluster={id}
            data-home-scene-role="interactive"
            data-home-scene-surface="control"
            style={{ left: entry.x, top: entry.y, fontSize: titleSize }}
            aria-label={translate("home.galaxy.more", { n: collapsedCount })}
            onClick={() => props.onOpenCluster(id)}
            {...clusterHover(props, id, () => props.reveal(entry.x, entry.y, 140, 30))}
          >
            +{collapsedCount} {translate("home.galaxy.moreProjects")}
          </button>
        ))}
    </>
  );
});

function clusterHover({ hover }: WorldLayerProps, id: string, reveal: () => void) {
  return {
    onPointerEnter: () => hover.cluster(id, false),
    onPointerLeave: () => hover.cluster(undefined, false),
    onBlur: () => hover.cluster(undefined, true),
    onFocus: (event: FocusEvent) => {
      if (!isKeyboardFocus(event)) return;
      hover.cluster(id, true);
      reveal();
    },
  };
}

function GalaxyLines(props: WorldLayerProps) {
  const { layout, scale, presentation, haloFamilies, relations, conceptProjects, activeCluster } = props;
  const glow = `galaxy-glow-${useId().replace(/[^\w-]/g, "")}`;
  const { hub, clusters, nodes } = layout;
  const emphasised = new Set(nodes.filter(({ id }) => conceptProjects.includes(id)).map(({ clusterId }) => clusterId));
  if (activeCluster) emphasised.add(activeCluster);
  // Of a planet close to the hub only a speck would be left.
  const edges = presentation
    .edges(layout, { scale })
    .filter(({ start, end }) => Math.hypot(end.x - start.x, end.y - start.y) > MIN_SPOKE);
  const groups = new Set(clusters.filter(isGroupCluster).map(({ id }) => id));
  const { Groups } = presentation;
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
}

interface ClusterRegionProps extends WorldLayerProps {
  readonly cluster: GalaxyCluster;
  readonly titleSize: string;
}

function ClusterRegion({ cluster, titleSize, ...props }: ClusterRegionProps) {
  const { id, label, manual, projectIds } = cluster;
  const { x, y, rx, ry } = clusterExtents(cluster);
  const isBelow = props.belowHub.has(id);
  return (
    <div
      className="galaxy-cluster-region"
      data-testid="galaxy-cluster"
      data-cluster={id}
      data-manual={manual}
      data-active={id === props.activeCluster}
      data-drop-target={id === props.feedback?.groupID || undefined}
      data-agent-hue=""
      style={{ left: x - rx, top: y - ry, width: 2 * rx, height: 2 * ry, "--agent-hue": hueForLabel(label) }}
    >
      {isGroupCluster(cluster) && isHubShown(props.layout) && (
        <button
          type="button"
          className="galaxy-cluster-name"
          data-testid="galaxy-cluster-open"
          data-cluster={id}
          data-below={isBelow || undefined}
          data-home-scene-role="interactive"
          data-home-scene-surface="label"
          style={{ fontSize: titleSize }}
          title={`${translate("home.galaxy.openCluster", { name: label })} · ${translate(manual ? "home.galaxy.manualGroup" : "home.galaxy.directoryGroup")}`}
          onClick={() => props.onOpenCluster(id)}
          {...clusterHover(props, id, () => props.reveal(x, isBelow ? y + ry + 18 : y - ry - 18, 220, 32))}
        >
          <ClusterSignGlyph />
          <span data-home-scene-role="interactive">{label}</span>
          <span className="num muted" data-home-scene-role="secondary">
            {twoDigits(projectIds.length)}
          </span>
        </button>
      )}
      {projectIds.length === 0 && (
        <button
          type="button"
          className="galaxy-empty-group"
          data-testid="galaxy-empty-group"
          data-home-scene-role="focus"
          onClick={() => props.onManageGroup(id)}
          {...clusterHover(props, id, () => props.reveal(cluster.x, cluster.y, 140, 80))}
        >
          <Plus size={20} />
          <span data-home-scene-role="secondary" data-home-scene-surface="label">
            {translate("home.galaxy.emptyGroup")}
          </span>
        </button>
      )}
    </div>
  );
}

function ClusterSignGlyph() {
  return (
    <svg className="galaxy-cluster-sign" viewBox="0 0 18 14" width="18" height="14" aria-hidden="true">
      <path d="M2 10 9 3 16 10" />
      <circle cx="2" cy="10" r="1.5" />
      <circle cx="9" cy="3" r="1.5" />
      <circle cx="16" cy="10" r="1.5" />
    </svg>
  );
}

function Planet({ node, ...props }: WorldLayerProps & { readonly node: GalaxyNode }) {
  const { scale, hover, reveal, presentation, feedback } = props;
  const { id, x, y, r, labelWidth, clusterId } = node;
  const project = props.projects.get(id);
  const place = { left: x, top: y, width: labelWidth, "--planet-size": `${2 * r}px` };
  const labelStyle = { "--project-label-scale": Math.max(14, 12 / scale) / 14 };
  const show = () => reveal(x, y + 15, labelWidth, 2 * r + 38);

  if (id === STARTER) {
    return (
      <div className="galaxy-project galaxy-starter" data-testid="graph-empty-add" style={place}>
        <button
          type="button"
          className="galaxy-project-open"
          data-testid="workspace-empty-add"
          data-home-scene-role="focus"
          aria-label={translate("home.galaxy.start")}
          onClick={props.onAddWorkspace}
          onFocus={(event) => isKeyboardFocus(event) && show()}
        >
          <span className="galaxy-planet galaxy-starter-planet">
            <Plus size={24} />
          </span>
          <span
            className="galaxy-project-label"
            data-home-scene-role="primary"
            data-home-scene-surface="label"
            style={labelStyle}
          >
            {translate("home.galaxy.starter")}
          </span>
        </button>
      </div>
    );
  }
  if (!project) return null;

  const onKeyDown = (event: KeyboardEvent<HTMLButtonElement>) => {
    const isMenuKey = event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey);
    if (!isMenuKey || event.defaultPrevented || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    const { left, width, bottom } = event.currentTarget.getBoundingClientRect();
    const at = { clientX: left + width / 2, clientY: bottom, bubbles: true, cancelable: true };
    event.currentTarget.dispatchEvent(new window.MouseEvent("contextmenu", at));
  };
  const conceptCount = props.conceptCounts.get(id) ?? 0;
  const isActive = id === props.activeProject || props.conceptProjects.includes(id);
  const { Glyph } = presentation;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in it does what can be done; this only lights it up
    <div
      className="galaxy-project hue"
      data-testid="galaxy-project"
      data-node={id}
      data-cluster={clusterId}
      data-busy={isProjectRunning(project) || undefined}
      data-activity-state={project.activityState ?? (project.busy > 0 ? "running" : "idle")}
      data-pair-target={feedback?.target === id || undefined}
      data-active={isActive || undefined}
      data-cluster-active={clusterId === props.activeCluster || undefined}
      data-agent-hue=""
      style={{ ...place, "--agent-hue": project.hue }}
      onPointerEnter={() => hover.project(id, false)}
      onPointerLeave={() => hover.project(undefined, false)}
      onFocus={(event) => {
        if (!isKeyboardFocus(event)) return;
        hover.project(id, true);
        show();
      }}
      onBlur={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget)) hover.project(undefined, true);
      }}
    >
      <button
        type="button"
        className="galaxy-project-open"
        data-testid="graph-project-open"
        data-home-scene-role="focus"
        aria-label={project.label}
        title={project.label}
        onClick={(event) => {
          if (event.ctrlKey || event.metaKey) event.preventDefault();
          else props.onOpenProject(id);
        }}
        onKeyDown={onKeyDown}
        onContextMenu={(event) => {
          event.preventDefault();
          props.onProjectContextMenu(id, event);
        }}
      >
        <Glyph
          projectID={id}
          familyIndex={props.planetFamilies.get(id)}
          busy={project.busy > 0}
          state={project.activityState}
          paused={props.paused}
        />
        <span
          className="galaxy-project-label"
          data-home-scene-role="primary"
          data-home-scene-surface="label"
          style={labelStyle}
        >
          {project.label}
        </span>
      </button>
      {conceptCount > 0 && (
        <button
          type="button"
          className="galaxy-concept-count"
          style={labelStyle}
          data-testid="galaxy-project-concepts"
          data-home-scene-role="interactive"
          data-home-scene-surface="control"
          aria-label={translate("home.galaxy.projectConcepts", { n: conceptCount, name: project.label })}
          onClick={() => props.onFilterConcepts(id)}
        >
          {conceptCount}
        </button>
      )}
    </div>
  );
}
