import type { AlphaKey, DayPart, FlowScene } from "./types";

/** One picture, largest first: the names of its files below `page/images/`, without their ending. */
export type TextureLadder = readonly string[];

const twoSizes = (name: string): TextureLadder => [name, `${name}-small`];
const threeSizes = (name: string): TextureLadder => [...twoSizes(name), `${name}-compact`];
const cloudPair = (name: string) => ({ main: threeSizes(`${name}-main`), far: threeSizes(`${name}-far`) });

export interface CloudPair {
  readonly main: TextureLadder;
  readonly far: TextureLadder;
}

export const WEATHER_FLOW_SCENE_TEXTURES: Readonly<Record<FlowScene, CloudPair>> = {
  "overcast-day": cloudPair("v9/overcast-day"),
  "rain-day": cloudPair("v9/rain-day"),
  "snow-day": cloudPair("v8/snow-day"),
  "fog-day": cloudPair("v8/fog-day"),
  "thunder-night": cloudPair("v9/thunder-night"),
};

export const OVERCAST_NIGHT_TEXTURES: CloudPair = cloudPair("v10/overcast-night");

export const RAIN_STILL_TEXTURES = twoSizes("v9/rain-still");
export const SNOW_STILL_TEXTURES = twoSizes("v9/snow-still");
export const THUNDER_STILL_TEXTURES = twoSizes("v9/thunder-still");

export const WEATHER_FLOW_IMAGES: Readonly<Record<AlphaKey, string>> = {
  far: "cloud-far-flow",
  main: "cloud-main-flow",
  cirrus: "cloud-cirrus-flow",
};

type Dim = Exclude<DayPart, "day">;

export type LayerTexture =
  | "cloud-day-detail-main"
  | "cloud-day-detail-far"
  | "cirrus-day-detail"
  | `cloud-${Dim}-${"main" | "far"}`
  | `rain-${DayPart}-${"main" | "far"}`
  | `overcast-${"dawn" | "dusk"}-${"main" | "far"}`
  | "stars"
  | "rain"
  | "snow"
  | "solar-aureole"
  | "solar-arc"
  | "solar-ghost"
  | "sun"
  | "moon";

export const WEATHER_LAYER_TEXTURES: Readonly<Record<LayerTexture, TextureLadder>> = {
  "cloud-day-detail-main": threeSizes("v7/cloud-day-main-detail"),
  "cloud-day-detail-far": threeSizes("v7/cloud-day-far-detail"),
  "cirrus-day-detail": threeSizes("v7/cirrus-day-detail"),
  "cloud-dawn-main": twoSizes("v3/cloud-dawn-main-airy"),
  "cloud-dawn-far": twoSizes("v3/cloud-dawn-far-airy"),
  "cloud-dusk-main": twoSizes("v3/cloud-dusk-main-airy"),
  "cloud-dusk-far": twoSizes("v3/cloud-dusk-far-airy"),
  "cloud-night-main": twoSizes("v3/cloud-night-main-airy"),
  "cloud-night-far": twoSizes("v3/cloud-night-far-airy"),
  "rain-day-main": twoSizes("v3/rain-day-main-airy"),
  "rain-day-far": twoSizes("v3/rain-day-far-airy"),
  "rain-dawn-main": twoSizes("v3/rain-dawn-main-airy"),
  "rain-dawn-far": twoSizes("v3/rain-dawn-far-airy"),
  "rain-dusk-main": twoSizes("v3/rain-dusk-main-airy"),
  "rain-dusk-far": twoSizes("v3/rain-dusk-far-airy"),
  "rain-night-main": twoSizes("v3/rain-night-main-airy"),
  "rain-night-far": twoSizes("v3/rain-night-far-airy"),
  "overcast-dawn-main": twoSizes("v4/overcast-dawn-main-veil"),
  "overcast-dawn-far": twoSizes("v4/overcast-dawn-far-veil"),
  "overcast-dusk-main": twoSizes("v4/overcast-dusk-main-veil"),
  "overcast-dusk-far": twoSizes("v4/overcast-dusk-far-veil"),
  stars: twoSizes("v3/clear-night-stars"),
  rain: twoSizes("v3/rain-still"),
  snow: twoSizes("v3/snow-still"),
  "solar-aureole": ["v5/solar-aureole"],
  "solar-arc": ["v5/solar-chromatic-arc"],
  "solar-ghost": ["v5/solar-ghost"],
  sun: ["v6/sun-disc"],
  moon: ["v10/moon-disc"],
};
