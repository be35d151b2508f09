import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { translate } from "../../i18n/translate";
import { useElementSize, useLatest } from "../../ui/hooks";
import { leadIntoText } from "../../ui/keptFocus";
import { DocumentPreviewToolbar, type FixedToolbarProps } from "../viewers/DocumentPreviewToolbar";
import { DOCUMENT_PLACES } from "../viewers/keptPlace";
import { zoomBy } from "../viewers/zoom";
import paperStyles from "./DocxPaper.css?inline";
import { countLists, layOutLists, placeTexts } from "./listNumbers";
import { OpenOutsideNotice } from "./OpenOutsideNotice";
import { countPages } from "./pageNumbers";
import { sizePages } from "./pageTurns";
import { simplifyWord } from "./plainWord";
import { SealedFrame } from "./SealedFrame";
import "./office.css";

const ZOOM = { min: 0.7, max: 1.8, step: 0.1 };
const MIN_SCALE = 0.2;
const MAX_SCALE = 2;
const PANE_MARGIN_PX = 24;
const PAGE_MARGIN_PX = 16;

export interface DocxPreviewProps {
  readonly file: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly toolbar: FixedToolbarProps;
}

export type DocumentStatus = "loading" | "ready" | "failed";

const PAGE_SELECTOR = "section.docx";

const OPTIONS = {
  inWrapper: true,
  ignoreLastRenderedPageBreak: false,
  experimental: false,
  renderAltChunks: false,
};

interface ParsedElement {
  readonly children?: readonly ParsedElement[];
  parent?: ParsedElement;
}

/** The renderer does so only outside of notes, and breaks off at a formula in one. */
function linkParts(element: ParsedElement): void {
  for (const part of element.children ?? []) {
    part.parent = element;
    linkParts(part);
  }
}

interface RenderedDocument {
  readonly pages: DocumentFragment;
  /** Frees the memory of its pictures and fonts. */
  readonly release: () => void;
}

/** The renderer puts whole terms where only a number may stand: i=1 below a sum would stand upright, sign over sign. */
function layOutFormulas(container: HTMLElement): void {
  for (const sign of container.querySelectorAll("math :is(mn, mo):has(> *)")) {
    const term = document.createElementNS(sign.namespaceURI, "mrow");
    term.append(...sign.childNodes);
    sign.replaceWith(term);
  }
}

/**
 * A paragraph's number has the letters of its mark, which is the first of its runs. The letters of the basic style are
 * those of all runs whose paragraph names no style: the renderer gives them those of the document's defaults.
 */
