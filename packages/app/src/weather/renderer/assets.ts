import type { AssetReply, AssetRequest } from "./protocol";

/** Colours are premultiplied; data is taken as it stands. */
export type AssetKind = "color" | "data";
export type LoadWeatherAsset = (url: string, signal: AbortSignal, kind: AssetKind) => Promise<ImageBitmap>;

const aborted = () => new DOMException("Aborted", "AbortError");

/** Asks the page for a file. The page's policy lets no worker read the page's files. */
function createAssetClient(port: MessagePort) {
  const waiting = new Map<string, PromiseWithResolvers<Blob>>();
  port.addEventListener("message", ({ data }: MessageEvent<AssetReply>) => {
    const request = waiting.get(data.url);
    waiting.delete(data.url);
    if ("blob" in data) request?.resolve(data.blob);
    else request?.reject(new Error(`Weather asset unavailable (${data.error})`));
  });
  port.start();
  return (url: string): Promise<Blob> => {
    const running = waiting.get(url);
    if (running) return running.promise;
    const request = Promise.withResolvers<Blob>();
    waiting.set(url, request);
    port.postMessage({ url } satisfies AssetRequest);
    return request.promise;
  };
}

/** Loads and decodes pictures off the page's thread. */
export function createAssetLoader(port: MessagePort): LoadWeatherAsset {
  const request = createAssetClient(port);
  return async (url, signal, kind) => {
    const blob = await request(url);
    if (signal.aborted) throw aborted();
    const bitmap = await createImageBitmap(blob, {
      premultiplyAlpha: kind === "color" ? "premultiply" : "none",
      colorSpaceConversion: "none",
      imageOrientation: "from-image",
    });
    if (!signal.aborted) return bitmap;
    bitmap.close();
    throw aborted();
  };
}
