/*
 * Keeps a WebGL2 canvas showing the weather for the latest input and view size. Changes from
 * outside mark the scene dirty and queue a microtask, which loads missing pictures or, once they
 * are there, builds a frame and draws it; animation frames then redraw that frame while it moves
 * or fades. Each drawn frame is reported to the quality controller, whose answer can bring a new
 * size and another preparation. The motion time is written back into the caller's simulation
 * record. Drawing needs both a valid resize and a resume, and an error while preparing or drawing
 * releases the renderer.
 */
import { buildWeatherScene, weatherInputKey } from "../scene/scene";
import type { QualityLevel, WeatherScene, WeatherSceneInput, WeatherSceneOptions } from "../scene/types";
import type { LoadWeatherAsset } from "./assets";
import { createBackgroundTarget } from "./backgroundTarget";
import { createFrameClock } from "./clock";
import { createCrossFade } from "./crossFade";
import { composeDrawLayers, type PreparedFrame, skyOfScene } from "./frame";
import { createFrameAccount } from "./frameAccount";
import { createGpuFrameTimer } from "./gpuTimer";
import { drawScene } from "./passes";
import { checkContext, WeatherContextLostError } from "./program";
import { createProgramSet, programsForMotion } from "./programs";
import type { FrameSample, QualityApplied, WeatherRendererStats, WeatherViewSize } from "./protocol";
import {
  computeWeatherRenderSize,
  createWeatherQualityController,
  isPositive,
  LARGEST_TEXTURE,
  SETTLING_MS,
} from "./quality";
import { createSceneAssets, neededAssets } from "./sceneAssets";
import { createTextureStore } from "./textures";

/** The motion time, which outlives a renderer whose graphics context was lost. */
export interface SimulationRecord {
  /**
   * The scene and seed that the time belongs to. When either differs from the scene being
   * prepared, the time goes back to 0.
   */
  sceneId: string | null;
  seed: number | null;
  elapsedMs: number;
}

export interface WeatherRendererOptions {
  readonly loadAsset: LoadWeatherAsset;
  readonly simulation: SimulationRecord;
  readonly diagnostics: boolean;
  /** A new scene was accepted, or its pictures start to load. */
  readonly onLoading: () => void;
  /** The renderer is released by then. */
  readonly onError: (error: Error) => void;
  readonly onFrame: (frame: FrameSample & { readonly transitioning: boolean }) => void;
  readonly onGPUFrame: (frame: FrameSample) => void;
}

/** The worker adds its own phase. */
type RendererStats = Omit<WeatherRendererStats, "phase" | "observedAt">;

export interface WeatherRenderer {
  readonly update: (input: WeatherSceneInput, immediate?: boolean) => void;
  readonly resize: (width: number, height: number, dpr: number) => void;
  readonly setQualitySuspended: (suspended: boolean) => void;
  readonly setReducedMotion: (reduced: boolean) => void;
  readonly resume: () => void;
  readonly pause: () => void;
  readonly dispose: () => void;
  readonly getStats: () => RendererStats;
}

/**
 * The most that the motion advances in one frame, so that a stall of five seconds moves the scene
 * on by 100 ms.
 */
const LONGEST_STEP_MS = 100;

const CONTEXT: WebGLContextAttributes = {
  alpha: false,
  depth: false,
  stencil: false,
  antialias: false,
  premultipliedAlpha: false,
  // A still scene is drawn once, and the last picture is copied for the cross-fade.
  preserveDrawingBuffer: true,
  powerPreference: "low-power",
};

const hasAnimationFrames = () => typeof globalThis.requestAnimationFrame === "function";
const now = () => performance.now();

function createTools(gl: WebGL2RenderingContext, diagnostics: boolean) {
  const timer = createGpuFrameTimer(gl, diagnostics);
  const limit = Number(gl.getParameter(gl.MAX_TEXTURE_SIZE));
  // A context that offers 16,384 is held to 8,192, one that offers 4,096 keeps its own limit, and
  // an unusable answer falls back to the constant.
  const maxTextureSize = Math.min(LARGEST_TEXTURE, isPositive(limit) ? limit : LARGEST_TEXTURE);
  const programs = createProgramSet(gl);
  const vertexArray = gl.createVertexArray();
  if (!vertexArray) throw new Error("Unable to allocate weather geometry");
  gl.disable(gl.DEPTH_TEST);
  gl.disable(gl.CULL_FACE);
  return {
    gl,
    timer,
    maxTextureSize,
    programs,
    vertexArray,
    textures: createTextureStore(gl, maxTextureSize),
    background: createBackgroundTarget(gl),
    crossFade: createCrossFade(gl, programs),
  };
}

