import { type RefObject, useLayoutEffect, useReducer, useRef } from "react";
import { flushSync } from "react-dom";
import { loadedMathRenderer, loadMathRenderer } from "../html/mathRenderer";
import { MARKDOWN_RICH_CHARS_PER_FRAME, markdownFrameScheduler } from "./scheduler";

const VISIBLE_MARGIN = "240px";
const MAY_HOLD_MATH = /\$|\\[([]|^ {0,3}\[[ \t]*$/m;

/** A text and up to where it is rich. */
interface RichText {
  readonly text: string;
  readonly end: number;
}

/** Up to where another text can stay rich. */
function keptEnd({ text: before, end }: RichText, text: string): number {
  if (text.startsWith(before)) return end;
  let same = 0;
  while (same < end && before.charCodeAt(same) === text.charCodeAt(same)) same += 1;
  return same;
}

export interface RichCountOptions {
  readonly isSmall: boolean;
  /** A live text was seen growing: what it gets in a frame is rich from the start. */
  readonly isLive: boolean;
}

/** Makes chunks rich from the first one on, the visible texts first. Answers how many are. */
export function useRichCount(
  text: string,
  chunks: readonly string[],
  { isSmall, isLive }: RichCountOptions,
  container: RefObject<HTMLElement | null>,
): number {
  const rich = useRef<RichText>({ text: "", end: 0 });
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const isVisible = useRef(true);

  const reach = isSmall ? text.length : keptEnd(rich.current, text) + (isLive ? MARKDOWN_RICH_CHARS_PER_FRAME : 0);
  let count = 0;
  let end = 0;
  for (; end < reach && count < chunks.length; count += 1) end += chunks[count]?.length ?? 0;

  useLayoutEffect(() => {
    rich.current = { text, end };
    if (count === chunks.length) return undefined;
    const step = (chars: number): number => {
      let taken = 0;
      for (const { length } of chunks.slice(count)) {
        if (taken > 0 && taken + length > chars) break;
        taken += length;
      }
      if (!isLive) rich.current = { text, end: end + taken };
      redraw();
      return taken;
    };
    let withdraw: (() => void) | undefined;
    const queueStep = () => {
      withdraw = markdownFrameScheduler.enqueue(
        (chars) => flushSync(() => step(chars)),
        () => isVisible.current,
      );
    };
    // Each section is drawn once, with its formulas. Without the typesetter it goes on as well.
    if (!isLive && !loadedMathRenderer() && MAY_HOLD_MATH.test(text)) {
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
  }, [text, chunks, count, end, isLive]);

  const isDone = count === chunks.length;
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

  return count;
}
