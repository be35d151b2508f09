/*
 * Turns the page's messages into calls on a renderer and the renderer's callbacks into messages
 * for the page. A state message is stored, applied to the current renderer and acknowledged a
 * microtask later; frames then move the phase to "ready" and send throttled reports. A lost
 * graphics context retires the renderer, and its restoration builds a new one that receives the
 * stored state. Failure and disposal are final: afterwards the handler ignores whatever arrives.
 */
import { createAssetLoader } from "./assets";
import { WeatherContextLostError } from "./program";
import {
  DEFAULT_WORKER_STATE,
  defaultWeatherStats,
  type FrameSample,
  type PageMessage,
  type WeatherPhase,
  type WeatherRendererStats,
  type WeatherWorkerState,
  type WorkerMessage,
} from "./protocol";
import {
  createWeatherRenderer,
  type SimulationRecord,
  type WeatherRenderer,
  type WeatherRendererOptions,
} from "./renderer";

const REPORT_MS = 250;
const DIAGNOSTIC_REPORT_MS = 200;
/**
 * Limit for each of the two sample lists between flushes; further samples are dropped.
 */
const MOST_SAMPLES = 256;

export interface WeatherWorkerParts {
  readonly post: (message: WorkerMessage) => void;
  /** Ends the worker. */
  readonly close: () => void;
  readonly createRenderer?: (surface: OffscreenCanvas, options: WeatherRendererOptions) => WeatherRenderer | null;
  readonly createLoader?: typeof createAssetLoader;
}

/**
 * The worker's side of the weather: keeps the page's last wishes and lets one renderer after the other fulfil them.
 * Returns the handler of the page's messages.
 */
