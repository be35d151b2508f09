import { animationScheduler, createFrameCoalescer } from "../../util/frames";

export type FrameCallback = (frameTime: number) => void;

const callbacks = new Set<FrameCallback>();
const frames = createFrameCoalescer(runFrame, animationScheduler);

function runFrame(): void {
  const frameTime = performance.now();
  for (const callback of [...callbacks]) {
    if (!callbacks.has(callback)) continue;
    try {
      callback(frameTime);
    } catch (error) {
      callbacks.delete(callback);
      console.error("Orvane logo animation subscriber failed", error);
    }
  }
  if (callbacks.size > 0) frames.request();
}

/** One frame loop for all marks of a page; it stands still while nobody listens. */
export function subscribeAnimationFrames(callback: FrameCallback): () => void {
  callbacks.add(callback);
  frames.request();
  return () => callbacks.delete(callback);
}

const pictures = new Map<string, Promise<HTMLImageElement>>();

/** Loads a picture of the mark once for the life of the page. */
export function loadBrandPicture(address: string): Promise<HTMLImageElement> {
  let loaded = pictures.get(address);
  if (!loaded) {
    loaded = new Promise<HTMLImageElement>((resolve, reject) => {
      const picture = new Image();
      picture.onload = () => resolve(picture);
      picture.onerror = () => reject(new Error("Could not load a brand motion asset"));
      picture.src = address;
    });
    pictures.set(address, loaded);
  }
  return loaded;
}
