import { PACKED_ALPHA_MAPS } from "./data/alphaMaps";
import { PACKED_MOTION_FIELDS } from "./data/motionFields";
import { unpackWeatherData } from "./packedData";
import type { AlphaKey, MotionField } from "./types";

/** How much a picture of clouds covers, one byte a texel. */
export interface AlphaMap {
  readonly width: number;
  readonly height: number;
  readonly sourceWidth: number;
  readonly sourceHeight: number;
  readonly values: readonly number[];
}

const unpack = ({ text, length }: { readonly text: string; readonly length: number }) =>
  unpackWeatherData(text, length);

// Both are our own data of the same build, so nothing looks at their shape again.
export const WEATHER_MOTION_FIELDS = unpack(PACKED_MOTION_FIELDS) as Readonly<Record<AlphaKey, MotionField>>;
export const WEATHER_ALPHA_MAPS = unpack(PACKED_ALPHA_MAPS) as Readonly<Partial<Record<AlphaKey, AlphaMap>>>;
