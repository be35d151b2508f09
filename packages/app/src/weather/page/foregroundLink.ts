import type { WeatherRendererStats } from "../renderer/protocol";
import { buildWeatherScene } from "../scene/scene";
import type { AdaptiveForeground, WeatherFrame } from "./adaptiveForeground";
import type { WeatherCandidate } from "./candidate";
import type {
  SampledFrame,
  SampleScene,
  WeatherForegroundSampler,
  WeatherSamplerTransition,
} from "./foregroundSampler";
import { isRailMoving } from "./railWidth";

const CROSS_FADE_MS = 600;
const MOST_RAIL_FRAMES = 16;
const STILL: SampledFrame = { timeMs: 0, moving: false };

/** Loaded with the first backdrop: the small pictures in them weigh more than the rest of the page's weather. */
const loadModules = () => Promise.all([import("./adaptiveForeground"), import("./foregroundSampler")]);
type Modules = Awaited<ReturnType<typeof loadModules>>;

const epochNow = () => performance.timeOrigin + performance.now();
const nextFrame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()));

/** Tells the texts over a backdrop which colours lie behind them, also while scenes change. */
export function createForegroundLink(element: HTMLElement) {
  let modules: Modules | undefined;
  let adaptive: AdaptiveForeground | undefined;
  let shown: WeatherCandidate | undefined;
  let isStatic = false;
  let sampler: (WeatherForegroundSampler & { readonly inputKey: string; readonly samplerKey: string }) | undefined;
  let previous: WeatherSamplerTransition | undefined;
  let stats: WeatherRendererStats | undefined;
  let frame: WeatherFrame = { timeMs: 0, width: 1, height: 1, moving: false, active: true };
  let stopHookUp = new AbortController();

  /** How long the renderer has gone on since its last report. */
  const sinceStats = (now: number) => (stats?.active && !stats.disposed ? Math.max(0, now - stats.observedAt) : 0);

  const fadeProgress = (now: number) =>
    stats?.transitioning ? Math.min(1, (stats.transitionProgress ?? 0) + sinceStats(now) / CROSS_FADE_MS) : 1;

  const sampleNow =
    (now: number): SampleScene =>
    (points, at) => {
      if (!modules || !sampler) return [];
      const last = stats?.transitioning ? previous : undefined;
      return modules[1].sampleWeatherForegroundTransition(sampler, points, at, last, fadeProgress(now));
    };

  const rebuild = (now = epochNow(), fresh = stats) => {
    if (!shown || !modules) return;
    const { input, key, viewport } = shown;
    const quality = !isStatic && fresh?.assets?.inputKey === key ? fresh.quality : "full";
    const samplerKey = [key, viewport.width, viewport.height, viewport.dpr, quality].join(":");
    if (sampler?.samplerKey === samplerKey) return;
    const [, { createWeatherForegroundSampler, snapshotWeatherForegroundSampler }] = modules;
    if (!isStatic && sampler && sampler.inputKey !== key) {
      const left = frame.active && frame.moving ? { ...frame, timeMs: frame.timeMs + sinceStats(now) } : frame;
      previous = stats?.transitioning
        ? { sampler: snapshotWeatherForegroundSampler(sampleNow(now), left), frame: STILL }
        : { sampler, frame: left };
    }
    const scene = buildWeatherScene(input, { ...viewport, quality });
    sampler = scene ? { ...createWeatherForegroundSampler(scene, viewport), inputKey: key, samplerKey } : undefined;
    frame = { ...frame, width: viewport.width, height: viewport.height };
  };

  const standStill = () => {
    frame = { ...frame, timeMs: 0, moving: false, active: true };
  };

  const forget = () => {
    sampler = undefined;
    previous = undefined;
    stats = undefined;
  };

  const hookUp = async (signal: AbortSignal) => {
    try {
      modules = await loadModules();
    } catch {
      // The texts keep the colours of the scene's tone.
      element.dataset["foregroundSampling"] = "unavailable";
      return;
    }
    for (let frames = 0; frames < MOST_RAIL_FRAMES && !signal.aborted && isRailMoving(element); frames += 1) {
      await nextFrame();
    }
    const root = element.parentElement;
    if (signal.aborted || !root) return;
    rebuild();
    adaptive = modules[0].createAdaptiveWeatherForeground({
      root,
      sample: (points, at) => sampleNow(epochNow())(points, at),
    });
    adaptive.advance(frame);
  };

  return {
    start() {
      stopHookUp.abort();
      stopHookUp = new AbortController();
      void hookUp(stopHookUp.signal);
    },
    stop() {
      stopHookUp.abort();
      adaptive?.destroy();
      adaptive = undefined;
      forget();
    },
    show(candidate: WeatherCandidate | undefined) {
      const isSame = candidate === shown;
      shown = candidate;
      if (isSame || !adaptive) return;
      const { signal } = stopHookUp;
      requestAnimationFrame(() => {
        if (signal.aborted) return;
        rebuild();
        if (isStatic || !stats) standStill();
        adaptive?.advance(frame);
        adaptive?.refresh();
      });
    },
    /** The live renderer took over. */
    leaveStatic() {
      isStatic = false;
    },
    enterStatic() {
      isStatic = true;
      stats = undefined;
      previous = undefined;
      if (!shown) return;
      rebuild();
      standStill();
      adaptive?.advance(frame);
      adaptive?.refresh();
    },
    observe(next: WeatherRendererStats) {
      if (isStatic || !shown || next.assets?.inputKey !== shown.key) return;
      rebuild(next.observedAt, next);
      stats = next;
      frame = {
        timeMs: next.reducedMotion ? 0 : next.motionTimeMs,
        width: shown.viewport.width,
        height: shown.viewport.height,
        moving: !next.reducedMotion && next.scheduled,
        active: next.active && !next.disposed,
      };
      if (!next.transitioning) previous = undefined;
      adaptive?.advance(frame);
    },
  };
}
