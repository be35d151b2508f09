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
import { useLatest } from "../../../ui/hooks";
import { onStorageChange } from "../../../util/storage";
import { createStore } from "../../../util/store";
import type {
  GalaxyCamera,
  GalaxyLayout,
  GalaxyLayoutOptions,
  LabelMetrics,
  Point,
  Rect,
  UsageLedger,
} from "../engine/model";
import { startGalaxyArrange } from "./arrangeClient";
import {
  describeDrop,
  findElements,
  findPress,
  type GalaxyDrag,
  type GalaxyDragFeedback,
  type GalaxyViewState,
  planDrop,
} from "./dragging";
import { galaxySignature, readStoredGroups, writeStoredGroups } from "./groups";
import { GALAXY_LAYOUT_STORAGE_KEY, galaxyPlacements } from "./store";
import { type GalaxyUndoEntry, messageOf, requireOk, useGalaxyHistory } from "./useGalaxyHistory";
import type { GalaxyPlacementBinding } from "./useGalaxyPlacement";

const DEAD_ZONE_PX = 6;

export interface GalaxyInteractionOptions {
  readonly enabled: boolean;
  readonly scene: string;
  /** Changes with the projects and their directories. */
  readonly topology: string;
  /** The layout as it is shown: at a small zoom, planets make room for their labels. */
  readonly layout: GalaxyLayout;
  readonly placement: GalaxyPlacementBinding;
  readonly galaxy: ProjectGalaxyDocument;
  readonly projectIDs: readonly string[];
  readonly view: () => GalaxyViewState;
  readonly viewport: () => HTMLElement | null;
  /** Without one the scene shows its own. */
  readonly setCamera: (camera: GalaxyCamera | undefined) => void;
  readonly focusClusterID: string | undefined;
  readonly restoreFocus: (clusterID: string) => void;
  readonly fitLabels: LabelMetrics;
  /** Changes with all that an arrangement depends on. */
  readonly arrangeContext: string;
  /** What lies over the viewport, from its corner: nothing can be dropped there. */
  readonly obstacles: readonly Rect[];
  readonly beforeDrag: () => void;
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
  /** Where the hint at the pointer stands. A store of its own, so that the page isn't drawn anew for each movement. */
  const [hintPlace] = useState(() => createStore<Point>({ x: 0, y: 0 }));
  const [error, setError] = useState("");

  const history = useGalaxyHistory(options);
  const { forget } = history;
  const remember = (entry: GalaxyUndoEntry) => {
    history.remember(entry);
    setError("");
  };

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

  const onPointerDownCapture = (event: ReactPointerEvent<HTMLElement>) => {
    const { placement, view, viewport, beforeDrag } = latest.current;
    const isPrimary = event.button === 0 && event.isPrimary && !event.ctrlKey && !event.metaKey;
    // If the click that should end the last drag never came, the next click is a new one and must count.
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
    const { view, start, root } = gesture;
    const dx = (point.x - start.x) / view.scale;
    const dy = (point.y - start.y) / view.scale;
    for (const { element } of gesture.elements) element.style.translate = `${dx}px ${dy}px`;
    const box = root.getBoundingClientRect();
    hintPlace.set({
      x: Math.max(8, Math.min(point.x - box.left + 16, box.width - 248)),
      y: Math.max(8, Math.min(point.y - box.top + 18, box.height - 84)),
    });
    const next = describeDrop(gesture, point);
    const isSame = (last: GalaxyDragFeedback) =>
      last.text === next.text && last.target === next.target && last.groupID === next.groupID;
    setFeedback((last) => (last && isSame(last) ? last : next));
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
    const planned = planDrop(gesture, point, before, latest.current);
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
      // The picture may have moved under the pointer: then the browser doesn't click what was pressed.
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
          latest.current.setCamera(undefined);
          remember({ checkpoint, before, after, revision: galaxyPlacements.getTopologyRevision(), kind: "arrange" });
        } catch (failure) {
          setError(messageOf(failure, "整理未完成"));
        }
      });
    } catch (failure) {
      setError(messageOf(failure, "整理未完成"));
    }
  };

  const undo = () => {
    endArrange();
    try {
      if (history.undo()) setError("");
    } catch (failure) {
      setError(messageOf(failure, "撤销未能保存"));
    }
  };

  // What ends a gesture, an arrangement or both

  // biome-ignore lint/correctness/useExhaustiveDependencies: another scene ends the drag
  useLayoutEffect(() => {
    cancel(true);
    setError("");
  }, [scene]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other projects make old places meaningless
  useEffect(() => {
    cancel(true);
    forget();
    setError("");
  }, [topology]);
  useEffect(() => {
    const isForeign = drag.current !== undefined && drag.current.membership !== signature;
    if (!enabled || isForeign) cancel(true);
  }, [enabled, signature, cancel]);
  // An arrangement ends when one of these changes.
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
      forget();
    });
    return () => {
      listeners.abort();
      stopStorage();
      cancel();
    };
  }, [cancel, forget]);

  return {
    feedback,
    hintPlace,
    error,
    canUndo: history.canUndo,
    undoLabel: translatePhrase(history.kind === "arrange" ? "撤销整理" : "撤销拖动"),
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
