import { readWeatherData } from "../scene/packedData";
import {
  blendTexels,
  clamp,
  createFlowSampler,
  fitLayer,
  hexToUnitRgb,
  solarTransmission,
  sourcePoint,
  texelsAt,
} from "../scene/sampling";
import type { Pair, WeatherScene, WeatherSceneLayer } from "../scene/types";
import { isColour, type Rgb } from "./foregroundChoice";
import type { ScenePoint } from "./foregroundTargets";
import thumbnails from "./thumbnails.bin?url&inline";

interface Thumbnail {
  readonly sourceWidth: number;
  readonly sourceHeight: number;
  readonly width: number;
  readonly height: number;
  /** Premultiplied texels as base64. */
  readonly rgba: string;
}

export interface SampledFrame {
  readonly timeMs: number;
  readonly moving: boolean;
}

export type SampleScene = (points: readonly ScenePoint[], frame: SampledFrame) => readonly Rgb[];

export interface WeatherForegroundSampler {
  /** Every layer is known. An incomplete sampler answers nothing. */
  readonly complete: boolean;
  readonly decodedBytes: number;
  readonly sample: SampleScene;
}

/** A scene that fades out, at the moment when it was left. */
export interface WeatherSamplerTransition {
  readonly sampler: WeatherForegroundSampler;
  readonly frame: SampledFrame;
}

const GRID_WIDTH = 64;
const GRID_HEIGHT = 36;

// A few texels of each picture. Our own data of the same build, so nothing looks at its shape again.
const { assets } = readWeatherData(thumbnails) as {
  readonly assets: Readonly<Record<string, Thumbnail>>;
};

const decodedTexels = new Map<string, Uint8Array>();

function texelsOf(url: string, thumbnail: Thumbnail): Uint8Array {
  let texels = decodedTexels.get(url);
  if (!texels) {
    texels = Uint8Array.from(atob(thumbnail.rgba), (character) => character.charCodeAt(0));
    decodedTexels.set(url, texels);
  }
  return texels;
}

const isReplaced = (scene: WeatherScene, { id }: WeatherSceneLayer) =>
  (id === "rain" && Boolean(scene.motion?.precipitation)) || (id === "snow" && Boolean(scene.motion?.snowfall));

/** Knows the colours of a scene at any point and moment, from small copies of its pictures: the page can't read the canvas. */
export function createWeatherForegroundSampler(
  scene: WeatherScene,
  viewport: { readonly width: number; readonly height: number },
): WeatherForegroundSampler {
  const { width, height } = viewport;
  const top = hexToUnitRgb(scene.skyTop);
  const bottom = hexToUnitRgb(scene.skyBottom);
  const glowColour = hexToUnitRgb(scene.glow?.color ?? scene.skyTop);

  const layers = scene.layers.flatMap((layer) => {
    const thumbnail = assets[layer.url];
    if (!thumbnail) return [];
    const texels = texelsOf(layer.url, thumbnail);
    const fit = fitLayer(layer, thumbnail.sourceWidth, thumbnail.sourceHeight, width, height);
    const isPeriodic = layer.motion?.periodicX ?? false;
    const read = ([u, v]: Pair) => {
      const at = texelsAt(thumbnail.width, thumbnail.height, isPeriodic ? u : clamp(u, 0, 1), v, isPeriodic);
      return [0, 1, 2, 3].map((channel) => blendTexels(texels, at, 4, channel));
    };
    return [{ layer, texels, fit, read }];
  });
  const complete = layers.length === scene.layers.length;

  const skyAt = ({ x, y }: ScenePoint) => {
    const share = clamp(y, 0, 1);
    const sky = top.map((channel, index) => channel * (1 - share) + (bottom[index] ?? 0) * share);
    if (!scene.glow) return sky;
    const { center, radius, strength } = scene.glow;
    const distance = Math.hypot(((x - center[0]) * width) / height, y - center[1]) / Math.max(0.0001, radius);
    const weight = Math.max(0, 1 - distance) * strength;
    return sky.map((channel, index) => 1 - (1 - channel) * (1 - (glowColour[index] ?? 0) * weight));
  };

  return {
    complete,
    decodedBytes: layers.reduce((sum, { texels }) => sum + texels.length, 0),
    sample(points, frame) {
      if (!complete) return [];
      const timeMs = frame.moving ? frame.timeMs : 0;
      const light = scene.solar
        ? solarTransmission(scene.layers, scene.solar.center, scene.solar.radius, width, height, timeMs)
        : 1;
      const drawn = layers
        .filter(({ layer }) => !(frame.moving && isReplaced(scene, layer)))
        .map((entry) => ({
          ...entry,
          flow: frame.moving && entry.layer.motion ? createFlowSampler(entry.layer.motion, timeMs) : undefined,
          opacity:
            entry.layer.opticalBaseOpacity === undefined
              ? entry.layer.opacity
              : entry.layer.opticalBaseOpacity * light ** 2,
        }));
      return points.map((point) => {
        let colour = skyAt(point);
        for (const { layer, fit, read, flow, opacity } of drawn) {
          const source = sourcePoint(layer, fit, point.x, point.y);
          if (!source) continue;
          let texel = read(source);
          if (flow) {
            const { first, second, weight } = flow(...source);
            const other = read(second);
            texel = read(first).map((channel, index) => channel * weight + (other[index] ?? 0) * (1 - weight));
          }
          const [, , , alpha = 0] = texel;
          colour = colour.map((channel, index) => {
            const added = (texel[index] ?? 0) * opacity;
            return clamp(added + channel * (1 - (layer.blend === "screen" ? added : alpha * opacity)), 0, 1);
          });
        }
        return colour;
      });
    },
  };
}

