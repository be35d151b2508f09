import { Plus } from "lucide-react";
import { type FocusEvent, type KeyboardEvent, type MouseEvent, memo } from "react";
import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import { hueForLabel } from "../../../util/hash";
import { clusterExtents } from "../engine/geometry";
import {
  type GalaxyCluster,
  type GalaxyEdge,
  type GalaxyLayout,
  type GalaxyNode,
  isGroupCluster,
  isHubShown,
} from "../engine/model";
import { GalaxyLines } from "./GalaxyLines";
import { type GalaxyLightStore, type GalaxyPointing, useLight } from "./pointing";
import type { GalaxyStylePresentation } from "./presentation";
import { type GalaxyConcept, type GalaxyProject, isProjectRunning } from "./projects";
import "./WorldLayer.css";

/** The same object at each render. */
interface WorldActions {
  /** Brings a box around a layout point into view. */
  readonly reveal: (x: number, y: number, width: number, height: number) => void;
  readonly openProject: (id: string) => void;
  readonly openCluster: (id: string) => void;
  readonly manageGroup: (clusterId: string) => void;
  readonly filterConcepts: (projectId: string) => void;
  readonly contextMenu: (id: string, event: MouseEvent) => void;
  readonly addWorkspace: () => void;
}

export interface WorldLayerProps {
  /** The layout as it is shown: at a small zoom, planets make room for their labels. */
  readonly layout: GalaxyLayout;
  readonly edges: readonly GalaxyEdge[];
  readonly scale: number;
  /** Clusters whose title stands below them. */
  readonly belowHub: ReadonlySet<string>;
  readonly projects: ReadonlyMap<string, GalaxyProject>;
  readonly presentation: GalaxyStylePresentation;
  readonly planetFamilies: ReadonlyMap<string, number>;
  readonly haloFamilies: ReadonlyMap<string, number>;
  readonly pointing: GalaxyPointing;
  readonly light: GalaxyLightStore;
  /** The one whose projects are lit up. */
  readonly concept: GalaxyConcept | undefined;
  readonly conceptCounts: ReadonlyMap<string, number>;
  /** The planet and the cluster that would take what is dragged. */
  readonly pairTarget: string | undefined;
  readonly dropGroup: string | undefined;
  readonly paused: boolean;
  readonly actions: WorldActions;
}

const STARTER = "@starter";
const isKeyboardFocus = ({ target }: FocusEvent) => target.matches(":focus-visible");
const twoDigits = (count: number) => String(count).padStart(2, "0");

/** Everything that stands in the galaxy, in layout units. Each part is drawn anew only when it looks different. */
export const WorldLayer = memo(function WorldLayer(props: WorldLayerProps) {
  const { layout, scale, projects, concept, pointing, light, actions } = props;
  useLocale();
  const titleSize = `calc(var(--ui-font-size) * ${Math.max(12, 10.5 / scale) / 14})`;
  const labelScale = Math.max(14, 11.5 / scale) / 14;
  const hasHub = isHubShown(layout);
  return (
    <>
      <GalaxyLines
        layout={layout}
        edges={props.edges}
        Groups={props.presentation.Groups}
        haloFamilies={props.haloFamilies}
        projects={projects}
        concept={concept}
        light={light}
      />
      {layout.clusters.map((cluster) => (
        <ClusterRegion
          key={cluster.id}
          cluster={cluster}
          hasTitle={isGroupCluster(cluster) && hasHub}
          isBelow={props.belowHub.has(cluster.id)}
          isDropTarget={cluster.id === props.dropGroup}
          titleSize={titleSize}
          pointing={pointing}
          light={light}
          actions={actions}
        />
      ))}
      {layout.nodes.map((node) => {
        const project = projects.get(node.id);
        if (node.id === STARTER) {
          return <StarterPlanet key={node.id} node={node} labelScale={labelScale} actions={actions} />;
        }
        return (
          project && (
            <Planet
              key={node.id}
              {...node}
              project={project}
              labelScale={labelScale}
              Glyph={props.presentation.Glyph}
              family={props.planetFamilies.get(node.id)}
              conceptCount={props.conceptCounts.get(node.id) ?? 0}
              isShared={concept?.projectIds.includes(node.id) === true}
              isPairTarget={node.id === props.pairTarget}
              isPaused={props.paused}
              pointing={pointing}
              light={light}
              actions={actions}
            />
          )
        );
      })}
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
            onClick={() => actions.openCluster(id)}
            {...clusterHover(pointing, id, () => actions.reveal(entry.x, entry.y, 140, 30))}
          >
            +{collapsedCount} {translate("home.galaxy.moreProjects")}
          </button>
        ))}
    </>
  );
});

