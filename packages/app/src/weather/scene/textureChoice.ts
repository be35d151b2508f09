import type { TextureLadder } from "./textures";
import type { Box, WeatherSceneOptions } from "./types";

/** The part of a panorama that the backdrop shows. */
export const WEATHER_SOURCE_CROP: Box = [0.27, 0.025, 0.46, 0.95];
const PANORAMA_ASPECT = 16 / 3;

export interface TextureNeed {
  readonly layerHeight: number;
  /** The width that the ladder's first file counts with. */
  readonly baseWidth: number;
  /** Shown through the source crop. */
  readonly isPanorama: boolean;
  /** Width by height of a picture that is shown whole. */
  readonly aspect?: number;
  /** How many sizes smaller a lower quality takes. */
  readonly balancedStep: number;
  readonly compactStep: number;
}

/** The smallest file that fills the layer sharply, one or two smaller at a lower quality. */
export function chooseTexture(ladder: TextureLadder, need: TextureNeed, options?: WeatherSceneOptions): string {
  const [, , cropWidth, cropHeight] = WEATHER_SOURCE_CROP;
  const widthOf = (index: number) => need.baseWidth / 2 ** index;
  const aspect = need.isPanorama ? (PANORAMA_ASPECT * cropWidth) / cropHeight : (need.aspect ?? 1);
  const required = options
    ? (Math.max(options.width, options.height * need.layerHeight * aspect) * Math.min(2, options.dpr)) /
      (need.isPanorama ? cropWidth : 1)
    : Number.POSITIVE_INFINITY;
  const largestSize = options?.maxTextureSize ?? Number.POSITIVE_INFINITY;
  const last = ladder.length - 1;
  const first = Math.min(
    last,
    ladder.findIndex((_, index) => widthOf(index) <= largestSize || index === last),
  );
  let choice = first;
  while (choice < last && widthOf(choice + 1) >= required) choice += 1;
  const step =
    options?.quality === "compact" ? need.compactStep : options?.quality === "balanced" ? need.balancedStep : 0;
  return ladder[Math.min(last, choice + step)] ?? "";
}