function mendStyles(container: HTMLElement): void {
  for (const style of container.querySelectorAll("style")) {
    style.textContent = style.textContent
      .replaceAll(":before {", " > :first-child::before {")
      .replace(/\.docx p, (?=p\.\S+ span {)/, "$&.docx span:where(p:not([class*=docx_]) span:not(span span)), ");
  }
}

/** A page cuts off what is wider. So words break where they must in a wider table, and if that isn't enough, it shrinks. */
function fitTables(pages: readonly HTMLElement[]): void {
  const listWide = () =>
    pages.flatMap((page) => {
      const { right } = page.getBoundingClientRect();
      const tables = [...page.querySelectorAll<HTMLElement>("article > table")];
      return tables.filter((table) => table.getBoundingClientRect().right > right);
    });
  for (const table of listWide()) table.classList.add("is-tight");
  const widths = listWide().map((table) => [table, table.offsetWidth, table.parentElement?.offsetWidth ?? 0] as const);
  for (const [table, width, available] of widths) table.style.zoom = String(Math.min(1, available / width));
}

/** Pages as the document's own program last laid them out. */
async function renderDocument(bytes: Uint8Array<ArrayBuffer>): Promise<RenderedDocument> {
  const [{ parseAsync, renderDocument: render }, simple] = await Promise.all([
    import("docx-preview"),
    simplifyWord(bytes),
  ]);
  const container = document.createElement("div");
  const parsed = await parseAsync(simple.buffer, OPTIONS);
  for (const part of [parsed.footnotesPart, parsed.endnotesPart]) part?.notes.forEach(linkParts);
  if (parsed.numberingPart) layOutLists(parsed.numberingPart, parsed.settingsPart?.settings?.defaultTabStop);
  container.append(...(await render(parsed, OPTIONS)));
  if (parsed.numberingPart) countLists(container, parsed.numberingPart);
  layOutFormulas(container);
  mendStyles(container);
  // Word stretches them to their frames.
  for (const picture of container.querySelectorAll("svg > image")) picture.setAttribute("preserveAspectRatio", "none");
  const sections = [...container.querySelectorAll<HTMLElement>(PAGE_SELECTOR)];
  sizePages(sections);
  countPages(sections);
  const files = new Set(container.innerHTML.match(/\bblob:[^"')&\s]+/g));
  const pages = document.createDocumentFragment();
  pages.append(...container.childNodes);
  return { pages, release: () => files.forEach(URL.revokeObjectURL) };
}

function pageFactor(page: HTMLElement, available: number, zoom: number): number {
  const given = Number(page.dataset["previewScale"] ?? 1);
  const natural = page.getBoundingClientRect().width / given || page.offsetWidth;
  const fit = natural > 0 ? Math.min(1, available / natural) : 1;
  return Math.min(MAX_SCALE, Math.max(MIN_SCALE, fit * zoom));
}

export default function DocxPreview({ file, bytes, toolbar }: DocxPreviewProps) {
  const area = useRef<HTMLDivElement>(null);
  const size = useElementSize(area);
  const [paper, setPaper] = useState<Document>();
  const [status, setStatus] = useState<DocumentStatus>("loading");
  /** Counts how often the pages were drawn: the file may have changed. */
  const [drawing, setDrawing] = useState(0);
  const [zoom, setZoom] = useState(1);
  const [scale, setScale] = useState(1);
  const [pageCount, setPageCount] = useState(1);
  const [page, setPage] = useState(1);
  const latestScale = useLatest(scale);
  const listPages = () => [...(paper?.querySelectorAll<HTMLElement>(PAGE_SELECTOR) ?? [])];

  useEffect(() => {
    if (!paper) return undefined;
    let isWanted = true;
    let release = () => {};
    renderDocument(bytes).then(
      ({ pages, release: releaseFiles }) => {
        if (!isWanted) return releaseFiles();
        release = releaseFiles;
        paper.body.replaceChildren(pages);
        // At once: else the pages would stand at full size for a moment, at another place.
        flushSync(() => {
          setPageCount(Math.max(1, paper.querySelectorAll(PAGE_SELECTOR).length));
          setDrawing((count) => count + 1);
          setStatus("ready");
        });
      },
      () => isWanted && setStatus("failed"),
    );
    return () => {
      isWanted = false;
      release();
    };
  }, [bytes, paper]);

  useEffect(() => {
    if (status === "ready") leadIntoText(area.current?.querySelector("iframe") ?? null);
  }, [status]);

  useEffect(() => {
    // As in pages of full size: they may come back in another one.
    const keep = () => DOCUMENT_PLACES.set(file, (paper?.scrollingElement?.scrollTop ?? 0) / latestScale.current);
    paper?.addEventListener("scroll", keep, { passive: true });
    return () => paper?.removeEventListener("scroll", keep);
  }, [file, paper, latestScale]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the pages fit another width
  useLayoutEffect(() => {
    if (status !== "ready") return;
    const available = Math.max(0, (paper?.documentElement.clientWidth ?? 0) - PANE_MARGIN_PX);
    let shown = 1;
    placeTexts(listPages());
    fitTables(listPages());
    for (const each of listPages()) {
      shown = pageFactor(each, available, zoom);
      each.dataset["previewScale"] = String(shown);
      each.style.setProperty("--docx-page-scale", String(shown));
    }
    setScale(shown);
    paper?.defaultView?.scrollTo({ top: (DOCUMENT_PLACES.get(file) ?? 0) * shown });
  }, [status, drawing, zoom, size?.width]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the pages have moved
  useEffect(() => {
    if (status !== "ready" || !paper) return undefined;
    const pages: readonly Element[] = listPages();
    const shares = new Map<Element, number>();
    const sights = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting, intersectionRatio } of entries) {
          shares.set(target, isIntersecting ? intersectionRatio : 0);
        }
        const [most] = [...shares].sort(([, a], [, b]) => b - a);
        if (most && most[1] > 0) setPage(pages.indexOf(most[0]) + 1);
      },
      { root: paper, threshold: [0.25, 0.5, 0.75] },
    );
    for (const each of pages) sights.observe(each);
    return () => sights.disconnect();
  }, [status, drawing, scale]);

  const goTo = (number: number) => {
    const target = listPages()[number - 1];
    if (!target) return;
    const distance = target.getBoundingClientRect().top - PAGE_MARGIN_PX;
    paper?.defaultView?.scrollBy({ top: distance, behavior: "smooth" });
    setPage(number);
  };
  return (
    <div className="office-view">
      {status === "ready" && (
        <DocumentPreviewToolbar
          {...toolbar}
          currentPage={page}
          pageCount={pageCount}
          onPreviousPage={() => goTo(Math.max(1, page - 1))}
          onNextPage={() => goTo(Math.min(pageCount, page + 1))}
          zoom={scale}
          zoomOutDisabled={zoom <= ZOOM.min}
          zoomInDisabled={zoom >= ZOOM.max}
          onZoomOut={() => setZoom((factor) => zoomBy(factor, -1, ZOOM))}
          onZoomIn={() => setZoom((factor) => zoomBy(factor, 1, ZOOM))}
        />
      )}
      {status === "loading" && <p className="preview-notice">{translate("preview.office.loading")}</p>}
      {status === "failed" && (
        <OpenOutsideNotice text={translate("preview.office.failed")} onOpenWithSystem={toolbar.onOpenWithSystem} />
      )}
      <div ref={area} className="docx-area" hidden={status !== "ready"}>
        <SealedFrame title={toolbar.name} styles={paperStyles} onReady={setPaper} />
      </div>
    </div>
  );
}
