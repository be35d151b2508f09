import type { AssetKind, LoadWeatherAsset } from "./assets";

export interface NeededAsset {
  readonly url: string;
  readonly kind: AssetKind;
}

export interface AssetLoad {
  /** The whole list that the scene needs, as text: another one makes this load useless. */
  readonly key: string;
  readonly kinds: ReadonlyMap<string, AssetKind>;
  readonly bitmaps: Map<string, ImageBitmap>;
  readonly remaining: () => number;
  readonly isReady: () => boolean;
  readonly cancel: () => void;
}

export interface AssetLoadEvents {
  readonly onReady: () => void;
  /** A motion field is missing: the scene stands still. */
  readonly onDataFailed: (url: string) => void;
  readonly onFailed: (error: unknown) => void;
}

/** Loads all at once. After `cancel` nobody is called, and late pictures are closed. */
export function startAssetLoad(
  key: string,
  assets: readonly NeededAsset[],
  loadAsset: LoadWeatherAsset,
  events: AssetLoadEvents,
): AssetLoad {
  const controller = new AbortController();
  const { signal } = controller;
  const bitmaps = new Map<string, ImageBitmap>();
  let remaining = assets.length;

  const settle = () => {
    remaining -= 1;
    if (remaining === 0) events.onReady();
  };
  for (const { url, kind } of assets) {
    loadAsset(url, signal, kind).then(
      (bitmap) => {
        if (signal.aborted) {
          bitmap.close();
          return;
        }
        bitmaps.set(url, bitmap);
        settle();
      },
      (error: unknown) => {
        if (signal.aborted) return;
        if (kind === "color") {
          events.onFailed(error);
          return;
        }
        events.onDataFailed(url);
        settle();
      },
    );
  }
  return {
    key,
    kinds: new Map(assets.map(({ url, kind }) => [url, kind])),
    bitmaps,
    remaining: () => remaining,
    isReady: () => remaining === 0,
    cancel() {
      controller.abort();
      for (const bitmap of bitmaps.values()) bitmap.close();
      bitmaps.clear();
    },
  };
}
