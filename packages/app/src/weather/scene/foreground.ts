import type { SceneTone, WeatherForegroundProfile } from "./types";

const LIGHT: WeatherForegroundProfile = {
  id: "adaptive-light",
  tone: "light",
  minimumContrast: 4.5,
  backgroundEnvelope: [0, 1],
};
const DARK: WeatherForegroundProfile = {
  id: "adaptive-dark",
  tone: "dark",
  minimumContrast: 4.5,
  backgroundEnvelope: [0, 1],
};
const OVERCAST_NIGHT: WeatherForegroundProfile = {
  id: "overcast-night",
  tone: "dark",
  minimumContrast: 4.5,
  backgroundEnvelope: [0, 0.135664466],
};

/**
 * How texts over a scene are coloured. An overcast night is dark all over, but only once the previous scene is gone.
 */
export function selectWeatherForegroundProfile(
  tone: SceneTone,
  sceneId?: string,
  transitioning = false,
): WeatherForegroundProfile {
  if (sceneId === "overcast-night" && !transitioning) return OVERCAST_NIGHT;
  return tone === "light" ? LIGHT : DARK;
}

/** The style of the home stage that colours links and buttons over the weather. */
export function homeSceneInteractiveStyle(profile: WeatherForegroundProfile): {
  readonly "--home-scene-interactive": string;
} {
  return { "--home-scene-interactive": profile.tone === "dark" ? "#f8fbff" : "#132239" };
}
