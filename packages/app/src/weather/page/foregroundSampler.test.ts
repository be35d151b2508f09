import { expect, test } from "vitest";
import { buildWeatherScene } from "../scene/scene";
import {
  createWeatherForegroundSampler,
  sampleWeatherForegroundTransition,
  snapshotWeatherForegroundSampler,
} from "./foregroundSampler";

const STILL = { timeMs: 0, moving: false };
const plain = (grey: number) =>
  snapshotWeatherForegroundSampler((points) => points.map(() => [grey, grey, grey]), STILL);
const unknown = snapshotWeatherForegroundSampler(() => [], STILL);

test.each([
  ["no fade", undefined, 1, [[1, 1, 1]]],
  ["half way", plain(0), 0.5, [[0.5, 0.5, 0.5]]],
  ["from a scene that was never known", undefined, 0.5, []],
  ["from a scene that could not be frozen", unknown, 0.5, []],
])("colours of a cross-fade: %s", (_name, sampler, progress, colours) => {
  const previous = sampler && { sampler, frame: STILL };
  expect(sampleWeatherForegroundTransition(plain(1), [{ x: 0, y: 0 }], STILL, previous, progress)).toEqual(colours);
});

test("guesses nothing about a scene with a picture that it doesn't know", () => {
  const scene = buildWeatherScene({ code: "rain", part: "day", night: false });
  if (!scene) throw new Error("No scene");
  const layers = [...scene.layers, { id: "hail", url: "hail", opacity: 1, height: 1 }];
  const { sample } = createWeatherForegroundSampler({ ...scene, layers }, { width: 800, height: 600 });
  expect(sample([{ x: 0.5, y: 0.5 }], STILL)).toEqual([]);
});
