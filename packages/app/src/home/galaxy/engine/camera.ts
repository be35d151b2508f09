import {
  boundsOf,
  clusterLabelShape,
  type GalaxyShape,
  hubShape,
  labelHeightsAt,
  labelMetricsDigest,
  nodeLabelBox,
  shapeExtentAlong,
  shapesOverlap,
} from "./geometry";
import {
  type CameraFit,
  clamp,
  GALAXY_READABLE_SCALE,
  type GalaxyCamera,
  type GalaxyLayout,
  type GalaxyStage,
  isGroupCluster,
  isHubShown,
  type LabelMetrics,
  MIN_FIT_SCALE,
  type Point,
  type Rect,
  type Size,
} from "./model";
import { brandShape, displayGalaxyAt } from "./zoomed";

const MAX_FIT_SCALE = 1.15;
const MAX_MARGIN = 16;
const MAX_ATTEMPTS = 32;
const EPSILON = 0.000001;

/** A layout point that is to stand under a screen point. */
export interface Anchoring {
  readonly anchor: Point;
  readonly target: Point;
}

const isInside = ({ x, y }: Point, { width, height }: Size) => x > 0 && y > 0 && x < width && y < height;

/** Shows a whole box, as large as it may be. */
export function fitCameraToViewport(box: Size, viewport: Size, anchoring?: Anchoring): CameraFit {
  const measure = (value: number, own: number) => (Number.isFinite(value) && value > 0 ? value : own);
  const width = measure(viewport.width, box.width);
  const height = measure(viewport.height, box.height);
  const isAnchored =
    anchoring !== undefined && isInside(anchoring.anchor, box) && isInside(anchoring.target, { width, height });
  const { anchor, target } = isAnchored
    ? anchoring
    : { anchor: { x: box.width / 2, y: box.height / 2 }, target: { x: width / 2, y: height / 2 } };
  const room = [target.x, width - target.x, target.y, height - target.y];
  const extents = [anchor.x, box.width - anchor.x, anchor.y, box.height - anchor.y];
  const scaleWith = (margin: number) =>
    Math.min(MAX_FIT_SCALE, ...room.map((each, index) => (each - margin) / (extents[index] || 1)));
  const margin = scaleWith(0) < GALAXY_READABLE_SCALE ? Math.min(MAX_MARGIN, ...room.map((each) => each / 2)) : 0;
  const scale = scaleWith(margin);
  return { scale, camera: cameraFor({ anchor, target }, { width, height }, scale) };
}

const cameraFor = ({ anchor, target }: Anchoring, { width, height }: Size, scale: number): GalaxyCamera => ({
  x: anchor.x + (width / 2 - target.x) / scale,
  y: anchor.y + (height / 2 - target.y) / scale,
  zoom: 1,
});

type DisplayAt = (scale: number, obstacles: readonly Rect[]) => GalaxyLayout;

/** Remembers the last layout: a fit asks for the same one again. */
function createDisplayAt(layout: GalaxyLayout, metrics: LabelMetrics, stage: GalaxyStage | undefined): DisplayAt {
  let last: { readonly key: string; readonly displayed: GalaxyLayout } | undefined;
  return (scale, obstacles) => {
    const key = JSON.stringify([scale, obstacles]);
    if (last?.key !== key) last = { key, displayed: displayGalaxyAt(layout, scale, metrics, stage?.brand, obstacles) };
    return last.displayed;
  };
}

const fits = new WeakMap<GalaxyLayout, { readonly key: string; readonly fit: CameraFit }>();

function fitKey({ width, height }: Size, metrics: LabelMetrics, stage?: GalaxyStage, anchoring?: Anchoring): string {
  return JSON.stringify([
    width,
    height,
    labelMetricsDigest(metrics),
    stage && [stage.target, stage.brand, stage.obstacles],
    anchoring,
  ]);
}

export interface GalaxyFitOptions {
  readonly anchoring?: Anchoring | undefined;
  readonly stage?: GalaxyStage | undefined;
  readonly displayAt?: DisplayAt;
}

/**
 * Shows the whole galaxy with its labels readable; how much room they need depends on the scale itself. A galaxy that
 * finds no room at the smallest scale is shown from its middle.
 */
