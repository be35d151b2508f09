import { type RefObject, useLayoutEffect, useMemo, useReducer, useRef } from "react";
import { flushSync } from "react-dom";
import { loadedMathRenderer, loadMathRenderer } from "../html/mathRenderer";
import { MARKDOWN_RICH_CHARS_PER_FRAME, markdownFrameScheduler } from "./scheduler";
import { listWaitingSections } from "./waitingSections";

const VISIBLE_MARGIN = "240px";
const MAY_HOLD_MATH = /\$|\\[([]|^ {0,3}\[[ \t]*$/m;
/** Of what is out of sight, only so much turns rich in one frame, which mustn't be late for it. */
const LATER_CHARS = MARKDOWN_RICH_CHARS_PER_FRAME / 4;

export interface RichSectionsOptions {
  readonly isSmall: boolean;
  /** A live text was seen growing. It is rich from its start on, and what it gets in a frame is rich at once. */
  readonly isLive: boolean;
}

/**
 * Makes the chunks of a text rich, the visible texts first. A finished one may be read from its end as well as from its
 * start, so it gets both before it is painted; then come the sections nearest to what is in view. Answers the positions
 * of the rich chunks. What another text has in common with the last one stays rich.
 */
export function useRichSections(
  chunks: readonly string[],
  { isSmall, isLive }: RichSectionsOptions,
  container: RefObject<HTMLElement | null>,
): ReadonlySet<number> {
  const known = useRef<ReadonlySet<string>>(new Set());
  const [round, redraw] = useReducer((count: number) => count + 1, 0);
  const isVisible = useRef(true);

  // `round` rises when `known` has more chunks.
  const rich = useMemo(() => {
    const positions = new Set<number>();
    let room = isSmall ? Number.POSITIVE_INFINITY : isLive ? MARKDOWN_RICH_CHARS_PER_FRAME : 0;
    for (const [position, chunk] of chunks.entries()) {
      if (!known.current.has(chunk)) {
        if (room <= 0 && isLive) break;
        if (room <= 0) continue;
        room -= chunk.length;
      }
      positions.add(position);
    }
    return positions;
  }, [chunks, isSmall, isLive, round]);

  useLayoutEffect(() => {
    known.current = new Set(chunks.filter((_chunk, position) => rich.has(position)));
    if (rich.size === chunks.length) return undefined;
    const step = (chars: number): number => {
      const waiting = [...chunks.keys()].filter((position) => !rich.has(position));
      const isFirst = rich.size === 0;
      const next = isFirst || isLive ? fromBothEnds(waiting) : nearestFirst(waiting, container.current);
      const texts = next.map((position) => chunks[position] ?? "");
      const taken = takeChars(texts, isFirst ? chars : LATER_CHARS);
      if (!isLive) known.current = new Set([...known.current, ...taken]);
      redraw();
      // Counts the whole frame as used: what is left of it is too little to draw the text once more.
      return taken.length < texts.length ? chars : taken.join("").length;
    };
    let withdraw: (() => void) | undefined;
    const queueStep = () => {
      withdraw = markdownFrameScheduler.enqueue(
        (chars) => flushSync(() => step(chars)),
        () => isVisible.current,
      );
    };
    // Each section is drawn once, with its formulas. Without the typesetter it goes on as well.
    if (!isLive && !loadedMathRenderer() && chunks.some((chunk) => MAY_HOLD_MATH.test(chunk))) {
      let isWanted = true;
      withdraw = () => {
        isWanted = false;
      };
      const goOn = () => {
        if (isWanted) queueStep();
      };
      loadMathRenderer().then(goOn, goOn);
    } else if (!markdownFrameScheduler.runNow(step)) queueStep();
    return () => withdraw?.();
  }, [chunks, rich, isLive, container]);

  const isDone = rich.size === chunks.length;
  useLayoutEffect(() => {
    if (isDone || !container.current || typeof IntersectionObserver === "undefined") return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        isVisible.current = entries.at(-1)?.isIntersecting ?? true;
      },
      { rootMargin: VISIBLE_MARGIN },
    );
    observer.observe(container.current);
    return () => observer.disconnect();
  }, [isDone, container]);

  return rich;
}

/** The first, the last, the second, the last but one… */
function fromBothEnds(positions: readonly number[]): number[] {
  const rest = [...positions];
  return positions.flatMap((_position, index) => (index % 2 === 0 ? rest.shift() : rest.pop()) ?? []);
}

function nearestFirst(positions: readonly number[], container: Element | null): readonly number[] {
  const middle = innerHeight / 2;
  const distances = listWaitingSections(container).map((section) => {
    const { top, bottom } = section.getBoundingClientRect();
    return Math.max(top - middle, middle - bottom);
  });
  return positions
    .map((position, index) => ({ position, distance: distances[index] ?? 0 }))
    .sort((a, b) => a.distance - b.distance)
    .map(({ position }) => position);
}

/** As many texts as fit into `chars`, at least one. */
function takeChars(texts: readonly string[], chars: number): string[] {
  let sum = 0;
  const end = texts.findIndex((text, index) => {
    sum += text.length;
    return index > 0 && sum > chars;
  });
  return texts.slice(0, end === -1 ? undefined : end);
}
