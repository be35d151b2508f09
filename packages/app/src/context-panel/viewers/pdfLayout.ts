import type { PdfViewport } from "../../state/viewMemory";

export const MAX_PDF_PREVIEW_PAGES = 100;
export const PDF_ZOOM = { min: 0.7, max: 2, step: 0.15 } as const;
const MIN_PAGE_WIDTH = 200;
const MAX_PAGE_WIDTH = 960;
const PANE_MARGIN = 48;
/** So that the last page can stand at the top as well. */
const TRAILING_SPACE_LEFT = 56;

export function pdfPageWidth(paneWidth: number, zoom: number): number {
  return Math.min(MAX_PAGE_WIDTH, Math.max(MIN_PAGE_WIDTH, paneWidth - PANE_MARGIN)) * zoom;
}

export function pdfTrailingSpace(paneHeight: number): number {
  return Math.max(0, paneHeight - TRAILING_SPACE_LEFT);
}

export function listPdfPages(pane: HTMLElement): HTMLElement[] {
  return [...pane.querySelectorAll<HTMLElement>("[data-page-number]")];
}

/** Where the reader is. Nothing while the pane has no size, as in a hidden tab. */
export function readPdfViewport(pane: HTMLElement, zoom: number): PdfViewport | undefined {
  const { top, width, height } = pane.getBoundingClientRect();
  if (!pane.isConnected || width === 0 || height === 0) return undefined;
  const pages = listPdfPages(pane);
  const page = pages.find((each) => each.getBoundingClientRect().bottom > top + 1) ?? pages.at(-1);
  if (!page) return undefined;
  return {
    page: Number(page.dataset["pageNumber"]),
    offsetX: pane.scrollLeft,
    offsetY: Math.max(0, top - page.getBoundingClientRect().top),
    zoom,
  };
}

/** False while the page isn't laid out yet. */
export function scrollToPdfViewport(pane: HTMLElement, { page, offsetX, offsetY }: PdfViewport): boolean {
  const element = listPdfPages(pane).find((each) => Number(each.dataset["pageNumber"]) === page);
  const height = element?.offsetHeight ?? 0;
  if (!element || height === 0) return false;
  const distance = element.getBoundingClientRect().top - pane.getBoundingClientRect().top;
  const top = pane.scrollTop + distance + Math.min(offsetY, height - 1);
  // The room above the first page belongs to it.
  pane.scrollTo({ top: page === 1 && offsetY === 0 ? 0 : top, left: offsetX });
  return true;
}