export function fitGalaxyCamera(
  layout: GalaxyLayout,
  viewport: Size,
  metrics: LabelMetrics,
  { anchoring: given, stage, displayAt = createDisplayAt(layout, metrics, stage) }: GalaxyFitOptions = {},
): CameraFit {
  const key = fitKey(viewport, metrics, stage, given);
  const known = fits.get(layout);
  if (known?.key === key) return known.fit;

  const { hub } = layout;
  const anchoring: Anchoring | undefined = stage
    ? {
        anchor: hub,
        target: {
          x: stage.target.x - stage.brand.x - stage.brand.width / 2,
          y: stage.target.y - stage.brand.y - stage.brand.height / 2,
        },
      }
    : given;
  /** Screen rectangles in layout units, around the hub. */
  const obstaclesAt = (scale: number): readonly Rect[] =>
    (stage?.obstacles ?? []).map(({ x, y, width, height }) => ({
      x: hub.x + (x - (anchoring?.target.x ?? 0)) / scale,
      y: hub.y + (y - (anchoring?.target.y ?? 0)) / scale,
      width: width / scale,
      height: height / scale,
    }));

  let scale = MAX_FIT_SCALE;
  let fit: CameraFit = { scale, camera: { x: layout.width / 2, y: layout.height / 2, zoom: 1 } };
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
    const shapes = shownShapes(displayAt(scale, obstaclesAt(scale)), scale, metrics, stage);
    if (shapes.length === 0) return fitCameraToViewport(layout, viewport, anchoring);
    const { left, top, right, bottom } = boundsOf(shapes);
    const size = { width: right - left, height: bottom - top };
    const anchor = anchoring && { x: anchoring.anchor.x - left, y: anchoring.anchor.y - top };
    const isKept = anchoring && anchor && isInside(anchor, size) && isInside(anchoring.target, viewport);
    const next = fitCameraToViewport(size, viewport, isKept ? { anchor, target: anchoring.target } : undefined);
    const camera = { ...next.camera, x: next.camera.x + left, y: next.camera.y + top };
    const isFitting = scale <= Math.max(next.scale, MIN_FIT_SCALE);
    fit = { scale, camera: isFitting && isKept ? cameraFor(anchoring, viewport, scale) : camera };
    if (isFitting) break;
    if (attempt < MAX_ATTEMPTS) scale = Math.max(MIN_FIT_SCALE, 0.98 * next.scale);
  }
  fits.set(layout, { key, fit });
  return fit;
}

/** A panel that covers the left side of the view from top to bottom. */
export const sidePanel = (obstacles: readonly Rect[], { width }: Size): Rect | undefined =>
  obstacles.find((each) => each.x < width / 2 && each.height > each.width);

/** The rooms that the page's widgets at the right and a side panel leave: below the widgets, and beside them. */
function freeRooms(panel: Rect | undefined, { width, height }: Size, obstacles: readonly Rect[]): readonly Rect[] {
  const x = panel ? panel.x + panel.width + MAX_MARGIN : 0;
  const others = obstacles.filter((each) => each !== panel && each.x + each.width > x && each.y + each.height > 0);
  const isAbove = (each: Rect) => each.y + each.height / 2 < height / 2;
  const widgets = others.filter(isAbove);
  const bottom = Math.min(height, ...others.filter((each) => !isAbove(each)).map(({ y }) => y));
  const top = Math.max(0, ...widgets.map((each) => each.y + each.height + MAX_MARGIN));
  const right = Math.min(width, ...widgets.map((each) => each.x).filter((each) => each > width / 2));
  return [
    { x, y: top, width: width - x, height: bottom - top },
    { x, y: 0, width: right - x, height: bottom },
  ];
}

/** Shows everything in the middle of that room in which it is largest. */
function fitIntoRooms(
  layout: GalaxyLayout,
  { width, height }: Size,
  metrics: LabelMetrics,
  rooms: readonly Rect[],
  { maxScale = MAX_FIT_SCALE, ...options }: GalaxyFitOptions & { readonly maxScale?: number } = {},
): CameraFit | undefined {
  const fits = rooms.map((room) => {
    const { camera, scale: roomScale } = fitGalaxyCamera(layout, room, metrics, options);
    const scale = Math.min(roomScale, maxScale);
    const x = camera.x + (width / 2 - room.x - room.width / 2) / scale;
    const y = camera.y + (height / 2 - room.y - room.height / 2) / scale;
    return { scale, camera: { ...camera, x, y } };
  });
  return fits.sort((a, b) => b.scale - a.scale)[0];
}

/** Shows one cluster alone, in what the panels leave of the viewport. */
export function fitBesidePanels(
  layout: GalaxyLayout,
  viewport: Size,
  metrics: LabelMetrics,
  obstacles: readonly Rect[],
): CameraFit {
  const rooms = freeRooms(sidePanel(obstacles, viewport), viewport, obstacles);
  return fitIntoRooms(layout, viewport, metrics, rooms) ?? fitGalaxyCamera(layout, viewport, metrics);
}

