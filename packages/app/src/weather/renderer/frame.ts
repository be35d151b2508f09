import { boxOfLayer, type CropTransform, fitLayer, hexToUnitRgb } from "../scene/sampling";
import type { Box, Pair, WeatherScene, WeatherSceneInput, WeatherSceneLayer } from "../scene/types";
import type { QualityApplied, WeatherViewSize } from "./protocol";
import type { WeatherRenderSize } from "./quality";
import type { TextureRecord, TextureStore } from "./textures";

export interface DrawLayer {
  readonly layer: WeatherSceneLayer;
  readonly texture: TextureRecord;
  readonly rect: Box;
  readonly crop: CropTransform;
  /** Missing for a layer that stands still. */
  readonly flow: TextureRecord | undefined;
  /** Backing pixels, from the lower left. */
  readonly scissor: Box;
}

/** All that it takes to draw a scene again while the next one loads. */
export interface PreparedFrame {
  readonly input: WeatherSceneInput;
  readonly scene: WeatherScene;
  readonly layers: readonly DrawLayer[];
  readonly size: WeatherRenderSize;
  readonly viewport: WeatherViewSize;
  readonly moving: boolean;
  readonly top: readonly number[];
  readonly bottom: readonly number[];
  readonly glowColor: readonly number[];
  readonly glow: readonly number[];
  readonly qualityApplied: QualityApplied;
}

/** Falling particles take the place of the still pictures of rain and snow. */
export function drawableLayers(scene: WeatherScene, moving: boolean): readonly WeatherSceneLayer[] {
  if (!moving) return scene.layers;
  return scene.layers.filter(
    ({ id }) => !(id === "rain" && scene.motion?.precipitation) && !(id === "snow" && scene.motion?.snowfall),
  );
}

/** The pixels that a part of the view covers, and two around, from the lower left. */
function weatherScissorBox([x, y, w, h]: Box, width: number, height: number, margin: Pair = [0, 0]): Box {
  const left = Math.max(0, Math.floor((x - margin[0]) * width) - 2);
  const right = Math.min(width, Math.ceil((x + w + margin[0]) * width) + 2);
  const top = Math.max(0, Math.floor((y - margin[1]) * height) - 2);
  const bottom = Math.min(height, Math.ceil((y + h + margin[1]) * height) + 2);
  return [left, height - bottom, Math.max(0, right - left), Math.max(0, bottom - top)];
}

export function composeDrawLayers(
  scene: WeatherScene,
  moving: boolean,
  viewport: WeatherViewSize,
  size: WeatherRenderSize,
  textures: TextureStore,
): DrawLayer[] {
  return drawableLayers(scene, moving).map((layer) => {
    const texture = textures.get(layer.url);
    if (!texture) throw new Error("Weather layer is not ready for composition");
    const { motion } = layer;
    const flow = motion && textures.get(motion.flowUrl);
    for (const record of flow ? [texture, flow] : [texture]) textures.setPeriodic(record, motion?.periodicX ?? false);
    const rect = boxOfLayer(layer);
    const crop = fitLayer(layer, texture.width, texture.height, viewport.width, viewport.height);
    // The flow can pull the picture this far beyond its box.
    const margin: Pair = motion
      ? [
          ((Math.abs(motion.displacement[0]) + Math.abs(motion.drift[0])) / crop.scaleX) * rect[2],
          ((Math.abs(motion.displacement[1]) + Math.abs(motion.drift[1])) / crop.scaleY) * rect[3],
        ]
      : [0, 0];
    return { layer, texture, rect, crop, flow, scissor: weatherScissorBox(rect, size.width, size.height, margin) };
  });
}

export function skyOfScene({ skyTop, skyBottom, glow }: WeatherScene) {
  return {
    top: hexToUnitRgb(skyTop),
    bottom: hexToUnitRgb(skyBottom),
    glowColor: hexToUnitRgb(glow?.color ?? skyTop),
    glow: glow ? [...glow.center, glow.radius, glow.strength] : [0, 0, 1, 0],
  };
}
