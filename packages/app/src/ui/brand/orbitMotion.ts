import { type GradientStop, IDENTITY_POSE, type OrbitPose, TAU } from "./ringGeometry";
import { RING_PICTURE } from "./ringPicture";

type OrbitState = "idle" | "entering" | "orbiting" | "returning" | "leaving";

export interface OrbitFrame {
  readonly state: OrbitState;
  readonly pose: OrbitPose;
  /** From 0, the still picture, to 1, the live scene. */
  readonly material: number;
}

export const ORBIT_PERIOD_MS = 6000;
const FADE_MS = 120;
const RETURN_MS = 240;

const IDLE_FRAME: OrbitFrame = Object.freeze({ state: "idle", pose: IDENTITY_POSE, material: 0 });

const clamp = (value: number): number => Math.min(1, Math.max(0, value));
const smoothstep = (value: number): number => value * value * (3 - 2 * value);

export function orbitPoseAt(elapsedMs: number): OrbitPose {
  if (!Number.isFinite(elapsedMs)) throw new RangeError("Orbit elapsed time must be finite");
  return { spin: (Math.max(0, elapsedMs) / ORBIT_PERIOD_MS) * TAU, tilt: 0, bank: 0 };
}

export interface OrbitAnimator {
  readonly snapshot: OrbitFrame;
  readonly running: boolean;
  reset(): OrbitFrame;
  setActive(active: boolean): OrbitFrame;
  advance(elapsedMs: number): OrbitFrame;
}

/** Fades the still picture into the turning ring and winds it back to a rest position before it fades out. */
export function createOrbitAnimator(): OrbitAnimator {
  let frame = IDLE_FRAME;
  let active = false;
  let stageMs = 0;
  let orbitMs = 0;
  let returnFrom = IDENTITY_POSE;
  let returnTo = IDENTITY_POSE;

  const reset = (): OrbitFrame => {
    active = false;
    stageMs = 0;
    orbitMs = 0;
    frame = IDLE_FRAME;
    return frame;
  };

  const setActive = (next: boolean): OrbitFrame => {
    if (next === active) return frame;
    active = next;
    const { state, pose, material } = frame;
    if (next && (state === "idle" || state === "leaving")) {
      stageMs = material * FADE_MS;
      orbitMs = 0;
      frame = { state: "entering", pose: IDENTITY_POSE, material };
    } else if (next && state === "returning") {
      orbitMs = (pose.spin / TAU) * ORBIT_PERIOD_MS;
      frame = { state: "orbiting", pose, material: 1 };
    } else if (!next && state === "entering") {
      stageMs = (1 - material) * FADE_MS;
      frame = { state: "leaving", pose: IDENTITY_POSE, material };
    } else if (!next && state === "orbiting") {
      stageMs = 0;
      returnFrom = pose;
      returnTo = { ...IDENTITY_POSE, spin: Math.round(pose.spin / TAU) * TAU };
      frame = { state: "returning", pose, material: 1 };
    }
    return frame;
  };

  const stageFrame = (state: OrbitState, part: number): OrbitFrame => {
    if (state === "entering") return { state, pose: IDENTITY_POSE, material: part };
    if (state === "leaving") return { state, pose: IDENTITY_POSE, material: 1 - part };
    const eased = smoothstep(part);
    const between = (from: number, to: number): number => from + (to - from) * eased;
    return {
      state,
      pose: {
        spin: between(returnFrom.spin, returnTo.spin),
        tilt: between(returnFrom.tilt, returnTo.tilt),
        bank: between(returnFrom.bank, returnTo.bank),
      },
      material: 1,
    };
  };

  const advance = (elapsedMs: number): OrbitFrame => {
    if (!Number.isFinite(elapsedMs) || elapsedMs < 0) throw new RangeError("Invalid animation elapsed time");
    let remaining = elapsedMs;
    while (remaining > 0 && frame.state !== "idle") {
      if (frame.state === "orbiting") {
        orbitMs += remaining;
        frame = { state: "orbiting", pose: orbitPoseAt(orbitMs), material: 1 };
        break;
      }
      const { state } = frame;
      const length = state === "returning" ? RETURN_MS : FADE_MS;
      const step = Math.min(remaining, length - stageMs);
      stageMs += step;
      remaining -= step;
      const part = stageMs / length;
      frame = stageFrame(state, part);
      if (part < 1) break;
      stageMs = 0;
      if (state === "leaving") reset();
      else frame = { state: state === "entering" ? "orbiting" : "leaving", pose: IDENTITY_POSE, material: 1 };
    }
    return frame;
  };

  return {
    get snapshot() {
      return frame;
    },
    get running() {
      return frame.state !== "idle";
    },
    reset,
    setActive,
    advance,
  };
}

export const SHEEN_TIMING = Object.freeze({
  period: 3000,
  delay: 180,
  sweep: 1500,
  halfWidth: 160,
  peakOpacity: 0.68,
  fadeIn: 180,
  fadeOut: 120,
});

export interface SheenFrame {
  readonly x: number;
  readonly opacity: number;
}

/** Where the light band stands that passes over the ribbon once a period. */
export function sheenFrame(elapsedMs: number, gain = 1): SheenFrame {
  if (!Number.isFinite(elapsedMs) || elapsedMs < 0 || !Number.isFinite(gain))
    throw new RangeError("Invalid sheen clock");
  const part = clamp(((elapsedMs % SHEEN_TIMING.period) - SHEEN_TIMING.delay) / SHEEN_TIMING.sweep);
  const envelope = smoothstep(clamp(part / 0.12)) * smoothstep(clamp((1 - part) / 0.18));
  return { x: -512 + 2048 * part, opacity: SHEEN_TIMING.peakOpacity * envelope * smoothstep(clamp(gain)) };
}

export interface SheenClock {
  reset(): SheenFrame;
  advance(elapsedMs: number, state: OrbitState): SheenFrame;
}

/** Runs the sheen while the ring turns; it fades out where it is when the ring stops. */
export function createSheenClock(): SheenClock {
  let elapsed = 0;
  let gain = 0;
  const reset = (): SheenFrame => {
    elapsed = 0;
    gain = 0;
    return sheenFrame(0, 0);
  };
  return {
    reset,
    advance(elapsedMs, state) {
      if (!Number.isFinite(elapsedMs) || elapsedMs < 0) throw new RangeError("Invalid sheen elapsed time");
      if (state === "idle") return reset();
      if (state === "orbiting") {
        elapsed += elapsedMs;
        gain = clamp(gain + elapsedMs / SHEEN_TIMING.fadeIn);
      } else {
        gain = clamp(gain - elapsedMs / SHEEN_TIMING.fadeOut);
      }
      return sheenFrame(elapsed, gain);
    },
  };
}

const SHEEN_STEPS = 16;

/** A soft light band: faint at its sides, with a narrow bright core. */
export const SHEEN_GRADIENT_STOPS: readonly GradientStop[] = Object.freeze(
  Array.from({ length: SHEEN_STEPS + 1 }, (_, index) => {
    const offset = index / SHEEN_STEPS;
    const wave = Math.cos(Math.PI * (offset - 0.5));
    const opacity = index === 0 || index === SHEEN_STEPS ? 0 : 0.2 * wave ** 2 + 0.8 * wave ** 8;
    const [, , faint, bright] = RING_PICTURE.palette.edge;
    return { offset, color: (opacity > 0.85 ? bright : faint)?.color ?? "#FFFFFF", opacity };
  }),
);
