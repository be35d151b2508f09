export interface TallyStroke {
  path: string;
  lit: boolean;
}

const GROUP_STEP = 52;
const FULL_GROUP_WIDTH = 38;
const BOX_HEIGHT = 24;

/** Tally marks of `total` items in groups of five; the first `done` of them are lit. */
export function tallyStrokes(done: number, total: number): { strokes: TallyStroke[]; width: number } {
  const strokes: TallyStroke[] = [];
  let width = 0;
  for (let item = 0; item < total; item += 1) {
    const x = Math.floor(item / 5) * GROUP_STEP;
    const place = item % 5;
    const path =
      place < 4
        ? `M${x + 4 + 9 * place} 3.6l-${(0.6 + 0.25 * place).toFixed(1)} 16.8`
        : `M${x + 1} 19.8C${x + 11} 13 ${x + 23} 8.5 ${x + 34} 3.8`;
    strokes.push({ path, lit: item < done });
    width = x + (place === 4 ? FULL_GROUP_WIDTH : 4 + 9 * (place + 1));
  }
  return { strokes, width };
}

export function TallyMarks({ done, total }: { done: number; total: number }) {
  const { strokes, width } = tallyStrokes(done, total);
  return (
    <svg
      className="tally"
      width={width}
      height={BOX_HEIGHT}
      viewBox={`0 0 ${width} ${BOX_HEIGHT}`}
      fill="none"
      stroke="currentColor"
      strokeWidth="1.6"
      strokeLinecap="round"
      aria-hidden="true"
    >
      {strokes.map(({ path, lit }) => (
        <path key={path} className={lit ? "tk on" : "tk"} d={path} opacity={lit ? 1 : 0.26} />
      ))}
    </svg>
  );
}
