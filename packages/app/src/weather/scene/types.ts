export type SceneWeatherCode = "clear" | "partly-cloudy" | "cloudy" | "overcast" | "rain" | "thunder" | "snow" | "fog";
export type DayPart = "day" | "dawn" | "dusk" | "night";
/** Scenes whose clouds have pictures of their own and flow. */
export type FlowScene = "overcast-day" | "rain-day" | "snow-day" | "fog-day" | "thunder-night";
export type QualityLevel = "full" | "balanced" | "compact";
export type Pair = readonly [number, number];
/** Left, top, width and height as fractions, of the view or of an image. */
export type Box = readonly [number, number, number, number];

/** What the home view asks for. */
export interface WeatherSceneInput {
  /** A code that the scene tables don't know draws nothing. */
  readonly code: string | null;
  readonly part: DayPart;
  readonly night: boolean;
  /** Varies where drops, flakes and flashes come. */
  readonly seed?: number;
}

export interface WeatherSceneOptions {
  readonly width: number;
  readonly height: number;
  readonly dpr: number;
  readonly quality?: QualityLevel;
  readonly maxTextureSize?: number;
}

/** Where an image pushes its own content, as RGBA texels: direction in red and green, strength in blue. */
export interface MotionField {
  readonly width: number;
  readonly height: number;
  readonly values: readonly number[];
}

export interface WeatherLayerMotion {
  /** The motion field as an image, for the GPU. */
  readonly flowUrl: string;
  readonly field: MotionField;
  readonly sourceAspect: number;
  readonly periodicX: boolean;
  /** Source widths per second. */
  readonly advection: number;
  readonly displacement: Pair;
  readonly periodSeconds: number;
  readonly drift: Pair;
  readonly driftSeconds: number;
}

export type AlphaKey = "far" | "main" | "cirrus";

export interface WeatherSceneLayer {
  readonly id: string;
  /** The image's key in the texture tables. */
  readonly url: string;
  readonly opacity: number;
  readonly height: number;
  readonly rect?: Box;
  readonly blend?: "screen";
  readonly sourceCrop?: Box;
  /** Through this coverage map the layer hides the sun. */
  readonly alphaKey?: AlphaKey;
  readonly motion?: WeatherLayerMotion;
  /** Where the sun's transmission is known: the opacity is this times its square. */
  readonly opticalBaseOpacity?: number;
}

export interface Precipitation {
  readonly reference: string;
  readonly fallSpeed: Pair;
  readonly streakLength: Pair;
  readonly density: number;
  readonly lensCount: number;
  readonly lensSlideSeconds: number;
  readonly driftRatio: number;
  readonly detail?: boolean;
}

export interface Snowfall {
  readonly reference: string;
  readonly fallSpeed: Pair;
  readonly radius: Pair;
  readonly density: number;
  readonly driftRatio: number;
}

export interface StarTwinkle {
  readonly amplitude: number;
  readonly rate: Pair;
  readonly selection: number;
  readonly grid: Pair;
}

export interface LightningSchedule {
  readonly periodSeconds: number;
  readonly jitterSeconds: number;
  readonly durationSeconds: number;
  readonly strength: number;
}

export interface WeatherMotion {
  readonly clouds: boolean;
  readonly precipitation: Precipitation | null;
  readonly stars: StarTwinkle | null;
  readonly snowfall?: Snowfall | null;
  readonly lightning?: LightningSchedule | null;
}

export interface WeatherGlow {
  readonly center: Pair;
  readonly radius: number;
  readonly strength: number;
  readonly color: string;
}

export interface WeatherAtmosphere {
  readonly cloud: number;
  readonly rain: number;
  readonly snow: number;
  readonly fog: number;
  readonly stars: number;
}

export type SceneTone = "light" | "dark";

export interface WeatherScene {
  readonly id: string;
  readonly skyTop: string;
  readonly skyBottom: string;
  /** "light" is a light backdrop, so texts on it are dark. */
  readonly tone: SceneTone;
  readonly layers: readonly WeatherSceneLayer[];
  readonly glow: WeatherGlow | null;
  readonly solar: { readonly transmission: number; readonly center: Pair; readonly radius: number } | null;
  readonly motion: WeatherMotion | null;
  readonly atmosphere: WeatherAtmosphere;
}

export interface WeatherForegroundProfile {
  readonly id: "adaptive-light" | "adaptive-dark" | "overcast-night";
  readonly tone: SceneTone;
  readonly minimumContrast: number;
  readonly backgroundEnvelope: Pair;
}

/** What the backdrop tells the home view about the scene on show. */
export interface WeatherPresentation {
  readonly foreground: WeatherForegroundProfile;
  readonly enabled: boolean;
  readonly tone: SceneTone;
  readonly skyTop: string;
  readonly skyBottom: string;
  readonly fallbackLayers: readonly WeatherSceneLayer[];
  readonly glow: WeatherGlow | null;
}
