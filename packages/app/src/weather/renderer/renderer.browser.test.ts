/*
 * Runs the real renderer in a browser on an offscreen canvas and compares its pixels and
 * statistics with what the scene calls for. Animation frames are replaced by a map of callbacks
 * that a test fires by hand, so time moves only as far as it is told to. Each test starts a
 * renderer with a view already set and resumed, makes a change, and waits for the frame or error
 * that follows. The first picture of a change needs no animation frame, as the renderer draws it
 * while preparing the scene.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWeatherForegroundSampler } from "../page/foregroundSampler";
import { openWeatherImage } from "../page/images";
import { buildWeatherScene } from "../scene/scene";
import type { DayPart, WeatherSceneInput } from "../scene/types";
import type { LoadWeatherAsset } from "./assets";
import { lightningEventStart } from "./lightning";
import { createWeatherRenderer, type SimulationRecord, type WeatherRendererOptions } from "./renderer";

const VIEW = { width: 240, height: 150 };

/**
 * Colour pictures are premultiplied and other kinds are not, since their channels hold data that
 * alpha must not scale. Colour conversion is off for both, so the values reach the GPU as stored.
 */
const loadAsset: LoadWeatherAsset = async (url, _signal, kind) =>
  createImageBitmap((await openWeatherImage(url)).blob, {
    premultiplyAlpha: kind === "color" ? "premultiply" : "none",
    colorSpaceConversion: "none",
  });

// Frames come only when a test asks for them: without a GPU each one is dear, and a busy machine skips whole fades.
const requests = new Map<number, FrameRequestCallback>();
let lastRequest = 0;
let frameTime = 0;

function nextFrame(afterMs: number) {
  // Starts from the later of the last frame and the real clock, so the timestamps never run
  // backwards.
  frameTime = Math.max(frameTime, performance.now()) + afterMs;
  const due = [...requests.values()];
  // Emptied before the callbacks run, because an animating renderer asks for its next frame from
  // within one. Clearing afterwards would lose that request.
  requests.clear();
  for (const callback of due) callback(frameTime);
}

const running: { dispose: () => void }[] = [];
beforeEach(() => {
  vi.stubGlobal("requestAnimationFrame", (callback: FrameRequestCallback) => {
    lastRequest += 1;
    requests.set(lastRequest, callback);
    return lastRequest;
  });
  vi.stubGlobal("cancelAnimationFrame", (request: number) => requests.delete(request));
});
afterEach(() => {
  // Splicing empties the list as it goes, so the next test does not dispose of these again.
  for (const renderer of running.splice(0)) renderer.dispose();
  vi.unstubAllGlobals();
});

function start(options: Partial<WeatherRendererOptions> = {}) {
  const surface = new OffscreenCanvas(1, 1);
  const simulation: SimulationRecord = { sceneId: null, seed: null, elapsedMs: 0 };
  // The promise of the latest change. A frame or error that comes later settles it again, which
  // has no effect.
  let waiting: { resolve: () => void; reject: (error: Error) => void } | undefined;
  const renderer = createWeatherRenderer(surface, {
    loadAsset,
    simulation,
    diagnostics: false,
    onLoading: () => {},
    onError: (error) => waiting?.reject(error),
    onFrame: () => waiting?.resolve(),
    onGPUFrame: () => {},
    ...options,
  });
  if (!renderer) throw new Error("No renderer");
  running.push(renderer);
  renderer.resize(VIEW.width, VIEW.height, 1);
  renderer.resume();
  /** Waits for the frame that a change brings. */
  const drawn = (change: () => void) =>
    new Promise<void>((resolve, reject) => {
      // Set before the change runs, so that an answer during the change itself is not missed.
      waiting = { resolve, reject };
      change();
    });
  const show = (code: string, part: DayPart) => drawn(() => renderer.update(input(code, part)));
  /** Average red, green and blue of a part of the picture, 0 to 1. */
  const colour = (x: number, y: number, width: number, height: number) => {
    const copy = new OffscreenCanvas(width, height).getContext("2d");
    copy?.drawImage(surface, x, y, width, height, 0, 0, width, height);
    const sums = [0, 0, 0, 0];
    for (const [at, value] of copy?.getImageData(0, 0, width, height).data.entries() ?? []) {
      // The bytes come as red, green, blue and alpha in turn, so the remainder by 4 names the
      // channel. Alpha is summed too, then cut off below.
      sums[at % 4] = (sums[at % 4] ?? 0) + value;
    }
    return sums.slice(0, 3).map((sum) => sum / (width * height * 255));
  };
  return { renderer, simulation, drawn, show, colour };
}

const input = (code: string, part: DayPart): WeatherSceneInput => ({ code, part, night: part === "night" });