/** Shows the overview beside a panel; nothing if the panel lies over no planet. */
export function fitBesidePanel(
  layout: GalaxyLayout,
  stage: GalaxyStage,
  panel: Rect,
  obstacles: readonly Rect[],
  shown: CameraFit,
): CameraFit | undefined {
  const edge = (panel.x + panel.width - stage.width / 2) / shown.scale + shown.camera.x;
  // A planet's ring is almost twice as wide as the planet.
  if (layout.nodes.every(({ x, r }) => x - 2 * r > edge)) return undefined;
  return fitIntoRooms(layout, stage, stage.labels, freeRooms(panel, stage, obstacles), {
    maxScale: shown.scale,
    displayAt: (scale) => displayGalaxyAt(layout, scale, stage.labels, stage.brand),
  });
}

/** All that must be seen: planets with their labels, groups with their titles, the hub. */
function shownShapes(
  displayed: GalaxyLayout,
  scale: number,
  metrics: LabelMetrics,
  stage: GalaxyStage | undefined,
): readonly GalaxyShape[] {
  const heights = labelHeightsAt(displayed, scale, metrics);
  const hub = isHubShown(displayed) ? [stage ? brandShape(displayed, stage.brand, scale) : hubShape(displayed)] : [];
  return [
    ...displayed.nodes.map((node) => nodeLabelBox(node, heights)),
    ...hub,
    ...displayed.clusters
      .filter(isGroupCluster)
      .map((cluster) => clusterLabelShape(displayed, cluster, scale, heights)),
  ];
}

export interface StageFit extends CameraFit {
  readonly displayed: GalaxyLayout;
}

const stageFits = new WeakMap<GalaxyLayout, { readonly key: string; readonly fit: StageFit | undefined }>();

/** Shows the whole galaxy on the stage, but only if nothing touches the page's panels, the brand or another cluster. */
export function fitGalaxyToStage(layout: GalaxyLayout, stage: GalaxyStage): StageFit | undefined {
  const key = fitKey(stage, stage.labels, stage);
  const known = stageFits.get(layout);
  if (known?.key === key) return known.fit;
  const fit = computeStageFit(layout, stage);
  stageFits.set(layout, { key, fit });
  return fit;
}

function computeStageFit(layout: GalaxyLayout, stage: GalaxyStage): StageFit | undefined {
  const displayAt = createDisplayAt(layout, stage.labels, stage);
  const { camera, scale } = fitGalaxyCamera(layout, stage, stage.labels, { stage, displayAt });
  if (!Number.isFinite(scale) || scale <= 0) return undefined;
  const obstacles = stage.obstacles.map(({ x, y, width, height }) => ({
    x: camera.x + (x - stage.width / 2) / scale,
    y: camera.y + (y - stage.height / 2) / scale,
    width: width / scale,
    height: height / scale,
  }));
  const displayed = displayAt(scale, obstacles);
  const heights = labelHeightsAt(displayed, scale, stage.labels);
  const labels = displayed.clusters.map((cluster) => clusterLabelShape(displayed, cluster, scale, heights));
  const brand = brandShape(displayed, stage.brand, scale);
  const planets = displayed.nodes.map((node) => nodeLabelBox(node, heights));
  const isOnStage = (shape: GalaxyShape) => {
    const rx = shapeExtentAlong(shape, 1, 0) * scale;
    const ry = shapeExtentAlong(shape, 0, 1) * scale;
    const x = (shape.x - camera.x) * scale + stage.width / 2;
    const y = (shape.y - camera.y) * scale + stage.height / 2;
    return (
      x - rx >= -EPSILON && x + rx <= stage.width + EPSILON && y - ry >= -EPSILON && y + ry <= stage.height + EPSILON
    );
  };
  if (![...labels, brand, ...planets].every(isOnStage)) return undefined;
  const fixed = [
    brand,
    ...obstacles.map(({ x, y, width, height }) => ({
      x: x + width / 2,
      y: y + height / 2,
      rx: width / 2,
      ry: height / 2,
      angle: 0,
      box: true,
    })),
  ];
  const isTouching = labels.some((label, index) =>
    [...fixed, ...labels.slice(0, index)].some((other) => shapesOverlap(label, other, 0)),
  );
  return isTouching ? undefined : { camera, scale, displayed };
}

export const stageFitScale = (layout: GalaxyLayout, stage: GalaxyStage): number =>
  fitGalaxyToStage(layout, stage)?.scale ?? 0;

// Zooming by hand

const MIN_ZOOM = 0.55;

export const maxGalaxyZoom = (fitScale: number): number => Math.max(2.5, (2.5 * GALAXY_READABLE_SCALE) / fitScale);

