/*
 * Drives the worker's message handler with a fake renderer and a recording `post`, so the protocol
 * can be checked without a GPU or a real worker. `start` builds the handler, sends the init
 * message and hands back the helpers: `wish` sends a state and waits for its acknowledgement,
 * `phases` drains what was posted so far. The tests then draw frames by hand or fire context
 * events on a plain event target, and compare the posted messages.
 */
import { expect, test, vi } from "vitest";
import { createWeatherWorker } from "./messageLoop";
import { DEFAULT_WORKER_STATE, defaultWeatherStats, type WeatherWorkerState, type WorkerMessage } from "./protocol";
import type { WeatherRendererOptions } from "./renderer";

const RAIN = { code: "rain", part: "day", night: false } as const;
const SNOW = { ...RAIN, code: "snow" } as const;

function fakeRenderer(options: WeatherRendererOptions) {
  let inputKey: string | null = null;
  return {
    options,
    update: vi.fn(options.onLoading),
    resize: vi.fn(),
    setQualitySuspended: vi.fn(),
    setReducedMotion: vi.fn(),
    resume: vi.fn(),
    pause: vi.fn(),
    dispose: vi.fn(),
    getStats: () => ({
      ...defaultWeatherStats,
      assets: { loading: 0, decodedBytes: 0, textureBytes: 0, sceneId: null, inputKey, variants: [] },
    }),
    draw(input: object, transitioning = false) {
      // Set before `onFrame`, because the handler reads this key through `getStats` to decide
      // whether the frame shows the wanted weather.
      inputKey = JSON.stringify(input);
      options.onFrame({ time: 0, duration: 1, transitioning });
    },
  };
}

function start({ hasGraphics = true } = {}) {
  const posted: WorkerMessage[] = [];
  const renderers: ReturnType<typeof fakeRenderer>[] = [];
  const close = vi.fn();
  const surface = new EventTarget();
  const send = createWeatherWorker({
    post: (message) => posted.push(message),
    close,
    createLoader: () => vi.fn(),
    createRenderer(_surface, options) {
      if (!hasGraphics) return null;
      const renderer = fakeRenderer(options);
      renderers.push(renderer);
      return renderer;
    },
  });
  send({ type: "init", surface: surface as OffscreenCanvas, diagnostics: false, assets: {} as MessagePort });
  const wish = async (sequence: number, state: Partial<WeatherWorkerState>) => {
    send({ type: "state", sequence, state: { ...DEFAULT_WORKER_STATE, active: true, ...state } });
    // One microtask is enough: `send` has already queued the acknowledgement, so it runs before
    // this continues.
    await Promise.resolve();
  };
  /** The phases told since the last look. */
  const phases = () => posted.splice(0).flatMap((message) => (message.type === "state" ? message.phase : []));
  return { posted, renderers, close, surface, send, wish, phases };
}

test("is ready only with a frame of the latest weather, and tells when its fade ends", async () => {
  const { renderers, wish, phases } = start();
  await wish(1, { input: RAIN });
  await wish(2, { input: SNOW });
  // The rain arrives after snow was wished, so its key does not match and the phase stays
  // "initializing".
  renderers[0]?.draw(RAIN);
  expect(phases()).not.toContain("ready");
  // The first snow frame reports "ready" with the fade running, the third reports it again because
  // the flag turns false; the second and fourth change nothing.
  for (const transitioning of [true, true, false, false]) renderers[0]?.draw(SNOW, transitioning);
  expect(phases()).toEqual(["ready", "ready"]);
});

test("a repeated wish restarts nothing, and a late one is not even answered", async () => {
  const { renderers, posted, wish } = start();
  await wish(1, { input: RAIN });
  posted.length = 0;
  await wish(3, { input: RAIN });
  // Sequence 2 is below the 3 already taken, so the message is dropped before anything is applied.
  await wish(2, { input: SNOW });
  expect(posted).toMatchObject([{ type: "ack", sequence: 3 }]);
  expect(renderers[0]?.update).toHaveBeenCalledTimes(1);
});

test("after a lost graphics context a new renderer goes on with the newest wish and the same clock", async () => {
  const { renderers, surface, wish, phases } = start();
  await wish(1, { input: RAIN });
  phases();
  const loss = new Event("webglcontextlost", { cancelable: true });
  surface.dispatchEvent(loss);
  // While the context is lost this wish is kept and acknowledged, but no renderer receives it yet.
  await wish(2, { input: SNOW });
  expect([loss.defaultPrevented, phases()]).toEqual([true, ["lost"]]);

  surface.dispatchEvent(new Event("webglcontextrestored"));
  const [lost, next] = renderers;
  expect(lost?.dispose).toHaveBeenCalled();
  expect(next?.update.mock.calls).toEqual([[SNOW, false]]);
  // Identity matters here: both renderers must write to one and the same record for the clock to
  // go on.
  expect(next?.options.simulation).toBe(lost?.options.simulation);
});

test("releases and closes when asked; after a failure it says why once and nothing more", () => {
  const sound = start();
  sound.send({ type: "dispose", sequence: 1 });
  expect(sound.posted.at(-1)).toMatchObject({ type: "disposed", stats: { phase: "disposed" } });
  expect(sound.renderers[0]?.dispose).toHaveBeenCalledBefore(sound.close);

  const failed = start({ hasGraphics: false });
  failed.send({ type: "dispose", sequence: 1 });
  // The skipped first message is the "initializing" state, posted before the renderer was asked
  // for. The dispose message gets no answer because the handler is already over.
  expect(failed.posted.slice(1)).toEqual([{ type: "error", message: "Worker WebGL2 is unavailable" }]);
});
