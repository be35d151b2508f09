import { LimitedMap } from "@ostrel/protocol/collections";
import { translate } from "../../i18n/translate";
import { isInlineImageMime, MAX_IMAGE_PREVIEW_BASE64_CHARS, plainMimeType } from "../../util/fileKinds";
import { decodeRelativeLink, joinWorkspacePath, resolveRelativeLink, workspaceRelativePath } from "../../util/paths";

/** Images in rendered text. Those of a workspace file come through a loader, since the page can't fetch them. */

interface WorkspaceImage {
  readonly mime: string;
  readonly base64: string;
}

export type WorkspaceImageLoader = (absolutePath: string) => Promise<WorkspaceImage>;

const SOURCE = "data-ostrel-markdown-image-source";
const STATE = "data-ostrel-markdown-image-state";
const ERROR = "data-ostrel-markdown-image-error";
const PLACEHOLDER = "data:image/gif;base64,R0lGODlhAQABAAD/ACwAAAAAAQABAAACADs=";
const IMAGE_FILE = /\.(?:avif|gif|jpe?g|png|webp)$/i;

/** A path below the workspace; nothing for what climbs out of it or isn't a picture. */
export function resolveRelativeImagePath(baseDirectory: string, source: string): string | undefined {
  const path = resolveRelativeLink(baseDirectory, source);
  return path !== undefined && IMAGE_FILE.test(path) ? path : undefined;
}

export interface MarkdownImageContext {
  readonly workspaceDirectory: string;
  readonly markdownPath: string;
}

export function resolveMarkdownImagePath(
  input: MarkdownImageContext & { readonly source: string },
): { readonly absolutePath: string; readonly relativePath: string } | null {
  const { workspaceDirectory, markdownPath, source } = input;
  if (workspaceDirectory.trim() === "" || markdownPath.trim() === "") return null;
  const document = workspaceRelativePath(workspaceDirectory, markdownPath);
  if (document === undefined) return null;
  const relativePath = resolveRelativeImagePath(document.slice(0, Math.max(0, document.lastIndexOf("/"))), source);
  if (relativePath === undefined) return null;
  const absolutePath = joinWorkspacePath(workspaceDirectory, relativePath);
  return workspaceRelativePath(workspaceDirectory, absolutePath) === undefined ? null : { absolutePath, relativePath };
}

/** Marks images for the viewer. With `parkWorkspaceSources` those beside the document wait for their loader. */
export function markProseImages(root: Element, parkWorkspaceSources = false): void {
  for (const image of root.querySelectorAll("img")) {
    // A click on a picture in a link follows the link.
    if (!image.closest("a, button")) {
      image.classList.add("prose-image");
      image.dataset["proseImage"] = "true";
      image.loading = "lazy";
      if (!image.alt) image.alt = translate("message.imagePreviewFallback");
    }
    const source = image.getAttribute("src")?.trim() ?? "";
    if (!parkWorkspaceSources || image.hasAttribute(SOURCE) || decodeRelativeLink(source) === undefined) continue;
    image.setAttribute(SOURCE, source);
    image.setAttribute(STATE, "loading");
    image.src = PLACEHOLDER;
  }
}

/** Whether a click on the image opens the viewer. */
export function isViewableImage(image: Element): boolean {
  const state = image.getAttribute(STATE);
  return (
    Boolean(image.getAttribute("src")) && (!image.hasAttribute(SOURCE) || state === "loaded") && state !== "failed"
  );
}

const MARKDOWN_IMAGE_CACHE_ENTRIES = 24;

/** Data URLs of all previews of the page. */
const markdownImageCache = new LimitedMap<string, string>(MARKDOWN_IMAGE_CACHE_ENTRIES);

export interface ImageLoadingContext extends MarkdownImageContext {
  readonly cacheKey?: string | undefined;
  readonly loadImage: WorkspaceImageLoader;
}

/** Loads the parked images below the root. The returned function keeps late results away from them. */
export function loadWorkspaceImages(root: Element, context: ImageLoadingContext): () => void {
  let isCancelled = false;
  const requests = new Map<string, Promise<WorkspaceImage>>();
  const request = (path: string) => {
    const running = requests.get(path);
    if (running) return running;
    // A loader that throws fails like one that rejects.
    const started = Promise.resolve(path).then(context.loadImage);
    requests.set(path, started);
    return started;
  };

  async function load(image: HTMLImageElement, source: string): Promise<void> {
    const resolved = resolveMarkdownImagePath({ ...context, source });
    if (!resolved) {
      fail(image, "invalid-source");
      return;
    }
    const key = [context.workspaceDirectory, context.cacheKey ?? "", resolved.relativePath].join("\0");
    const cached = markdownImageCache.get(key);
    if (cached !== undefined) {
      show(image, cached);
      return;
    }
    const isWanted = () => !isCancelled && image.isConnected && image.getAttribute(SOURCE)?.trim() === source;
    try {
      const url = imageDataUrl(await request(resolved.absolutePath));
      if (!isWanted()) return;
      // Deleted first, so that it becomes the newest entry of the map.
      markdownImageCache.delete(key);
      markdownImageCache.set(key, url);
      show(image, url);
    } catch {
      if (isWanted()) fail(image, "load-failed");
    }
  }

  for (const image of root.querySelectorAll<HTMLImageElement>(`img[${SOURCE}]`)) {
    const source = image.getAttribute(SOURCE)?.trim();
    if (source) void load(image, source);
  }
  return () => {
    isCancelled = true;
  };
}

function imageDataUrl({ mime, base64 }: WorkspaceImage): string {
  const isPayload = typeof base64 === "string" && base64 !== "" && base64.length <= MAX_IMAGE_PREVIEW_BASE64_CHARS;
  if (!isPayload || !isInlineImageMime(mime)) throw new Error("Not an image that can be shown");
  return `data:${plainMimeType(mime)};base64,${base64}`;
}

function show(image: HTMLImageElement, url: string): void {
  image.src = url;
  image.setAttribute(STATE, "loaded");
  image.removeAttribute(ERROR);
}

function fail(image: HTMLImageElement, reason: "invalid-source" | "load-failed"): void {
  image.setAttribute(STATE, "failed");
  image.setAttribute(ERROR, reason);
  // Without a picture the browser shows what it is of.
  image.removeAttribute("src");
}
