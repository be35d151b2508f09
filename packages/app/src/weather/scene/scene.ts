import { selectWeatherForegroundProfile } from "./foreground";
import {
  detailLayerMotion,
  flowSceneLayerMotion,
  LIGHTNING_PRESET,
  overcastNightLayerMotion,
  RAIN_PRECIPITATION,
  SNOWFALL_PRESET,
  STAR_TWINKLE,
  THUNDER_PRECIPITATION,
  WEATHER_ATMOSPHERE,
  WEATHER_FLOW_SCENE_SKY,
} from "./presets";
import { solarTransmission } from "./sampling";
import { chooseTexture, WEATHER_SOURCE_CROP } from "./textureChoice";
import {
  type LayerTexture,
  OVERCAST_NIGHT_TEXTURES,
  RAIN_STILL_TEXTURES,
  SNOW_STILL_TEXTURES,
  type TextureLadder,
  THUNDER_STILL_TEXTURES,
  WEATHER_FLOW_SCENE_TEXTURES,
  WEATHER_LAYER_TEXTURES,
} from "./textures";
import type {
  AlphaKey,
  DayPart,
  FlowScene,
  Pair,
  SceneTone,
  SceneWeatherCode,
  WeatherGlow,
  WeatherMotion,
  WeatherPresentation,
  WeatherScene,
  WeatherSceneInput,
  WeatherSceneLayer,
  WeatherSceneOptions,
} from "./types";

type Options = WeatherSceneOptions | undefined;

const isKnownCode = (code: string | null): code is SceneWeatherCode =>
  code !== null && Object.hasOwn(WEATHER_ATMOSPHERE, code);

const isFlowScene = (id: string): id is FlowScene => Object.hasOwn(WEATHER_FLOW_SCENE_SKY, id);

const isGrey = (code: SceneWeatherCode) =>
  code === "overcast" || WEATHER_ATMOSPHERE[code].rain > 0 || WEATHER_ATMOSPHERE[code].snow > 0;

const toneOf = (code: SceneWeatherCode, part: DayPart): SceneTone =>
  part === "day" && (code === "snow" || code === "fog" || code === "overcast") ? "light" : "dark";

/** Two inputs are the same when this is: scenes, reports and samplers are matched by it. */
export function weatherInputKey({ code, part, night, seed }: WeatherSceneInput): string {
  return JSON.stringify(seed === undefined ? { code, part, night } : { code, part, night, seed });
}

/** What the home view's backdrop shows for a weather and a part of the day; null when there is nothing to show. */
export function buildWeatherScene(input: WeatherSceneInput, options?: WeatherSceneOptions): WeatherScene | null {
  const { code } = input;
  if (!isKnownCode(code)) return null;
  const part = input.part === "day" && input.night ? "night" : input.part;
  const id = `${code}-${part}`;
  return isFlowScene(id) ? buildFlowScene(id, code, part, options) : buildGeneralScene(id, code, part, options);
}

