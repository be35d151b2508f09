/** Time that runs only while frames are drawn. One step is at most `longestStepMs`, so that a stall makes nothing jump. */
export function createFrameClock(startMs = 0, longestStepMs = Number.POSITIVE_INFINITY) {
  let elapsed = Number.isFinite(startMs) && startMs >= 0 ? startMs : 0;
  let previous: number | undefined;
  return {
    elapsed: () => elapsed,
    step(time: number): number {
      if (!Number.isFinite(time)) return elapsed;
      if (previous !== undefined) elapsed += Math.min(longestStepMs, Math.max(0, time - previous));
      previous = time;
      return elapsed;
    },
    /** The next step only notes its time. */
    pause() {
      previous = undefined;
    },
    reset() {
      elapsed = 0;
      previous = undefined;
    },
  };
}
