import { ORBIT_PERIOD_MS, orbitPoseAt, SHEEN_GRADIENT_STOPS, SHEEN_TIMING, sheenFrame } from "./orbitMotion";
import {
  add,
  BRAND_MARK_VIEW_BOX,
  type GradientStop,
  type LinearGradient,
  onCircle,
  type Point,
  toRadians,
} from "./ringGeometry";
import { RING_PICTURE } from "./ringPicture";
import { type AffineMatrix, planeMatrixForPose } from "./ringPose";

/** One whole turn of the ring, drawn ahead as frames. The compositor plays them without the page's thread. */
export interface RingFilm {
  /** All frames are drawn. This happens while the page is idle. */
  isReady(): boolean;
  /**
   * Plays from this moment of the turn on. When the window moves to a display with another resolution, `onOtherDisplay`
   * is called: it has to stop the film.
   */
  play(orbitMs: number, onOtherDisplay: () => void): void;
  /** Returns how long it has played, if it did. */
  stop(): number | undefined;
}

interface RingPictures {
  readonly material: HTMLImageElement;
  readonly star: HTMLImageElement;
}

/** Marks up to this size stand beside texts, often for minutes. A film of larger ones would take too much memory. */
const FILM_MAX_SIZE = 24;
/** Thirty a second, like everything that moves without end. */
const FRAMES = 180;
const FRAME_MS = ORBIT_PERIOD_MS / FRAMES;
const COLUMNS = 12;
const ROWS = FRAMES / COLUMNS;
/** No frame is drawn before this time: a page that has just opened has more urgent things to do. */
const BEGIN_MS = 3_000;
const FRAME_DRAWING_MS = 2;
/** Around the mark in each frame, since the turning ring reaches over its edge. A whole number at all usual scales. */
const ROOM = 4;

const [viewX = 0, viewY = 0, viewWidth = 0, viewHeight = 0] = BRAND_MARK_VIEW_BOX.split(" ").map(Number);

/** The frames for all marks of one size on a page. */
interface Sheet {
  readonly canvas: HTMLCanvasElement;
  isReady(): boolean;
}

const sheets = new Map<number, Sheet>();

/** None for marks whose edge lies between two pixels of the display: it couldn't be as sharp as the live scene. */
function findSheet(size: number, pictures: RingPictures): Sheet | undefined {
  const pixels = size * devicePixelRatio;
  const room = ROOM * devicePixelRatio;
  if (size > FILM_MAX_SIZE || !Number.isInteger(pixels) || !Number.isInteger(room)) return undefined;
  const known = sheets.get(pixels) ?? createSheet(pixels, room, pictures);
  sheets.set(pixels, known);
  return known;
}

function createSheet(pixels: number, room: number, pictures: RingPictures): Sheet {
  const cell = pixels + 2 * room;
  const canvas = createCanvas(cell * COLUMNS, cell * ROWS);
  const sheet = canvas.getContext("2d", { willReadFrequently: true });
  const scene = createCanvas(cell, cell).getContext("2d", { willReadFrequently: true });
  if (!sheet || !scene) return { canvas, isReady: () => false };
  const scale = pixels / viewHeight;
  const left = room + (pixels - viewWidth * scale) / 2 - viewX * scale;
  const top = room - viewY * scale;
  let drawn = 0;

  const drawNext = (): void => {
    sheet.globalCompositeOperation = "lighter";
    for (const side of ["far", "near"] as const) {
      scene.reset();
      scene.setTransform(scale, 0, 0, scale, left, top);
      drawScene(scene, side, (drawn * ORBIT_PERIOD_MS) / FRAMES, pictures);
      sheet.drawImage(scene.canvas, (drawn % COLUMNS) * cell, Math.floor(drawn / COLUMNS) * cell);
    }
    drawn += 1;
  };
  const drawAtRest = (): void => {
    requestIdleCallback((rest) => {
      while (drawn < FRAMES && rest.timeRemaining() > FRAME_DRAWING_MS) drawNext();
      // Reading the canvas makes the browser draw it now, not all frames at once when the film begins.
      scene.drawImage(canvas, 0, 0, 1, 1, 0, 0, 1, 1);
      if (drawn < FRAMES) drawAtRest();
    });
  };
  setTimeout(drawAtRest, Math.max(0, BEGIN_MS - performance.now()));
  // When the graphics process ends, as after sleep, the canvas comes back empty.
  canvas.addEventListener("contextrestored", () => {
    const isDone = drawn === FRAMES;
    drawn = 0;
    if (isDone) drawAtRest();
  });
  return { canvas, isReady: () => drawn === FRAMES };
}

function createCanvas(width: number, height: number): HTMLCanvasElement {
  return Object.assign(document.createElement("canvas"), { width, height });
}

function copyCanvas(canvas: HTMLCanvasElement): HTMLCanvasElement {
  const copy = createCanvas(canvas.width, canvas.height);
  copy.getContext("2d")?.drawImage(canvas, 0, 0);
  return copy;
}

/**
 * Draws one half as the live scene shows it: behind its middle the star covers the ring, in front the ring the star.
 */
function drawScene(to: CanvasRenderingContext2D, side: "far" | "near", atMs: number, pictures: RingPictures): void {
  const drawStar = () => to.drawImage(pictures.star, viewX, viewY, viewWidth, viewHeight);
  if (side === "near") drawStar();
  drawRing(to, atMs, pictures.material);
  if (side === "far") drawStar();
  to.globalCompositeOperation = side === "near" ? "destination-in" : "destination-out";
  to.fill(new Path2D(RING_PICTURE.paths.nearClip));
}