const isAnswer = (colours: readonly Rgb[], count: number) => colours.length === count && colours.every(isColour);

/** The colours during a cross-fade. Nothing when either scene is unknown. */
export function sampleWeatherForegroundTransition(
  sampler: WeatherForegroundSampler,
  points: readonly ScenePoint[],
  frame: SampledFrame,
  previous: WeatherSamplerTransition | undefined,
  progress: number,
): readonly Rgb[] {
  if (!sampler.complete || !Number.isFinite(progress)) return [];
  const current = sampler.sample(points, frame);
  if (!isAnswer(current, points.length)) return [];
  if (!previous) return progress >= 1 ? current : [];
  const last = previous.sampler.complete ? previous.sampler.sample(points, previous.frame) : [];
  if (!isAnswer(last, points.length)) return [];
  const share = clamp(progress, 0, 1);
  return current.map((colour, at) =>
    colour.map((channel, index) => channel * share + (last[at]?.[index] ?? 0) * (1 - share)),
  );
}

/** Freezes what a function answers now into a small grid. */
export function snapshotWeatherForegroundSampler(sample: SampleScene, frame: SampledFrame): WeatherForegroundSampler {
  const grid = Array.from({ length: GRID_WIDTH * GRID_HEIGHT }, (_, index) => ({
    x: (index % GRID_WIDTH) / (GRID_WIDTH - 1),
    y: Math.floor(index / GRID_WIDTH) / (GRID_HEIGHT - 1),
  }));
  const colours = sample(grid, frame);
  if (!isAnswer(colours, grid.length)) return { complete: false, decodedBytes: 0, sample: () => [] };
  const values = Float32Array.from(colours.flat());
  return {
    complete: true,
    decodedBytes: values.byteLength,
    sample: (points) =>
      points.map(({ x, y }) => {
        const gridX = clamp(x, 0, 1) * (GRID_WIDTH - 1);
        const gridY = clamp(y, 0, 1) * (GRID_HEIGHT - 1);
        const column = Math.floor(gridX);
        const row = Math.floor(gridY);
        const at = (right: number, down: number, channel: number) => {
          const index = Math.min(GRID_HEIGHT - 1, row + down) * GRID_WIDTH + Math.min(GRID_WIDTH - 1, column + right);
          return values[index * 3 + channel] ?? 0;
        };
        return [0, 1, 2].map((channel) => {
          const upper = at(0, 0, channel) * (1 - gridX + column) + at(1, 0, channel) * (gridX - column);
          const lower = at(0, 1, channel) * (1 - gridX + column) + at(1, 1, channel) * (gridX - column);
          return upper * (1 - gridY + row) + lower * (gridY - row);
        });
      }),
  };
}