function clusterHover(pointing: GalaxyPointing, id: string, reveal: () => void) {
  return {
    onPointerEnter: () => pointing.cluster(id, false),
    onPointerLeave: () => pointing.cluster(undefined, false),
    onBlur: () => pointing.cluster(undefined, true),
    onFocus: (event: FocusEvent) => {
      if (!isKeyboardFocus(event)) return;
      pointing.cluster(id, true);
      reveal();
    },
  };
}

interface ClusterRegionProps {
  readonly cluster: GalaxyCluster;
  readonly hasTitle: boolean;
  readonly isBelow: boolean;
  readonly isDropTarget: boolean;
  readonly titleSize: string;
  readonly pointing: GalaxyPointing;
  readonly light: GalaxyLightStore;
  readonly actions: WorldActions;
}

const ClusterRegion = memo(function ClusterRegion(props: ClusterRegionProps) {
  const { cluster, isBelow, titleSize, pointing, actions } = props;
  useLocale();
  const { id, label, manual, projectIds } = cluster;
  const { x, y, rx, ry } = clusterExtents(cluster);
  const isActive = useLight(props.light, (light) => light.cluster === id);
  return (
    <div
      className="galaxy-cluster-region"
      data-testid="galaxy-cluster"
      data-cluster={id}
      data-manual={manual}
      data-active={isActive}
      data-drop-target={props.isDropTarget || undefined}
      data-agent-hue=""
      style={{ left: x - rx, top: y - ry, width: 2 * rx, height: 2 * ry, "--agent-hue": hueForLabel(label) }}
    >
      {props.hasTitle && (
        <button
          type="button"
          className="galaxy-cluster-name"
          data-testid="galaxy-cluster-open"
          data-cluster={id}
          data-below={isBelow || undefined}
          data-home-scene-role="interactive"
          data-home-scene-surface="label"
          style={{ fontSize: titleSize }}
          aria-label={translate("home.galaxy.openCluster", { name: label })}
          title={translate(manual ? "home.galaxy.manualGroup" : "home.galaxy.directoryGroup")}
          onClick={() => actions.openCluster(id)}
          {...clusterHover(pointing, id, () => actions.reveal(x, isBelow ? y + ry + 18 : y - ry - 18, 220, 32))}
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
          style={{ fontSize: titleSize }}
          onClick={() => actions.manageGroup(id)}
          {...clusterHover(pointing, id, () => actions.reveal(cluster.x, cluster.y, 140, 80))}
        >
          <Plus size={20} />
          <span data-home-scene-role="secondary" data-home-scene-surface="label">
            {translate("home.galaxy.emptyGroup")}
          </span>
        </button>
      )}
    </div>
  );
});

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

const placeOf = ({ x, y, r, labelWidth }: Pick<GalaxyNode, "x" | "y" | "r" | "labelWidth">) => ({
  left: x,
  top: y,
  width: labelWidth,
  "--planet-size": `${2 * r}px`,
});

const revealPlanet = ({ reveal }: WorldActions, { x, y, r, labelWidth }: Parameters<typeof placeOf>[0]) =>
  reveal(x, y + 15, labelWidth, 2 * r + 38);

