import { WEATHER_MOTION_FIELDS } from "./fields";
import { WEATHER_FLOW_IMAGES } from "./textures";
import type {
  AlphaKey,
  FlowScene,
  LightningSchedule,
  Pair,
  Precipitation,
  SceneWeatherCode,
  Snowfall,
  StarTwinkle,
  WeatherAtmosphere,
  WeatherLayerMotion,
} from "./types";

export const RAIN_PRECIPITATION: Precipitation = {
  reference: "steady rain",
  fallSpeed: [0.42, 0.78],
  streakLength: [6, 26],
  density: 0.0009,
  lensCount: 5,
  lensSlideSeconds: 16,
  driftRatio: -0.035,
};

export const THUNDER_PRECIPITATION: Precipitation = {
  ...RAIN_PRECIPITATION,
  reference: "driven rain",
  fallSpeed: [0.55, 1],
  streakLength: [9, 32],
  density: 0.0012,
  driftRatio: -0.22,
};

export const SNOWFALL_PRESET: Snowfall = {
  reference: "light snow",
  fallSpeed: [0.038, 0.11],
  radius: [0.85, 3],
  density: 0.00075,
  driftRatio: 0.12,
};

export const LIGHTNING_PRESET: LightningSchedule = {
  periodSeconds: 22.5,
  jitterSeconds: 3.75,
  durationSeconds: 1,
  strength: 0.72,
};

export const STAR_TWINKLE: StarTwinkle = { amplitude: 0.15, rate: [0.32, 0.67], selection: 0.14, grid: [64, 43] };

export const WEATHER_ATMOSPHERE: Readonly<Record<SceneWeatherCode, Omit<WeatherAtmosphere, "stars">>> = {
  clear: { cloud: 0, rain: 0, snow: 0, fog: 0 },
  "partly-cloudy": { cloud: 0.35, rain: 0, snow: 0, fog: 0 },
  cloudy: { cloud: 0.68, rain: 0, snow: 0, fog: 0 },
  overcast: { cloud: 0.96, rain: 0, snow: 0, fog: 0.12 },
  rain: { cloud: 0.87, rain: 0.7, snow: 0, fog: 0.12 },
  thunder: { cloud: 1, rain: 1, snow: 0, fog: 0.2 },
  snow: { cloud: 0.8, rain: 0, snow: 0.65, fog: 0.12 },
  fog: { cloud: 0.45, rain: 0, snow: 0, fog: 0.9 },
};

/** Top and bottom of the sky. */
export const WEATHER_FLOW_SCENE_SKY: Readonly<Record<FlowScene, readonly [string, string]>> = {
  "overcast-day": ["#708190", "#9aaab7"],
  "rain-day": ["#586b7c", "#8197a8"],
  "snow-day": ["#7f93a4", "#b0c0cc"],
  "fog-day": ["#8d9fac", "#aebfc9"],
  "thunder-night": ["#101b2c", "#33495e"],
};

interface Flow {
  readonly advection: number;
  readonly displacement: Pair;
  readonly periodSeconds: number;
  readonly drift: Pair;
  readonly driftSeconds: number;
}

const layerMotion = (key: AlphaKey, flow: Flow): WeatherLayerMotion => ({
  flowUrl: WEATHER_FLOW_IMAGES[key],
  field: WEATHER_MOTION_FIELDS[key],
  sourceAspect: 16 / 3,
  periodicX: true,
  ...flow,
});

export function flowSceneLayerMotion(depth: "main" | "far", scene: FlowScene): WeatherLayerMotion {
  const pace = scene === "fog-day" ? 0.36 : scene === "thunder-night" ? 1.3 : 1;
  return layerMotion(depth, {
    advection: (depth === "main" ? 0.0006 : 0.0003) * pace,
    displacement: scene === "fog-day" ? [0.001, 0.0006] : [0.002, 0.0025],
    periodSeconds: depth === "main" ? 97 : 149,
    drift: [0, 0.0007],
    driftSeconds: 541,
  });
}

const SWAY: Pair = [0, 0.0008];

const NIGHT_FLOWS: Readonly<Record<"main" | "far", Flow>> = {
  main: { advection: 0.00035, displacement: [0.0025, 0.004], periodSeconds: 73, drift: SWAY, driftSeconds: 463 },
  far: { advection: 0.00018, displacement: [0.0015, 0.002], periodSeconds: 113, drift: SWAY, driftSeconds: 577 },
};

export const overcastNightLayerMotion = (depth: "main" | "far") => layerMotion(depth, NIGHT_FLOWS[depth]);

const DETAIL_FLOWS: Readonly<Record<AlphaKey, Flow>> = {
  main: { ...NIGHT_FLOWS.main, advection: 0.00064 },
  far: { ...NIGHT_FLOWS.far, advection: 0.00032 },
  cirrus: { advection: 0.00052, displacement: [0.003, 0.004], periodSeconds: 89, drift: SWAY, driftSeconds: 389 },
};

export const detailLayerMotion = (key: AlphaKey) => layerMotion(key, DETAIL_FLOWS[key]);
