import type { WeatherScene } from "../scene/types";
import { type AssetLoad, type NeededAsset, startAssetLoad } from "./assetLoad";
import type { LoadWeatherAsset } from "./assets";
import { drawableLayers } from "./frame";
import type { FrameAccount } from "./frameAccount";
import type { TextureStore } from "./textures";

export interface SceneAssetsOptions {
  readonly textures: TextureStore;
  readonly account: FrameAccount;
  readonly loadAsset: LoadWeatherAsset;
  readonly isContextLost: () => boolean;
  readonly onLoading: () => void;
  /** All that was missing is here: the scene can be prepared. */
  readonly onReady: () => void;
  readonly onFailed: (error: unknown) => void;
}

const now = () => performance.now();

/** The pictures and motion fields that a scene takes. */
export function neededAssets(scene: WeatherScene, isMoving: boolean, canAnimate: boolean): readonly NeededAsset[] {
  const pictures = new Set(drawableLayers(scene, isMoving).map((layer) => layer.url));
  const flows = new Set(canAnimate ? scene.layers.flatMap(({ motion }) => (motion ? [motion.flowUrl] : [])) : []);
  return [
    ...[...pictures].map((url) => ({ url, kind: "color" }) as const),
    ...[...flows].map((url) => ({ url, kind: "data" }) as const),
  ];
}

/** Loads what the next scene takes and brings it to the GPU, one scene at a time. */
export function createSceneAssets(options: SceneAssetsOptions) {
  const { textures, account, loadAsset, isContextLost, onLoading, onReady, onFailed } = options;
  /** Motion fields that couldn't be used. */
  const failed = new Set<string>();
  let load: AssetLoad | undefined;

  const cancel = () => {
    load?.cancel();
    load = undefined;
  };

  const upload = ({ bitmaps, kinds }: AssetLoad, scene: WeatherScene, needed: readonly NeededAsset[]) => {
    const startedAt = now();
    for (const [url, bitmap] of bitmaps) {
      const kind = kinds.get(url) ?? "color";
      try {
        if (needed.some((asset) => asset.url === url)) textures.upload(url, bitmap, kind, scene.layers);
      } catch (error) {
        // Without its motion field a scene stands still; without a picture there is nothing to show.
        if (kind === "color" || isContextLost()) throw error;
        textures.remove(url);
        failed.add(url);
      }
    }
    cancel();
    account.addTiming("upload", now() - startedAt);
  };

  return {
    cancel,
    isIdle: () => load === undefined,
    /** With a motion field missing, the scene stands still. */
    canMove: () => failed.size === 0,
    /** Another scene may move although the last one couldn't. */
    forgetFailuresOutside({ layers }: WeatherScene) {
      for (const url of failed) if (!layers.some((layer) => layer.motion?.flowUrl === url)) failed.delete(url);
    },
    /** Takes over what was loaded for the scene. False while it still loads. */
    collect(scene: WeatherScene, needed: readonly NeededAsset[]): boolean {
      if (load && !load.isReady()) {
        if (load.key === JSON.stringify(needed)) return false;
        cancel();
      }
      if (load) upload(load, scene, needed);
      return true;
    },
    /** Starts to load what isn't there yet. False when nothing is missing. */
    loadMissing(needed: readonly NeededAsset[]): boolean {
      const missing = needed.filter(({ url }) => !textures.has(url) && !failed.has(url));
      if (missing.length === 0) return false;
      const startedAt = now();
      cancel();
      onLoading();
      load = startAssetLoad(JSON.stringify(needed), missing, loadAsset, {
        onReady() {
          account.addTiming("load", now() - startedAt);
          onReady();
        },
        onDataFailed: (url) => failed.add(url),
        onFailed,
      });
      return true;
    },
    release() {
      cancel();
      textures.keepOnly(new Set());
      failed.clear();
    },
    stats() {
      const decoded = [...(load?.bitmaps.values() ?? [])];
      return {
        loading: load?.remaining() ?? 0,
        decodedBytes: decoded.reduce((sum, { width, height }) => sum + width * height * 4, 0),
      };
    },
  };
}