function buildFlowScene(id: FlowScene, code: SceneWeatherCode, part: DayPart, options: Options): WeatherScene {
  const isFog = id === "fog-day";
  const heightOf = (depth: "main" | "far") => {
    if (isFog) return 1;
    if (depth === "far" || id === "overcast-day") return 0.62;
    return id === "thunder-night" ? 0.84 : 0.72;
  };
  const cloud = (depth: "main" | "far"): WeatherSceneLayer => {
    const height = heightOf(depth);
    const isLight = depth === "far" || isFog;
    const need = {
      layerHeight: height,
      baseWidth: isLight ? 3072 : 4096,
      isPanorama: true,
      balancedStep: isLight ? 1 : 0,
      compactStep: isLight ? 2 : 1,
    };
    return {
      id: `${isFog ? "fog" : "cloud"}-${depth}`,
      url: chooseTexture(WEATHER_FLOW_SCENE_TEXTURES[id][depth], need, options),
      opacity: isFog && depth === "far" ? 0.8 : 1,
      height,
      sourceCrop: WEATHER_SOURCE_CROP,
      motion: flowSceneLayerMotion(depth, id),
    };
  };
  const still = (layerID: string, ladder: TextureLadder): WeatherSceneLayer[] => [
    { id: layerID, url: chooseStill(ladder, options), opacity: 1, height: 1 },
  ];
  const stills: Readonly<Partial<Record<FlowScene, WeatherSceneLayer[]>>> = {
    "rain-day": still("rain", RAIN_STILL_TEXTURES),
    "thunder-night": still("rain", THUNDER_STILL_TEXTURES),
    "snow-day": still("snow", SNOW_STILL_TEXTURES),
  };
  const isThunder = id === "thunder-night";
  const rain = isThunder ? THUNDER_PRECIPITATION : id === "rain-day" ? RAIN_PRECIPITATION : null;
  const [skyTop, skyBottom] = WEATHER_FLOW_SCENE_SKY[id];
  return {
    id,
    skyTop,
    skyBottom,
    tone: toneOf(code, part),
    layers: [cloud("far"), cloud("main"), ...(stills[id] ?? [])],
    glow: null,
    solar: null,
    motion: {
      clouds: true,
      precipitation: rain && { ...rain, detail: true },
      stars: null,
      snowfall: id === "snow-day" ? SNOWFALL_PRESET : null,
      lightning: isThunder ? LIGHTNING_PRESET : null,
    },
    atmosphere: {
      cloud: isFog ? 0.25 : id === "overcast-day" ? 0.75 : 0.85,
      rain: isThunder ? 1 : id === "rain-day" ? 0.7 : 0,
      snow: id === "snow-day" ? 0.7 : 0,
      fog: isFog ? 0.85 : 0.12,
      stars: 0,
    },
  };
}

function chooseStill([large = "", small = large]: TextureLadder, options: Options): string {
  if (!options) return large;
  const needed = Math.max(options.width, 1.5 * options.height) * Math.min(2, options.dpr);
  return needed <= 1536 || (options.maxTextureSize ?? 3072) < 3072 ? small : large;
}

function skyOf(code: SceneWeatherCode, part: DayPart): readonly [string, string] {
  const isNight = part === "night";
  if (code === "fog") return isNight ? ["#354451", "#657480"] : ["#929fa9", "#b1bbc2"];
  if (isGrey(code)) {
    if (isNight) return ["#18212e", "#354454"];
    return part === "day" ? ["#596c7e", "#7a8fa2"] : ["#3b485b", "#7d7f8a"];
  }
  if (isNight) return ["#0c1029", "#364961"];
  if (part === "dawn") return ["#344c72", "#b5a8ad"];
  return part === "dusk" ? ["#344662", "#aa99a5"] : ["#2866a1", "#65a3d8"];
}

interface LayerExtras {
  readonly opacity?: number;
  readonly alphaKey?: AlphaKey;
}

/** A layer over the full width, from the pictures of the general scenes. */
function textureLayer(
  id: string,
  texture: LayerTexture,
  height: number,
  options: Options,
  { opacity = 1, alphaKey }: LayerExtras = {},
): WeatherSceneLayer {
  const isPanorama = alphaKey !== undefined;
  const isCloud = id.startsWith("cloud");
  const isLight = id === "cloud-far" || id === "cloud-cirrus";
  const need = {
    layerHeight: height,
    baseWidth: (id === "cloud-far" ? 2048 : 3072) * (isPanorama ? 2 : 1),
    isPanorama,
    aspect: isCloud ? 8 / 3 : 3 / 2,
    balancedStep: isLight ? 1 : 0,
    compactStep: isLight ? 2 : isCloud || id === "stars" ? 1 : 0,
  };
  const url = chooseTexture(WEATHER_LAYER_TEXTURES[texture], need, options);
  if (!alphaKey) return { id, url, opacity, height };
  return { id, url, opacity, height, alphaKey, sourceCrop: WEATHER_SOURCE_CROP, motion: detailLayerMotion(alphaKey) };
}

