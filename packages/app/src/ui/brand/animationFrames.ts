export type FrameCallback = (frameTime: number) => void;

const callbacks = new Set<FrameCallback>();
let pending: number | undefined;

/** Half of a fast display's frames: the marks turn for as long as the agent works, often all day. */
const REST_MS = 25;
let shownAt = Number.NEGATIVE_INFINITY;

function runFrame(frameTime: number): void {
  pending = undefined;
  if (frameTime - shownAt < REST_MS) {
    requestFrame();
    return;
  }
  shownAt = frameTime;
  for (const callback of [...callbacks]) {
    if (!callbacks.has(callback)) continue;
    try {
      callback(frameTime);
    } catch (error) {
      callbacks.delete(callback);
      console.error("Orvane logo animation subscriber failed", error);
    }
  }
  requestFrame();
}

function requestFrame(): void {
  if (callbacks.size > 0 && pending === undefined) pending = requestAnimationFrame(runFrame);
}

/** One frame loop for all marks of a page; it stands still while nobody listens. */
export function subscribeAnimationFrames(callback: FrameCallback): () => void {
  callbacks.add(callback);
  requestFrame();
  return () => {
    callbacks.delete(callback);
    if (callbacks.size > 0 || pending === undefined) return;
    cancelAnimationFrame(pending);
    pending = undefined;
  };
}

const pictures = new Map<string, Promise<void>>();

/** Loads a picture of the mark once for the life of the page. */
export function loadBrandPicture(address: string): Promise<void> {
  let loaded = pictures.get(address);
  if (!loaded) {
    loaded = new Promise<void>((resolve, reject) => {
      const picture = new Image();
      picture.onload = () => resolve();
      picture.onerror = () => reject(new Error("Could not load a brand motion asset"));
      picture.src = address;
    });
    pictures.set(address, loaded);
  }
  return loaded;
}
