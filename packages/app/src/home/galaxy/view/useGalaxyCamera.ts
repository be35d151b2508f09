import {
  type PointerEvent as ReactPointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { useLatest } from "../../../ui/layers";
import { createFrameBatcher, maxGalaxyZoom, wheelZoomFactor, zoomCameraAt } from "../engine/camera";
import { type CameraFit, GALAXY_READABLE_SCALE, type GalaxyCamera, type Size } from "../engine/model";
import type { GalaxyViewState } from "../placement/useGalaxyInteraction";

export const MIN_GALAXY_ZOOM = 0.55;
const PAN_START_PX = 6;
const KEY_STEP_PX = 64;
const REVEAL_MARGIN_PX = 16;
const CAPTURE_CHECK_MS = 80;

interface CameraPan {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
  readonly camera: GalaxyCamera;
  readonly scale: number;
  readonly element: HTMLElement;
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
  /** Something else has the pointer. */
  readonly isDragging: () => boolean;
  /** The view moves by hand: what moves by itself stops. */
  readonly onMoveStart: () => void;
}

const frames = {
  requestFrame: (callback: () => void) => requestAnimationFrame(callback),
  cancelFrame: (id: number) => cancelAnimationFrame(id),
};

/** The camera of the galaxy and all ways to move it by hand. */
export function useGalaxyCamera(options: GalaxyCameraOptions) {
  const { viewportRef, size, fitted } = options;
  const latest = useLatest(options);
  const [override, setOverride] = useState<GalaxyCamera>();
  const [isPanning, setPanning] = useState(false);
  /** Perhaps not shown yet. */
  const requested = useRef<GalaxyCamera>(undefined);
  const pan = useRef<CameraPan>(undefined);
  const suppressReveal = useRef(false);

  const fitScale = fitted.scale;
  const camera = override ?? fitted.camera;
  const scale = fitScale * camera.zoom;
  const state: GalaxyViewState = {
    camera,
    scale,
    fitScale,
    defaultCamera: fitted.camera,
    offsetX: size.width / 2 - camera.x * scale,
    offsetY: size.height / 2 - camera.y * scale,
  };
  const latestState = useLatest(state);
  const current = useCallback(() => requested.current ?? latestState.current.defaultCamera, [latestState]);

  const batcher = useMemo(
    () => createFrameBatcher<GalaxyCamera>({ ...frames, flush: (next) => flushSync(() => setOverride(next)) }),
    [],
  );
  /** Nothing returns to the scene's own camera. */
  const setCamera = useCallback(
    (next: GalaxyCamera | undefined) => {
      batcher.cancel();
      requested.current = next;
      setOverride(next);
    },
    [batcher],
  );

  const applySample = useCallback(
    ({ x, y }: PanSample) => {
      const active = pan.current;
      if (!active) return;
      setPanning(true);
      setCamera({
        ...active.camera,
        x: active.camera.x - (x - active.x) / active.scale,
        y: active.camera.y - (y - active.y) / active.scale,
      });
    },
    [setCamera],
  );
  const samples = useMemo(
    () => createFrameBatcher<PanSample>({ ...frames, flush: (sample) => flushSync(() => applySample(sample)) }),
    [applySample],
  );

  const endPan = useCallback(() => {
    samples.cancel();
    const active = pan.current;
    if (!active) return;
    pan.current = undefined;
    if (active.element.hasPointerCapture(active.pointerId)) active.element.releasePointerCapture(active.pointerId);
    setPanning(false);
  }, [samples]);

  useEffect(
    () => () => {
      batcher.cancel();
      samples.cancel();
    },
    [batcher, samples],
  );

  const zoomBy = useCallback(
    (factor: number) => {
      latest.current.onMoveStart();
      setCamera(zoomCameraAt(current(), latestState.current.fitScale, { x: 0, y: 0 }, factor));
    },
    [latest, latestState, current, setCamera],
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
      const next = zoomCameraAt(from, latestState.current.fitScale, point, factor);
      if (next === from) return;
      requested.current = next;
      batcher.push(next);
    };
    // The hub stands in front of the viewport.
    const view = viewport.parentElement ?? viewport;
    view.addEventListener("wheel", onWheel, { passive: false });
    return () => view.removeEventListener("wheel", onWheel);
  }, [viewportRef, latest, latestState, current, batcher]);

  useEffect(() => {
    if (!isPanning) return;
    // Some ways to lose the pointer tell nobody.
    const check = setInterval(() => {
      const active = pan.current;
      if (active && !active.element.hasPointerCapture(active.pointerId)) endPan();
    }, CAPTURE_CHECK_MS);
    return () => clearInterval(check);
  }, [isPanning, endPan]);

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
        scale: latestState.current.fitScale * from.zoom,
        element,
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

  /** Moves the view so that a box around a layout point can be seen and read. */
  const reveal = useCallback(
    (x: number, y: number, width: number, height: number) => {
      const { size: now } = latest.current;
      if (suppressReveal.current || now.width === 0) return;
      const from = current();
      const { fitScale: fit } = latestState.current;
      const zoom = Math.max(from.zoom, GALAXY_READABLE_SCALE / fit);
      const at = fit * zoom;
      const overlap = (centre: number, extent: number, middle: number, room: number) => {
        const low = (centre - extent / 2 - middle) * at + room / 2;
        const high = (centre + extent / 2 - middle) * at + room / 2;
        if (low < REVEAL_MARGIN_PX) return low - REVEAL_MARGIN_PX;
        return Math.max(0, high - room + REVEAL_MARGIN_PX);
      };
      const dx = overlap(x, width, from.x, now.width);
      const dy = overlap(y, height, from.y, now.height);
      if (dx === 0 && dy === 0 && zoom === from.zoom) return;
      setCamera({ zoom, x: from.x + dx / at, y: from.y + dy / at });
    },
    [latest, latestState, current, setCamera],
  );

  /** The keys of the viewport itself. Answers whether the key was taken. */
  const moveByKey = (key: string): boolean => {
    const step = KEY_STEP_PX / (latestState.current.fitScale * current().zoom);
    const steps: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
      ArrowLeft: [-step, 0],
      ArrowRight: [step, 0],
      ArrowUp: [0, -step],
      ArrowDown: [0, step],
    };
    const way = steps[key];
    if (way) {
      const from = current();
      setCamera({ ...from, x: from.x + way[0], y: from.y + way[1] });
    } else if (key === "+" || key === "=") zoomBy(1.2);
    else if (key === "-") zoomBy(1 / 1.2);
    else return false;
    return true;
  };

  return {
    state,
    override,
    maxZoom: maxGalaxyZoom(fitScale),
    isPanning,
    isPanActive: () => pan.current !== undefined,
    hasPanMoved: () => pan.current?.moved === true,
    panHandlers,
    endPan,
    /** Shows a camera that still waits for its frame. */
    settle: batcher.flush,
    setCamera,
    latestCamera: () => requested.current ?? latestState.current.camera,
    latestState,
    zoomBy,
    moveByKey,
    reveal,
    suppressReveal,
  };
}

export type GalaxyCameraControl = ReturnType<typeof useGalaxyCamera>;
