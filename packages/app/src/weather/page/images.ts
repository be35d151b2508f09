/**
 * The pictures as data in scripts of their own: a page that comes from a file may read no other file, but it may load its
 * scripts. Each is loaded when a scene first needs it.
 */
const files = Object.fromEntries(
  Object.entries(import.meta.glob<string>("./images/**/*.{webp,png}", { query: "?inline", import: "default" })).map(
    ([path, load]) => [path.replace(/^\.\/images\/|\.\w+$/g, ""), load],
  ),
);

const MOST_DECODED = 64;

interface OpenImage {
  readonly blob: Blob;
  readonly source: string;
}

// Both end with the page: the pictures are few, and the platform may keep their bytes on disk.
const opening = new Map<string, Promise<OpenImage>>();
const sources = new Map<string, string>();
const decoded = new Map<string, HTMLImageElement>();

async function open(url: string): Promise<OpenImage> {
  const load = files[url];
  if (!load) throw new Error(`No weather image ${url}`);
  const blob = await (await fetch(await load())).blob();
  const source = URL.createObjectURL(blob);
  sources.set(url, source);
  return { blob, source };
}

/** Reads a picture of the texture tables. One that couldn't be read is tried again the next time. */
export function openWeatherImage(url: string): Promise<OpenImage> {
  let image = opening.get(url);
  if (!image) {
    image = open(url);
    opening.set(url, image);
    image.catch(() => opening.delete(url));
  }
  return image;
}

/** The address for an image element, once the picture is open. */
export const weatherImageSource = (url: string): string | undefined => sources.get(url);

const superseded = () => new DOMException("Superseded weather", "AbortError");

const imageUnavailable = () => new Error("Weather fallback image unavailable");

/** Loads and decodes a picture, and holds on to the last ones, so that a scene comes back at once. */
async function preloadWeatherImage(url: string, signal: AbortSignal): Promise<void> {
  if (signal.aborted) throw superseded();
  const known = decoded.get(url);
  const image = known ?? new Image();
  try {
    if (!known) {
      const { source } = await openWeatherImage(url).catch(() => Promise.reject(imageUnavailable()));
      if (signal.aborted) throw superseded();
      image.decoding = "async";
      image.src = source;
    }
    await settleImage(image, signal);
  } catch (error) {
    decoded.delete(url);
    if (!known) image.removeAttribute("src");
    throw error;
  }
  if (decoded.has(url)) return;
  decoded.set(url, image);
  const [oldest] = decoded.keys();
  if (decoded.size > MOST_DECODED && oldest !== undefined) decoded.delete(oldest);
}

export async function preloadWeatherImages(urls: readonly string[], signal: AbortSignal): Promise<void> {
  await Promise.all(urls.map((url) => preloadWeatherImage(url, signal)));
}

export const forgetWeatherImage = (url: string): void => void decoded.delete(url);

/** Waits until an image element has loaded and decoded. */
export async function settleImage(image: HTMLImageElement, signal: AbortSignal): Promise<void> {
  if (signal.aborted) throw superseded();
  if (!image.complete) {
    await new Promise<void>((resolve, reject) => {
      const settled = new AbortController();
      const on = (target: EventTarget, name: string, run: () => void) =>
        target.addEventListener(
          name,
          () => {
            settled.abort();
            run();
          },
          { signal: settled.signal },
        );
      on(image, "load", resolve);
      on(image, "error", () => reject(imageUnavailable()));
      on(signal, "abort", () => reject(superseded()));
    });
  }
  if (image.naturalWidth === 0) throw imageUnavailable();
  await image.decode();
  if (signal.aborted) throw superseded();
}
