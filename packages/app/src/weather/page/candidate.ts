import type { WeatherViewSize } from "../renderer/protocol";
import { describeWeatherPresentation, weatherInputKey } from "../scene/scene";
import type { Box, WeatherPresentation, WeatherSceneInput } from "../scene/types";

/** A scene as still pictures: the one on show, or the next one while its pictures load. */
export interface WeatherCandidate {
  readonly input: WeatherSceneInput;
  readonly key: string;
  readonly presentation: WeatherPresentation;
  readonly viewport: WeatherViewSize;
}

export function createCandidate(input: WeatherSceneInput, viewport: WeatherViewSize): WeatherCandidate {
  return {
    input,
    key: weatherInputKey(input),
    presentation: describeWeatherPresentation(input, viewport),
    viewport,
  };
}

export const candidateIdentity = ({ key, viewport }: WeatherCandidate): string =>
  [key, viewport.width, viewport.height, viewport.dpr].join(":");

/** Size and place of a whole picture, so that its cropped part covers a box, centred and aligned to the top. */
export function cropImageBox(boxWidth: number, boxHeight: number, crop: Box, aspect = 8 / 3) {
  const [x, y, cropWidth, cropHeight] = crop;
  const width = Math.max(boxWidth / cropWidth, (boxHeight / cropHeight) * aspect);
  const height = width / aspect;
  return { width, height, left: (boxWidth - width * cropWidth) / 2 - width * x, top: -height * y };
}
