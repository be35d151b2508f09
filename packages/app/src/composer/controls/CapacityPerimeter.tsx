import { memo, useDeferredValue, useId, useLayoutEffect, useRef, useState } from "react";
import "./CapacityPerimeter.css";
import { type PerimeterPath, perimeterSegments } from "./perimeter";

interface Point {
  readonly x: number;
  readonly y: number;
}

interface Measured extends PerimeterPath {
  /** One for each pixel of the outline. */
  readonly points: readonly Point[];
}

/** Reads all of the outline at once: later it may be hidden, and then it has no points. */
function measureOutline(outline: SVGRectElement): Measured | undefined {
  const length = outline.getTotalLength();
  if (length === 0) return undefined;
  const { width, height } = outline.getBBox();
  const points = Array.from({ length: Math.ceil(length) }, (_, distance) => outline.getPointAtLength(distance));
  return { width, height, length, points };
}

function pointAt({ points, length }: Measured, distance: number): Point {
  const position = distance % length;
  const index = Math.floor(position);
  const near = points[index] ?? { x: 0, y: 0 };
  const far = points[index + 1] ?? points[0] ?? near;
  const share = position - index;
  return { x: near.x + (far.x - near.x) * share, y: near.y + (far.y - near.y) * share };
}

interface PerimeterProps {
  /** In percent. */
  readonly used: number | undefined;
}

/** The outline of the model pill: it fills with the context used, from the upper left corner on. */
export function ModelCapacityPerimeter({ used }: PerimeterProps) {
  // Deferred, since it changes with each step of a turn, in a frame that already has the step's new rows to draw.
  return <Perimeter used={useDeferredValue(used)} />;
}

const Perimeter = memo(function Perimeter({ used }: PerimeterProps) {
  const svgRef = useRef<SVGSVGElement>(null);
  const outlineRef = useRef<SVGRectElement>(null);
  const [measured, setMeasured] = useState<Measured>();
  const id = useId();
  const isDrawn = used !== undefined && used > 0;

  useLayoutEffect(() => {
    const svg = svgRef.current;
    const outline = outlineRef.current;
    if (!isDrawn || !svg || !outline) return;
    const measure = () => setMeasured(measureOutline(outline));
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(svg);
    return () => sizes.disconnect();
  }, [isDrawn]);

  const drawing = measured && isDrawn ? perimeterSegments(measured, used) : undefined;
  return (
    <svg
      ref={svgRef}
      className="cap"
      aria-hidden="true"
      data-known={used !== undefined}
      data-used={used}
      data-length={measured?.length}
      data-start-offset={drawing?.startOffset}
      data-fade-length={drawing?.fade}
    >
      <rect ref={outlineRef} />
      {drawing && measured && (
        <g mask={`url(#${id}-mask)`}>
          <mask id={`${id}-mask`} maskUnits="userSpaceOnUse">
            <rect
              className="cap-mask"
              strokeDasharray={drawing.isFull ? undefined : `${drawing.length} ${measured.length - drawing.length}`}
              strokeDashoffset={drawing.startOffset}
            />
          </mask>
          {drawing.segments.map(({ from, to, colours, opacities }, index) => {
            const a = pointAt(measured, from);
            const b = pointAt(measured, to);
            const gradient = `${id}-${index}`;
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: every stroke moves a little with the figure, and its elements stay
              <g key={index}>
                <linearGradient id={gradient} gradientUnits="userSpaceOnUse" x1={a.x} y1={a.y} x2={b.x} y2={b.y}>
                  <stop offset="0" stopColor={colours[0]} stopOpacity={opacities[0]} />
                  <stop offset="1" stopColor={colours[1]} stopOpacity={opacities[1]} />
                </linearGradient>
                <path d={`M${a.x} ${a.y}L${b.x} ${b.y}`} stroke={`url(#${gradient})`} />
              </g>
            );
          })}
        </g>
      )}
    </svg>
  );
});