/** Zooms about a point, given from the middle of the viewport: what is there stays there. */
export function zoomCameraAt(camera: GalaxyCamera, fitScale: number, point: Point, factor: number): GalaxyCamera {
  const numbers = [camera.x, camera.y, camera.zoom, fitScale, point.x, point.y, factor];
  if (!numbers.every(Number.isFinite) || camera.zoom <= 0 || fitScale <= 0 || factor <= 0) return camera;
  const zoom = clamp(camera.zoom * factor, MIN_ZOOM, maxGalaxyZoom(fitScale));
  if (zoom === camera.zoom) return camera;
  const before = fitScale * camera.zoom;
  const after = fitScale * zoom;
  const x = camera.x + point.x / before - point.x / after;
  const y = camera.y + point.y / before - point.y / after;
  return Number.isFinite(x) && Number.isFinite(y) ? { x, y, zoom } : camera;
}

/** The wheel's way in pixels, whatever unit the browser gives it in. */
function normalizeWheelDelta(delta: number, deltaMode: number, pageHeight: number): number {
  const page = Number.isFinite(pageHeight) && pageHeight > 0 ? pageHeight : 0;
  const unit = [1, 16, page][deltaMode] ?? 0;
  return Number.isFinite(delta) ? clamp(delta * unit, -600, 600) : 0;
}

export const wheelZoomFactor = (delta: number, deltaMode: number, pageHeight: number): number =>
  Math.exp(-0.0015 * normalizeWheelDelta(delta, deltaMode, pageHeight));

const REVEAL_MARGIN_PX = 16;

/** The shortest way on the screen that brings a box into the viewport and out from under what lies over it. */
export function revealShift(box: Rect, viewport: Size, obstacles: readonly Rect[]): Point {
  const intoView = (from: number, extent: number, room: number) => {
    if (from < REVEAL_MARGIN_PX) return REVEAL_MARGIN_PX - from;
    return Math.min(0, room - REVEAL_MARGIN_PX - from - extent);
  };
  const plain = {
    x: intoView(box.x, box.width, viewport.width),
    y: intoView(box.y, box.height, viewport.height),
  };
  const isFree = ({ x, y }: Point) =>
    obstacles.every(
      (each) =>
        box.x + x >= each.x + each.width ||
        box.x + x + box.width <= each.x ||
        box.y + y >= each.y + each.height ||
        box.y + y + box.height <= each.y,
    );
  if (isFree(plain)) return plain;
  const beside = obstacles.flatMap(({ x, y, width, height }) => [
    { x: x - REVEAL_MARGIN_PX - box.width - box.x, y: plain.y },
    { x: x + width + REVEAL_MARGIN_PX - box.x, y: plain.y },
    { x: plain.x, y: y - REVEAL_MARGIN_PX - box.height - box.y },
    { x: plain.x, y: y + height + REVEAL_MARGIN_PX - box.y },
  ]);
  const isSeen = ({ x, y }: Point) =>
    box.x + x >= 0 &&
    box.y + y >= 0 &&
    box.x + x + box.width <= viewport.width &&
    box.y + y + box.height <= viewport.height;
  const [best = plain] = beside
    .filter((shift) => isSeen(shift) && isFree(shift))
    .sort((a, b) => Math.hypot(a.x, a.y) - Math.hypot(b.x, b.y));
  return best;
}

export interface FrameBatcherScheduler<T> {
  readonly requestFrame: (callback: () => void) => number;
  readonly cancelFrame: (id: number) => void;
  readonly flush: (value: T) => void;
}

export interface FrameBatcher<T> {
  /** Delivers the last value with the next display frame. */
  push(value: T): void;
  /** Delivers it now. */
  flush(): void;
  cancel(): void;
  dispose(): void;
}

export function createFrameBatcher<T>({ requestFrame, cancelFrame, flush }: FrameBatcherScheduler<T>): FrameBatcher<T> {
  let pending: { readonly value: T } | undefined;
  let frame: number | undefined;
  let isDisposed = false;
  const cancelRequest = () => {
    if (frame !== undefined) cancelFrame(frame);
    frame = undefined;
  };
  const deliver = () => {
    cancelRequest();
    const due = pending;
    pending = undefined;
    if (due) flush(due.value);
  };
  const cancel = () => {
    cancelRequest();
    pending = undefined;
  };
  return {
    push(value) {
      if (isDisposed) return;
      pending = { value };
      frame ??= requestFrame(() => {
        frame = undefined;
        if (!isDisposed) deliver();
      });
    },
    flush: deliver,
    cancel,
    dispose() {
      isDisposed = true;
      cancel();
    },
  };
}