function overcastNightLayer(depth: "main" | "far", options: Options): WeatherSceneLayer {
  const height = depth === "far" ? 0.55 : 0.57;
  const need = {
    layerHeight: height,
    baseWidth: depth === "far" ? 2048 : 3072,
    isPanorama: true,
    balancedStep: depth === "far" ? 1 : 0,
    compactStep: depth === "far" ? 2 : 1,
  };
  return {
    id: `cloud-${depth}`,
    url: chooseTexture(OVERCAST_NIGHT_TEXTURES[depth], need, options),
    opacity: 1,
    height,
    sourceCrop: WEATHER_SOURCE_CROP,
    motion: overcastNightLayerMotion(depth),
  };
}

function cloudLayers(code: SceneWeatherCode, part: DayPart, options: Options): WeatherSceneLayer[] {
  if (code === "clear" || code === "fog") return [];
  if (code === "partly-cloudy") {
    if (part === "day")
      return [textureLayer("cloud-cirrus", "cirrus-day-detail", 0.62, options, { alphaKey: "cirrus" })];
    return [textureLayer("cloud-far", `cloud-${part}-far`, 0.62, options)];
  }
  if (code === "overcast") {
    if (part !== "dawn" && part !== "dusk")
      return [overcastNightLayer("far", options), overcastNightLayer("main", options)];
    return [
      textureLayer("cloud-far", `overcast-${part}-far`, 0.55, options),
      textureLayer("cloud-main", `overcast-${part}-main`, 0.57, options),
    ];
  }
  if (isGrey(code)) {
    return [
      textureLayer("cloud-far", `rain-${part}-far`, 0.65, options),
      textureLayer("cloud-main", `rain-${part}-main`, 0.7, options),
    ];
  }
  if (part === "day") {
    return [
      textureLayer("cloud-far", "cloud-day-detail-far", 0.55, options, { alphaKey: "far" }),
      textureLayer("cloud-main", "cloud-day-detail-main", 0.57, options, { alphaKey: "main" }),
    ];
  }
  return [
    textureLayer("cloud-far", `cloud-${part}-far`, 0.55, options),
    textureLayer("cloud-main", `cloud-${part}-main`, 0.57, options),
  ];
}

/** Where the sun or the moon stands, and how large it is in CSS pixels. */
function discOf(isNight: boolean, options: Options) {
  const width = Math.max(1, options?.width ?? 1440);
  const height = Math.max(1, options?.height ?? 900);
  const shorter = Math.min(width, height);
  const size = isNight ? Math.min(54, Math.max(34, 0.085 * shorter)) : Math.min(56, Math.max(38, 0.075 * shorter));
  const center: Pair = [width < 600 ? 0.22 : 0.18, 0.15];
  /** A square picture of `scale` disc sizes, moved by `shift` of the way to the middle of the view. */
  const layer = (
    texture: LayerTexture,
    scale: number,
    extras: Partial<WeatherSceneLayer>,
    shift = 0,
  ): WeatherSceneLayer => {
    const x = center[0] + (0.5 - center[0]) * shift;
    const y = center[1] + (0.5 - center[1]) * shift;
    const [boxWidth, boxHeight] = [(size * scale) / width, (size * scale) / height];
    return {
      id: texture,
      url: WEATHER_LAYER_TEXTURES[texture][0] ?? "",
      opacity: 1,
      height: 1,
      rect: [x - boxWidth / 2, y - boxHeight / 2, boxWidth, boxHeight],
      ...extras,
    };
  };
  return { width, height, size, center, layer };
}

