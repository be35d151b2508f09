import { WEATHER_ALPHA_MAPS } from "./fields";
import type { Box, MotionField, Pair, WeatherLayerMotion, WeatherSceneLayer } from "./types";

/** From a point of a layer's box to the point of its image, both as fractions. */
export interface CropTransform {
  readonly scaleX: number;
  readonly scaleY: number;
  readonly offsetX: number;
  readonly offsetY: number;
}

/** A flowing image is the first point's value times `weight`, and the second's times the rest. */
interface FlowSample {
  readonly first: Pair;
  readonly second: Pair;
  readonly weight: number;
}

export type FlowSampler = (u: number, v: number) => FlowSample;

const WHOLE: Box = [0, 0, 1, 1];

export const clamp = (value: number, from: number, to: number): number => Math.min(to, Math.max(from, value));

export const wrapUnit = (value: number): number => value - Math.floor(value);

export function hexToUnitRgb(colour: string): [number, number, number] {
  const channel = (at: number) => Number.parseInt(colour.slice(at, at + 2), 16) / 255;
  return [channel(1), channel(3), channel(5)];
}

/** Covers the box with the image, centred and aligned to the top. */
export function coverCropTransform(
  imageWidth: number,
  imageHeight: number,
  boxWidth: number,
  boxHeight: number,
): CropTransform {
  const scale = Math.max(boxWidth / imageWidth, boxHeight / imageHeight);
  const scaleX = boxWidth / (imageWidth * scale);
  return { scaleX, scaleY: boxHeight / (imageHeight * scale), offsetX: (1 - scaleX) / 2, offsetY: 0 };
}

function composeSourceCrop(transform: CropTransform, crop?: Box): CropTransform {
  if (!crop) return transform;
  const [x, y, width, height] = crop;
  return {
    scaleX: transform.scaleX * width,
    scaleY: transform.scaleY * height,
    offsetX: x + transform.offsetX * width,
    offsetY: y + transform.offsetY * height,
  };
}

/** How an image of this size lies in a layer's box. */
export function fitLayer(
  layer: WeatherSceneLayer,
  imageWidth: number,
  imageHeight: number,
  viewWidth: number,
  viewHeight: number,
): CropTransform {
  const [, , boxWidth, boxHeight] = boxOfLayer(layer);
  const [, , cropWidth, cropHeight] = layer.sourceCrop ?? WHOLE;
  return composeSourceCrop(
    coverCropTransform(imageWidth * cropWidth, imageHeight * cropHeight, viewWidth * boxWidth, viewHeight * boxHeight),
    layer.sourceCrop,
  );
}

export const boxOfLayer = (layer: WeatherSceneLayer): Box => layer.rect ?? [0, 0, 1, layer.height];

/** The image point that a layer shows at a point of the view, unless that lies outside its box. */
export function sourcePoint(layer: WeatherSceneLayer, fit: CropTransform, x: number, y: number): Pair | undefined {
  const [left, top, width, height] = boxOfLayer(layer);
  const localX = (x - left) / width;
  const localY = (y - top) / height;
  if (!(localX >= 0 && localX <= 1 && localY >= 0 && localY <= 1)) return;
  return [localX * fit.scaleX + fit.offsetX, localY * fit.scaleY + fit.offsetY];
}

/** Two phases half a cycle apart, each invisible while it starts anew: the image never jumps. */
export function flowPhase(timeMs: number, periodSeconds: number) {
  const phase = wrapUnit(Math.max(0, timeMs) / (periodSeconds * 1000));
  return {
    first: (phase - 0.5) * 2,
    second: (wrapUnit(phase + 0.5) - 0.5) * 2,
    weight: Math.sin(Math.PI * phase) ** 2,
  };
}

export interface TexelPosition {
  /** Index of each corner texel: upper left, upper right, lower left, lower right. */
  readonly corners: readonly [number, number, number, number];
  readonly shareX: number;
  readonly shareY: number;
}

