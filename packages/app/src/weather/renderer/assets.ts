import type { AssetReply, AssetRequest } from "./protocol";

/** Colours are premultiplied; data is taken as it stands. */
export type AssetKind = "color" | "data";
export type LoadWeatherAsset = (url: string, signal: AbortSignal, kind: AssetKind) => Promise<ImageBitmap>;

const aborted = () => new DOMException("Aborted", "AbortError");

/** Asks the page for a file: its policy lets no worker read the page's files. */
function createAssetClient(port: MessagePort) {
  // A renderer loads one scene at a time: when it asks for a file again, it has given up the first request.
  const waiting = new Map<string, (reply: AssetReply) => void>();
  port.addEventListener("message", ({ data }: MessageEvent<AssetReply>) => {
    const settle = waiting.get(data.url);
    waiting.delete(data.url);
    settle?.(data);
  });
  port.start();
  return (url: string) =>
    new Promise<Blob>((resolve, reject) => {
      waiting.set(url, (reply) => {
        if ("blob" in reply) resolve(reply.blob);
        else reject(new Error(`Weather asset unavailable (${reply.error})`));
      });
      port.postMessage({ url } satisfies AssetRequest);
    });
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
      imageOrientation: "none",
    });
    if (!signal.aborted) return bitmap;
    bitmap.close();
    throw aborted();
  };
}
