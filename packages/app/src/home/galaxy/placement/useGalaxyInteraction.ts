import {
  type MouseEvent as ReactMouseEvent,
  type PointerEvent as ReactPointerEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { translatePhrase } from "../../../i18n/translate";
import { type ProjectGalaxyDocument, pruneVacatedProjectGroups } from "../../../state/projectGroups";
import { SETTINGS_STORAGE_KEY } from "../../../state/settings";
import { useLatest } from "../../../ui/layers";
import { onStorageChange } from "../../../util/storage";
import {
  type GalaxyCamera,
  type GalaxyLayout,
  type GalaxyLayoutOptions,
  isGroupCluster,
  type LabelMetrics,
  type Point,
  type Rect,
  type UsageLedger,
} from "../engine/model";
import type { GalaxyCheckpoint } from "./anchoring";
import { startGalaxyArrange } from "./arrangeClient";
import { planGroupPlacement } from "./editing";
import {
  assignProject,
  galaxySignature,
  insideClusterBoundary,
  nearestPlanetAt,
  pairIntoGroup,
  readStoredGroups,
  writeStoredGroups,
} from "./groups";
import { type PlacementResult, sceneStyle } from "./scenes";
import { GALAXY_LAYOUT_STORAGE_KEY, galaxyPlacements } from "./store";
import type { GalaxyPlacementBinding } from "./useGalaxyPlacement";

const DEAD_ZONE_PX = 6;
const MAX_UNDO = 8;

/** What the camera shows, in screen pixels of the viewport. */
export interface GalaxyViewState {
  /** Where the layout's corner stands in the viewport. */
  readonly offsetX: number;
  readonly offsetY: number;
  readonly camera: GalaxyCamera;
  readonly scale: number;
  readonly fitScale: number;
  readonly defaultCamera: GalaxyCamera;
}

export interface GalaxyInteractionOptions {
  readonly enabled: boolean;
  readonly scene: string;
  /** Changes with the projects and their directories. */
  readonly topology: string;
  /** As it is shown. */
  readonly layout: GalaxyLayout;
  readonly placement: GalaxyPlacementBinding;
  readonly galaxy: ProjectGalaxyDocument;
  readonly projectIDs: readonly string[];
  readonly view: () => GalaxyViewState;
  readonly viewport: () => HTMLElement | null;
  readonly setCamera: (camera: GalaxyCamera) => void;
  readonly focusClusterID: string | undefined;
  readonly restoreFocus: (clusterID: string) => void;
  readonly fitLabels: LabelMetrics;
  /** Changes with all that an arrangement depends on. */
  readonly arrangeContext: string;
  /** What lies over the viewport, from its corner: nothing can be dropped there. */
  readonly obstacles: readonly Rect[];
  readonly beforeDrag: () => void;
}

interface GalaxyDrag {
  readonly pressed: HTMLButtonElement | null;
  readonly pointerID: number;
  /** The planet, or else the cluster. */
  readonly source?: string | undefined;
  readonly group?: string | undefined;
  readonly root: HTMLElement;
  readonly start: Point;
  moved: boolean;
  readonly membership: string;
  readonly checkpoint: GalaxyCheckpoint;
  readonly view: GalaxyViewState;
  readonly viewport: DOMRect;
  readonly elements: readonly { readonly element: HTMLElement | SVGElement; readonly translate: string }[];
}

export interface GalaxyDragFeedback {
  /** A phrase, translated where it is shown. */
  readonly text: string;
  readonly x: number;
  readonly y: number;
  /** The planet with which a group would be made. */
  readonly target?: string | undefined;
  readonly groupID?: string | undefined;
}

interface GalaxyUndoEntry {
  readonly checkpoint: GalaxyCheckpoint;
  readonly before: ProjectGalaxyDocument;
  readonly after: string;
  readonly revision: number;
  readonly kind: "drag" | "arrange";
  readonly dissolvedFocus?: string | undefined;
}

/** The edit that a drop comes to: the groups afterwards, and the placement that goes with them. */
interface Drop {
  readonly groups: ProjectGalaxyDocument;
  readonly act: () => PlacementResult;
}

/** Where the dragged planet is seen: it keeps its place under the pointer. */
function planetAt({ checkpoint, view, start, source }: GalaxyDrag, point: Point): Point | undefined {
  const node = checkpoint.layout.nodes.find(({ id }) => id === source);
  return node && { x: node.x + (point.x - start.x) / view.scale, y: node.y + (point.y - start.y) / view.scale };
}

const groupAt = ({ clusters }: GalaxyLayout, point: Point) =>
  clusters.find((cluster) => isGroupCluster(cluster) && insideClusterBoundary(cluster, point));

const messageOf = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback;

function requireOk(result: PlacementResult, fallback: string): void {
  if (!result.ok) throw new Error(result.reason || fallback);
}

function findPress(target: Element): Pick<GalaxyDrag, "source" | "group"> | undefined {
  const planet = target
    .closest('[data-testid="graph-project-open"]')
    ?.closest<HTMLElement>('[data-testid="galaxy-project"]');
  const source = planet?.dataset["node"];
  if (source) return { source };
  const cluster = target.closest<HTMLElement | SVGElement>('[data-testid="galaxy-cluster-open"],[data-free-group]');
  const group = cluster?.dataset["cluster"] ?? cluster?.dataset["freeGroup"];
  return group ? { group } : undefined;
}

function findElements(root: HTMLElement, { source, group }: Pick<GalaxyDrag, "source" | "group">) {
  const selector = ["galaxy-project", "galaxy-cluster", "galaxy-group-orbit"]
    .map((id) => `[data-testid="${id}"]`)
    .concat(".galaxy-group-hit-regions > ellipse")
    .join(",");
  return [...root.querySelectorAll<HTMLElement | SVGElement>(selector)]
    .filter(({ dataset }) =>
      source ? dataset["node"] === source : dataset["cluster"] === group || dataset["groupId"] === group,
    )
    .map((element) => ({ element, translate: element.style.translate }));
}

/** Dragging planets and clusters, arranging everything, and undoing both. */
export function useGalaxyInteraction(options: GalaxyInteractionOptions) {
  const latest = useLatest(options);
  const { enabled, scene, topology, galaxy, layout, arrangeContext, fitLabels } = options;
  const signature = galaxySignature(galaxy);
  const drag = useRef<GalaxyDrag>(undefined);
  const frame = useRef(0);
  const lastPoint = useRef<Point>(undefined);
  const swallowsClick = useRef(false);
  const stopArrange = useRef<() => void>(undefined);
  const [feedback, setFeedback] = useState<GalaxyDragFeedback>();
  const [error, setError] = useState("");
  const [history, setHistory] = useState<readonly GalaxyUndoEntry[]>([]);

  const endArrange = useCallback(() => {
    stopArrange.current?.();
    stopArrange.current = undefined;
  }, []);

  const cancel = useCallback(
    (force = false) => {
      endArrange();
      cancelAnimationFrame(frame.current);
      frame.current = 0;
      lastPoint.current = undefined;
      const gesture = drag.current;
      if (gesture) {
        drag.current = undefined;
        for (const { element, translate } of gesture.elements) element.style.translate = translate;
        swallowsClick.current = gesture.moved || force;
        if (gesture.root.hasPointerCapture(gesture.pointerID)) gesture.root.releasePointerCapture(gesture.pointerID);
      }
      setFeedback(undefined);
    },
    [endArrange],
  );

  const remember = (entry: GalaxyUndoEntry) => {
    setHistory((entries) =>
      [...entries.filter(({ checkpoint }) => checkpoint.scene !== entry.checkpoint.scene), entry].slice(-MAX_UNDO),
    );
    setError("");
  };

  const onPointerDownCapture = (event: ReactPointerEvent<HTMLElement>) => {
    const { placement, view, viewport, beforeDrag } = latest.current;
    const isPrimary = event.button === 0 && event.isPrimary && !event.ctrlKey && !event.metaKey;
    // A click that never came must not cost the next one.
    if (!drag.current) swallowsClick.current = false;
    if (!enabled || !isPrimary || drag.current || !(event.target instanceof Element)) return;
    const press = findPress(event.target);
    const element = viewport();
    if (!press || press.source === "@starter" || !element) return;
    endArrange();
    event.stopPropagation();
    setError("");
    beforeDrag();
    const root = event.currentTarget;
    const state = view();
    drag.current = {
      ...press,
      pressed: event.target.closest("button"),
      pointerID: event.pointerId,
      root,
      start: { x: event.clientX, y: event.clientY },
      moved: false,
      membership: signature,
      checkpoint: placement.checkpoint(state, latest.current.layout),
      view: state,
      viewport: element.getBoundingClientRect(),
      elements: findElements(root, press),
    };
  };

  const showFeedback = () => {
    frame.current = 0;
    const gesture = drag.current;
    const point = lastPoint.current;
    if (!gesture?.moved || !point) return;
    const { view, start, source, root, checkpoint } = gesture;
    const dx = (point.x - start.x) / view.scale;
    const dy = (point.y - start.y) / view.scale;
    for (const { element } of gesture.elements) element.style.translate = `${dx}px ${dy}px`;
    const box = root.getBoundingClientRect();
    const place = {
      x: Math.max(8, Math.min(point.x - box.left + 16, box.width - 248)),
      y: Math.max(8, Math.min(point.y - box.top + 18, box.height - 84)),
    };
    const at = planetAt(gesture, point);
    if (source === undefined || !at) return setFeedback({ ...place, text: "移动星群" });
    const target = nearestPlanetAt(checkpoint.layout, source, at, view.scale);
    const group = groupAt(checkpoint.layout, at);
    if (group) return setFeedback({ ...place, text: "", groupID: group.id, target });
    if (target) return setFeedback({ ...place, text: "松开建立星群", target });
    const home = checkpoint.layout.nodes.find(({ id }) => id === source)?.clusterId;
    const isLeaving = checkpoint.layout.clusters.some((cluster) => cluster.id === home && isGroupCluster(cluster));
    setFeedback({ ...place, text: isLeaving ? "松开移出星群" : "移动星球" });
  };

  const onPointerMoveCapture = (event: ReactPointerEvent<HTMLElement>) => {
    const gesture = drag.current;
    if (gesture?.pointerID !== event.pointerId) return;
    if (event.buttons === 0) return cancel(true);
    const point = { x: event.clientX, y: event.clientY };
    if (!gesture.moved && Math.hypot(point.x - gesture.start.x, point.y - gesture.start.y) <= DEAD_ZONE_PX) return;
    gesture.moved = true;
    event.preventDefault();
    event.stopPropagation();
    if (!gesture.root.hasPointerCapture(event.pointerId)) gesture.root.setPointerCapture(event.pointerId);
    lastPoint.current = point;
    frame.current ||= requestAnimationFrame(showFeedback);
  };

  /** Nothing when the drop changes nothing. */
  const planDrop = (gesture: GalaxyDrag, point: Point, groups: ProjectGalaxyDocument): Drop | undefined => {
    const { placement, projectIDs } = latest.current;
    const { checkpoint, view, start, source, group } = gesture;
    if (source === undefined) {
      const delta = { x: (point.x - start.x) / view.scale, y: (point.y - start.y) / view.scale };
      return group === undefined ? undefined : { groups, act: () => placement.moveGroup(group, delta, checkpoint) };
    }
    const at = planetAt(gesture, point);
    if (!at || Math.hypot(point.x - start.x, point.y - start.y) < 1) return undefined;
    const target = nearestPlanetAt(checkpoint.layout, source, at, view.scale);
    const cluster = groupAt(checkpoint.layout, at);
    if (cluster) {
      if (target && cluster.projectIds.includes(source)) return undefined;
      const next = assignProject(groups, source, cluster.manual ? cluster.id.replace(/^group:/, "") : undefined);
      if (placement.previewStar(source, at, checkpoint, cluster.id).ok) {
        return { groups: next, act: () => placement.moveStar(source, at, checkpoint, cluster.id) };
      }
      const members = [...new Set([...cluster.projectIds, source])];
      const plan = planGroupPlacement(cluster.id, source, at, checkpoint, members);
      if (!plan.ok) throw new Error(plan.reason || "无法完成归组");
      return { groups: next, act: () => placement.place(cluster.id, source, at, checkpoint, members) };
    }
    const paired = target && pairIntoGroup(groups, projectIDs, source, target);
    if (paired) {
      const id = paired.assignments[source];
      const members = Object.keys(paired.assignments).filter((project) => paired.assignments[project] === id);
      return { groups: paired, act: () => placement.place(`group:${id}`, source, at, checkpoint, members) };
    }
    const freed = assignProject(groups, source, undefined);
    return { groups: freed, act: () => placement.moveStar(source, at, checkpoint, null) };
  };

  const drop = (gesture: GalaxyDrag, point: Point) => {
    const { checkpoint, viewport } = gesture;
    const isOutside =
      point.x < viewport.left || point.x > viewport.right || point.y < viewport.top || point.y > viewport.bottom;
    const isCovered = latest.current.obstacles.some(({ x, y, width, height }) => {
      const [dx, dy] = [point.x - viewport.left - x, point.y - viewport.top - y];
      return dx >= 0 && dy >= 0 && dx <= width && dy <= height;
    });
    if (checkpoint.scene !== latest.current.scene || isOutside || isCovered) return;
    const before = readStoredGroups();
    if (galaxySignature(before) !== gesture.membership) throw new Error("星群已在其他位置更新，请重新拖动");
    const planned = planDrop(gesture, point, before);
    if (!planned) return;
    const groups = pruneVacatedProjectGroups(before, planned.groups);
    const after = galaxySignature(groups);
    const hasChanged = after !== galaxySignature(before);
    if (hasChanged) writeStoredGroups(groups);
    const result = planned.act();
    if (!result.ok && hasChanged) writeStoredGroups(before);
    requireOk(result, "位置未能保存");
    latest.current.setCamera(checkpoint.camera);
    const focus = latest.current.focusClusterID;
    const isDissolved = focus?.startsWith("group:") && !groups.groups.some(({ id }) => `group:${id}` === focus);
    remember({
      checkpoint,
      before,
      after,
      revision: galaxyPlacements.getTopologyRevision(),
      kind: "drag",
      dissolvedFocus: isDissolved ? focus : undefined,
    });
  };

  const onPointerUpCapture = (event: ReactPointerEvent<HTMLElement>) => {
    const gesture = drag.current;
    if (gesture?.pointerID !== event.pointerId) return;
    if (gesture.moved) {
      event.preventDefault();
      event.stopPropagation();
    }
    cancel();
    if (!gesture.moved) {
      // What moved into place meanwhile was meant all the same; the browser clicks only what is still there.
      const { pressed } = gesture;
      if (pressed && event.target instanceof Node && !pressed.contains(event.target)) pressed.click();
      return;
    }
    try {
      drop(gesture, { x: event.clientX, y: event.clientY });
    } catch (failure) {
      setError(messageOf(failure, "操作未完成"));
    }
  };

  const onPointerLost = (event: ReactPointerEvent<HTMLElement>) => {
    if (drag.current?.pointerID === event.pointerId) cancel(true);
  };

  const onClickCapture = (event: ReactMouseEvent<HTMLElement>) => {
    if (!swallowsClick.current) return;
    swallowsClick.current = false;
    event.preventDefault();
    event.stopPropagation();
  };

  const arrange = (arrangeOptions: GalaxyLayoutOptions, usage: UsageLedger, now: number) => {
    const start = latest.current;
    if (!start.enabled || start.layout.nodes.length === 0) return;
    cancel(true);
    start.beforeDrag();
    try {
      const before = readStoredGroups();
      const after = galaxySignature(before);
      if (after !== galaxySignature(start.galaxy)) throw new Error("星群已在其他位置更新，请重试");
      const element = start.viewport();
      if (!element) return;
      const view = start.view();
      const checkpoint = start.placement.checkpoint(view, start.layout);
      const revision = galaxyPlacements.getPlacementRevision();
      const families = galaxyPlacements.getTopologyRevision();
      const size = { width: element.clientWidth, height: element.clientHeight };
      /** All that must be as it was when the worker began. */
      const isSame = () => {
        const current = latest.current;
        return (
          current.enabled &&
          current.scene === checkpoint.scene &&
          current.topology === start.topology &&
          current.layout === start.layout &&
          current.arrangeContext === start.arrangeContext &&
          current.fitLabels === start.fitLabels &&
          galaxySignature(current.galaxy) === after &&
          !drag.current &&
          current.viewport() === element &&
          element.clientWidth === size.width &&
          element.clientHeight === size.height &&
          JSON.stringify(current.view()) === JSON.stringify(view) &&
          galaxyPlacements.getPlacementRevision() === revision &&
          galaxyPlacements.getTopologyRevision() === families &&
          galaxySignature(readStoredGroups()) === after
        );
      };
      const request = {
        layout: checkpoint.layout,
        size,
        options: arrangeOptions,
        usage,
        now,
        fitLabels: start.fitLabels,
      };
      stopArrange.current = startGalaxyArrange(request, (reply) => {
        stopArrange.current = undefined;
        try {
          if (!isSame()) return;
          if ("error" in reply) throw new Error(reply.error);
          requireOk(latest.current.placement.commitArrange(checkpoint, revision, reply.result), "布局未能保存");
          latest.current.setCamera(reply.result.camera);
          remember({ checkpoint, before, after, revision: galaxyPlacements.getTopologyRevision(), kind: "arrange" });
        } catch (failure) {
          setError(messageOf(failure, "整理未完成"));
        }
      });
    } catch (failure) {
      setError(messageOf(failure, "整理未完成"));
    }
  };

  const candidate = history.findLast(
    ({ checkpoint, dissolvedFocus, after }) =>
      checkpoint.scene === scene ||
      (dissolvedFocus !== undefined &&
        options.focusClusterID === undefined &&
        sceneStyle(checkpoint.scene) === sceneStyle(scene) &&
        after === signature),
  );
  const canUndo = candidate?.after === signature && candidate.revision === galaxyPlacements.getTopologyRevision();

  const undo = () => {
    endArrange();
    if (!candidate || !canUndo) return;
    const { checkpoint, before, after, revision, dissolvedFocus } = candidate;
    try {
      const current = readStoredGroups();
      const isCurrent = galaxySignature(current) === after && revision === galaxyPlacements.getTopologyRevision();
      if (!isCurrent) throw new Error("星群已更新，无法撤销旧操作");
      writeStoredGroups(before);
      const acrossFocus = dissolvedFocus !== undefined && checkpoint.scene !== scene;
      const result = latest.current.placement.restore(checkpoint, acrossFocus, revision);
      if (!result.ok) writeStoredGroups(current);
      requireOk(result, "撤销未能保存");
      if (acrossFocus) latest.current.restoreFocus(dissolvedFocus);
      latest.current.setCamera(checkpoint.camera);
      setHistory([]);
      setError("");
    } catch (failure) {
      setError(messageOf(failure, "撤销未能保存"));
    }
  };

  // What ends a gesture, an arrangement or both

  // biome-ignore lint/correctness/useExhaustiveDependencies: another scene is another drag
  useLayoutEffect(() => {
    cancel(true);
    setError("");
  }, [scene]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other projects make old places meaningless
  useEffect(() => {
    cancel(true);
    setHistory([]);
    setError("");
  }, [topology]);
  useEffect(() => {
    const isForeign = drag.current !== undefined && drag.current.membership !== signature;
    if (!enabled || isForeign) cancel(true);
  }, [enabled, signature, cancel]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an arrangement of what was is worth nothing
  useEffect(() => endArrange, [scene, topology, signature, enabled, layout, arrangeContext, fitLabels, endArrange]);

  useEffect(() => {
    const listeners = new AbortController();
    const { signal } = listeners;
    const stop = () => {
      if (drag.current || stopArrange.current) cancel(true);
    };
    document.addEventListener(
      "keydown",
      (event) => {
        if ((event.key !== "Escape" && event.key !== "Tab") || (!drag.current && !stopArrange.current)) return;
        event.preventDefault();
        cancel(true);
      },
      { signal, capture: true },
    );
    window.addEventListener("blur", stop, { signal });
    window.addEventListener("resize", stop, { signal });
    document.addEventListener("visibilitychange", () => document.hidden && stop(), { signal });
    const stopStorage = onStorageChange((key) => {
      if (key !== null && key !== GALAXY_LAYOUT_STORAGE_KEY && key !== SETTINGS_STORAGE_KEY) return;
      stop();
      setHistory([]);
    });
    return () => {
      listeners.abort();
      stopStorage();
      cancel();
    };
  }, [cancel]);

  return {
    feedback,
    error,
    canUndo,
    undoLabel: translatePhrase(candidate?.kind === "arrange" ? "撤销整理" : "撤销拖动"),
    dragging: feedback !== undefined,
    isDragging: () => drag.current !== undefined,
    cancel,
    arrange,
    undo,
    handlers: {
      onPointerDownCapture,
      onPointerMoveCapture,
      onPointerUpCapture,
      onPointerCancelCapture: onPointerLost,
      onClickCapture,
    },
    onLostPointerCapture: onPointerLost,
  };
}

export type GalaxyInteraction = ReturnType<typeof useGalaxyInteraction>;
