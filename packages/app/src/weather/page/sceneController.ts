import type { WeatherRendererStats, WeatherViewSize } from "../renderer/protocol";
import { describeWeatherPresentation, weatherInputKey } from "../scene/scene";
import type { WeatherSceneInput } from "../scene/types";
import { isRailMoving, railWidthDelta } from "./railWidth";
import { createWeatherWorkerHost, type WeatherHostOptions, type WeatherWorkerHost } from "./workerHost";

export interface WeatherSceneControllerOptions {
  readonly createRenderer?: (canvas: HTMLCanvasElement, callbacks: WeatherHostOptions) => WeatherWorkerHost | null;
  readonly onSize?: (size: WeatherViewSize) => void;
  /** May answer false to "ready": then the canvas stays hidden. */
  readonly onStateChange?: (
    phase: WeatherRendererStats["phase"],
    inputKey: string | null,
    transitioning: boolean,
  ) => boolean | undefined;
  readonly onSample?: (stats: WeatherRendererStats) => void;
  /** There is no live weather here: the still pictures remain. */
  readonly onUnavailable?: () => void;
}

export interface WeatherSceneController {
  readonly update: (input: WeatherSceneInput) => void;
  readonly dispose: () => void;
}

/**
 * Decides when the live renderer exists and when it runs: never on a hidden page, in a window without focus, or for
 * somebody who wants strong contrasts. Says on the element, as `data-renderer`, whether the canvas shows the weather.
 */
export function createWeatherSceneController(
  element: HTMLElement,
  canvasParent: HTMLElement,
  initialInput: WeatherSceneInput,
  options: WeatherSceneControllerOptions = {},
): WeatherSceneController {
  const page = element.ownerDocument;
  const view = page.defaultView;
  if (!view) return { update: () => {}, dispose: () => {} };
  const { createRenderer = createWeatherWorkerHost } = options;
  const reducedMotion = view.matchMedia("(prefers-reduced-motion: reduce)");
  const moreContrast = view.matchMedia("(prefers-contrast: more)");
  const forcedColors = view.matchMedia("(forced-colors: active)");
  const listening = new AbortController();
  const { signal } = listening;

  let input = initialInput;
  let renderer: WeatherWorkerHost | undefined;
  let canvas: HTMLCanvasElement | undefined;
  let generation = 0;
  let isResumed = false;
  let isUnavailable = false;
  let isFocused = page.hasFocus();
  let size: WeatherViewSize = { width: 0, height: 0, dpr: view.devicePixelRatio || 1 };
  let isRailWaitScheduled = false;
  let hasWaitedForRail = false;

  const publish = (state: string) => {
    element.dataset["renderer"] = state;
  };

  const tearDown = () => {
    generation += 1;
    isRailWaitScheduled = false;
    hasWaitedForRail = false;
    isResumed = false;
    const last = renderer;
    renderer = undefined;
    last?.dispose();
    canvas?.remove();
    canvas = undefined;
    publish("static");
  };

  const giveUp = () => {
    const isNews = !isUnavailable;
    isUnavailable = true;
    tearDown();
    if (isNews && !signal.aborted) options.onUnavailable?.();
  };

  const start = () => {
    generation += 1;
    const mine = generation;
    const isStale = () => signal.aborted || mine !== generation;
    canvas = page.createElement("canvas");
    canvas.className = "weather-scene__canvas";
    canvas.dataset["testid"] = "weather-scene-canvas";
    canvasParent.append(canvas);
    let created: WeatherWorkerHost | null;
    try {
      created = createRenderer(canvas, {
        onError() {
          if (!isStale()) giveUp();
        },
        onStateChange(phase, info) {
          if (isStale()) return;
          const answer = options.onStateChange?.(phase, info?.inputKey ?? null, info?.transitioning ?? false);
          const shown = element.dataset["renderer"];
          if (phase === "lost" || (phase === "ready" && answer === false)) publish("static");
          else if (phase === "initializing" && (shown === "ready" || shown === "updating")) publish("updating");
          else publish(phase);
        },
        onSample(stats) {
          if (!isStale()) options.onSample?.(stats);
        },
      });
    } catch {
      created = null;
    }
    if (!created || isStale()) {
      created?.dispose();
      if (!isStale()) giveUp();
      return;
    }
    renderer = created;
    created.update(input, true);
    if (renderer === created) created.resize(size.width, size.height, size.dpr);
    if (renderer === created) created.setReducedMotion(reducedMotion.matches);
  };

  const reconcile = () => {
    if (signal.aborted) return;
    if (moreContrast.matches || forcedColors.matches || !describeWeatherPresentation(input).enabled) {
      tearDown();
      isUnavailable = false;
      return;
    }
    if (page.hidden || !isFocused || size.width === 0 || size.height === 0 || isUnavailable) {
      isRailWaitScheduled = false;
      renderer?.pause();
      isResumed = false;
      return;
    }
    if (!renderer) {
      publish("initializing");
      if (!hasWaitedForRail && isRailMoving(element)) {
        waitForRail();
        return;
      }
      start();
    }
    if (!renderer || isResumed) return;
    isResumed = true;
    renderer.resume();
  };

  const waitForRail = () => {
    if (isRailWaitScheduled) return;
    isRailWaitScheduled = true;
    queueMicrotask(() => {
      if (!isRailWaitScheduled || signal.aborted) return;
      isRailWaitScheduled = false;
      hasWaitedForRail = true;
      reconcile();
    });
  };

  /** Takes the size that the element will have once the side rail stands still. */
  const measure = () => {
    if (signal.aborted) return;
    const box = element.getBoundingClientRect();
    const delta = railWidthDelta(element);
    const next = {
      width: delta === undefined ? box.width : Math.round(Math.max(0, box.width - delta)),
      height: delta === undefined ? box.height : Math.round(Math.max(0, box.height)),
      dpr: view.devicePixelRatio || 1,
    };
    const isChanged = next.width !== size.width || next.height !== size.height || next.dpr !== size.dpr;
    if (isChanged) {
      size = next;
      options.onSize?.(size);
      renderer?.resize(size.width, size.height, size.dpr);
    }
    if (!isChanged || !isUnavailable) reconcile();
  };

  let stopRatioWatch = () => {};
  const watchRatio = () => {
    stopRatioWatch();
    const query = view.matchMedia(`(resolution: ${view.devicePixelRatio || 1}dppx)`);
    query.addEventListener("change", watchRatio);
    stopRatioWatch = () => query.removeEventListener("change", watchRatio);
    measure();
  };

  const setFocused = (focused: boolean) => {
    isFocused = focused;
    reconcile();
  };
  reducedMotion.addEventListener("change", () => renderer?.setReducedMotion(reducedMotion.matches), { signal });
  moreContrast.addEventListener("change", reconcile, { signal });
  forcedColors.addEventListener("change", reconcile, { signal });
  page.addEventListener("visibilitychange", reconcile, { signal });
  view.addEventListener("focus", () => setFocused(true), { signal });
  view.addEventListener("blur", () => setFocused(false), { signal });
  view.addEventListener("resize", measure, { signal });
  const observer = new ResizeObserver(measure);
  observer.observe(element);
  publish("static");
  watchRatio();

  return {
    update(next) {
      if (signal.aborted || weatherInputKey(next) === weatherInputKey(input)) return;
      input = next;
      renderer?.update(input);
      reconcile();
    },
    dispose() {
      if (signal.aborted) return;
      listening.abort();
      observer.disconnect();
      stopRatioWatch();
      tearDown();
    },
  };
}
