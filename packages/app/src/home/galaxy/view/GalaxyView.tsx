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
import { type MessageDescriptor, translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import type { useProjectGroups } from "../../../state/projectGroupStore";
import { useLatest, useStoreValue } from "../../../ui/hooks";
import { endTyping } from "../../../ui/typing";
import { watchMediaQuery } from "../../../util/visibility";
import { clusterExtents } from "../engine/geometry";
import { useGalaxyAppearance } from "../placement/appearance";
import { followGalaxyPlacements } from "../placement/store";
import { type GalaxyInteraction, useGalaxyInteraction } from "../placement/useGalaxyInteraction";
import { GalaxyFooter } from "./GalaxyFooter";
import { GalaxyHeading } from "./GalaxyHeading";
import { GalaxyManager } from "./GalaxyManager";
import { GalaxyToasts } from "./GalaxyToasts";
import "./GalaxyView.css";
import { GalaxyInspector } from "./Inspector";
import { KnowledgePanel } from "./KnowledgePanel";
import { Hub, MovingWorld, StarterHint } from "./MovingParts";
import { createGalaxyLight, createGalaxyPointing } from "./pointing";
import { galaxyStylePresentation } from "./presentation";
import { type GalaxyConcept, type GalaxyProject, isProjectRunning } from "./projects";
import { useEntrance } from "./useEntrance";
import { useGalaxyScene } from "./useGalaxyScene";
import { readGalaxyStyle, useSceneChanges } from "./useSceneChanges";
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
  const [style, setStyle] = useState(readGalaxyStyle);
  const [message, setMessage] = useState<string | MessageDescriptor>("");
  const [focusClusterId, setFocusClusterId] = useState<string>();
  const [manager, setManager] = useState<{ readonly groupId?: string }>();
  const [selectedConcept, setSelectedConcept] = useState<string>();
  const [conceptFilter, setConceptFilter] = useState<string>();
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
  const { camera, displayed, measured, placement, arrangeOptions } = shown;
  const { viewport: size } = measured;
  const concept = conceptsOn ? concepts.find(({ key }) => key === selectedConcept) : undefined;
  const [pointing] = useState(() => createGalaxyPointing(() => !camera.hasPanMoved()));
  const light = useMemo(() => createGalaxyLight(pointing, displayed), [pointing, displayed]);
  const interaction = useGalaxyInteraction({
    enabled: !isEmpty && !manager,
    scene: shown.scene,
    topology: shown.topology,
    layout: displayed,
    placement,
    galaxy,
    projectIDs: projects.map(({ id }) => id),
    view: camera.view,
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
      pointing.clearKeyboard();
    },
  });
  interactionRef.current = interaction;
  const isStill = isReduced || isSuspended || size.width === 0 || interaction.dragging || camera.hasPanMoved();
  stopEntranceRef.current = useEntrance(rootRef, placement.layout, !isStill);

  useEffect(() => followGalaxyPlacements(), []);

  const { focused, openCluster, returnToOverview } = useSceneChanges({
    rootRef,
    viewportRef,
    shown,
    style,
    setStyle,
    focusClusterId,
    setFocusClusterId,
    isManaging: manager !== undefined,
    setMessage,
    clearHover: pointing.clear,
    stopAll() {
      interaction.cancel(true);
      camera.endPan();
      stopEntranceRef.current();
    },
  });

  useEffect(() => {
    if (conceptsOn) return;
    setSelectedConcept(undefined);
    setConceptFilter(undefined);
  }, [conceptsOn]);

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
    // "+" begins no word, which would keep a "0" that follows.
    endTyping();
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
  const actions = useMemo(() => ({ ...callbacks, reveal: camera.reveal }), [callbacks, camera.reveal]);
  const presentation = galaxyStylePresentation(style);
  const runningCount = projects.filter(
    (project) => (project.activityCounts?.running ?? project.busy) > 0 || isProjectRunning(project),
  ).length;
  const { hub } = displayed;
  const starter = isEmpty && focusClusterId === undefined ? displayed.nodes[0] : undefined;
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
      <GalaxyHeading
        projectCount={projects.length}
        isFocused={focusClusterId !== undefined}
        focused={focused}
        onReturn={returnToOverview}
        onAddWorkspace={props.onAddWorkspace}
      >
        {props.headerAction}
      </GalaxyHeading>
      <section
        ref={viewportRef}
        className="galaxy-viewport"
        data-testid="graph-canvas"
        data-home-scene-role="focus"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys move the view
        tabIndex={0}
        aria-label={translate("home.galaxy.canvas")}
        {...interaction.handlers}
        {...camera.panHandlers}
        onPointerMove={(event) => {
          if (!camera.isPanActive()) pointing.clearKeyboard();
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
        <MovingWorld camera={camera} layout={displayed} isHidden={size.width === 0}>
          <WorldLayer
            layout={displayed}
            edges={shown.edges}
            scale={camera.restScale}
            belowHub={belowHub}
            projects={projectMap}
            presentation={presentation}
            planetFamilies={shown.planetFamilies}
            haloFamilies={shown.haloFamilies}
            pointing={pointing}
            light={light}
            concept={concept}
            conceptCounts={conceptCounts}
            pairTarget={interaction.feedback?.target}
            dropGroup={interaction.feedback?.groupID}
            paused={isSuspended}
            actions={actions}
          />
        </MovingWorld>
      </section>
      {focusClusterId === undefined && (
        <Hub
          camera={camera}
          hub={hub}
          offset={measured.offset}
          isEmpty={isEmpty}
          isHidden={size.width === 0}
          isBusy={runningCount > 0}
          isPaused={isSuspended}
          onOpen={isEmpty ? props.onAddWorkspace : props.onHubAction}
        />
      )}
      {starter && <StarterHint camera={camera} hub={hub} offset={measured.offset} starter={starter} />}
      {!interaction.dragging && !conceptsOn && (
        <GalaxyInspector
          light={light}
          projects={projectMap}
          layout={displayed}
          usage={shown.usage.ledger}
          camera={camera}
          viewport={size}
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
        onToggleAppearance={(option) =>
          setMessage(updateAppearance({ [option]: !appearance[option] }) ? "" : "布局偏好未能保存")
        }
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
