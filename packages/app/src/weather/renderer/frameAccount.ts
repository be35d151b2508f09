import type { InitializationTimings } from "./protocol";
import { createSampleSummary } from "./quality";

const NO_TIMINGS: InitializationTimings = {
  context: 0,
  resources: 0,
  total: 0,
  load: 0,
  upload: 0,
  prepare: 0,
  firstSubmit: 0,
  firstFrame: 0,
};

/** What a renderer's frames have cost so far. */
export function createFrameAccount(createdAt: number) {
  const cpu = createSampleSummary();
  const intervals = createSampleSummary();
  const work = { last: 0, max: 0, total: 0 };
  let timings = NO_TIMINGS;
  let frames = 0;
  let cloudFrames = 0;
  return {
    /** Only the way to the first frame is timed. */
    addTiming(name: keyof InitializationTimings, durationMs: number) {
      if (frames === 0) timings = { ...timings, [name]: timings[name] + durationMs };
    },
    countCloudFrame() {
      cloudFrames += 1;
    },
    record(now: number, workMs: number, intervalMs: number | undefined) {
      if (frames === 0) timings = { ...timings, firstFrame: now - createdAt };
      frames += 1;
      work.last = workMs;
      work.max = Math.max(work.max, workMs);
      work.total += workMs;
      cpu.add(workMs);
      if (intervalMs !== undefined) intervals.add(intervalMs);
    },
    stats: () => ({
      frames,
      cloudFrames,
      frameWorkMs: { ...work },
      initializationMs: timings,
      cpuSubmissionMs: cpu.stats(),
      workerRafIntervalMs: intervals.stats(),
    }),
  };
}

export type FrameAccount = ReturnType<typeof createFrameAccount>;
