import type { PptxFiles, PptxViewer } from "@aiden0z/pptx-renderer";
import { commonSign } from "./signs";
import { all, attribute, child, make, parseXml, prefixedAttribute } from "./xml";

interface DeckOptions {
  readonly signal: AbortSignal;
  /** The slide to begin with, from 0. */
  readonly first: number;
  readonly onSlideChange: (index: number) => void;
}

/** Loads nothing from outside the file: its author mustn't learn that somebody reads it. */
export async function openDeck(
  bytes: Uint8Array<ArrayBuffer>,
  container: HTMLElement,
  { signal, first, onSlideChange }: DeckOptions,
): Promise<PptxViewer> {
  const [
    { PptxViewer: Viewer, RECOMMENDED_ZIP_LIMITS, parseZipLazyMedia, buildPresentation },
    { embeddedPdfRenderer },
    { simplifyChart },
  ] = await Promise.all([import("@aiden0z/pptx-renderer"), import("./embeddedPdf"), import("./charts")]);
  signal.throwIfAborted();
  const files = await parseZipLazyMedia(bytes.slice().buffer, RECOMMENDED_ZIP_LIMITS);
  signal.throwIfAborted();
  dropForeignMedia(files);
  plainColours(files);
  for (const contents of [files.slides, files.slideLayouts, files.slideMasters]) {
    for (const [path, text] of contents) contents.set(path, markShrinking(withPlainFormulas(withCommonBullets(text))));
  }
  const viewer = new Viewer(container, {
    fitMode: "contain",
    lazySlides: true,
    lazyMedia: true,
    pdfjs: embeddedPdfRenderer(),
    onSlideChange,
  });
  const presentation = buildPresentation(files, { lazySlides: true });
  for (const { element } of presentation.charts.values()) if (element) simplifyChart(element);
  viewer.load(presentation);
  container.style.setProperty("--slide-ratio", String(viewer.slideWidth / viewer.slideHeight));
  const begin = Math.max(0, Math.min(first, viewer.slideCount - 1));
  await viewer.renderSlide(begin);
  onSlideChange(begin);
  return viewer;
}

/** Colours of more than letters and digits. A document type could hide some. */
const ODD_COLOUR = /(?:srgb|sys)Clr(?!(?:\s+\w+="\w*")*\s*\/?>)|<!DOCTYPE/;

/** The renderer writes colours into styles as they stand in the file: there they could name a picture to fetch. */
function plainColours(files: PptxFiles): void {
  files.presentation = withPlainColours(files.presentation);
  files.tableStyles = withPlainColours(files.tableStyles ?? "");
  for (const parts of Object.values(files)) {
    if (!(parts instanceof Map)) continue;
    for (const [path, part] of parts) if (typeof part === "string") parts.set(path, withPlainColours(part));
  }
}

function withPlainColours(part: string): string {
  if (!ODD_COLOUR.test(part)) return part;
  const root = parseXml(part);
  for (const colour of [...all(root, "srgbClr"), ...all(root, "sysClr")]) {
    for (const each of colour.attributes) {
      if (/^(?:val|lastClr)$/.test(each.localName)) each.value = each.value.replace(/\W/g, "");
    }
  }
  return new XMLSerializer().serializeToString(root);
}

/**
 * Where a text shrinks to fit its frame, the renderer would shrink it until each paragraph fits one line, too small to read.
 * `office.css` prevents that where the lines are closer together, if only by a hair: nothing else marks such frames.
 */
function markShrinking(slide: string): string {
  return slide.replace(/(?<!wrap="none"[^>]*>)<a:normAutofit(?![^>]*lnSpcReduction)/g, '$& lnSpcReduction="1"');
}

const BULLET = /(<a:buFont [^<>]{0,300}>\s*<a:buChar [^<>]{0,100}?char=")([^"])"/g;

function withCommonBullets(slide: string): string {
  return slide.replace(BULLET, (whole, before: string, letter: string) => {
    const font = /typeface="([^"]*)"/.exec(before)?.[1] ?? "";
    const sign = commonSign(font, letter.charCodeAt(0));
    return sign === undefined ? whole : `${before}${sign}"`;
  });
}

const WITHOUT_FALLBACK = /<\/(?:\w+:)?Choice>\s*<\/(?:\w+:)?AlternateContent>/;

/** The renderer leaves out a text with formulas, unless the deck has a picture of it. So they become plain letters. */
function withPlainFormulas(slide: string): string {
  if (!WITHOUT_FALLBACK.test(slide)) return slide;
  const root = parseXml(slide);
  for (const alternatives of all(root, "AlternateContent")) {
    if (child(alternatives, "Fallback")) continue;
    for (const formula of all(alternatives, "m")) {
      const paragraph = formula.parentElement;
      if (paragraph?.localName === "p") formula.replaceWith(...lettersOf(formula, paragraph));
    }
    alternatives.replaceWith(...(child(alternatives, "Choice")?.children ?? []));
  }
  return new XMLSerializer().serializeToString(root);
}

function lettersOf(formula: Element, paragraph: Element): readonly Element[] {
  return [...formula.getElementsByTagName("*")].flatMap((part) => {
    const letters = readLetters(part);
    if (letters === undefined) return [];
    const look = make(paragraph, "rPr");
    if (part.closest("sup")) look.setAttribute("baseline", "30000");
    else if (part.closest("sub")) look.setAttribute("baseline", "-25000");
    return make(paragraph, "r", look, make(paragraph, "t", letters));
  });
}

/** Some parts of a formula are drawn: the sign of a sum, the line of a fraction. */
function readLetters(part: Element): string | undefined {
  if (part.localName === "t") return part.textContent ?? "";
  if (part.localName === "den") return "/";
  return part.localName === "naryPr" ? (prefixedAttribute(child(part, "chr"), "val")?.value ?? "∫") : undefined;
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
