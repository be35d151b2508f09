import { runWithBeat } from "../../util/frames";
import { createPublishThrottle, markdownRichStreamingTailIntervalMs } from "./scheduler";

/**
 * Leads a growing text to the section that shows its open end. Most appends change nothing else, so React is left out:
 * it would look at everything around the section.
 */
export interface OpenTail {
  /** Drawn with the page's other changes; a very long one some times a second only. */
  grow(tail: string): void;
  /** Forgets what waits to be drawn. */
  stop(): void;
  isShown(): boolean;
  /** The section draws what it is given from now on. Returns a function that ends it. */
  show(draw: (tail: string) => void): () => void;
}

export function createOpenTail(): OpenTail {
  let shown: ((tail: string) => void) | undefined;
  let withdraw: (() => void) | undefined;
  const throttle = createPublishThrottle<string>({
    intervalMs: (tail) => markdownRichStreamingTailIntervalMs(tail.length),
    publish(tail) {
      withdraw?.();
      withdraw = runWithBeat(() => shown?.(tail));
    },
  });
  return {
    grow: throttle.push,
    stop() {
      throttle.dispose();
      withdraw?.();
    },
    isShown: () => shown !== undefined,
    show(draw) {
      shown = draw;
      return () => {
        if (shown === draw) shown = undefined;
      };
    },
  };
}