function drawRing(to: CanvasRenderingContext2D, atMs: number, material: HTMLImageElement): void {
  const { sidewall, sidewallAttrs, edge, edgeAttrs } = RING_PICTURE.palette;
  to.save();
  clip(to, RING_PICTURE.paths.opening, planeMatrixForPose(orbitPoseAt(atMs)));
  to.fillStyle = paletteGradient(to, sidewallAttrs, sidewall);
  to.fill(new Path2D(RING_PICTURE.paths.sidewall));
  to.save();
  clip(to, RING_PICTURE.paths.face);
  to.drawImage(material, 0, 0, 1024, 1024);
  to.restore();
  to.fillStyle = paletteGradient(to, edgeAttrs, edge);
  to.fill(new Path2D(RING_PICTURE.paths.edge));
  const { x, opacity } = sheenFrame(atMs);
  to.globalAlpha = opacity;
  to.fillStyle = lineGradient(to, [x, 512], SHEEN_REACH, SHEEN_GRADIENT_STOPS);
  to.fill(new Path2D(RING_PICTURE.paths.face));
  to.restore();
}

/** Like the clip path of a vector picture, which also cuts at the whole units around it: that shows at the outermost pixels. */
function clip(to: CanvasRenderingContext2D, path: string, [a, b, c, d, e, f]: AffineMatrix = [1, 0, 0, 1, 0, 0]): void {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [, first, second] of path.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)) {
    const [x, y] = [Number(first), Number(second)];
    left = Math.min(left, a * x + c * y + e);
    right = Math.max(right, a * x + c * y + e);
    top = Math.min(top, b * x + d * y + f);
    bottom = Math.max(bottom, b * x + d * y + f);
  }
  const around = new Path2D();
  [left, top] = [Math.floor(left), Math.floor(top)];
  around.rect(left, top, Math.ceil(right) - left, Math.ceil(bottom) - top);
  const outline = new Path2D();
  outline.addPath(new Path2D(path), new DOMMatrix([a, b, c, d, e, f]));
  to.clip(around);
  to.clip(outline);
}

/** From the middle of the light band to its edge. */
const SHEEN_REACH: Point = add([0, 0], onCircle(toRadians(17)), SHEEN_TIMING.halfWidth);

function paletteGradient(
  to: CanvasRenderingContext2D,
  { x1, y1, x2, y2, gradientTransform }: LinearGradient,
  stops: readonly GradientStop[],
): CanvasGradient {
  // The transforms in the palette only scale and move.
  const [scale = 1, , , , left = 0, top = 0] = (gradientTransform.match(/-?[\d.]+/g) ?? []).map(Number);
  const middle: Point = [(x1 + x2) / 2, (y1 + y2) / 2];
  const reach: Point = [((x2 - x1) / 2) * scale, ((y2 - y1) / 2) * scale];
  return lineGradient(to, add([left, top], middle, scale), reach, stops);
}

function lineGradient(
  to: CanvasRenderingContext2D,
  middle: Point,
  reach: Point,
  stops: readonly GradientStop[],
): CanvasGradient {
  const gradient = to.createLinearGradient(...add(middle, reach, -1), ...add(middle, reach));
  for (const { offset, color, opacity } of stops) {
    const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
    gradient.addColorStop(offset, `rgb(${channels.join(" ")} / ${opacity})`);
  }
  return gradient;
}

/** The film of one mark, which shows in its place while it plays. */
export function createRingFilm(root: HTMLElement, pictures: RingPictures): RingFilm {
  const size = root.querySelector("svg")?.width.baseVal.value ?? 0;
  findSheet(size, pictures);
  let end: (() => number) | undefined;
  return {
    isReady: () => findSheet(size, pictures)?.isReady() === true,
    play(orbitMs, onOtherDisplay) {
      const sheet = findSheet(size, pictures);
      if (!sheet) return;
      const cell = size + 2 * ROOM;
      // Copying takes some milliseconds: only a second mark that turns at the same time needs that.
      const strip = sheet.canvas.isConnected ? copyCanvas(sheet.canvas) : sheet.canvas;
      Object.assign(strip.style, { width: `${cell * COLUMNS}px`, height: `${cell * ROWS}px` });
      const window = document.createElement("span");
      window.className = "brand-mark-film";
      window.style.inset = `${-ROOM}px`;
      window.append(strip);
      root.append(window);

      const width = cell * COLUMNS;
      const rows = Array.from({ length: ROWS }, (_, row) => [
        { offset: row / ROWS, transform: `translate(0, ${-row * cell}px)`, easing: `steps(${COLUMNS})` },
        { offset: (row + 1) / ROWS, transform: `translate(${-width}px, ${-row * cell}px)` },
      ]);
      const iterationStart = Math.floor(orbitMs / FRAME_MS) / FRAMES;
      const motion = strip.animate(rows.flat(), { duration: ORBIT_PERIOD_MS, iterations: Infinity, iterationStart });
      // Its frames come together with the steps of all other endless animations.
      motion.startTime = Math.floor(Number(document.timeline.currentTime) / FRAME_MS) * FRAME_MS;
      const display = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
      display.addEventListener("change", onOtherDisplay);
      end = () => {
        const playedMs = Number(motion.currentTime ?? 0);
        display.removeEventListener("change", onOtherDisplay);
        motion.cancel();
        window.remove();
        return playedMs;
      };
    },
    stop() {
      const playedMs = end?.();
      end = undefined;
      return playedMs;
    },
  };
}