interface StarterPlanetProps {
  readonly node: GalaxyNode;
  readonly labelScale: number;
  readonly actions: WorldActions;
}

/** Stands for the first project, until there is one. */
function StarterPlanet({ node, labelScale, actions }: StarterPlanetProps) {
  return (
    <div className="galaxy-project galaxy-starter" data-testid="graph-empty-add" style={placeOf(node)}>
      <button
        type="button"
        className="galaxy-project-open"
        data-testid="workspace-empty-add"
        data-home-scene-role="focus"
        aria-label={translate("home.galaxy.start")}
        onClick={actions.addWorkspace}
        onFocus={(event) => isKeyboardFocus(event) && revealPlanet(actions, node)}
      >
        <span className="galaxy-planet galaxy-starter-planet">
          <Plus size={24} />
        </span>
        <span
          className="galaxy-project-label"
          data-home-scene-role="primary"
          data-home-scene-surface="label"
          style={{ "--project-label-scale": labelScale }}
        >
          {translate("home.galaxy.starter")}
        </span>
      </button>
    </div>
  );
}

interface PlanetProps extends GalaxyNode {
  readonly project: GalaxyProject;
  readonly labelScale: number;
  readonly Glyph: GalaxyStylePresentation["Glyph"];
  readonly family: number | undefined;
  readonly conceptCount: number;
  /** The project has the selected concept. */
  readonly isShared: boolean;
  readonly isPairTarget: boolean;
  readonly isPaused: boolean;
  readonly pointing: GalaxyPointing;
  readonly light: GalaxyLightStore;
  readonly actions: WorldActions;
}

const Planet = memo(function Planet(props: PlanetProps) {
  const { id, clusterId, project, conceptCount, Glyph, pointing, actions } = props;
  useLocale();
  const isActive = useLight(props.light, (light) => light.project === id);
  const isClusterActive = useLight(props.light, (light) => light.cluster === clusterId);
  const labelStyle = { "--project-label-scale": props.labelScale };

  const onKeyDown = (event: KeyboardEvent<HTMLButtonElement>) => {
    const isMenuKey = event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey);
    if (!isMenuKey || event.defaultPrevented || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    const { left, width, bottom } = event.currentTarget.getBoundingClientRect();
    const at = { clientX: left + width / 2, clientY: bottom, bubbles: true, cancelable: true };
    event.currentTarget.dispatchEvent(new window.MouseEvent("contextmenu", at));
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in it does what can be done; this only lights it up
    <div
      className="galaxy-project hue"
      data-testid="galaxy-project"
      data-node={id}
      data-cluster={clusterId}
      data-busy={isProjectRunning(project) || undefined}
      data-activity-state={project.activityState ?? (project.busy > 0 ? "running" : "idle")}
      data-pair-target={props.isPairTarget || undefined}
      data-active={isActive || props.isShared || undefined}
      data-cluster-active={isClusterActive || undefined}
      data-agent-hue=""
      style={{ ...placeOf(props), "--agent-hue": project.hue }}
      onPointerEnter={() => pointing.project(id, false)}
      onPointerLeave={() => pointing.project(undefined, false)}
      onFocus={(event) => {
        if (!isKeyboardFocus(event)) return;
        pointing.project(id, true);
        revealPlanet(actions, props);
      }}
      onBlur={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget)) pointing.project(undefined, true);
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
          else actions.openProject(id);
        }}
        onKeyDown={onKeyDown}
        onContextMenu={(event) => {
          event.preventDefault();
          actions.contextMenu(id, event);
        }}
      >
        <Glyph
          projectID={id}
          familyIndex={props.family}
          busy={project.busy > 0}
          state={project.activityState}
          paused={props.isPaused}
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
          onClick={() => actions.filterConcepts(id)}
        >
          {conceptCount}
        </button>
      )}
    </div>
  );
});
