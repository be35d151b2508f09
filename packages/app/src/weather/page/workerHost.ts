import { systemTimers, type Timers } from "@ostrel/protocol/async";
import {
  type AssetReply,
  type AssetRequest,
  DEFAULT_WORKER_STATE,
  defaultWeatherStats,
  type PageMessage,
  type WeatherRendererStats,
  type WeatherWorkerState,
  type WorkerMessage,
} from "../renderer/protocol";
// Inline: a page from a file may start no worker from another file.
import WeatherWorker from "../renderer/weather.worker?worker&inline";
import type { WeatherSceneInput } from "../scene/types";
import { graphicsName, isDrawnBySoftware } from "./graphics";
import { openWeatherImage } from "./images";

const RESIZE_SETTLE_MS = 120;
const DISPOSE_GRACE_MS = 500;

interface RendererStateInfo {
  readonly sceneId: string | null;
  readonly inputKey: string | null;
  readonly transitioning: boolean;
}

export interface WeatherHostOptions {
  readonly onError: (error: Error) => void;
  readonly onStateChange: (phase: WeatherRendererStats["phase"], info?: RendererStateInfo) => void;
  readonly onSample: (stats: WeatherRendererStats) => void;
  readonly diagnostics?: boolean;
  readonly timers?: Timers;
  readonly graphics?: () => string;
  readonly startWorker?: () => Worker;
}

/** One renderer in its worker. After `dispose`, and after a failure, nothing has an effect. */
export interface WeatherWorkerHost {
  readonly update: (input: WeatherSceneInput, immediate?: boolean) => void;
  readonly resize: (width: number, height: number, dpr: number) => void;
  readonly setReducedMotion: (reduced: boolean) => void;
  readonly resume: () => void;
  readonly pause: () => void;
  readonly dispose: () => void;
  readonly getStats: () => WeatherRendererStats;
}

/** A canvas can be handed over once only. */
const transferred = new WeakSet<HTMLCanvasElement>();

const asError = (error: unknown, otherwise: string) => (error instanceof Error ? error : new Error(otherwise));

/** Hands pictures to the worker, which may read no file by itself. */
function serveAssets(port: MessagePort) {
  port.addEventListener("message", async ({ data }: MessageEvent<AssetRequest>) => {
    const { url } = data;
    const reply: AssetReply = await openWeatherImage(url).then(
      ({ blob }) => ({ url, blob }),
      (error: unknown) => ({ url, error: asError(error, "not found").message }),
    );
    port.postMessage(reply);
  });
  port.start();
}