export function createWeatherWorker(parts: WeatherWorkerParts): (message: PageMessage) => void {
  const { post, close, createRenderer = createWeatherRenderer, createLoader = createAssetLoader } = parts;
  // One record handed to each renderer in turn, so a replacement continues the scene's clock
  // instead of starting over.
  const simulation: SimulationRecord = { sceneId: null, seed: null, elapsedMs: 0 };
  let surface: OffscreenCanvas | undefined;
  let loadAsset: WeatherRendererOptions["loadAsset"] | undefined;
  let renderer: WeatherRenderer | null = null;
  let isDisposed = false;
  let hasFailed = false;
  let diagnostics = false;
  let phase: WeatherPhase = "initializing";
  let sequence = 0;
  let inputKey = "";
  let keptStats: WeatherRendererStats = defaultWeatherStats;
  let samples: FrameSample[] = [];
  let gpuSamples: FrameSample[] = [];
  let reportedAt = 0;
  // The `transitioning` value last told with "ready"; a frame that differs from it causes another
  // "ready".
  let reportedFade: boolean | undefined;
  let state: WeatherWorkerState = DEFAULT_WORKER_STATE;

  const isOver = () => isDisposed || hasFailed;

  // Uses the last kept figures while there is no renderer. Adding `timeOrigin` turns the worker's
  // own clock into epoch milliseconds, which the page can compare with its own.
  const snapshot = (): WeatherRendererStats => ({
    ...(renderer?.getStats() ?? keptStats),
    disposed: isDisposed,
    phase,
    observedAt: performance.timeOrigin + performance.now(),
  });

  const enter = (next: WeatherPhase) => {
    phase = next;
    post({ type: "state", phase, sequence, stats: snapshot() });
  };

  const flushSamples = () => {
    if (samples.length === 0 && gpuSamples.length === 0) return;
    post({ type: "frames", sequence, samples, gpuSamples, stats: snapshot() });
    // New arrays instead of emptied ones, so the message just posted keeps its samples.
    samples = [];
    gpuSamples = [];
    reportedAt = performance.now();
  };

  /** Drops the renderer and keeps its last figures. */
  const retire = () => {
    renderer?.dispose();
    // Taken after `dispose` but before the reference is cleared: a line later, `snapshot` would
    // fall back to the older figures.
    keptStats = snapshot();
    renderer = null;
  };

  const fail = (error: unknown) => {
    // Only the first failure is told, and none after disposal.
    if (isOver()) return;
    hasFailed = true;
    renderer?.dispose();
    renderer = null;
    post({ type: "error", message: error instanceof Error ? error.message : "Weather worker execution failed" });
  };

  const guarded = (run: () => void) => {
    try {
      run();
    } catch (error) {
      fail(error);
    }
  };

  const loseContext = () => {
    // A loss can be noticed twice, by the canvas event and by a renderer error; the second notice
    // must not retire and report again.
    if (isOver() || phase === "lost") return;
    flushSamples();
    renderer?.pause();
    retire();
    enter("lost");
  };

  const acknowledge = () => {
    // After the preparation that the state has just queued.
    queueMicrotask(() => {
      if (isOver()) return;
      // Samples go out before the acknowledgement, and `sequence` is read now, not when the
      // microtask was queued.
      flushSamples();
      keptStats = snapshot();
      post({ type: "ack", sequence, stats: keptStats });
    });
  };

  const applyState = () => {
    // Nothing is lost by returning: the wish stays in `state` and is applied once the context is
    // restored.
    if (!renderer || phase === "lost") return;
    const { input, size, active, immediate } = state;
    // Pausing comes first and resuming last, so a view that goes inactive stops before the changes
    // and one that becomes active starts with all of them in place.
    if (!active) renderer.pause();
    renderer.setReducedMotion(state.reduced);
    renderer.setQualitySuspended(state.qualitySuspended ?? false);
    renderer.resize(size.width, size.height, size.dpr);
    // The comparison is by JSON text, so an equal input in a new object is skipped, while the same
    // fields in another order count as a change.
    if (input && (immediate || JSON.stringify(input) !== inputKey)) {
      renderer.update(input, immediate);
      inputKey = JSON.stringify(input);
    }
    if (active) renderer.resume();
    // An immediate wish is spent once applied; a renderer started later gets the same input as an
    // ordinary update. One that arrives during a loss keeps its flag until then.
    state = { ...state, immediate: false };
  };

  const reportFrame: WeatherRendererOptions["onFrame"] = ({ time, duration, transitioning }) => {
    if (isOver()) return;
    if (diagnostics && samples.length < MOST_SAMPLES) samples.push({ time: performance.timeOrigin + time, duration });
    if (phase !== "ready") {
      const stats = renderer?.getStats();
      // A frame of the former weather may still arrive after a new wish, so the renderer's own
      // input key has to match the latest input.
      if (state.active && state.input && stats?.assets?.inputKey === JSON.stringify(state.input)) {
        reportedFade = transitioning;
        enter("ready");
        // A still scene draws no further frame that could bring them along.
        if (!stats.scheduled) flushSamples();
      }
    }
    // Just after the block above the two values are equal, so this speaks only when a later frame
    // starts or ends a fade.
    if (phase === "ready" && transitioning !== reportedFade) {
      reportedFade = transitioning;
      enter("ready");
    }
    const now = performance.now();
    // The first report goes out at once. After one at 1000 ms, frames up to 1249 ms stay silent
    // and one at 1250 ms reports; with diagnostics the gap is 200 ms.
    if (reportedAt > 0 && now - reportedAt < (diagnostics ? DIAGNOSTIC_REPORT_MS : REPORT_MS)) return;
    if (diagnostics) {
      flushSamples();
      return;
    }
    reportedAt = now;
    post({ type: "ack", sequence, stats: snapshot() });
  };

  const startRenderer = (): boolean => {
    if (!surface || !loadAsset || isOver()) return false;
    // Also leaves the "lost" phase, in which `applyState` would refuse to work. It comes before
    // the creation so that a loss during it remains visible afterwards.
    enter("initializing");
    renderer = createRenderer(surface, {
      loadAsset,
      simulation,
      diagnostics,
      onLoading() {
        if (!isOver()) enter("initializing");
      },
      onError(error) {
        if (error instanceof WeatherContextLostError) loseContext();
        else fail(error);
      },
      onFrame: reportFrame,
      onGPUFrame({ time, duration }) {
        if (gpuSamples.length < MOST_SAMPLES) gpuSamples.push({ time: performance.timeOrigin + time, duration });
      },
    });
    if (renderer) {
      inputKey = "";
      return true;
    }
    // No renderer because the context was lost on the way is no failure: the restore event will
    // try again.
    if (!isLost()) fail(new Error("Worker WebGL2 is unavailable"));
    return false;
  };
  const isLost = () => phase === "lost";

  const onContextLost = (event: Event) => {
    // Without this the browser never restores a lost graphics context.
    event.preventDefault();
    guarded(loseContext);
  };
  const onContextRestored = () =>
    guarded(() => {
      // The order counts: `applyState` needs the renderer, and the acknowledgement should describe
      // the state already applied.
      if (!startRenderer()) return;
      applyState();
      acknowledge();
    });

  const take = (message: PageMessage) => {
    if (message.type === "init") {
      if (surface) throw new Error("Weather surface was initialized twice");
      diagnostics = message.diagnostics;
      surface = message.surface;
      loadAsset = createLoader(message.assets);
      surface.addEventListener("webglcontextlost", onContextLost);
      surface.addEventListener("webglcontextrestored", onContextRestored);
      startRenderer();
      return;
    }
    // Only lower numbers are late; an equal one is still taken. This holds for "dispose" as well
    // as for "state".
    if (message.sequence < sequence) return;
    sequence = message.sequence;
    if (message.type === "state") {
      state = message.state;
      applyState();
      acknowledge();
      return;
    }
    flushSamples();
    // Flag and phase are set before `retire`, because the figures it keeps are the ones posted
    // below and have to say "disposed".
    isDisposed = true;
    phase = "disposed";
    retire();
    surface?.removeEventListener("webglcontextlost", onContextLost);
    surface?.removeEventListener("webglcontextrestored", onContextRestored);
    post({ type: "disposed", sequence, stats: keptStats });
    close();
  };

  return (message) => {
    if (!isOver()) guarded(() => take(message));
  };
}