/**
 * Draws the weather on a surface. Null without a graphics context, and when setting it up failed; the latter is reported.
 *
 * The scene on show keeps moving from its prepared frame while the next one loads.
 */
export function createWeatherRenderer(
  surface: OffscreenCanvas,
  options: WeatherRendererOptions,
): WeatherRenderer | null {
  const { simulation, diagnostics, onLoading, onError } = options;
  const createdAt = now();
  const account = createFrameAccount(createdAt);
  const gl = surface.getContext("webgl2", CONTEXT);
  if (!gl) return null;
  account.addTiming("context", now() - createdAt);

  const explain = (error: unknown): Error => {
    // Asked first, because a lost context makes other calls fail as well, and their errors would
    // hide the real reason.
    if (gl.isContextLost()) return new WeatherContextLostError();
    return error instanceof Error ? error : new Error("Weather asset composition failed");
  };
  let tools: ReturnType<typeof createTools>;
  try {
    tools = createTools(gl, diagnostics);
  } catch (error) {
    onError(explain(error));
    return null;
  }
  const { timer, maxTextureSize, programs, vertexArray, textures, background, crossFade } = tools;
  account.addTiming("total", now() - createdAt);
  account.addTiming("resources", now() - createdAt - account.stats().initializationMs.context);

  const quality = createWeatherQualityController();
  // Goes on from the recorded time, so a new renderer for the same scene and seed continues where
  // the last one stopped.
  const motionClock = createFrameClock(simulation.elapsedMs, LONGEST_STEP_MS);
  const assets = createSceneAssets({
    textures,
    account,
    loadAsset: options.loadAsset,
    isContextLost: () => gl.isContextLost(),
    onLoading() {
      quality.exclude(now());
      onLoading();
    },
    // Wrapped in a function because queuePreparation is declared further down and cannot be read
    // yet at this point.
    onReady: () => queuePreparation(),
    onFailed: (error) => fail(error),
  });

  let input: WeatherSceneInput | undefined;
  // The scene that is wanted. It may be ahead of the prepared frame, which stays on show until the
  // pictures of this one are ready.
  let scene: WeatherScene | null = null;
  let viewport: WeatherViewSize | undefined;
  let size = computeWeatherRenderSize(1, 1, 1);
  let frame: PreparedFrame | undefined;
  // The input of the last picture drawn. A different one calls for a cross-fade; the same one, at
  // a new size or quality, does not.
  let drawnInputKey: string | null = null;

  let isActive = false;
  let isDisposed = false;
  let isReduced = false;
  let isSuspended = false;
  // The frame on show no longer matches what is wanted. This stays set through a load and a pause,
  // so the next preparation knows that there is work left.
  let isDirty = false;
  let isImmediate = false;
  let isQueued = false;
  // Goes up with each pause and with the release, which makes microtasks queued earlier void.
  let generation = 0;
  let request: number | undefined;
  let lastTimestamp: number | undefined;
  let interval: number | undefined;

  const canAnimate = () => !isReduced && hasAnimationFrames();
  // Whether the wanted scene should move, while isAnimating asks the same of the frame on show.
  // The two differ while a new scene loads.
  const isMoving = () => Boolean(scene?.motion) && assets.canMove() && canAnimate();
  const isAnimating = () => frame?.moving === true && canAnimate();
  const isSteady = () => !isSuspended && !crossFade.isRunning() && !isDirty && assets.isIdle();

  const sceneOptions = (level: QualityLevel): WeatherSceneOptions | undefined =>
    viewport && { ...viewport, maxTextureSize, quality: level };
  const rebuildScene = () => {
    scene = input && viewport ? buildWeatherScene(input, sceneOptions(quality.level())) : null;
  };

  const stopAnimation = () => {
    if (request !== undefined) cancelAnimationFrame(request);
    request = undefined;
    // Without a previous timestamp, the first frame afterwards reports no interval, so the break
    // is not taken for a slow frame.
    lastTimestamp = undefined;
    interval = undefined;
    motionClock.pause();
    crossFade.clock.pause();
    // Saved here as well as in each animated frame, so the record is up to date when the renderer
    // goes away.
    simulation.elapsedMs = motionClock.elapsed();
  };

  const release = () => {
    // Makes a second call harmless: dispose may follow a failure that has already released
    // everything.
    if (isDisposed) return;
    isDisposed = true;
    isActive = false;
    isQueued = false;
    generation += 1;
    stopAnimation();
    background.release();
    crossFade.end();
    timer.dispose();
    assets.release();
    programs.dispose();
    gl.deleteVertexArray(vertexArray);
    frame = undefined;
  };

  const fail = (error: unknown) => {
    if (isDisposed) return;
    // Worked out before the release, while the state of the context still belongs to the error.
    const reason = explain(error);
    release();
    onError(reason);
  };

  const guarded = (run: () => void) => {
    try {
      run();
    } catch (error) {
      fail(error);
    }
  };

  // Several changes in one turn share a single preparation, which sees the last of them. While
  // paused nothing is queued; the dirty mark remains, and resume queues again.
  const queuePreparation = () => {
    if (!isActive || isDisposed || isQueued) return;
    isQueued = true;
    const mine = generation;
    queueMicrotask(() => {
      // Returns without touching isQueued. After a pause and a resume in the same turn, that flag
      // belongs to the newer microtask.
      if (mine !== generation || !isActive || isDisposed) return;
      isQueued = false;
      guarded(prepareScene);
    });
  };

  // At most one request is open at a time. A still scene without a fade asks for none, so the last
  // picture simply stays.
  const scheduleFrame = () => {
    if (!isActive || isDisposed || request !== undefined) return;
    if (!hasAnimationFrames() || !(isAnimating() || crossFade.isRunning())) return;
    request = requestAnimationFrame((timestamp) => {
      request = undefined;
      guarded(() => animate(timestamp));
    });
  };

  const clearScene = () => {
    assets.release();
    frame = undefined;
    drawnInputKey = null;
    isDirty = false;
    // Runs after the frame is gone and also cancels an open request, so no callback draws with
    // textures that were just released.
    stopAnimation();
    background.release();
    crossFade.end();
    programs.keepOnly([]);
  };

  // Compares the scene with the one that full quality would give. A layer whose picture has
  // another address there, or which is missing there, counts as reduced.
  const describeQuality = (current: WeatherScene, view: WeatherViewSize): QualityApplied => {
    const best = input ? buildWeatherScene(input, sceneOptions("full")) : null;
    const bestURL = (id: string) => best?.layers.find((layer) => layer.id === id)?.url;
    return {
      level: quality.level(),
      resolutionFactor: size.resolutionFactor,
      nativeScale: size.nativeScale,
      effectiveScaleX: size.width / view.width,
      effectiveScaleY: size.height / view.height,
      reducedLayers: current.layers.filter(({ id, url }) => bestURL(id) !== url).map(({ id }) => id),
    };
  };

  const startCrossFade = (inputKey: string) => {
    // The first picture, and the first after the scene was cleared, has nothing to fade from.
    const isNewInput = drawnInputKey !== null && drawnInputKey !== inputKey;
    // Must run before the canvas is resized, because the fade starts from the picture that is
    // still on it.
    if (isNewInput && canAnimate() && !isImmediate) crossFade.begin(surface.width, surface.height, now());
    else if (isReduced || isImmediate) crossFade.end();
    isImmediate = false;
  };

  // May run several times for one change. A pass that finds pictures missing starts their load and
  // ends, and onReady queues the next. Until a pass gets as far as the new frame, the old one
  // keeps animating.
  function prepareScene() {
    if (!isActive || isDisposed || !isDirty || !viewport) return;
    if (gl?.isContextLost()) throw new WeatherContextLostError();
    if (!scene || !input) {
      clearScene();
      return;
    }
    const current = scene;
    assets.forgetFailuresOutside(current);
    const moving = isMoving();
    const needed = neededAssets(current, moving, canAnimate());
    const startedAt = now();
    if (!assets.collect(current, needed)) return;
    // Collecting can reveal that the scene is unable to move after all. The list of needed
    // pictures was made for a moving scene, so another pass has to make it anew.
    if (moving && !isMoving()) {
      queuePreparation();
      return;
    }
    const motionPrograms = programsForMotion(moving ? current.motion : null);
    if (assets.loadMissing(needed)) {
      // The programs are made ready while the pictures load, so the pass that draws finds them
      // there.
      for (const name of motionPrograms) programs.ensure(name);
      return;
    }

    const preparedAt = now();
    const seed = input.seed ?? null;
    // Decided only now that the pictures are there, so the clock of the old scene runs on during
    // the load.
    if (simulation.sceneId !== current.id || simulation.seed !== seed) {
      Object.assign(simulation, { sceneId: current.id, seed, elapsedMs: 0 });
      motionClock.reset();
    }
    const inputKey = JSON.stringify(input);
    startCrossFade(inputKey);
    // Setting a size clears the canvas, even the same one.
    if (surface.width !== size.width) surface.width = size.width;
    if (surface.height !== size.height) surface.height = size.height;
    for (const name of motionPrograms) programs.ensure(name);
    // Lens drops need a target of the same size as the canvas to draw the scene into first. Other
    // scenes give its memory back.
    if (motionPrograms.includes("lensDrops")) background.ensure(size.width, size.height);
    else background.release();
    // A snapshot of all that drawing needs. Later changes of input, size or quality replace the
    // outer variables but leave the animation of this frame alone.
    frame = {
      input,
      scene: current,
      layers: composeDrawLayers(current, moving, viewport, size, textures),
      size,
      viewport,
      moving,
      ...skyOfScene(current),
      qualityApplied: describeQuality(current, viewport),
    };
    account.addTiming("prepare", now() - preparedAt);

    const submittedAt = now();
    // Never eligible for judging, as the time since startedAt includes collecting the pictures and
    // building the frame.
    draw(frame, startedAt, moving || crossFade.isRunning(), false);
    checkContext(tools.gl, "Weather scene submission failed");
    account.addTiming("firstSubmit", now() - submittedAt);
    // Textures and programs of the previous scene go only now. Its frame was drawn with them until
    // this pass.
    textures.keepOnly(new Set(needed.map(({ url }) => url)));
    programs.keepOnly(motionPrograms);
    drawnInputKey = inputKey;
    isDirty = false;
    // Comes before recordFrame, so the sample taken there falls into the blocked time and opens no
    // window.
    quality.exclude(now(), SETTLING_MS);
    scheduleFrame();
    recordFrame(startedAt);
  }

  /** Draws a prepared frame. Only steady frames are eligible to judge the machine by. */
  function draw(prepared: PreparedFrame, startedAt: number, isTimed: boolean, isEligible: boolean) {
    timer.poll(now(), (time, duration, eligible) => {
      // The figures belong to earlier frames, so each carries the eligibility that was given when
      // its own measurement began.
      if (eligible) quality.recordGPU(time, duration);
      if (diagnostics) options.onGPUFrame({ time, duration });
    });
    if (isTimed) timer.begin(startedAt, isEligible);
    tools.gl.bindVertexArray(vertexArray);
    if (drawScene(tools, prepared, motionClock.elapsed())) account.countCloudFrame();
    crossFade.draw();
    tools.gl.bindVertexArray(null);
    timer.end();
  }

  function animate(timestamp: number) {
    if (!isActive || isDisposed || !frame || !(isAnimating() || crossFade.isRunning())) return;
    const startedAt = now();
    // Measured between the browser's timestamps rather than from the start of the work, so the
    // length of the work does not blur it.
    interval = lastTimestamp === undefined ? undefined : timestamp - lastTimestamp;
    lastTimestamp = timestamp;
    // During a fade to a still scene only the fade's clock moves on.
    if (isAnimating()) motionClock.step(timestamp);
    if (crossFade.isRunning()) crossFade.clock.step(timestamp);
    simulation.elapsedMs = motionClock.elapsed();
    // Asks for the next frame before drawing. If this one ends the fade or fails, stopAnimation
    // cancels the request again.
    scheduleFrame();
    if (tools.gl.isContextLost()) throw new WeatherContextLostError();
    draw(frame, startedAt, true, isSteady());
    // The last frame of a fade over a still scene. It has been drawn without the old picture, and
    // nothing is left to move.
    if (!isAnimating() && !crossFade.isRunning()) {
      stopAnimation();
      // Results are fetched only when a frame is drawn, and no next frame is due.
      timer.clearPending();
    }
    recordFrame(startedAt);
  }

  function recordFrame(startedAt: number) {
    const endedAt = now();
    const workMs = endedAt - startedAt;
    account.record(endedAt, workMs, interval);
    options.onFrame({ time: startedAt, duration: workMs, transitioning: crossFade.isRunning() });
    // A still scene is not judged: its few frames say nothing about a steady load.
    const isEligible = isSteady() && isActive && isMoving();
    const level = quality.sample(startedAt, workMs, interval, isEligible);
    // Past this line the level has changed. The scene is built anew at the new size, while the
    // input stays the same, so the change comes without a fade.
    if (!level || !viewport) return;
    size = computeWeatherRenderSize(viewport.width, viewport.height, viewport.dpr, maxTextureSize, level);
    rebuildScene();
    isDirty = true;
    quality.exclude(startedAt, SETTLING_MS);
    queuePreparation();
  }

  return {
    update(next, immediate = false) {
      if (isDisposed) return;
      const isSame = input !== undefined && weatherInputKey(input) === weatherInputKey(next);
      // The simulation record takes on a scene only when that scene is prepared. Until then the
      // same input is accepted again and its load starts over.
      const isRunning = !scene || (simulation.sceneId === scene.id && simulation.seed === (next.seed ?? null));
      if (!immediate && isSame && isRunning) return;
      input = next;
      rebuildScene();
      isDirty = true;
      // Stays set until a scene is prepared, even if an ordinary update follows in the meantime.
      isImmediate ||= immediate;
      quality.exclude(now());
      onLoading();
      // Loads for the previous input are of no use now. The preparation queued below starts those
      // that the new one needs.
      assets.cancel();
      queuePreparation();
      // The frame on show goes on moving while the next scene loads.
      scheduleFrame();
    },
    resize(width, height, dpr) {
      // A hidden view may report a size of 0. The last valid size is kept then, and so is the
      // picture.
      if (isDisposed || !isPositive(width) || !isPositive(height)) return;
      const next = { width, height, dpr: isPositive(dpr) ? dpr : 1 };
      const isSame = viewport?.width === next.width && viewport.height === next.height && viewport.dpr === next.dpr;
      viewport = next;
      if (isSame) return;
      size = computeWeatherRenderSize(width, height, next.dpr, maxTextureSize, quality.level());
      rebuildScene();
      quality.exclude(now(), SETTLING_MS);
      isDirty = true;
      queuePreparation();
      scheduleFrame();
    },
    setQualitySuspended(suspended) {
      if (suspended === isSuspended) return;
      isSuspended = suspended;
      // While suspended, isSteady keeps frames out by itself. Afterwards they need the settling
      // time before they count again.
      quality.exclude(now(), suspended ? 0 : SETTLING_MS);
    },
    setReducedMotion(reduced) {
      if (reduced === isReduced) return;
      // Set before the checks below, since canAnimate and with it the whole schedule depend on it.
      isReduced = reduced;
      stopAnimation();
      quality.exclude(now());
      const wasFading = crossFade.isRunning();
      if (reduced) crossFade.end();
      // A scene without motion and without a fade looks the same either way, so the picture can
      // stay.
      if (!scene?.motion && !wasFading) return;
      isDirty = true;
      queuePreparation();
    },
    resume() {
      if (isDisposed || isActive) return;
      isActive = true;
      // The clocks must not take the time away for motion.
      motionClock.pause();
      crossFade.clock.pause();
      quality.exclude(now(), SETTLING_MS);
      queuePreparation();
      scheduleFrame();
    },
    pause() {
      if (isDisposed) return;
      quality.exclude(now());
      // Measurements under way would otherwise be reported after the pause, as if they were
      // current.
      timer.clearPending();
      isActive = false;
      isQueued = false;
      generation += 1;
      stopAnimation();
      // Unfinished loads are dropped. The scene stays dirty, so resume starts them again.
      assets.cancel();
    },
    dispose: release,
    getStats() {
      const { cpuSubmissionMs, workerRafIntervalMs, ...counts } = account.stats();
      // Reports what is on the canvas. While a new size waits for its pictures, this is still the
      // old one.
      const shown = frame?.size ?? size;
      const isFading = crossFade.isRunning();
      const gpuExecutionMs = timer.stats();
      return {
        ...counts,
        motionTimeMs: motionClock.elapsed(),
        quality: frame?.size.quality ?? quality.level(),
        ...(frame && { qualityApplied: frame.qualityApplied }),
        qualityControl: { ...quality.stats(), requestedLevel: quality.level() },
        backingWidth: shown.width,
        backingHeight: shown.height,
        renderScale: shown.scale,
        scheduled: request !== undefined,
        active: isActive,
        reducedMotion: isReduced,
        disposed: isDisposed,
        transitioning: isFading,
        transitionProgress: crossFade.progress(),
        resources: {
          programs: programs.size(),
          textures: textures.size() + (background.exists() ? 1 : 0) + (isFading ? 1 : 0),
          buffers: 0,
          framebuffers: background.exists() ? 1 : 0,
          vertexArrays: isDisposed ? 0 : 1,
          queries: gpuExecutionMs.pending,
        },
        assets: {
          ...assets.stats(),
          textureBytes: textures.bytes() + background.bytes() + crossFade.bytes(),
          sceneId: frame?.scene.id ?? null,
          inputKey: drawnInputKey,
          variants: (frame?.layers ?? []).map(({ layer, texture }) => ({
            id: layer.id,
            url: layer.url,
            width: texture.width,
            height: texture.height,
          })),
        },
        telemetry: { diagnostics, cpuSubmissionMs, workerRafIntervalMs, gpuExecutionMs, presentation: "unmeasured" },
      };
    },
  };
}
