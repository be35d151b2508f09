import type { PptxFiles, PptxViewer } from "@aiden0z/pptx-renderer";
import { commonSign } from "./signs";
import { attribute, parseXml } from "./xml";

/** Opens a deck on its first slide. Whoever made it doesn't learn that somebody reads it. */
export async function openDeck(
  bytes: Uint8Array<ArrayBuffer>,
  container: HTMLElement,
  { signal, onSlideChange }: { readonly signal: AbortSignal; readonly onSlideChange: (index: number) => void },
): Promise<PptxViewer> {
  const [
    { PptxViewer: Viewer, RECOMMENDED_ZIP_LIMITS, parseZipLazyMedia, buildPresentation },
    { embeddedPdfRenderer },
  ] = await Promise.all([import("@aiden0z/pptx-renderer"), import("./embeddedPdf")]);
  signal.throwIfAborted();
  const files = await parseZipLazyMedia(bytes.slice().buffer, RECOMMENDED_ZIP_LIMITS);
  signal.throwIfAborted();
  dropForeignMedia(files);
  for (const contents of [files.slides, files.slideLayouts, files.slideMasters]) {
    for (const [path, text] of contents) contents.set(path, withCommonBullets(text));
  }
  const viewer = new Viewer(container, {
    fitMode: "contain",
    lazySlides: true,
    lazyMedia: true,
    pdfjs: embeddedPdfRenderer(),
    onSlideChange,
  });
  viewer.load(buildPresentation(files, { lazySlides: true }));
  container.style.setProperty("--slide-ratio", String(viewer.slideWidth / viewer.slideHeight));
  await viewer.renderSlide(0);
  return viewer;
}

const BULLET = /(<a:buFont [^<>]{0,300}>\s*<a:buChar [^<>]{0,100}?char=")([^"])"/g;

function withCommonBullets(slide: string): string {
  return slide.replace(BULLET, (whole, before: string, letter: string) => {
    const font = /typeface="([^"]*)"/.exec(before)?.[1] ?? "";
    const sign = commonSign(font, letter.charCodeAt(0));
    return sign === undefined ? whole : `${before}${sign}"`;
  });
}

/** The renderer would fetch linked pictures and films at once. Links that the reader must click stay. */
function dropForeignMedia(files: PptxFiles): void {
  const parts = [
    [files.slideRels, files.slides],
    [files.slideLayoutRels, files.slideLayouts],
    [files.slideMasterRels, files.slideMasters],
  ] as const;
  for (const [relations, contents] of parts) {
    for (const [path, text] of relations) {
      const content = contents.get(path.replace(/_rels\/([^/]+)\.rels$/, "$1")) ?? "";
      relations.set(path, withoutForeignMedia(text, content));
    }
  }
}

function withoutForeignMedia(relations: string, content: string): string {
  const root = parseXml(relations);
  const foreign = [...root.children].filter(
    (relation) => attribute(relation, "TargetMode")?.trim().toLowerCase() === "external",
  );
  if (foreign.length === 0) return relations;
  const clicked = new Set<string>();
  const loaded = new Set<string>();
  for (const element of parseXml(content).getElementsByTagName("*")) {
    const uses = element.localName.startsWith("hlink") ? clicked : loaded;
    for (const { value } of element.attributes) uses.add(value);
  }
  for (const relation of foreign) {
    const id = attribute(relation, "Id") ?? "";
    if (loaded.has(id) || !clicked.has(id)) relation.remove();
  }
  return new XMLSerializer().serializeToString(root);
}
