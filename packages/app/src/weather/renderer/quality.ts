/*
 * Works out how many pixels to render and lowers or raises the quality level by how the machine
 * copes. The controller gathers CPU times, frame intervals and GPU times in a window of at least
 * five seconds, judges the window as a whole, then throws it away. Two counters carry the verdicts
 * from one window to the next, and a change of level resets both. Callers feed it frame by frame
 * and exclude the stretches that would mislead it, which also drops the window in progress.
 */
import { clamp } from "../scene/sampling";
import type { QualityLevel } from "../scene/types";
import type { QualityControlStats } from "./protocol";

const QUALITY_LEVELS: readonly QualityLevel[] = ["full", "balanced", "compact"];
/** After a change of the scene, its size or its quality, frames say nothing for so long. */
export const SETTLING_MS = 600;
export const LARGEST_TEXTURE = 8192;

const QUALITY_WINDOW_MS = 5_000;
const QUALITY_CHANGE_INTERVAL_MS = 10_000;
const FEWEST_INTERVALS = 30;
const FEWEST_GPU_TIMES = 8;
const STALL_MS = 1_000;
const HEADROOM_MS = 30_000;
const GPU_BAD_FRACTION = 0.27;
const GPU_GOOD_FRACTION = 0.15;
const MOST_SAMPLES = 2_048;
const SUMMARY_SLOTS = 256;

export interface WeatherRenderSize {
  readonly width: number;
  readonly height: number;
  /** Backing pixels per CSS pixel. */
  readonly scale: number;
  readonly quality: QualityLevel;
  readonly nativeScale: number;
  readonly resolutionFactor: number;
}

export const isPositive = (value: number) => Number.isFinite(value) && value > 0;

export function computeWeatherRenderSize(
  width: number,
  height: number,
  dpr: number,
  maxTextureSize: number = LARGEST_TEXTURE,
  quality: QualityLevel = "full",
): WeatherRenderSize {
  const viewWidth = isPositive(width) ? width : 1;
  const viewHeight = isPositive(height) ? height : 1;
  const limit = isPositive(maxTextureSize) ? maxTextureSize : LARGEST_TEXTURE;
  // The smallest of three limits wins: the screen's own ratio, 2, and what keeps the longer side
  // within a texture. A view 10,000 wide with a limit of 8,192 gets 0.8192.
  const nativeScale = Math.min(isPositive(dpr) ? dpr : 1, 2, limit / Math.max(viewWidth, viewHeight));
  const resolutionFactor = quality === "compact" ? 0.85 : 1;
  const scale = nativeScale * resolutionFactor;
  // Rounding down keeps both sides within the limit, and a tiny view still gets one pixel.
  const backing = (length: number) => Math.max(1, Math.floor(length * scale));
  return { width: backing(viewWidth), height: backing(viewHeight), scale, quality, nativeScale, resolutionFactor };
}

/**
 * Nearest rank, without interpolation: of 256 values, a share of 0.95 gives ceil(243.2) - 1, so
 * index 243 of the sorted copy. No values give 0.
 */
function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? 0;
}

/** The last values of a measurement that never ends. */
export function createSampleSummary() {
  const slots: number[] = [];
  let samples = 0;
  let last = 0;
  return {
    add(value: number) {
      if (!Number.isFinite(value) || value < 0) return;
      // The slots form a ring: value number 257 overwrites the first. The count of samples goes on
      // rising, while the percentile covers the last 256 at most.
      slots[samples % SUMMARY_SLOTS] = value;
      samples += 1;
      last = value;
    },
    stats: () => ({ last, p95: percentile(slots, 0.95), samples }),
  };
}

export interface WeatherQualityController {
  readonly level: () => QualityLevel;
  /** Nothing is measured until `extraMs` after `time`. */
  readonly exclude: (time: number, extraMs?: number) => void;
  readonly recordGPU: (time: number, durationMs: number) => void;
  /** Takes a frame into account. Answers the new level when it changes. */
  readonly sample: (
    time: number,
    cpuMs: number,
    intervalMs: number | undefined,
    eligible?: boolean,
  ) => QualityLevel | undefined;
  readonly stats: () => QualityControlStats;
}

interface MeasurementWindow {
  readonly start: number;
  readonly cpu: number[];
  readonly intervals: number[];
  readonly gpu: number[];
}

