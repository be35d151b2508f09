import { ArrowLeft, Check, Orbit, Plus, Undo2 } from "lucide-react";
import {
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type ReactNode,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import {
  type MessageDescriptor,
  makeMessageDescriptor,
  resolveMessage,
  translate,
  translatePhrase,
} from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import type { useProjectGroups } from "../../../state/projectGroupStore";
import { type ProjectUsage, readProjectUsage } from "../../../state/projectUsage";
import { loadSettings, onSettingsChange } from "../../../state/settings";
import { Button } from "../../../ui/Button";
import { BrandMark } from "../../../ui/brand/BrandMark";
import { Wordmark } from "../../../ui/brand/Wordmark";
import { useLatest } from "../../../ui/layers";
import { sendPageEvent } from "../../../util/pageEvents";
import { localPageStorage } from "../../../util/storage";
import { watchMediaQuery } from "../../../util/visibility";
import { fitGalaxyCamera } from "../engine/camera";
import { clusterExtents } from "../engine/geometry";
import type { GalaxyCamera } from "../engine/model";
import { displayGalaxyAt } from "../engine/zoomed";
import { useGalaxyAppearance } from "../placement/appearance";
import { homeSceneKey } from "../placement/scenes";
import { followGalaxyPlacements, galaxyPlacements, restoreGalaxyStyle } from "../placement/store";
import { type GalaxyInteraction, useGalaxyInteraction } from "../placement/useGalaxyInteraction";
import { useGalaxyPlacement } from "../placement/useGalaxyPlacement";
import { GalaxyFooter } from "./GalaxyFooter";
import { GalaxyManager } from "./GalaxyManager";
import "./GalaxyView.css";
import { GalaxyInspector } from "./Inspector";
import { KnowledgePanel } from "./KnowledgePanel";
import { galaxyStylePresentation } from "./presentation";
import { type GalaxyConcept, type GalaxyProject, isProjectRunning } from "./projects";
import { useEntrance } from "./useEntrance";
import { useGalaxyCamera } from "./useGalaxyCamera";
import { useGalaxyLayout } from "./useGalaxyLayout";
import { useLabelMetrics } from "./useLabelMetrics";
import { useSelfArrangement } from "./useSelfArrangement";
import { stageOf, useStageMeasurements } from "./useStageMeasurements";
import { type GalaxyHover, type GalaxyRelation, WorldLayer } from "./WorldLayer";

const reducedMotion = watchMediaQuery("(prefers-reduced-motion: reduce)");
const NO_CONCEPTS: readonly string[] = [];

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

function readUsage(): { readonly now: number; readonly ledger: ReadonlyMap<string, ProjectUsage> } {
  const now = Date.now();
  const storage = localPageStorage();
  try {
    return { now, ledger: storage ? readProjectUsage(storage, now) : new Map() };
  } catch {
    // Unreadable: as if nothing had been opened.
    return { now, ledger: new Map() };
  }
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

/** What the pointer or the keyboard points at; the keyboard wins. */
function useHover(hasPanMoved: () => boolean) {
  const [pointer, setPointer] = useState<{ readonly project?: string; readonly cluster?: string }>({});
  const [keyboard, setKeyboard] = useState<{ readonly project?: string; readonly cluster?: string }>({});
  const canHover = useLatest(() => !hasPanMoved());
  const hover = useMemo((): GalaxyHover => {
    const set = (byKeyboard: boolean) => (byKeyboard ? setKeyboard : setPointer);
    return {
      project(id, byKeyboard) {
        if (id === undefined) set(byKeyboard)({});
        else if (byKeyboard || canHover.current()) set(byKeyboard)({ project: id });
      },
      cluster: (id, byKeyboard) => set(byKeyboard)(id === undefined ? {} : { cluster: id }),
    };
  }, [canHover]);
  const clear = useCallback(() => {
    setPointer({});
    setKeyboard({});
  }, []);
  const clearKeyboard = useCallback(() => setKeyboard((last) => (last.project || last.cluster ? {} : last)), []);
  return { pointer, keyboard, hover, clear, clearKeyboard };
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
  const isReduced = useSyncExternalStore(reducedMotion.subscribe, reducedMotion.getSnapshot);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again when a project was opened
  const usage = useMemo(readUsage, [usageRevision]);
  const isEmpty = projects.length === 0;
  const { galaxy } = groups;

  const measured = useStageMeasurements(rootRef, viewportRef, focusClusterId);
  const { options: appearance, update: updateAppearance } = useGalaxyAppearance();
  const labels = useLabelMetrics(projects.map(({ id }) => id));
  const stage = useMemo(
    () => (focusClusterId === undefined ? stageOf(measured, labels) : undefined),
    [measured, labels, focusClusterId],
  );
  const layoutOptions = useMemo(
    () => ({ ...appearance, style, ...(style === "classic" && { stage }) }),
    [appearance, style, stage],
  );
  const {
    layout: draft,
    topology,
    planetFamilies,
    haloFamilies,
  } = useGalaxyLayout({
    projects,
    galaxy,
    focusClusterId,
    aspect: measured.aspect,
    options: layoutOptions,
    usage: usage.ledger,
    usageTime: usage.now,
  });
  const scene = homeSceneKey(focusClusterId, style);
  const { viewport: size } = measured;
  const isUntouched = !isEmpty && galaxyPlacements.readAnchors(scene) === undefined;
  const arrangeOptions = { ...layoutOptions, aspectRatio: size.width / size.height, stage };
  const { layout, isArranging } = useSelfArrangement(
    draft,
    isUntouched && stage ? { size, options: arrangeOptions, fitLabels: labels } : undefined,
  );
  const placement = useGalaxyPlacement(layout, scene, !isEmpty);
  const fit = useMemo(
    () => fitGalaxyCamera(placement.layout, size, labels, { stage }),
    [placement.layout, size, labels, stage],
  );

  const interactionRef = useRef<GalaxyInteraction>(undefined);
  const stopEntranceRef = useRef(() => {});
  const camera = useGalaxyCamera({
    viewportRef,
    size,
    fitted: placement.fitted(fit),
    isDragging: () => interactionRef.current?.isDragging() === true,
    onMoveStart: () => stopEntranceRef.current(),
  });
  const { state } = camera;
  const displayed = useMemo(() => {
    const { x, y } = state.camera;
    const obstacles = (stage?.obstacles ?? []).map((rect) => ({
      x: (rect.x - size.width / 2) / state.scale + x,
      y: (rect.y - size.height / 2) / state.scale + y,
      width: rect.width / state.scale,
      height: rect.height / state.scale,
    }));
    return displayGalaxyAt(placement.layout, state.scale, labels, stage?.brand, obstacles);
  }, [placement.layout, state.scale, state.camera, labels, stage, size]);

  const { pointer, keyboard, hover, clear: clearHover, clearKeyboard } = useHover(camera.hasPanMoved);
  const interaction = useGalaxyInteraction({
    enabled: !isEmpty && !manager,
    scene,
    topology,
    layout: displayed,
    placement,
    galaxy,
    projectIDs: projects.map(({ id }) => id),
    view: () => camera.latestState.current,
    viewport: () => viewportRef.current,
    setCamera: camera.setCamera,
    focusClusterID: focusClusterId,
    restoreFocus: setFocusClusterId,
    fitLabels: labels,
    arrangeContext: JSON.stringify([layoutOptions, stage, size]),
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

  // Saving what is seen

  const saveView = () =>
    size.width > 0 && measured.frame.width > 0 && camera.override
      ? placement.saveView({ camera: camera.latestCamera(), fitScale: state.fitScale })
      : ({ ok: true } as const);
  const latestSave = useLatest(saveView);
  useEffect(() => {
    const save = () => latestSave.current();
    window.addEventListener("pagehide", save);
    return () => {
      window.removeEventListener("pagehide", save);
      save();
    };
  }, [latestSave]);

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
  const nodeOf = (id: string | undefined) => displayed.nodes.find((node) => node.id === id);
  const activeNode = nodeOf(keyboard.project ?? pointer.project);
  const activeProject = activeNode && projectMap.get(activeNode.id);
  const activeCluster =
    keyboard.cluster ?? nodeOf(keyboard.project)?.clusterId ?? pointer.cluster ?? activeNode?.clusterId;
  const concept = conceptsOn ? concepts.find(({ key }) => key === selectedConcept) : undefined;
  const conceptProjects = useMemo(
    () => concept?.projectIds.filter((id) => projectMap.has(id)) ?? NO_CONCEPTS,
    [concept, projectMap],
  );
  const conceptCounts = useMemo(() => {
    const counts = new Map<string, number>();
    for (const each of conceptsOn ? concepts : []) {
      for (const id of new Set(each.projectIds)) counts.set(id, (counts.get(id) ?? 0) + 1);
    }
    return counts;
  }, [conceptsOn, concepts]);
  const relatives = useMemo(
    () =>
      activeProject
        ? projects.filter(({ id, parentId }) => id === activeProject.parentId || parentId === activeProject.id)
        : [],
    [projects, activeProject],
  );
  const relations = useMemo((): readonly GalaxyRelation[] => {
    const directory = relatives.map(({ id }) => ({ a: activeProject?.id ?? "", b: id, kind: "directory" as const }));
    const shown = conceptProjects.filter((id) => placement.layout.nodes.some((node) => node.id === id));
    const [first, ...others] = shown;
    return [...directory, ...others.map((b) => ({ a: first ?? "", b, kind: "knowledge" as const }))];
  }, [relatives, activeProject, conceptProjects, placement.layout]);
  const belowHub = useMemo(() => {
    const { clusters, hub } = placement.layout;
    return new Set(clusters.filter((cluster) => clusterExtents(cluster).y >= hub.y).map(({ id }) => id));
  }, [placement.layout]);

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
    if (event.key === "0") camera.setCamera(placement.fitCamera(fit));
    else if (!camera.moveByKey(event.key)) return;
    event.preventDefault();
  };

  const { openCluster: latestOpen, ...stable } = useStableCallbacks({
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
          data-arranging={isArranging || undefined}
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
            scale={state.scale}
            belowHub={belowHub}
            projects={projectMap}
            presentation={presentation}
            planetFamilies={planetFamilies}
            haloFamilies={haloFamilies}
            relations={relations}
            activeProject={activeNode?.id}
            activeCluster={activeCluster}
            conceptProjects={conceptProjects}
            conceptCounts={conceptCounts}
            feedback={interaction.feedback}
            paused={isSuspended}
            hover={hover}
            reveal={camera.reveal}
            onOpenProject={stable.openProject}
            onOpenCluster={latestOpen}
            onManageGroup={stable.manageGroup}
            onFilterConcepts={stable.filterConcepts}
            onProjectContextMenu={stable.contextMenu}
            onAddWorkspace={stable.addWorkspace}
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
          cluster={displayed.clusters.find(({ id }) => id === activeNode?.clusterId)}
          usage={usage.ledger.get(activeProject.id)}
          relatives={relatives}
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
        onCenter={() => camera.setCamera(placement.fitCamera(fit))}
        onArrange={() => interaction.arrange(arrangeOptions, usage.ledger, usage.now)}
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

interface GalaxyToastsProps {
  readonly interaction: GalaxyInteraction;
  readonly message: string | MessageDescriptor;
  readonly groups: GalaxyViewProps["groups"];
}

/** The hint at the pointer while something is dragged, and what came of it. */
function GalaxyToasts({ interaction, message, groups }: GalaxyToastsProps) {
  const { feedback, error } = interaction;
  const text = translatePhrase(resolveMessage(message));
  return (
    <>
      {feedback && !feedback.groupID && (
        <div
          className="galaxy-drag-ghost galaxy-drag-hint"
          data-testid="galaxy-drag-ghost"
          style={{ left: feedback.x, top: feedback.y }}
        >
          {translatePhrase(feedback.text)}
        </div>
      )}
      <div className="galaxy-toasts">
        {!feedback && error && (
          <p role="alert" className="galaxy-toast galaxy-placement-error" data-testid="galaxy-placement-error">
            {translatePhrase(error)}
          </p>
        )}
        {text && (
          <p role="alert" className="galaxy-toast galaxy-placement-error">
            {text}
          </p>
        )}
        {groups.error ? (
          <p role="alert" className="galaxy-toast">
            {groups.error}
          </p>
        ) : (
          groups.canUndo && (
            <p role="status" className="galaxy-toast">
              <Check className="i i-s" />
              {translate("home.galaxy.moved")}
              <Button size="s" data-testid="galaxy-undo" onClick={groups.undo}>
                <Undo2 className="i i-s" />
                {translate("home.galaxy.undo")}
              </Button>
            </p>
          )
        )}
      </div>
    </>
  );
}
