const RADIUS = 13;
const STEP = 1.5;
const MAX_FADE = 8;

/** A rounded rectangle, walked clockwise from the beginning of its upper edge. */
export interface PerimeterPath {
  readonly width: number;
  readonly height: number;
  readonly length: number;
}

interface PerimeterSegment {
  readonly from: number;
  readonly to: number;
  readonly colours: readonly [string, string];
  readonly opacities: readonly [number, number];
}

export interface PerimeterDrawing {
  /** How far before the walk's beginning the line begins: in the middle of the upper left corner. */
  readonly startOffset: number;
  readonly length: number;
  /** The line's beginning fades in over this length. */
  readonly fade: number;
  readonly isFull: boolean;
  readonly segments: readonly PerimeterSegment[];
}

/** The used part of the outline in short strokes, whose colour runs from the start colour to the end colour. */
export function perimeterSegments(path: PerimeterPath, usedPercent: number): PerimeterDrawing {
  const used = Math.min(100, Math.max(0, usedPercent));
  const isFull = usedPercent >= 100;
  const startOffset = (Math.min(RADIUS, path.height / 2, path.width / 2) * Math.PI) / 4;
  const start = path.length - startOffset;
  const length = (path.length * used) / 100;
  const fade = isFull ? 0 : Math.min(MAX_FADE, 0.2 * length);
  const count = Math.ceil(length / STEP);

  const colourAt = (distance: number): string => {
    // A full line ends where it begins, so its end takes the start colour again.
    const isClosing = isFull && distance > length - MAX_FADE;
    const share = isClosing
      ? (length - distance) / MAX_FADE
      : Math.max(0, (distance - fade) / Math.max(1, length - fade - (isFull ? MAX_FADE : 0)));
    const percent = Math.round(Math.min(1, share) * 1000) / 10;
    return `color-mix(in srgb, var(--capacity-end) ${percent}%, var(--capacity-start))`;
  };
  const opacityAt = (distance: number): number => (fade === 0 ? 1 : Math.min(1, distance / fade));

  const segments = Array.from({ length: count }, (_, index): PerimeterSegment => {
    const [near, far] = [(length * index) / count, (length * (index + 1)) / count];
    return {
      from: start + near,
      to: start + far,
      colours: [colourAt(near), colourAt(far)],
      opacities: [opacityAt(near), opacityAt(far)],
    };
  });
  return { startOffset, length, fade, isFull, segments };
}