test("draws each kind of weather in the colours that the texts over it expect", async () => {
  const { renderer, drawn, colour } = start();
  const kinds: [code: string, part: DayPart, reduced: boolean][] = [
    ["clear", "night", false],
    ["cloudy", "day", false],
    ["thunder", "night", false],
    ["snow", "day", false],
    ["rain", "dusk", true],
  ];
  for (const [code, part, reduced] of kinds) {
    await drawn(() => {
      // Set before the update in the same turn, so that a single preparation sees both changes.
      renderer.setReducedMotion(reduced);
      renderer.update(input(code, part), true);
    });
    const scene = buildWeatherScene(input(code, part), { ...VIEW, dpr: 1 });
    if (!scene) throw new Error(`No scene for ${code}`);
    const { assets, resources, scheduled } = renderer.getStats();
    // Moving thunder and snow have one layer that is not among the pictures drawn. Thunder also
    // needs the framebuffer behind its lens drops.
    const isFalling = code === "thunder" || code === "snow";
    expect([assets?.variants.length, resources.framebuffers, scheduled], code).toEqual([
      scene.layers.length - (isFalling ? 1 : 0),
      code === "thunder" ? 1 : 0,
      !reduced,
    ]);

    const { sample } = createWeatherForegroundSampler(scene, VIEW);
    for (const [x, y] of [
      [100, 10],
      [180, 40],
      [120, 110],
    ] as const) {
      // A grid of five by five points, 6 pixels apart, within the square of 30 that is averaged
      // below. Point 7 lies at x + 15, y + 9. The sampler takes shares of the view, not pixels.
      const points = Array.from({ length: 25 }, (_, at) => ({
        x: (x + 3 + 6 * (at % 5)) / VIEW.width,
        y: (y + 3 + 6 * Math.floor(at / 5)) / VIEW.height,
      }));
      const expected = sample(points, { timeMs: 0, moving: !reduced });
      for (const [channel, value] of colour(x, y, 30, 30).entries()) {
        const mean = expected.reduce((sum, one) => sum + (one[channel] ?? 0), 0) / points.length;
        expect(Math.abs(value - mean), `${code} at ${x}, ${y}`).toBeLessThan(0.03);
      }
    }
  }
});

test("a scene fades into the next one, keeps its clock over a resize, and starts anew with another scene", async () => {
  const { renderer, simulation, drawn, show, colour } = start();
  await show("snow", "day");
  nextFrame(0);
  // Five seconds pass between two frames, but the motion may advance by 100 ms at most. The resize
  // then redraws the same scene, so the clock is kept.
  nextFrame(5_000);
  await drawn(() => renderer.resize(250, 150, 1));
  // A stall makes nothing jump.
  expect(renderer.getStats()).toMatchObject({ backingWidth: 250, motionTimeMs: 100 });
  const [snowy = 0] = colour(0, 120, 250, 30);

  await show("clear", "dawn");
  expect(renderer.getStats()).toMatchObject({ transitioning: true, motionTimeMs: 0 });
  expect(simulation).toMatchObject({ sceneId: "clear-dawn", seed: null });
  // The fade starts from the old picture, so the first frame of the new scene still shows the
  // snow's red value.
  expect(colour(0, 120, 250, 30)[0]).toBeCloseTo(snowy, 2);
  nextFrame(600);
  expect(renderer.getStats()).toMatchObject({ transitioning: false, scheduled: false, resources: { textures: 0 } });
  expect(colour(0, 0, 250, 1)[0]).toBeCloseTo(0x34 / 255, 1);
});

test("lightning lights up the sky", async () => {
  const sky = async (afterSeconds: number) => {
    // The record names the same scene and seed that are shown next. Otherwise the renderer would
    // set the time back to 0 and miss the flash.
    const elapsedMs = (lightningEventStart(0, 32957) + afterSeconds) * 1000;
    const { show, colour } = start({ simulation: { sceneId: "thunder-night", seed: null, elapsedMs } });
    await show("thunder", "night");
    return colour(0, 0, VIEW.width, 50)[2] ?? 0;
  };
  // Compares the blue of the upper sky shortly after the start of a flash with that of a tenth of
  // a second before it.
  expect(await sky(0.08)).toBeGreaterThan((await sky(-0.1)) + 0.005);
});

test("without its motion field a scene stands still; without a picture there is none", async () => {
  const without =
    (name: string): LoadWeatherAsset =>
    async (url, signal, kind) => {
      if (url.includes(name)) throw new Error("Weather asset unavailable (404)");
      return loadAsset(url, signal, kind);
    };
  const still = start({ loadAsset: without("flow") });
  await still.show("rain", "day");
  expect(still.renderer.getStats()).toMatchObject({ scheduled: false, cloudFrames: 0 });
  // The rain layer keeps its picture although nothing moves.
  expect(still.renderer.getStats().assets?.variants.at(-1)?.id).toBe("rain");

  const broken = start({ loadAsset: without("rain-day-main") });
  await expect(broken.show("rain", "day")).rejects.toThrow("Weather asset unavailable (404)");
  // The renderer releases itself before it reports the error, so this already holds when the
  // promise rejects.
  expect(broken.renderer.getStats()).toMatchObject({ disposed: true, resources: { programs: 0, textures: 0 } });
});

test("a pause stops the load and the frames; unknown weather frees the pictures", async () => {
  const { renderer, drawn } = start();
  renderer.update(input("overcast", "day"));
  // The preparation was queued as a microtask before this one, so it has run and started the loads
  // by the time the test goes on.
  await Promise.resolve();
  expect(renderer.getStats().assets?.loading).toBeGreaterThan(0);
  renderer.pause();
  expect(renderer.getStats()).toMatchObject({ scheduled: false, assets: { loading: 0 } });
  // The scene was never drawn, so it is still marked for preparation and resuming is enough to
  // load it again.
  await drawn(renderer.resume);
  renderer.update({ code: null, part: "day", night: false });
  // Clearing the scene draws no frame to wait for, but it takes just one microtask.
  await Promise.resolve();
  expect(renderer.getStats()).toMatchObject({ scheduled: false, resources: { textures: 0 } });
});
