/*
 * Defines the messages between the page and the weather worker, the figures they carry and the
 * values both start from. The page sends one "init", then numbered states, and at last a
 * "dispose"; the worker answers with phases, acknowledgements, frame samples or an error. The
 * sequence number ties an answer to the newest wish the worker had taken when it spoke. Apart from
 * the two default objects there are only types here, with read-only fields.
 */
import type { QualityLevel, WeatherSceneInput } from "../scene/types";

export interface WeatherViewSize {
  /** CSS pixels; 0 before the canvas is laid out. */
  readonly width: number;
  readonly height: number;
  /**
   * Device pixels per CSS pixel.
   */
  readonly dpr: number;
}

/** All that the page wishes, sent whole every time. */
export interface WeatherWorkerState {
  /**
   * With null the worker passes no weather to the renderer and does not report "ready".
   */
  readonly input: WeatherSceneInput | null;
  readonly size: WeatherViewSize;
  /**
   * False pauses the renderer; frames that still arrive then do not count as "ready".
   */
  readonly active: boolean;
  readonly reduced: boolean;
  /** Apply the input even if it is the same, and without a cross-fade. */
  readonly immediate: boolean;
  /** While a resize settles, its frames say nothing about the machine. */
  readonly qualitySuspended?: boolean;
}

/**
 * A new wish that has to load leads from "ready" back to "initializing", and so does a restored
 * context from "lost". "disposed" is final.
 */
export type WeatherPhase = "initializing" | "ready" | "lost" | "disposed";

export type PageMessage =
  | {
      readonly type: "init";
      /**
       * A canvas like this and a message port can only be transferred, not copied, so both belong
       * in the transfer list of the message.
       */
      readonly surface: OffscreenCanvas;
      readonly diagnostics: boolean;
      /** Answers an `AssetRequest` with an `AssetReply`: the page's policy lets no worker read the page's files. */
      readonly assets: MessagePort;
    }
  | { readonly type: "state"; readonly sequence: number; readonly state: WeatherWorkerState }
  | { readonly type: "dispose"; readonly sequence: number };

export interface FrameSample {
  /**
   * Epoch milliseconds once posted: the worker adds its `timeOrigin` to the renderer's time.
   */
  readonly time: number;
  readonly duration: number;
}

export type WorkerMessage =
  | {
      readonly type: "state";
      readonly phase: WeatherPhase;
      readonly sequence: number;
      readonly stats: WeatherRendererStats;
    }
  | { readonly type: "ack" | "disposed"; readonly sequence: number; readonly stats: WeatherRendererStats }
  | {
      readonly type: "frames";
      readonly sequence: number;
      /**
       * One of the two lists may be empty, but not both: the worker sends no message without
       * samples.
       */
      readonly samples: readonly FrameSample[];
      readonly gpuSamples: readonly FrameSample[];
      readonly stats: WeatherRendererStats;
    }
  | { readonly type: "error"; readonly message: string };

export interface AssetRequest {
  readonly url: string;
}

/**
 * The two forms are told apart by which field is present, `blob` or `error`; both repeat the
 * `url`.
 */
export type AssetReply =
  | { readonly url: string; readonly blob: Blob }
  | { readonly url: string; readonly error: string };

interface SampleStats {
  readonly last: number;
  readonly p95: number;
  readonly samples: number;
}

export interface QualityControlStats {
  readonly badWindows: number;
  readonly headroomMs: number;
  readonly changes: number;
  readonly blockedUntil: number;
  readonly lastChange: number | null;
}

export interface QualityApplied {
  readonly level: QualityLevel;
  readonly resolutionFactor: number;
  readonly nativeScale: number;
  readonly effectiveScaleX: number;
  readonly effectiveScaleY: number;
  readonly reducedLayers: readonly string[];
}

export interface GpuTimerStats {
  readonly supported: boolean;
  readonly last: number | null;
  readonly p95: number | null;
  readonly samples: number;
  readonly pending: number;
  readonly disjoint: number;
}

export interface InitializationTimings {
  readonly context: number;
  readonly resources: number;
  readonly total: number;
  readonly load: number;
  readonly upload: number;
  readonly prepare: number;
  readonly firstSubmit: number;
  readonly firstFrame: number;
}

export interface WeatherRendererStats {
  readonly frames: number;
  readonly cloudFrames: number;
  readonly motionTimeMs: number;
  readonly quality: QualityLevel;
  readonly qualityApplied?: QualityApplied;
  readonly qualityControl?: QualityControlStats & { readonly requestedLevel: QualityLevel };
  readonly backingWidth: number;
  readonly backingHeight: number;
  readonly renderScale: number;
  /**
   * False in the first "ready" frame makes the worker send its samples at once, since no later
   * frame may come to do it.
   */
  readonly scheduled: boolean;
  readonly active: boolean;
  readonly reducedMotion: boolean;
  /**
   * The worker writes this field, `phase` and `observedAt` itself, over whatever the renderer
   * reports.
   */
  readonly disposed: boolean;
  readonly transitioning?: boolean;
  readonly transitionProgress?: number;
  readonly resources: {
    readonly programs: number;
    readonly textures: number;
    readonly buffers: number;
    readonly framebuffers: number;
    readonly vertexArrays: number;
    readonly queries?: number;
  };
  /**
   * Without this part the worker cannot match a frame to its input and stays short of "ready".
   */
  readonly assets?: {
    readonly loading: number;
    readonly decodedBytes: number;
    readonly textureBytes: number;
    readonly sceneId: string | null;
    /**
     * Has to be the `JSON.stringify` text of the input, since the worker compares it character by
     * character with its own.
     */
    readonly inputKey: string | null;
    readonly variants: readonly {
      readonly id: string;
      readonly url: string;
      readonly width: number;
      readonly height: number;
    }[];
  };
  readonly frameWorkMs: { readonly last: number; readonly max: number; readonly total: number };
  readonly initializationMs?: InitializationTimings;
  readonly telemetry?: {
    readonly diagnostics: boolean;
    readonly cpuSubmissionMs: SampleStats;
    readonly workerRafIntervalMs: SampleStats;
    readonly gpuExecutionMs: GpuTimerStats;
    readonly presentation: "unmeasured";
  };
  /** "failed" is the page's own word for a worker that it gave up. */
  readonly phase: WeatherPhase | "failed";
  /**
   * Epoch milliseconds, so that figures from the worker and times from the page share one scale.
   */
  readonly observedAt: number;
}

/**
 * The figures reported until a renderer supplies its own. The optional parts are left out, so
 * readers must cope without `assets` or `telemetry`.
 */
export const defaultWeatherStats: WeatherRendererStats = {
  frames: 0,
  cloudFrames: 0,
  motionTimeMs: 0,
  quality: "full",
  backingWidth: 1,
  backingHeight: 1,
  renderScale: 1,
  scheduled: false,
  active: false,
  reducedMotion: false,
  disposed: false,
  resources: { programs: 0, textures: 0, buffers: 0, framebuffers: 0, vertexArrays: 0 },
  frameWorkMs: { last: 0, max: 0, total: 0 },
  phase: "initializing",
  observedAt: 0,
};

/**
 * Holds until the page's first state arrives: inactive and without weather, so a renderer that
 * received it would be paused and given nothing to show.
 */
export const DEFAULT_WORKER_STATE: WeatherWorkerState = {
  input: null,
  size: { width: 0, height: 0, dpr: 1 },
  active: false,
  reduced: false,
  immediate: false,
};