/** Null where the platform can't draw in a worker or has no GPU, and when starting it failed; the latter is reported. */
export function createWeatherWorkerHost(
  canvas: HTMLCanvasElement,
  options: WeatherHostOptions,
): WeatherWorkerHost | null {
  const { onError, onStateChange, onSample, timers = systemTimers } = options;
  const { graphics = graphicsName, startWorker = () => new WeatherWorker({ name: "homepage-weather" }) } = options;
  const isSupported = typeof Worker === "function" && typeof OffscreenCanvas === "function";
  if (!isSupported || typeof canvas.transferControlToOffscreen !== "function" || transferred.has(canvas)) return null;
  // Moving weather would be a slide show that keeps a core busy.
  if (isDrawnBySoftware(graphics())) return null;

  let worker: Worker;
  try {
    worker = startWorker();
  } catch (error) {
    onError(asError(error, "Unable to start weather worker"));
    return null;
  }

  let state: WeatherWorkerState = DEFAULT_WORKER_STATE;
  let stats: WeatherRendererStats = defaultWeatherStats;
  let sequence = 0;
  let isFlushing = false;
  let hasSentSize = false;
  let pendingSize: WeatherWorkerState["size"] | undefined;
  let stopResizeTimer = () => {};
  let stopDisposeTimer = () => {};
  let isDisposed = false;
  let isTerminated = false;
  let reportedPhase: WeatherRendererStats["phase"] = "initializing";
  let reportedKey: string | null | undefined;
  let reportedFade: boolean | undefined;
  const listening = new AbortController();

  const terminate = () => {
    if (isTerminated) return;
    isTerminated = true;
    stopDisposeTimer();
    stopResizeTimer();
    listening.abort();
    worker.terminate();
    const resources = { programs: 0, textures: 0, buffers: 0, framebuffers: 0, vertexArrays: 0 };
    stats = { ...stats, phase: "disposed", disposed: true, active: false, scheduled: false, resources };
  };

  const fail = (error: Error) => {
    if (isDisposed) return;
    isDisposed = true;
    isFlushing = false;
    terminate();
    stats = { ...stats, phase: "failed" };
    onError(error);
  };

  const post = (message: PageMessage, transfer: Transferable[] = []) => worker.postMessage(message, transfer);

  const flush = () => {
    isFlushing = false;
    if (isDisposed || isTerminated) return;
    try {
      post({ type: "state", sequence, state });
    } catch (error) {
      fail(asError(error, "Unable to communicate with weather worker"));
      return;
    }
    hasSentSize ||= state.size.width > 0 && state.size.height > 0;
    state = { ...state, immediate: false };
  };

  /** All changes of one turn go out in one message. */
  const change = (next: Partial<WeatherWorkerState>, isUrgent = false) => {
    state = { ...state, ...next };
    sequence += 1;
    if (isUrgent) {
      flush();
      return;
    }
    if (isFlushing) return;
    isFlushing = true;
    queueMicrotask(() => {
      if (isFlushing) flush();
    });
  };

  const takePendingSize = (): Partial<WeatherWorkerState> => {
    if (!pendingSize) return {};
    const size = pendingSize;
    pendingSize = undefined;
    stopResizeTimer();
    return { size, qualitySuspended: false };
  };

  const receive = (message: WorkerMessage) => {
    if (message.type === "disposed") {
      if (!isDisposed) return;
      stats = message.stats;
      terminate();
      return;
    }
    if (isDisposed || isTerminated) return;
    if (message.type === "error") {
      fail(new Error(message.message));
      return;
    }
    // The message still answers an older state of the page.
    if (message.sequence < sequence) return;
    stats = message.stats;
    const phase = message.type === "state" ? message.phase : stats.phase;
    const info: RendererStateInfo = {
      sceneId: stats.assets?.sceneId ?? null,
      inputKey: stats.assets?.inputKey ?? null,
      transitioning: stats.transitioning === true,
    };
    const isReady = phase === "ready" && state.active && info.inputKey === JSON.stringify(state.input);
    const isNews =
      phase !== reportedPhase || (isReady && (info.inputKey !== reportedKey || info.transitioning !== reportedFade));
    if ((isReady || phase === "lost" || phase === "initializing") && isNews) {
      reportedPhase = phase;
      if (isReady) {
        reportedKey = info.inputKey;
        reportedFade = info.transitioning;
      }
      onStateChange(phase, info);
    }
    onSample(stats);
  };

  worker.addEventListener(
    "message",
    ({ data }: MessageEvent<unknown>) => {
      if (isWorkerMessage(data)) receive(data);
    },
    { signal: listening.signal },
  );
  worker.addEventListener(
    "error",
    (event) => {
      event.preventDefault();
      fail(new Error(event.message || "Weather worker failed"));
    },
    { signal: listening.signal },
  );
  worker.addEventListener("messageerror", () => fail(new Error("Weather worker message could not be decoded")), {
    signal: listening.signal,
  });

  try {
    const surface = canvas.transferControlToOffscreen();
    transferred.add(canvas);
    const { port1, port2 } = new MessageChannel();
    serveAssets(port1);
    post({ type: "init", surface, diagnostics: options.diagnostics ?? false, assets: port2 }, [surface, port2]);
  } catch (error) {
    fail(asError(error, "Unable to transfer weather canvas"));
    return null;
  }
  onStateChange("initializing");

  return {
    update(input, immediate = false) {
      if (isDisposed) return;
      change({ ...takePendingSize(), input: { ...input }, immediate: state.immediate || immediate });
    },
    resize(width, height, dpr) {
      if (isDisposed || !(Number.isFinite(width) && width > 0 && Number.isFinite(height) && height > 0)) return;
      const size = { width, height, dpr };
      const isSame = state.size.width === width && state.size.height === height && state.size.dpr === dpr;
      if (isSame && !pendingSize) return;
      if (!hasSentSize) {
        change({ size });
        return;
      }
      pendingSize = size;
      // Frames of a window that is being dragged say nothing about the machine.
      if (!state.qualitySuspended) change({ qualitySuspended: true });
      stopResizeTimer();
      stopResizeTimer = timers.after(RESIZE_SETTLE_MS, () => {
        if (!isDisposed && pendingSize) change(takePendingSize());
      });
    },
    setReducedMotion(reduced) {
      if (!isDisposed && reduced !== state.reduced) change({ reduced });
    },
    resume() {
      if (!isDisposed && !state.active) change({ active: true });
    },
    pause() {
      if (!isDisposed) change({ active: false }, true);
    },
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      isFlushing = false;
      stopResizeTimer();
      pendingSize = undefined;
      state = { ...state, active: false };
      sequence += 1;
      const { programs, textures, buffers } = stats.resources;
      if (programs + textures + buffers === 0) {
        terminate();
        return;
      }
      stopDisposeTimer = timers.after(DISPOSE_GRACE_MS, terminate);
      try {
        post({ type: "dispose", sequence });
      } catch {
        // The worker takes no more messages, so it can't release anything in order: it is ended at once.
        terminate();
      }
    },
    getStats: () => structuredClone(stats),
  };
}

function isWorkerMessage(data: unknown): data is WorkerMessage {
  if (typeof data !== "object" || data === null || !("type" in data)) return false;
  return data.type === "error" || "stats" in data;
}
