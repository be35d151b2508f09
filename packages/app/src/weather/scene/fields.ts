import alphaMaps from "./alphaMaps.bin?url&inline";
import motionFields from "./motionFields.bin?url&inline";
import { readWeatherData } from "./packedData";
import type { AlphaKey, MotionField } from "./types";

/** How much a picture of clouds covers, one byte a texel. */
export interface AlphaMap {
  readonly width: number;
  readonly height: number;
  readonly sourceWidth: number;
  readonly sourceHeight: number;
  readonly values: readonly number[];
}

// Both are our own data of the same build, so nothing looks at their shape again.
/** How the clouds of each layer stir. */
export const WEATHER_MOTION_FIELDS = readWeatherData(motionFields) as Readonly<Record<AlphaKey, MotionField>>;
/** Where the day's clouds hide the sun. */
export const WEATHER_ALPHA_MAPS = readWeatherData(alphaMaps) as Readonly<Partial<Record<AlphaKey, AlphaMap>>>;
