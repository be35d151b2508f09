import type { CSSProperties } from "react";
import "./decorations.css";

interface SketchLineProps {
  className: string;
  path: string;
  box: string;
  width: number;
  style?: CSSProperties;
}

/** A line that stretches with its note while its stroke keeps its thickness. */
function SketchLine({ className, path, box, width }: SketchLineProps) {
  return (
    <svg className={className} viewBox={box} preserveAspectRatio="none" fill="none" aria-hidden="true">
      <path
        d={path}
        stroke="currentColor"
        strokeWidth={width}
        strokeLinecap="round"
        vectorEffect="non-scaling-stroke"
      />
    </svg>
  );
}

/** Underlines a note that carries a warning. */
export function NoteWave() {
  return (
    <SketchLine
      className="note-wave"
      box="0 0 120 4"
      width={0.8}
      path="M0 2.2Q5 .4 10 2T20 2.1T30 1.9T40 2.2T50 2T60 1.8T70 2.1T80 2T90 2.2T100 1.9T110 2.1T120 2"
    />
  );
}

/** The rule under a board's title. */
export function BoardRule() {
  return (
    <SketchLine
      className="board-rule"
      box="0 0 400 6"
      width={1.4}
      path="M1 3.4C58 1.6 121 4.4 188 2.7C251 1.3 322 4.1 399 2.5"
    />
  );
}

/** Strikes a removed note through. */
export function NoteStrike() {
  return (
    <SketchLine
      className="note-strike"
      box="0 0 200 6"
      width={1.6}
      path="M1 3.9C38 1.7 74 4.6 111 2.6C143 1.2 171 4.1 199 2.3"
    />
  );
}

/** A red ring around a note with an error. */
export function NoteRedRing() {
  return (
    <SketchLine
      className="note-red-ring"
      box="0 0 200 100"
      width={1.8}
      path="M166 9C118 -2 46 1 17 21C-8 40 0 79 43 92C92 104 163 99 188 73C209 48 187 17 139 6C126 3 112 3 100 4"
    />
  );
}
