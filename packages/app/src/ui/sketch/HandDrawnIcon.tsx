/** Stroke outlines in a box of 24 by 24. */
export const HAND_DRAWN_STROKES = {
  pin: [
    "M8.2 7.6C8 4.9 10 3.1 12.3 3.2C14.8 3.3 16.2 5.2 15.9 7.5",
    "M8.2 7.6C8.3 10 10 11.4 12.1 11.4C14.3 11.3 15.8 9.9 15.9 7.5M7.4 12.2C10.3 11.5 13.8 11.6 16.8 12.1",
    "M12.1 12C12.3 15.2 12 18.2 12.2 21.2",
  ],
  tape: [
    "M3.4 9.1C8.8 8.4 15 8.5 20.7 8.2M3.2 15.6C9 15 15.2 15.1 20.5 14.8",
    "M3.4 9.1L4.3 11.2L3 13.3L3.2 15.6M20.7 8.2L19.8 10.4L21 12.5L20.5 14.8",
  ],
  clip: [
    "M15.9 7.4L9.6 14.5C8.3 16 10.3 17.8 11.7 16.4L18.2 9.1C20.6 6.3 17 2.7 14.3 5.3L7 13.2C3.4 17.3 8.9 22.6 12.9 18.7L18.8 12.2",
  ],
  tick: ["M4.4 12.8C6.3 14.2 7.8 15.9 9.2 18.3", "M9.2 18.3C11.6 12.8 15.2 8.4 20.2 5.2"],
  cross: ["M5.6 5.3C9.4 9.6 14 14.2 18.7 18.5", "M18.4 5.6C13.8 9.4 9.4 14 5.3 18.9"],
  arrow: ["M4.2 5.2C11.4 5 17.2 9.3 18.1 18.3", "M13.7 14.6L18.2 18.9L21 13.4"],
  ring: [
    "M17.8 5.7C12.8 1.9 4.6 4.6 3.7 11.6C2.9 18.5 10 22 15.6 19.9C21.4 17.7 22.3 9.7 17.1 5.5C15.9 4.6 14.4 4.1 13 4",
  ],
  squig: ["M2.6 12.6C4.6 8.6 6.7 8.8 8.7 12.2C10.7 15.6 12.9 15.6 14.9 12.1C16.8 8.8 19.2 8.9 21.4 12.4"],
  bulb: [
    "M9.3 16.1C9.2 13.9 6.3 12.4 6.4 8.8C6.6 5.5 9 3.3 12.1 3.3M12.1 3.3C15.4 3.4 17.7 5.7 17.6 8.9C17.5 12.4 14.9 13.8 14.7 16.2",
    "M9.4 18.5C11.1 18.1 12.9 18.2 14.7 18.3M10.2 21C11.4 20.8 12.6 20.8 13.8 20.9",
  ],
  brain: [
    "M11.6 4.6C9.3 2.8 6.3 4.4 6.5 7.1C3.7 7.9 3 11.4 4.9 13.2C3.9 16 5.9 18.6 8.5 18.2C9.3 20.4 11.1 20.6 12 19.3",
    "M12.3 4.7C14.7 2.9 17.7 4.6 17.5 7.2C20.2 8.1 21 11.4 19.1 13.3C20 16.1 18 18.6 15.4 18.3C14.6 20.4 12.9 20.6 12 19.3",
    "M12 4.8C11.8 9.6 12.2 14.4 12 19.2",
  ],
} as const satisfies Record<string, readonly string[]>;

export type HandDrawnIconName = keyof typeof HAND_DRAWN_STROKES;

/** A sketched icon; its second, fainter layer is the doubled line of a pen. */
export function HandDrawnIcon({ name, size = 16 }: { name: HandDrawnIconName; size?: number | undefined }) {
  const strokes = HAND_DRAWN_STROKES[name].map((stroke) => <path key={stroke} d={stroke} />);
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.6"
      strokeLinecap="round"
      strokeLinejoin="round"
      overflow="visible"
      aria-hidden="true"
    >
      <g>{strokes}</g>
      <g transform="translate(0.7 0.55) rotate(0.5 12 12)" opacity="0.4">
        {strokes}
      </g>
    </svg>
  );
}
