import {
  type PointerEvent as ReactPointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { flushSync } from "react-dom";
import { useLatest } from "../../../ui/hooks";
import { createStore } from "../../../util/store";
import { createFrameBatcher, maxGalaxyZoom, revealShift, wheelZoomFactor, zoomCameraAt } from "../engine/camera";
import { type CameraFit, GALAXY_READABLE_SCALE, type GalaxyCamera, type Rect, type Size } from "../engine/model";
import type { GalaxyViewState } from "../placement/dragging";

export const MIN_GALAXY_ZOOM = 0.55;
const PAN_START_PX = 6;
const KEY_STEP_PX = 64;
const CAPTURE_CHECK_MS = 80;
/** Without a movement for this long, the view stands still. */
const REST_MS = 140;

interface CameraPan {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
  readonly camera: GalaxyCamera;
  readonly scale: number;
  readonly element: HTMLElement;
  readonly captureCheck: ReturnType<typeof setInterval>;
  moved: boolean;
}

interface PanSample {
  readonly x: number;
  readonly y: number;
}

export interface GalaxyCameraOptions {
  readonly viewportRef: RefObject<HTMLElement | null>;
  readonly size: Size;
  /** The scene's own camera, or the one that shows everything. */
  readonly fitted: CameraFit;
  /** What lies over the view, in screen pixels. */
  readonly obstacles: readonly Rect[];
  /** Something else has the pointer. */
  readonly isDragging: () => boolean;
  /** The view moves by hand: what moves by itself stops. */
  readonly onMoveStart: () => void;
}

const frames = {
  requestFrame: (callback: () => void) => requestAnimationFrame(callback),
  cancelFrame: (id: number) => cancelAnimationFrame(id),
};

function viewThrough(camera: GalaxyCamera, { camera: defaultCamera, scale: fitScale }: CameraFit, size: Size) {
  const scale = fitScale * camera.zoom;
  const offsetX = size.width / 2 - camera.x * scale;
  const offsetY = size.height / 2 - camera.y * scale;
  return { camera, scale, fitScale, defaultCamera, offsetX, offsetY } satisfies GalaxyViewState;
}

/**
 * The camera of the galaxy and all ways to move it by hand. Only what calls `useMovingView` follows each movement. What
 * costs more than a new transform follows `restScale`, the scale at which the view last stood still, and `sentTo`, the view
 * that it showed first at this scale, or to which it went since without a movement by hand.
 */
export function useGalaxyCamera(options: GalaxyCameraOptions) {
  const { viewportRef, size, fitted } = options;
  const latest = useLatest(options);
  /** Nothing while the scene's own camera is shown. */
  const [moved] = useState(() => createStore<GalaxyCamera | undefined>(undefined));
  const [sent, setSent] = useState<GalaxyCamera>();
  const restTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** The camera that was asked for last. It may not be shown yet. */
  const requested = useRef<GalaxyCamera>(undefined);
  const pan = useRef<CameraPan>(undefined);
  const suppressReveal = useRef(false);

  const view = (): GalaxyViewState => viewThrough(moved.getSnapshot() ?? fitted.camera, fitted, size);
  const current = useCallback(() => requested.current ?? latest.current.fitted.camera, [latest]);

  const rest = useCallback(() => {
    const now = current();
    setSent((last) => (now.zoom === (last ?? latest.current.fitted.camera).zoom ? last : now));
  }, [latest, current]);
  const restSoon = useCallback(() => {
    clearTimeout(restTimer.current);
    restTimer.current = setTimeout(() => {
      if (!pan.current) rest();
    }, REST_MS);
  }, [rest]);
  const batcher = useMemo(() => {
    const flush = (next: GalaxyCamera) => {
      moved.set(next);
      restSoon();
    };
    return createFrameBatcher<GalaxyCamera>({ ...frames, flush });
  }, [moved, restSoon]);
  /** One step of a movement. */
  const moveCamera = useCallback(
    (next: GalaxyCamera) => {
      batcher.cancel();
      requested.current = next;
      moved.set(next);
      restSoon();
    },
    [moved, batcher, restSoon],
  );
  /** Goes back to a view that was moved by hand after it had been sent elsewhere: everything stands as it did then. */
  const returnTo = useCallback(
    (next: GalaxyCamera | undefined, sentBefore: GalaxyCamera | undefined) => {
      batcher.cancel();
      requested.current = next;
      moved.set(next);
      setSent(sentBefore);
      restSoon();
    },
    [moved, batcher, restSoon],
  );
  /** Shows a camera at once; `undefined` returns to the scene's own. */
  const setCamera = useCallback((next: GalaxyCamera | undefined) => returnTo(next, next), [returnTo]);
  /** Ends a movement now, so that what is shown is what can be taken hold of. */
  const settle = useCallback(() => {
    batcher.flush();
    clearTimeout(restTimer.current);
    flushSync(rest);
  }, [batcher, rest]);

  const applySample = useCallback(
    ({ x, y }: PanSample) => {
      const active = pan.current;
      if (!active) return;
      // Not by a new rendering: it would hold up the first step.
      active.element.dataset["panning"] = "true";
      moveCamera({
        ...active.camera,
        x: active.camera.x - (x - active.x) / active.scale,
        y: active.camera.y - (y - active.y) / active.scale,
      });
    },
    [moveCamera],
  );
  const samples = useMemo(() => createFrameBatcher<PanSample>({ ...frames, flush: applySample }), [applySample]);

  const endPan = useCallback(() => {
    samples.cancel();
    const active = pan.current;
    if (!active) return;
    pan.current = undefined;
    if (active.element.hasPointerCapture(active.pointerId)) active.element.releasePointerCapture(active.pointerId);
    delete active.element.dataset["panning"];
    clearInterval(active.captureCheck);
    restSoon();
  }, [samples, restSoon]);

  useEffect(
    () => () => {
      batcher.cancel();
      samples.cancel();
      clearTimeout(restTimer.current);
    },
    [batcher, samples],
  );

  const zoomBy = useCallback(
    (factor: number) => {
      latest.current.onMoveStart();
      moveCamera(zoomCameraAt(current(), latest.current.fitted.scale, { x: 0, y: 0 }, factor));
    },
    [latest, current, moveCamera],
  );

  useEffect(() => {
    const viewport = viewportRef.current;
    if (!viewport) return;
    // React's own listener can't keep the page from scrolling.
    const onWheel = (event: WheelEvent) => {
      if (event.metaKey || event.defaultPrevented) return;
      if (!(event.target instanceof Element && event.target.closest(".galaxy-viewport, .hub"))) return;
      event.preventDefault();
      latest.current.onMoveStart();
      const { size: now, isDragging } = latest.current;
      if (pan.current || isDragging() || document.hidden || now.width === 0) return;
      const box = viewport.getBoundingClientRect();
      const point = {
        x: event.clientX - box.left - now.width / 2,
        y: event.clientY - box.top - now.height / 2,
      };
      const from = current();
      const factor = wheelZoomFactor(event.deltaY, event.deltaMode, now.height);
      const next = zoomCameraAt(from, latest.current.fitted.scale, point, factor);
      if (next === from) return;
      requested.current = next;
      batcher.push(next);
    };
    // The hub stands in front of the viewport.
    const view = viewport.parentElement ?? viewport;
    view.addEventListener("wheel", onWheel, { passive: false });
    return () => view.removeEventListener("wheel", onWheel);
  }, [viewportRef, latest, current, batcher]);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!pan.current || event.defaultPrevented || event.isComposing) return;
      if (event.key !== "Escape" && event.key !== "Tab") return;
      if (event.key === "Escape") event.preventDefault();
      endPan();
    };
    document.addEventListener("keydown", onKeyDown, true);
    return () => document.removeEventListener("keydown", onKeyDown, true);
  }, [endPan]);

  const panHandlers = {
    onPointerDown(event: ReactPointerEvent<HTMLElement>) {
      const isPrimary = event.button === 0 && event.isPrimary && !event.ctrlKey && !event.metaKey;
      const isControl = event.target instanceof Element && event.target.closest("button,a,input,select");
      if (!isPrimary || isControl || pan.current) return;
      latest.current.onMoveStart();
      batcher.flush();
      const element = event.currentTarget;
      element.setPointerCapture(event.pointerId);
      const from = current();
      pan.current = {
        pointerId: event.pointerId,
        x: event.clientX,
        y: event.clientY,
        moved: false,
        camera: from,
        scale: fitted.scale * from.zoom,
        element,
        // The pointer can be lost without any event.
        captureCheck: setInterval(() => {
          if (!element.hasPointerCapture(event.pointerId)) endPan();
        }, CAPTURE_CHECK_MS),
      };
    },
    onPointerMove(event: ReactPointerEvent<HTMLElement>) {
      const active = pan.current;
      if (active?.pointerId !== event.pointerId) return;
      if (event.buttons === 0) return endPan();
      const distance = Math.hypot(event.clientX - active.x, event.clientY - active.y);
      if (!active.moved && distance <= PAN_START_PX) return;
      active.moved = true;
      samples.push({ x: event.clientX, y: event.clientY });
    },
    onPointerUp(event: ReactPointerEvent<HTMLElement>) {
      const active = pan.current;
      if (active?.pointerId !== event.pointerId) return;
      samples.cancel();
      if (active.moved) applySample({ x: event.clientX, y: event.clientY });
      endPan();
    },
    onPointerCancel(event: ReactPointerEvent<HTMLElement>) {
      if (pan.current?.pointerId === event.pointerId) endPan();
    },
  };

  // Panning ends when the page is hidden, is in the background or gets another size.
  useEffect(() => {
    const listeners = new AbortController();
    const { signal } = listeners;
    window.addEventListener("blur", endPan, { signal });
    document.addEventListener("visibilitychange", () => document.hidden && endPan(), { signal });
    return () => {
      listeners.abort();
      endPan();
    };
  }, [endPan, size.width, size.height]);

  /** Moves the view so that a box around a layout point can be seen and read. */
  const reveal = useCallback(
    (x: number, y: number, width: number, height: number) => {
      const { size: now, obstacles, fitted: fit } = latest.current;
      if (suppressReveal.current || now.width === 0) return;
      const from = current();
      const zoom = Math.max(from.zoom, GALAXY_READABLE_SCALE / fit.scale);
      const at = fit.scale * zoom;
      const box = {
        x: (x - width / 2 - from.x) * at + now.width / 2,
        y: (y - height / 2 - from.y) * at + now.height / 2,
        width: width * at,
        height: height * at,
      };
      const shift = revealShift(box, now, obstacles);
      if (shift.x === 0 && shift.y === 0 && zoom === from.zoom) return;
      moveCamera({ zoom, x: from.x - shift.x / at, y: from.y - shift.y / at });
    },
    [latest, current, moveCamera],
  );

  /** The keys of the viewport itself. Answers whether the key was taken. */
  const moveByKey = (key: string): boolean => {
    const step = KEY_STEP_PX / (fitted.scale * current().zoom);
    const steps: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
      ArrowLeft: [-step, 0],
      ArrowRight: [step, 0],
      ArrowUp: [0, -step],
      ArrowDown: [0, step],
    };
    const way = steps[key];
    if (way) {
      const from = current();
      moveCamera({ ...from, x: from.x + way[0], y: from.y + way[1] });
    } else if (key === "+" || key === "=") zoomBy(1.2);
    else if (key === "-") zoomBy(1 / 1.2);
    else return false;
    return true;
  };

  return {
    view,
    onMove: moved.subscribe,
    /** The camera that the user or an edit has set; nothing while the scene's own is shown. */
    override: moved.getSnapshot,
    restScale: fitted.scale * (sent ?? fitted.camera).zoom,
    sentTo: viewThrough(sent ?? fitted.camera, fitted, size),
    maxZoom: maxGalaxyZoom(fitted.scale),
    isPanActive: () => pan.current !== undefined,
    hasPanMoved: () => pan.current?.moved === true,
    panHandlers,
    endPan,
    settle,
    setCamera,
    returnTo,
    latestCamera: current,
    zoomBy,
    moveByKey,
    reveal,
    suppressReveal,
  };
}

export type GalaxyCameraControl = ReturnType<typeof useGalaxyCamera>;

/** A value that follows the view while it moves: nothing else is drawn anew then. */
export function useMovingView<T extends string | number | boolean>(
  { onMove, view }: Pick<GalaxyCameraControl, "onMove" | "view">,
  read: (view: GalaxyViewState) => T,
): T {
  return useSyncExternalStore(onMove, () => read(view()));
}