/** Steps down after two bad windows in a row, and up again after 30 seconds with room to spare. */
export function createWeatherQualityController(): WeatherQualityController {
  let level: QualityLevel = "full";
  let open: MeasurementWindow | undefined;
  let badWindows = 0;
  let headroomMs = 0;
  let changes = 0;
  let lastChange: number | null = null;
  let blockedUntil = 0;
  // The shortest typical frame interval so far. It only falls, so a machine that slows down is
  // still measured against its better days.
  let refreshMs = Number.POSITIVE_INFINITY;

  const startOver = () => {
    open = undefined;
    badWindows = 0;
    headroomMs = 0;
  };

  // A window can be neither good nor bad, and then both counters return to 0. At a refresh of 20
  // ms, CPU work is bad above 4 ms and good up to 2 ms; 3 ms lies between.
  const judge = ({ cpu, intervals, gpu }: MeasurementWindow) => {
    refreshMs = Math.min(refreshMs, clamp(percentile(intervals, 0.1), 4, 50));
    const work = percentile(cpu, 0.95);
    // With too few GPU figures the GPU counts as idle, so it can neither condemn a window nor keep
    // it from being good.
    const gpuWork = gpu.length >= FEWEST_GPU_TIMES ? percentile(gpu, 0.95) : 0;
    // An interval is late when it lasts more than two refreshes: above 40.5 ms at 20 ms. Of 250
    // intervals, three late ones make the window bad, and a single one stops it from being good.
    const late = intervals.filter((interval) => interval > refreshMs * 2 + 0.5).length / intervals.length;
    const isBad = work > Math.min(4, 0.3 * refreshMs) || gpuWork > GPU_BAD_FRACTION * refreshMs || late > 0.01;
    const isGood = work <= Math.min(2, 0.15 * refreshMs) && gpuWork <= GPU_GOOD_FRACTION * refreshMs && late <= 0.002;
    badWindows = isBad ? badWindows + 1 : 0;
    headroomMs = isGood && !isBad ? headroomMs + QUALITY_WINDOW_MS : 0;
  };

  return {
    level: () => level,
    exclude(time, extraMs = 0) {
      // A shorter exclusion never cuts an earlier, longer one short.
      blockedUntil = Math.max(blockedUntil, time + extraMs);
      startOver();
    },
    recordGPU(time, durationMs) {
      // GPU times arrive after their frames. One that belongs to a frame before the open window is
      // dropped.
      if (!open || time < open.start || !Number.isFinite(durationMs) || durationMs < 0) return;
      if (open.gpu.length < MOST_SAMPLES) open.gpu.push(durationMs);
    },
    sample(time, cpuMs, intervalMs, eligible = true) {
      if (!eligible || time < blockedUntil || (intervalMs !== undefined && intervalMs > STALL_MS)) {
        startOver();
        return;
      }
      open ??= { start: time, cpu: [], intervals: [], gpu: [] };
      if (Number.isFinite(cpuMs) && cpuMs >= 0 && open.cpu.length < MOST_SAMPLES) open.cpu.push(cpuMs);
      if (intervalMs !== undefined && isPositive(intervalMs) && open.intervals.length < MOST_SAMPLES) {
        open.intervals.push(intervalMs);
      }
      // Slow frames keep the window open beyond five seconds, until the thirtieth interval is in.
      if (time - open.start < QUALITY_WINDOW_MS || open.intervals.length < FEWEST_INTERVALS) return;
      judge(open);
      open = undefined;
      // The window has been judged by now, so bad windows add up during the wait and can take
      // effect as soon as it ends.
      if (lastChange !== null && time - lastChange < QUALITY_CHANGE_INTERVAL_MS) return;
      const position = QUALITY_LEVELS.indexOf(level);
      const step = badWindows >= 2 ? 1 : headroomMs >= HEADROOM_MS ? -1 : 0;
      const target = QUALITY_LEVELS[clamp(position + step, 0, QUALITY_LEVELS.length - 1)];
      // At either end of the list the clamp gives the same level again. The counters are then left
      // as they are, and no change is recorded.
      if (target === undefined || target === level) return;
      level = target;
      lastChange = time;
      changes += 1;
      badWindows = 0;
      headroomMs = 0;
      return level;
    },
    stats: () => ({ badWindows, headroomMs, changes, blockedUntil, lastChange }),
  };
}
