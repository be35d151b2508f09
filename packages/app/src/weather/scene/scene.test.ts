import { readdirSync } from "node:fs";
import { extname, join } from "node:path";
import { expect, test } from "vitest";
import thumbnails from "../page/thumbnails.bin?url&inline";
import { readWeatherData } from "./packedData";
import { coverCropTransform, flowPhase, solarTransmission } from "./sampling";
import { buildWeatherScene, describeWeatherPresentation } from "./scene";
import {
  OVERCAST_NIGHT_TEXTURES,
  RAIN_STILL_TEXTURES,
  SNOW_STILL_TEXTURES,
  THUNDER_STILL_TEXTURES,
  WEATHER_FLOW_IMAGES,
  WEATHER_FLOW_SCENE_TEXTURES,
  WEATHER_LAYER_TEXTURES,
} from "./textures";
import type { DayPart, WeatherSceneOptions } from "./types";

const scene = (code: string, part: DayPart, options?: WeatherSceneOptions) =>
  buildWeatherScene({ code, part, night: part === "night" }, options);
const stack = (code: string, part: DayPart) =>
  scene(code, part)?.layers.map(({ id, opacity }) => (opacity === 1 ? id : `${id} ${Math.round(opacity * 1e4) / 1e4}`));
const files = (code: string, part: DayPart, options?: WeatherSceneOptions) =>
  scene(code, part, options)?.layers.map((layer) => layer.url);

test.each<[string, DayPart, string[]]>([
  ["clear", "day", ["solar-aureole", "sun", "solar-arc 0.3", "solar-ghost 0.35"]],
  ["clear", "dawn", []],
  ["clear", "night", ["stars", "moon 0.88"]],
  ["partly-cloudy", "night", ["stars 0.5625", "cloud-far"]],
  ["cloudy", "night", ["stars 0.15", "cloud-far", "cloud-main"]],
  ["cloudy", "dusk", ["cloud-far", "cloud-main"]],
  ["overcast", "night", ["cloud-far", "cloud-main"]],
  ["rain", "day", ["cloud-far", "cloud-main", "rain"]],
  ["rain", "night", ["cloud-far", "cloud-main", "rain 0.504"]],
  ["thunder", "day", ["cloud-far", "cloud-main", "rain 0.9"]],
  ["snow", "night", ["cloud-far", "cloud-main", "snow 0.65"]],
  ["fog", "day", ["fog-far 0.8", "fog-main"]],
  ["fog", "night", []],
])("%s at %s", (code, part, layers) => {
  expect(stack(code, part)).toEqual(layers);
});

test("what moves, and what stands still", () => {
  expect(scene("fog", "dawn")?.motion).toBeNull();
  expect(scene("cloudy", "dawn")?.motion).toBeNull();
  expect(scene("clear", "night")?.motion).toMatchObject({ clouds: false, stars: { grid: [64, 43] } });
  expect(scene("thunder", "dawn")?.motion).toMatchObject({
    clouds: false,
    lightning: {},
    precipitation: { density: 0.0012 },
  });
  expect(scene("rain", "day")?.motion?.precipitation?.detail).toBe(true);
});

test("a day after sunset is a night, and unknown weather is none", () => {
  expect(buildWeatherScene({ code: "rain", part: "day", night: true })?.id).toBe("rain-night");
  for (const code of [null, "", "hail", "toString"]) {
    expect(buildWeatherScene({ code, part: "day", night: false })).toBeNull();
    expect(describeWeatherPresentation({ code, part: "day", night: false })).toMatchObject({
      enabled: false,
      skyTop: "transparent",
      foreground: { id: "adaptive-light" },
    });
  }
});

test("takes the smallest file that fills the view, and smaller ones at lower quality", () => {
  const view = { width: 1440, height: 900, dpr: 1 };
  expect(files("rain", "day")).toEqual(["v9/rain-day-far", "v9/rain-day-main", "v9/rain-still"]);
  expect(files("cloudy", "dawn", view)).toEqual(["v3/cloud-dawn-far-airy", "v3/cloud-dawn-main-airy-small"]);
  expect(files("cloudy", "dawn", { ...view, quality: "balanced" })?.[0]).toBe("v3/cloud-dawn-far-airy-small");
  expect(files("overcast", "day", { ...view, quality: "compact" })).toEqual([
    "v9/overcast-day-far-compact",
    "v9/overcast-day-main-small",
  ]);
  expect(files("overcast", "day", { ...view, maxTextureSize: 512 })).toEqual([
    "v9/overcast-day-far-compact",
    "v9/overcast-day-main-compact",
  ]);
  expect(files("cloudy", "dawn", { width: 0, height: 0, dpr: 1 })?.[1]).toBe("v3/cloud-dawn-main-airy-small");
});

test("clouds hide the sun", () => {
  expect(scene("clear", "day")?.solar?.transmission).toBe(1);
  const cloudy = scene("cloudy", "day")?.solar?.transmission ?? -1;
  expect(cloudy).toBeGreaterThanOrEqual(0);
  expect(cloudy).toBeLessThan(1);
  expect(solarTransmission([], [0.5, 0.5], 20, 100, 100)).toBe(1);
});

test("fits images and phases the flow", () => {
  expect(coverCropTransform(200, 100, 100, 100)).toEqual({ scaleX: 0.5, scaleY: 1, offsetX: 0.25, offsetY: 0 });
  expect(flowPhase(0, 10)).toEqual({ first: -1, second: 0, weight: 0 });
  expect(flowPhase(5_000, 10)).toEqual({ first: 0, second: -1, weight: 1 });
});

test("every picture of the tables exists, with its colours for the texts, and no other", () => {
  const folder = join(import.meta.dirname, "../page/images");
  const { assets } = readWeatherData(thumbnails) as { assets: object };
  const pairs = [...Object.values(WEATHER_FLOW_SCENE_TEXTURES), OVERCAST_NIGHT_TEXTURES];
  const pictures = [
    ...pairs.flatMap(({ main, far }) => [...main, ...far]),
    ...[RAIN_STILL_TEXTURES, SNOW_STILL_TEXTURES, THUNDER_STILL_TEXTURES].flat(),
    ...Object.values(WEATHER_LAYER_TEXTURES).flat(),
  ];
  expect(Object.keys(assets).toSorted()).toEqual(pictures.toSorted());
  const stored = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => extname(name) !== "");
  const names = stored.map((name) => name.slice(0, -extname(name).length));
  expect(names.toSorted()).toEqual([...pictures, ...Object.values(WEATHER_FLOW_IMAGES)].toSorted());
});