function buildGeneralScene(id: string, code: SceneWeatherCode, part: DayPart, options: Options): WeatherScene {
  const atmosphere = WEATHER_ATMOSPHERE[code];
  const isNight = part === "night";
  const isSunlit = part === "day" && (code === "clear" || code === "partly-cloudy" || code === "cloudy");
  const isMoonlit = isNight && code === "clear";
  const stars = isNight && !isGrey(code) && code !== "fog" ? Math.max(0, 1 - 1.25 * atmosphere.cloud) : 0;
  const disc = discOf(isNight, options);

  const layers: WeatherSceneLayer[] = [];
  let glow: WeatherGlow | null = null;
  let solar: WeatherScene["solar"] = null;
  if (stars > 0) layers.push(textureLayer("stars", "stars", 1, options, { opacity: stars }));
  if (isSunlit)
    layers.push(disc.layer("solar-aureole", 7.3, { blend: "screen" }), disc.layer("sun", 1, { blend: "screen" }));
  if (isMoonlit) {
    layers.push(disc.layer("moon", 1, { opacity: 0.88 }));
    glow = { center: disc.center, radius: (1.4 * disc.size) / disc.height, strength: 0.035, color: "#a8bce0" };
  }
  layers.push(...cloudLayers(code, part, options));
  if (isSunlit) {
    const radius = disc.size / 2;
    const transmission = solarTransmission(layers, disc.center, radius, disc.width, disc.height);
    solar = { transmission, center: disc.center, radius };
    const flare = (opticalBaseOpacity: number) =>
      ({ opacity: opticalBaseOpacity * transmission ** 2, opticalBaseOpacity, blend: "screen" }) as const;
    layers.push(disc.layer("solar-arc", 2.6, flare(0.3), 0.2), disc.layer("solar-ghost", 1.6, flare(0.35), 0.12));
  }
  if (atmosphere.rain > 0) {
    const opacity = (code === "thunder" ? 0.9 : 0.72) * (isNight ? 0.7 : 1);
    layers.push(textureLayer("rain", "rain", 1, options, { opacity }));
  }
  if (atmosphere.snow > 0) layers.push(textureLayer("snow", "snow", 1, options, { opacity: isNight ? 0.65 : 0.9 }));

  const [skyTop, skyBottom] = skyOf(code, part);
  return {
    id,
    skyTop,
    skyBottom,
    tone: toneOf(code, part),
    layers,
    glow,
    solar,
    motion: motionOf(code, layers, isMoonlit),
    atmosphere: { ...atmosphere, stars },
  };
}

function motionOf(
  code: SceneWeatherCode,
  layers: readonly WeatherSceneLayer[],
  hasTwinkle: boolean,
): WeatherMotion | null {
  const { rain, snow } = WEATHER_ATMOSPHERE[code];
  const clouds = layers.some((layer) => layer.motion);
  if (!clouds && !hasTwinkle && rain === 0 && snow === 0) return null;
  return {
    clouds,
    precipitation: code === "thunder" ? THUNDER_PRECIPITATION : rain > 0 ? RAIN_PRECIPITATION : null,
    stars: hasTwinkle ? STAR_TWINKLE : null,
    ...(snow > 0 && { snowfall: SNOWFALL_PRESET }),
    ...(code === "thunder" && { lightning: LIGHTNING_PRESET }),
  };
}

export function describeWeatherPresentation(
  input: WeatherSceneInput,
  options?: WeatherSceneOptions,
): WeatherPresentation {
  const scene = buildWeatherScene(input, options);
  if (!scene) {
    return {
      foreground: selectWeatherForegroundProfile("light"),
      enabled: false,
      tone: "light",
      skyTop: "transparent",
      skyBottom: "transparent",
      fallbackLayers: [],
      glow: null,
    };
  }
  const { id, tone, skyTop, skyBottom, layers, glow } = scene;
  const foreground = selectWeatherForegroundProfile(tone, id);
  return { foreground, enabled: true, tone, skyTop, skyBottom, fallbackLayers: layers, glow };
}
