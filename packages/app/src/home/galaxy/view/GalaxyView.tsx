import { ArrowLeft, Orbit, Plus } from "lucide-react";
import {
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type ReactNode,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { type MessageDescriptor, makeMessageDescriptor, translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import type { useProjectGroups } from "../../../state/projectGroupStore";
import { loadSettings, onSettingsChange } from "../../../state/settings";
import { Button } from "../../../ui/Button";
import { BrandMark } from "../../../ui/brand/BrandMark";
import { Wordmark } from "../../../ui/brand/Wordmark";
import { useStoreValue } from "../../../ui/hooks";
import { useLatest } from "../../../ui/layers";
import { sendPageEvent } from "../../../util/pageEvents";
import { watchMediaQuery } from "../../../util/visibility";
import { clusterExtents } from "../engine/geometry";
import type { GalaxyCamera, Point, Size } from "../engine/model";
import { useGalaxyAppearance } from "../placement/appearance";
import type { GalaxyViewState } from "../placement/dragging";
import { followGalaxyPlacements, restoreGalaxyStyle } from "../placement/store";
import { type GalaxyInteraction, useGalaxyInteraction } from "../placement/useGalaxyInteraction";
import { GalaxyFooter } from "./GalaxyFooter";
import { GalaxyManager } from "./GalaxyManager";
import { GalaxyToasts } from "./GalaxyToasts";
import "./GalaxyView.css";
import { GalaxyInspector } from "./Inspector";
import { KnowledgePanel } from "./KnowledgePanel";
import { galaxyStylePresentation } from "./presentation";
import { type GalaxyConcept, type GalaxyProject, isProjectRunning } from "./projects";
import { useEntrance } from "./useEntrance";
import { useGalaxyScene } from "./useGalaxyScene";
import { useHighlight } from "./useHighlight";
import { WorldLayer } from "./WorldLayer";

const reducedMotion = watchMediaQuery("(prefers-reduced-motion: reduce)");

export interface GalaxyViewProps {
  readonly projects: readonly GalaxyProject[];
  readonly concepts: readonly GalaxyConcept[];
  readonly conceptsOn?: boolean;
  /** Missing where there is no project memory. */
  readonly onToggleConcepts?: (() => void) | undefined;
  readonly onOpenProject: (id: string) => void;
  /** What the hub does when there are projects. */
  readonly onHubAction: () => void;
  readonly onAddWorkspace: () => void;
  readonly onProjectContextMenu: (id: string, event: MouseEvent) => void;
  readonly headerAction?: ReactNode;
  readonly activityActions?: ReactNode;
  readonly groups: ReturnType<typeof useProjectGroups>;
  /** Grows when a project was opened. */
  readonly usageRevision?: number;
}

const readStyle = () => loadSettings().galaxyStyle ?? "custom";

/** The window is in the background: what moves by itself rests. */
function useSuspended(): boolean {
  return useSyncExternalStore(subscribeWindow, () => document.hidden || !document.hasFocus());
}
function subscribeWindow(listener: () => void): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  window.addEventListener("focus", listener, { signal });
  window.addEventListener("blur", listener, { signal });
  document.addEventListener("visibilitychange", listener, { signal });
  return () => listeners.abort();
}

/** All projects as planets around a hub. */
export const GalaxyView = memo(function GalaxyView(props: GalaxyViewProps) {
  const { projects, concepts, conceptsOn = false, groups, usageRevision = 0 } = props;
  useLocale();
  const rootRef = useRef<HTMLElement>(null);
  const viewportRef = useRef<HTMLElement>(null);
  const settingsRef = useRef<HTMLButtonElement>(null);
  const knowledgeRef = useRef<HTMLButtonElement>(null);
  const [style, setStyle] = useState(readStyle);
  const [message, setMessage] = useState<string | MessageDescriptor>("");
  const [focusClusterId, setFocusClusterId] = useState<string>();
  const [manager, setManager] = useState<{ readonly groupId?: string }>();
  const [selectedConcept, setSelectedConcept] = useState<string>();
  const [conceptFilter, setConceptFilter] = useState<string>();
  const overviewCamera = useRef<GalaxyCamera>(undefined);
  const isSuspended = useSuspended();
  const isReduced = useStoreValue(reducedMotion);
  const isEmpty = projects.length === 0;
  const { galaxy } = groups;

  const { options: appearance, update: updateAppearance } = useGalaxyAppearance();
  const interactionRef = useRef<GalaxyInteraction>(undefined);
  const stopEntranceRef = useRef(() => {});
  const shown = useGalaxyScene({
    rootRef,
    viewportRef,
    projects,
    galaxy,
    style,
    appearance,
    focusClusterId,
    hasKnowledge: conceptsOn,
    usageRevision,
    isDragging: () => interactionRef.current?.isDragging() === true,
    onMoveStart: () => stopEntranceRef.current(),
  });
  const { camera, displayed, measured, placement, saveView, arrangeOptions } = shown;
  const { state } = camera;
  const { viewport: size } = measured;
  const concept = conceptsOn ? concepts.find(({ key }) => key === selectedConcept) : undefined;
  const highlight = useHighlight({ projects, layout: displayed, concept, hasPanMoved: camera.hasPanMoved });
  const { activeProject, hover, clear: clearHover, clearKeyboard } = highlight;
  const interaction = useGalaxyInteraction({
    enabled: !isEmpty && !manager,
    scene: shown.scene,
    topology: shown.topology,
    layout: displayed,
    placement,
    galaxy,
    projectIDs: projects.map(({ id }) => id),
    view: () => camera.latestState.current,
    viewport: () => viewportRef.current,
    setCamera: camera.setCamera,
    focusClusterID: focusClusterId,
    restoreFocus: setFocusClusterId,
    fitLabels: shown.labels,
    arrangeContext: JSON.stringify([arrangeOptions, size]),
    obstacles: measured.obstacles,
    beforeDrag() {
      stopEntranceRef.current();
      camera.settle();
      clearKeyboard();
    },
  });
  interactionRef.current = interaction;
  const isStill = isReduced || isSuspended || size.width === 0 || interaction.dragging || camera.isPanning;
  stopEntranceRef.current = useEntrance(rootRef, placement.layout, !isStill);

  useEffect(() => followGalaxyPlacements(), []);

  // One cluster alone, and back

  const focusSoon = (find: () => HTMLElement | null | undefined) => {
    camera.suppressReveal.current = true;
    requestAnimationFrame(() => {
      find()?.focus({ preventScroll: true });
      camera.suppressReveal.current = false;
    });
  };
  const openCluster = (id: string) => {
    const saved = saveView();
    if (!saved.ok) return setMessage(saved.reason || "视角未能保存");
    overviewCamera.current = camera.override;
    setFocusClusterId(id);
    camera.setCamera(undefined);
    clearHover();
    focusSoon(() => rootRef.current?.querySelector<HTMLElement>('[data-testid="galaxy-overview"]'));
  };
  const returnToOverview = () => {
    const saved = saveView();
    if (!saved.ok) return setMessage(saved.reason || "视角未能保存");
    const left = focusClusterId;
    setFocusClusterId(undefined);
    camera.setCamera(overviewCamera.current);
    clearHover();
    if (manager || left === undefined) return;
    const selector = `[data-testid="galaxy-cluster-open"][data-cluster="${CSS.escape(left)}"]`;
    focusSoon(() => rootRef.current?.querySelector<HTMLElement>(selector) ?? viewportRef.current);
  };
  const focused = focusClusterId === undefined ? undefined : displayed.clusters.find(({ id }) => id === focusClusterId);
  const latestReturn = useLatest(returnToOverview);
  const isFocusLost = focusClusterId !== undefined && !focused;
  useEffect(() => {
    if (isFocusLost) latestReturn.current();
  }, [isFocusLost, latestReturn]);

  // Another style is another scene

  const switchStyle = useLatest(() => {
    const next = readStyle();
    if (next === style) return;
    interaction.cancel(true);
    camera.endPan();
    stopEntranceRef.current();
    const saved = saveView();
    if (saved.ok) {
      setMessage("");
    } else {
      const reason = saved.reason || translate("shell.viewSaveFailed");
      const isRestored = restoreGalaxyStyle(next, style).ok;
      setMessage(makeMessageDescriptor(isRestored ? "shell.viewNotSwitched" : "shell.viewRestoreFailed", { reason }));
      if (isRestored) return sendPageEvent("ostrel:settings-changed");
    }
    overviewCamera.current = undefined;
    camera.setCamera(undefined);
    clearHover();
    setStyle(readStyle());
  });
  useEffect(() => {
    switchStyle.current();
    return onSettingsChange(() => switchStyle.current());
  }, [switchStyle]);

  useEffect(() => {
    if (conceptsOn) return;
    setSelectedConcept(undefined);
    setConceptFilter(undefined);
  }, [conceptsOn]);

  // What is lit up

  const projectMap = useMemo(() => new Map(projects.map((project) => [project.id, project])), [projects]);
  const conceptCounts = useMemo(() => {
    const counts = new Map<string, number>();
    for (const each of conceptsOn ? concepts : []) {
      for (const id of new Set(each.projectIds)) counts.set(id, (counts.get(id) ?? 0) + 1);
    }
    return counts;
  }, [conceptsOn, concepts]);
  const belowHub = useMemo(() => {
    const { clusters, hub } = displayed;
    return new Set(clusters.filter((cluster) => clusterExtents(cluster).y >= hub.y).map(({ id }) => id));
  }, [displayed]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const isModified = event.ctrlKey || event.metaKey || event.altKey;
    if (event.defaultPrevented || event.nativeEvent.isComposing || isModified || manager) return;
    stopEntranceRef.current();
    if (event.key === "Escape") {
      if (!camera.isPanActive() && focusClusterId === undefined) return;
      event.preventDefault();
      if (camera.isPanActive()) camera.endPan();
      else returnToOverview();
      return;
    }
    if (event.target !== event.currentTarget || camera.isPanActive()) return;
    if (event.key === "0") shown.showAll();
    else if (!camera.moveByKey(event.key)) return;
    event.preventDefault();
  };

  const callbacks = useStableCallbacks({
    openCluster,
    openProject: props.onOpenProject,
    addWorkspace: props.onAddWorkspace,
    contextMenu(id: string, event: MouseEvent) {
      camera.endPan();
      props.onProjectContextMenu(id, event);
    },
    manageGroup: (clusterId: string) => setManager({ groupId: clusterId.replace(/^group:/, "") }),
    filterConcepts(id: string) {
      setConceptFilter(id);
      setSelectedConcept(undefined);
    },
  });
  const actions = useMemo(() => ({ ...callbacks, hover, reveal: camera.reveal }), [callbacks, hover, camera.reveal]);
  const presentation = galaxyStylePresentation(style);
  const runningCount = projects.filter(
    (project) => (project.activityCounts?.running ?? project.busy) > 0 || isProjectRunning(project),
  ).length;
  const { hub } = displayed;
  const starter = isEmpty && focusClusterId === undefined ? displayed.nodes[0] : undefined;
  const hubAction = translate(isEmpty ? "home.galaxy.start" : "home.navRecent");
  const eyebrow = `${translate("home.galaxy.eyebrow")}: ${projects.length}`;
  const closeKnowledge = () => {
    knowledgeRef.current?.focus({ preventScroll: true });
    props.onToggleConcepts?.();
  };

  return (
    <section
      ref={rootRef}
      className={`graph-wrap galaxy galaxy-modern ${presentation.className}`}
      data-galaxy-style={style}
      data-testid={isEmpty ? "workspace-empty-state" : undefined}
      data-drag-active={interaction.dragging || undefined}
      data-suspended={isSuspended || undefined}
      data-knowledge={conceptsOn}
    >
      <header className="galaxy-heading">
        {focusClusterId === undefined ? (
          <span
            className="eyebrow"
            role="img"
            aria-label={eyebrow}
            title={eyebrow}
            data-home-scene-role="secondary"
            data-home-scene-surface="label"
          >
            <Orbit className="i" />
            {translate("home.galaxy.eyebrow")}
            <span className="num">{String(projects.length).padStart(2, "0")}</span>
          </span>
        ) : (
          <Button
            data-testid="galaxy-overview"
            data-home-scene-role="interactive"
            data-home-scene-surface="label"
            onClick={returnToOverview}
          >
            <ArrowLeft className="i" />
            {translate("home.galaxy.overview")}
          </Button>
        )}
        {focused && (
          <span className="galaxy-focus-name" data-home-scene-role="secondary" data-home-scene-surface="label">
            <strong className="cut">{focused.label}</strong>
            <small data-testid="galaxy-classification">
              {translate(focused.manual ? "home.galaxy.manualGroup" : "home.galaxy.directoryGroup")} ·{" "}
              {translate("home.galaxy.membersCount", { n: focused.projectIds.length })}
            </small>
          </span>
        )}
        {!isEmpty && (
          <Button
            data-testid="galaxy-add-project"
            data-home-scene-role="interactive"
            data-home-scene-surface="control"
            onClick={props.onAddWorkspace}
          >
            <Plus className="i" />
            {translate("home.addProject")}
          </Button>
        )}
        {props.headerAction}
      </header>
      <section
        ref={viewportRef}
        className="galaxy-viewport"
        data-testid="graph-canvas"
        data-panning={camera.isPanning || undefined}
        data-home-scene-role="focus"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys move the view
        tabIndex={0}
        aria-label={translate("home.galaxy.canvas")}
        {...interaction.handlers}
        {...camera.panHandlers}
        onPointerMove={(event) => {
          if (!camera.isPanActive()) clearKeyboard();
          camera.panHandlers.onPointerMove(event);
        }}
        onLostPointerCapture={(event) => {
          interaction.onLostPointerCapture(event);
          camera.panHandlers.onPointerCancel(event);
        }}
        onContextMenu={(event) => {
          camera.endPan();
          interaction.cancel(true);
          if (!(event.target instanceof Element && event.target.closest("button"))) event.preventDefault();
        }}
        onKeyDown={onKeyDown}
      >
        <div
          className="galaxy-world"
          data-testid="galaxy-world"
          style={{
            width: displayed.width,
            height: displayed.height,
            transform: `translate(${state.offsetX}px, ${state.offsetY}px) scale(${state.scale})`,
            visibility: size.width === 0 ? "hidden" : undefined,
          }}
        >
          <WorldLayer
            layout={displayed}
            edges={shown.edges}
            scale={camera.restScale}
            belowHub={belowHub}
            projects={projectMap}
            presentation={presentation}
            planetFamilies={shown.planetFamilies}
            haloFamilies={shown.haloFamilies}
            relations={highlight.relations}
            activeProject={activeProject?.id}
            activeCluster={highlight.activeCluster}
            conceptProjects={highlight.conceptProjects}
            conceptCounts={conceptCounts}
            pairTarget={interaction.feedback?.target}
            dropGroup={interaction.feedback?.groupID}
            paused={isSuspended}
            actions={actions}
          />
        </div>
      </section>
      {focusClusterId === undefined && (
        <button
          type="button"
          className="hub"
          data-testid="hub-scratch-open"
          data-home-scene-role="focus"
          style={{
            left: measured.offset.left + state.offsetX + hub.x * state.scale,
            top: measured.offset.top + state.offsetY + hub.y * state.scale,
            visibility: size.width === 0 ? "hidden" : undefined,
          }}
          onClick={isEmpty ? props.onAddWorkspace : props.onHubAction}
          onFocus={({ target }) => target.matches(":focus-visible") && camera.reveal(hub.x, hub.y, 230, 300)}
        >
          <BrandMark size={96} busy={runningCount > 0} paused={isSuspended} />
          <span data-home-scene-role="primary" data-home-scene-surface="label">
            <Wordmark />
          </span>
          <span className="muted" data-home-scene-role="secondary" data-home-scene-surface="label">
            {translate("home.galaxy.hubSubtitle")}
          </span>
          <small data-home-scene-role="interactive" data-home-scene-surface="label">
            {isEmpty && <Plus className="i i-s" />}
            {hubAction}
          </small>
        </button>
      )}
      {starter && (
        <div
          className="galaxy-empty-hint"
          data-below={Math.abs(starter.x - hub.x) > Math.abs(starter.y - hub.y) || undefined}
          style={{
            left: `max(150px, ${measured.offset.left + state.offsetX + starter.x * state.scale}px)`,
            top: measured.offset.top + state.offsetY + starter.y * state.scale,
          }}
        >
          <strong data-home-scene-role="primary" data-home-scene-surface="label">
            {translate("home.galaxy.empty")}
          </strong>
          <p data-home-scene-role="secondary" data-home-scene-surface="label">
            {translate("home.galaxy.starterHint")}
          </p>
        </div>
      )}
      {activeProject && !interaction.dragging && !conceptsOn && (
        <GalaxyInspector
          project={activeProject}
          cluster={displayed.clusters.find(({ id }) => id === highlight.activeNode?.clusterId)}
          usage={shown.usage.ledger.get(activeProject.id)}
          isAside={isBelowInspector(highlight.activeNode, state, size)}
          relatives={highlight.relatives}
        />
      )}
      {conceptsOn && (
        <KnowledgePanel
          projects={projectMap}
          concepts={concepts}
          selectedKey={selectedConcept}
          filter={conceptFilter}
          onSelect={setSelectedConcept}
          onClearFilter={() => {
            setConceptFilter(undefined);
            setSelectedConcept(undefined);
          }}
          onOpenProject={props.onOpenProject}
          onClose={closeKnowledge}
        />
      )}
      <GalaxyFooter
        camera={camera}
        interaction={interaction}
        isFocused={focusClusterId !== undefined}
        isEmpty={isEmpty}
        isManaging={manager !== undefined}
        knowledgeShown={conceptsOn}
        appearance={appearance}
        radialHint={style === "classic"}
        activityActions={props.activityActions}
        settingsRef={settingsRef}
        knowledgeRef={knowledgeRef}
        onCenter={shown.showAll}
        onArrange={() => interaction.arrange(arrangeOptions, shown.usage.ledger, shown.usage.now)}
        onToggleAppearance={(option) => {
          const isStored = updateAppearance({ [option]: !appearance[option] });
          setMessage(isStored ? "" : "布局偏好未能保存");
        }}
        onManage={() => setManager({})}
        onToggleConcepts={props.onToggleConcepts}
      />
      <GalaxyToasts interaction={interaction} message={message} groups={groups} />
      {manager && (
        <GalaxyManager
          projects={projects}
          galaxy={galaxy}
          onCreateGroup={groups.createGroup}
          onRenameGroup={groups.renameGroup}
          onDissolveGroup={groups.dissolveGroup}
          onAssignProject={groups.assignProject}
          error={groups.error}
          initialGroupId={manager.groupId}
          onClose={() => {
            setManager(undefined);
            settingsRef.current?.focus();
          }}
        />
      )}
    </section>
  );
});

/** The box at the lower left in which a project is described, with some room for its planet. */
const INSPECTOR = { width: 360, height: 340 };

function isBelowInspector(node: Point | undefined, { offsetX, offsetY, scale }: GalaxyViewState, size: Size): boolean {
  return (
    node !== undefined &&
    offsetX + node.x * scale < INSPECTOR.width &&
    offsetY + node.y * scale > size.height - INSPECTOR.height
  );
}

/** The same functions at each render, which call the newest ones. */
function useStableCallbacks<T extends Record<string, (...args: never[]) => void>>(callbacks: T): T {
  const latest = useLatest(callbacks);
  const [stable] = useState(() => {
    const wrap =
      (key: string) =>
      (...args: never[]) =>
        latest.current[key]?.(...args);
    return Object.fromEntries(Object.keys(callbacks).map((key) => [key, wrap(key)])) as T;
  });
  return stable;
}
