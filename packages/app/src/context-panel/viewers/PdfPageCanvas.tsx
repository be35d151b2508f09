import { serialChain } from "@ostrel/protocol/async";
import { createLruCache } from "@ostrel/protocol/collections";
import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { type RefObject, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { translate } from "../../i18n/translate";
import { watchDisplay } from "../../util/display";
import { perOwner } from "../../util/store";

export interface LoadedPdf {
  readonly document: PDFDocumentProxy;
  /** Height by width, of the pages that are laid out. */
  readonly ratios: readonly number[];
}

export interface PdfPageCanvasProps {
  readonly loaded: LoadedPdf;
  readonly pageNumber: number;
  readonly width: number;
  /** The pane that scrolls. */
  readonly viewport: RefObject<HTMLElement | null>;
}

const PAINT_MARGIN = "800px 0px";
const MAX_PIXEL_RATIO = 2;
/** As in the renderer's own viewer. A web page saved as a single sheet would take gigabytes, or stay empty. */
const MAX_PIXELS = 2 ** 25;

/** The renderer keeps what it drew a page from until it is told: all the pictures of a scanned book. */
const DRAWN_PAGES = createLruCache<PDFPageProxy, PDFPageProxy>({ entries: 10, onEvict: (page) => page.cleanup() });

/** Pages are drawn one after another: those begun together would keep the renderer busy when they have gone by. */
const turnsOf = perOwner((_: LoadedPdf) => serialChain());

type PaintState = "waiting" | "painted" | "failed";

/** The place of one page. It holds a picture only while it is near the shown part. */
export function PdfPageCanvas({ loaded, pageNumber, width, viewport }: PdfPageCanvasProps) {
  const slot = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const [isNear, setNear] = useState(false);
  const [state, setState] = useState<PaintState>("waiting");
  const ratio = useSyncExternalStore(watchDisplay, () => Math.min(MAX_PIXEL_RATIO, devicePixelRatio));
  /** How often the graphics card has lost the picture, as it may while the computer sleeps. */
  const [losses, setLosses] = useState(0);

  useEffect(() => {
    const element = slot.current;
    if (!element) return undefined;
    const sights = new IntersectionObserver((entries) => setNear(entries.at(-1)?.isIntersecting === true), {
      root: viewport.current,
      rootMargin: PAINT_MARGIN,
    });
    sights.observe(element);
    return () => sights.disconnect();
  }, [viewport]);

  useEffect(() => {
    const target = canvas.current;
    if (!isNear || !target) return undefined;
    setState("waiting");
    let isWanted = true;
    let cancel = () => {};
    const paintAgain = () => setLosses(losses + 1);
    target.addEventListener("contextrestored", paintAgain);
    const paint = async () => {
      if (!isWanted) return;
      const page = await loaded.document.getPage(pageNumber);
      // An answer means that the renderer has time. Until then the page may have gone by, like those that keep it busy.
      await loaded.document.getPermissions();
      if (!isWanted) return;
      if (!DRAWN_PAGES.get(page)) DRAWN_PAGES.set(page, page);
      const natural = page.getViewport({ scale: 1 });
      const sharpest = Math.sqrt(MAX_PIXELS / (natural.width * natural.height));
      const scale = Math.min(sharpest, (width / natural.width) * ratio);
      const view = page.getViewport({ scale });
      target.width = Math.floor(view.width);
      target.height = Math.floor(view.height);
      const context = target.getContext("2d", { alpha: false });
      if (!context) throw new Error("No canvas context");
      // Until its picture is there, an opaque canvas is black.
      context.fillStyle = "white";
      context.fillRect(0, 0, target.width, target.height);
      const task = page.render({ canvas: target, canvasContext: context, viewport: view });
      cancel = () => task.cancel();
      await task.promise;
    };
    turnsOf(loaded)(paint).then(
      () => isWanted && setState("painted"),
      // A cancelled page isn't wanted any more.
      () => isWanted && setState("failed"),
    );
    return () => {
      isWanted = false;
      cancel();
      target.removeEventListener("contextrestored", paintAgain);
      // Pictures of pages are large: the memory is given back at once.
      target.width = 0;
      target.height = 0;
    };
  }, [isNear, loaded, pageNumber, width, ratio, losses]);

  const label = translate("wb.preview.page", { page: pageNumber });
  return (
    <div
      ref={slot}
      className="pdf-page"
      data-page-number={pageNumber}
      data-painted={isNear && state === "painted"}
      style={{ width, height: width * (loaded.ratios[pageNumber - 1] ?? 1) }}
    >
      {isNear && <canvas ref={canvas} role="img" aria-label={label} hidden={state === "failed"} />}
      {isNear && state === "failed" && <p className="preview-notice">{translate("preview.office.failed")}</p>}
    </div>
  );
}