/** Which texels lie around an image point, and how near each is. */
export function texelsAt(width: number, height: number, u: number, v: number, periodicX: boolean): TexelPosition {
  const x = periodicX ? wrapUnit(u) * width - 0.5 : clamp(u * width - 0.5, 0, width - 1);
  const y = clamp(v * height - 0.5, 0, height - 1);
  const column = Math.floor(x);
  const row = Math.floor(y);
  const left = periodicX ? (column + width) % width : column;
  const right = periodicX ? (column + 1) % width : Math.min(width - 1, column + 1);
  const upper = row * width;
  const lower = Math.min(height - 1, row + 1) * width;
  return {
    corners: [upper + left, upper + right, lower + left, lower + right],
    shareX: x - column,
    shareY: y - row,
  };
}

/** The value between four texels, each `stride` numbers long, as a fraction of a byte. */
export function blendTexels(
  values: ArrayLike<number>,
  { corners, shareX, shareY }: TexelPosition,
  stride: number,
  channel: number,
): number {
  const at = (corner: number) => values[corner * stride + channel] ?? 0;
  const upper = at(corners[0]) * (1 - shareX) + at(corners[1]) * shareX;
  const lower = at(corners[2]) * (1 - shareX) + at(corners[3]) * shareX;
  return (upper * (1 - shareY) + lower * shareY) / 255;
}

function sampleFlowField(field: MotionField, u: number, v: number, periodicX: boolean): Pair {
  const texels = texelsAt(field.width, field.height, u, v, periodicX);
  const strength = blendTexels(field.values, texels, 4, 2);
  const direction = (channel: number) => (blendTexels(field.values, texels, 4, channel) * 2 - 1) * strength;
  return [direction(0), direction(1)];
}

export function createFlowSampler(motion: WeatherLayerMotion, timeMs: number): FlowSampler {
  const time = Math.max(0, timeMs);
  const advection = (time / 1000) * motion.advection;
  const phase = flowPhase(time, motion.periodSeconds);
  const sway = Math.sin((time / (motion.driftSeconds * 1000)) * 2 * Math.PI);
  const wrap = motion.periodicX ? wrapUnit : (value: number) => value;
  return (u, v) => {
    const start = wrap(u + advection);
    const flow = sampleFlowField(motion.field, start, v, motion.periodicX);
    const at = (share: number): Pair => [
      wrap(start + flow[0] * motion.displacement[0] * share + motion.drift[0] * sway),
      v + flow[1] * motion.displacement[1] * share + motion.drift[1] * sway,
    ];
    return { first: at(phase.first), second: at(phase.second), weight: phase.weight };
  };
}

function createCoverage(layer: WeatherSceneLayer, viewWidth: number, viewHeight: number, timeMs: number) {
  const { alphaKey, motion, opacity } = layer;
  if (!alphaKey) return () => 0;
  const map = WEATHER_ALPHA_MAPS[alphaKey];
  if (!map) return () => 1;
  const fit = fitLayer(layer, map.sourceWidth, map.sourceHeight, viewWidth, viewHeight);
  const isPeriodic = motion?.periodicX ?? false;
  const alpha = ([u, v]: Pair) => blendTexels(map.values, texelsAt(map.width, map.height, u, v, isPeriodic), 1, 0);
  const flow = motion && timeMs !== 0 ? createFlowSampler(motion, timeMs) : undefined;
  return (x: number, y: number) => {
    const source = sourcePoint(layer, fit, x, y);
    if (!source) return 0;
    if (!flow) return alpha(source) * opacity;
    const { first, second, weight } = flow(...source);
    return (alpha(first) * weight + alpha(second) * (1 - weight)) * opacity;
  };
}

/** The share of the sun that the clouds let through, probed at its centre and at eight points around. */
export function solarTransmission(
  layers: readonly WeatherSceneLayer[],
  center: Pair,
  radius: number,
  viewWidth: number,
  viewHeight: number,
  timeMs = 0,
): number {
  const covers = layers
    .filter((layer) => layer.alphaKey)
    .map((layer) => createCoverage(layer, viewWidth, viewHeight, timeMs));
  const distance = radius * 0.72;
  let sum = 0;
  for (let probe = 0; probe < 9; probe += 1) {
    const angle = ((probe - 1) * Math.PI) / 4;
    const x = probe === 0 ? center[0] : center[0] + (Math.cos(angle) * distance) / viewWidth;
    const y = probe === 0 ? center[1] : center[1] + (Math.sin(angle) * distance) / viewHeight;
    sum += covers.reduce((light, cover) => light * (1 - cover(x, y)), 1);
  }
  return clamp(sum / 9, 0, 1);
}
