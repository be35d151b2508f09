import { useLayoutEffect, useRef, useState } from "react";
import { loadMathRenderer } from "../html/mathRenderer";
import { advanceMarkdownRichCount, markdownFrameScheduler } from "./scheduler";

const VISIBLE_MARGIN = "240px";
const NO_CHUNKS: readonly string[] = [];

function commonPrefixLength(before: readonly string[], now: readonly string[], limit: number): number {
  if (before === now) return Math.min(limit, now.length);
  let same = 0;
  while (same < limit && same < now.length && before[same] === now[same]) same += 1;
  return same;
}

/** Makes chunks rich, one per frame, the visible texts first. Answers how many at the start are rich. */
export function useUpgrades(
  chunks: readonly string[],
  isSmall: boolean,
  waitsForMath: boolean,
  container: { readonly current: HTMLElement | null },
): number {
  const [richCount, setRichCount] = useState(0);
  const seen = useRef(NO_CHUNKS);
  const latestCount = useRef(0);
  const isVisible = useRef(true);

  useLayoutEffect(() => {
    if (!container.current || typeof IntersectionObserver === "undefined") return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        isVisible.current = entries.at(-1)?.isIntersecting ?? true;
      },
      { rootMargin: VISIBLE_MARGIN },
    );
    observer.observe(container.current);
    return () => observer.disconnect();
  }, [container]);

  useLayoutEffect(() => {
    const advance = (count: number) => {
      latestCount.current = count;
      setRichCount(count);
    };
    const kept = commonPrefixLength(seen.current, chunks, latestCount.current);
    seen.current = chunks;
    advance(isSmall ? chunks.length : kept);
    if (isSmall || kept === chunks.length) return undefined;

    let isCancelled = false;
    let withdraw: (() => void) | undefined;
    const queueStep = () => {
      if (isCancelled) return;
      withdraw = markdownFrameScheduler.enqueue(
        () => {
          if (isCancelled) return;
          advance(advanceMarkdownRichCount(latestCount.current, chunks.length, 1));
          if (latestCount.current < chunks.length) queueStep();
        },
        () => isVisible.current,
      );
    };
    // Each section is drawn once, with its formulas. Without the typesetter it goes on as well.
    if (waitsForMath) loadMathRenderer().then(queueStep, queueStep);
    else queueStep();
    return () => {
      isCancelled = true;
      withdraw?.();
    };
  }, [chunks, isSmall, waitsForMath]);

  return isSmall ? chunks.length : commonPrefixLength(seen.current, chunks, richCount);
}
