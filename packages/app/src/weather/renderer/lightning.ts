import { mix32 } from "../../util/hash";
import { LIGHTNING_PRESET } from "../scene/presets";
import { clamp } from "../scene/sampling";
import type { LightningSchedule, Pair } from "../scene/types";

/** A flash, from its first moment to its last. Places and sizes are fractions of the view. */
export interface LightningEvent {
  readonly eventIndex: number;
  readonly startSeconds: number;
  readonly eventSeed: number;
  readonly ageSeconds: number;
  readonly opacity: number;
  /** The top of the bolt. */
  readonly center: Pair;
  readonly width: number;
  readonly height: number;
  readonly shapeId: number;
}

/** Where each stretch of a bolt begins and ends: ten of the trunk, then branches of three, two, two, two and one. */
export const BOLT_PATHS: readonly (readonly (readonly [number, number, number, number])[])[] = [
  [
    [0, 0, -0.05, 0.09],
    [-0.05, 0.09, 0.02, 0.16],
    [0.02, 0.16, -0.06, 0.27],
    [-0.06, 0.27, 0.01, 0.35],
    [0.01, 0.35, -0.09, 0.44],
    [-0.09, 0.44, -0.035, 0.54],
    [-0.035, 0.54, -0.14, 0.64],
    [-0.14, 0.64, -0.07, 0.76],
    [-0.07, 0.76, -0.15, 0.86],
    [-0.15, 0.86, -0.13, 1],
    [0.02, 0.16, 0.18, 0.24],
    [0.18, 0.24, 0.23, 0.35],
    [0.23, 0.35, 0.4, 0.42],
    [-0.06, 0.27, -0.24, 0.36],
    [-0.24, 0.36, -0.32, 0.49],
    [-0.035, 0.54, 0.13, 0.6],
    [0.13, 0.6, 0.22, 0.73],
    [-0.14, 0.64, -0.3, 0.71],
    [-0.3, 0.71, -0.41, 0.85],
    [0.23, 0.35, 0.34, 0.31],
  ],
  [
    [0, 0, 0.06, 0.08],
    [0.06, 0.08, -0.01, 0.2],
    [-0.01, 0.2, 0.085, 0.29],
    [0.085, 0.29, 0.035, 0.4],
    [0.035, 0.4, 0.14, 0.47],
    [0.14, 0.47, 0.055, 0.59],
    [0.055, 0.59, 0.11, 0.69],
    [0.11, 0.69, 0.01, 0.81],
    [0.01, 0.81, 0.04, 0.91],
    [0.04, 0.91, -0.02, 1],
    [-0.01, 0.2, -0.19, 0.3],
    [-0.19, 0.3, -0.25, 0.41],
    [-0.25, 0.41, -0.39, 0.5],
    [0.035, 0.4, 0.24, 0.43],
    [0.24, 0.43, 0.37, 0.55],
    [0.055, 0.59, -0.11, 0.65],
    [-0.11, 0.65, -0.2, 0.8],
    [0.11, 0.69, 0.29, 0.78],
    [0.29, 0.78, 0.34, 0.89],
    [-0.19, 0.3, -0.34, 0.34],
  ],
  [
    [0, 0, -0.025, 0.1],
    [-0.025, 0.1, 0.08, 0.18],
    [0.08, 0.18, 0.035, 0.3],
    [0.035, 0.3, -0.05, 0.37],
    [-0.05, 0.37, 0.025, 0.48],
    [0.025, 0.48, -0.055, 0.58],
    [-0.055, 0.58, -0.01, 0.69],
    [-0.01, 0.69, -0.085, 0.79],
    [-0.085, 0.79, -0.045, 0.89],
    [-0.045, 0.89, -0.13, 1],
    [0.08, 0.18, 0.25, 0.25],
    [0.25, 0.25, 0.32, 0.38],
    [0.32, 0.38, 0.42, 0.44],
    [-0.05, 0.37, -0.23, 0.42],
    [-0.23, 0.42, -0.35, 0.54],
    [0.025, 0.48, 0.2, 0.54],
    [0.2, 0.54, 0.3, 0.68],
    [-0.01, 0.69, -0.2, 0.73],
    [-0.2, 0.73, -0.28, 0.89],
    [0.25, 0.25, 0.35, 0.24],
  ],
];

/** From 0 to 1, the same as in the shaders. */
const hashUnit = (value: number): number => (mix32(value) & 0xffffff) / 16777216;

export function lightningEventStart(
  index: number,
  seed: number,
  schedule: LightningSchedule = LIGHTNING_PRESET,
): number {
  const jitter = hashUnit(Math.imul(index + 1, 1013) + seed) * 2 - 1;
  return (index + 1) * schedule.periodSeconds + jitter * schedule.jitterSeconds;
}

/** The flash at this motion time, if any: the same time and seed always give the same one. */
export function lightningEventAt(
  timeMs: number,
  seed: number,
  schedule: LightningSchedule = LIGHTNING_PRESET,
): LightningEvent | undefined {
  const { periodSeconds, durationSeconds } = schedule;
  if (!Number.isFinite(timeMs) || timeMs < 0 || !Number.isFinite(periodSeconds) || periodSeconds <= 0) return;
  const seconds = timeMs / 1000;
  const newest = Math.floor(seconds / periodSeconds);
  for (const index of newest >= 1 ? [newest - 1, newest] : [newest]) {
    const startSeconds = lightningEventStart(index, seed, schedule);
    const ageSeconds = seconds - startSeconds;
    if (ageSeconds < 0 || ageSeconds >= durationSeconds) continue;
    const place = Math.imul(index + 1, 7919) + seed;
    const isRight = hashUnit(place + 11) > 0.5;
    const across = hashUnit(place + 3);
    return {
      eventIndex: index,
      startSeconds,
      eventSeed: mix32(place + 29) & 0xffffff,
      ageSeconds,
      opacity: flashOpacity(ageSeconds / durationSeconds, schedule.strength),
      center: [isRight ? 0.78 + 0.06 * across : 0.13 + 0.07 * across, 0.07],
      width: 0.14 + 0.05 * hashUnit(place + 5),
      height: 0.29 + 0.06 * hashUnit(place + 7),
      shapeId: Math.floor(3 * hashUnit(place + 17)),
    };
  }
  return undefined;
}

/** Up at once, then fading. */
function flashOpacity(share: number, strength: number): number {
  const progress = share * 0.68;
  const rise = Math.min(1, progress / 0.055);
  const decay = Math.exp(-Math.max(0, progress - 0.055) * 8.5);
  return clamp(rise * rise * (3 - 2 * rise) * decay * Math.max(0, 1 - share ** 4) * strength, 0, 1);
}
