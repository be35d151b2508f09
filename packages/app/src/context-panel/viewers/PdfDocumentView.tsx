import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import {
  clampPdfViewport,
  createPdfReadingMemory,
  type PdfReadingMemory,
  type PdfViewport,
} from "../../state/viewMemory";
import { useElementSize } from "../../ui/hooks";
import { leadIntoText } from "../../ui/keptFocus";
import type { ReadingOwner } from "../preview/records";
import { DocumentPreviewToolbar, type FixedToolbarProps } from "./DocumentPreviewToolbar";
import { PDF_PLACES } from "./keptPlace";
import { type LoadedPdf, PdfPageCanvas } from "./PdfPageCanvas";
import {
  listPdfPages,
  MAX_PDF_PREVIEW_PAGES,
  PDF_ZOOM,
  pdfPageWidth,
  pdfTrailingSpace,
  readPdfViewport,
  scrollToPdfViewport,
} from "./pdfLayout";
import { zoomBy } from "./zoom";
import "./PdfDocumentView.css";

export interface PdfDocumentViewProps {
  /** Its path. */
  readonly file: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly toolbar: FixedToolbarProps;
  /** Whose reading position is kept, and of which file. */
  readonly readingOwner?: (ReadingOwner & { readonly file: string }) | undefined;
}

async function fingerprintOf(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  return [...digest].map((byte) => byte.toString(16).padStart(2, "0")).join("");
}

interface PdfSession {
  readonly loaded: LoadedPdf;
  readonly memory: PdfReadingMemory | undefined;
  readonly saved: PdfViewport | null;
}

/** Opens the document and finds where it was read last. Nothing when it isn't wanted any more. */
async function openSession(
  bytes: Uint8Array<ArrayBuffer>,
  owner: PdfDocumentViewProps["readingOwner"],
  scope: { isWanted: () => boolean; onClose: (close: () => void) => void },
): Promise<PdfSession | undefined> {
  const version = await fingerprintOf(bytes);
  if (!scope.isWanted()) return undefined;
  const memory = owner && createPdfReadingMemory({ ...owner, version });
  if (memory) scope.onClose(memory.release);
  const isWanted = () => scope.isWanted() && memory?.isCurrent() !== false;
  const { openPdf } = await import("./pdfRenderer");
  if (!isWanted()) return undefined;
  const { document, close } = openPdf(bytes);
  scope.onClose(close);
  const opened = await document;
  const ratios: number[] = [];
  for (let number = 1; number <= Math.min(opened.numPages, MAX_PDF_PREVIEW_PAGES); number += 1) {
    if (!isWanted()) return undefined;
    const { width, height } = (await opened.getPage(number)).getViewport({ scale: 1 });
    ratios.push(height / width);
  }
  return isWanted() ? { loaded: { document: opened, ratios }, memory, saved: memory?.read() ?? null } : undefined;
}

/** The pages of a PDF. A tab that is shown again goes on where the user was reading. */
export function PdfDocumentView({ file, bytes, toolbar, readingOwner }: PdfDocumentViewProps) {
  const pane = useRef<HTMLDivElement>(null);
  const { directory, sessionID, tabID } = readingOwner ?? {};
  const ownerKey = readingOwner && [directory, sessionID, tabID, file].join("\0");
  const latestOwner = useRef(readingOwner);
  latestOwner.current = readingOwner;
  const [session, setSession] = useState<PdfSession>();
  const [hasFailed, setFailed] = useState(false);
  const reading = usePdfReading(pane, session, file);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another owner is another reading
  useEffect(() => {
    setSession(undefined);
    setFailed(false);
    let isWanted = true;
    const closers: (() => void)[] = [];
    const scope = {
      isWanted: () => isWanted,
      onClose: (close: () => void) => (isWanted ? void closers.push(close) : close()),
    };
    openSession(bytes, latestOwner.current, scope).then(
      (opened) => isWanted && opened && setSession(opened),
      () => isWanted && setFailed(true),
    );
    return () => {
      isWanted = false;
      reading.leave();
      for (const close of closers.reverse()) close();
    };
  }, [bytes, ownerKey]);

  useEffect(() => {
    if (session) leadIntoText(pane.current);
  }, [session]);

  const pageCount = session?.loaded.ratios.length ?? 0;
  const download = () => {
    const address = URL.createObjectURL(new Blob([bytes], { type: "application/pdf" }));
    const link = document.createElement("a");
    link.href = address;
    link.download = toolbar.name.split(/[/\\]/).at(-1) || "document.pdf";
    link.click();
    URL.revokeObjectURL(address);
  };
  return (
    <div
      className="pdf-view"
      data-reading-retention={reading.isRetained ? "ready" : "loading"}
      onWheelCapture={reading.takeOver}
      onPointerDownCapture={reading.takeOver}
      onKeyDownCapture={reading.takeOver}
    >
      <DocumentPreviewToolbar
        {...toolbar}
        currentPage={reading.page}
        pageCount={pageCount}
        onPreviousPage={() => reading.goTo(Math.max(1, reading.page - 1))}
        onNextPage={() => reading.goTo(Math.min(pageCount, reading.page + 1))}
        zoom={reading.zoom}
        zoomOutDisabled={reading.zoom <= PDF_ZOOM.min}
        zoomInDisabled={reading.zoom >= PDF_ZOOM.max}
        onZoomOut={() => reading.zoomBy(-1)}
        onZoomIn={() => reading.zoomBy(1)}
        onDownload={download}
      />
      {hasFailed && <p className="preview-notice">{translate("preview.office.failed")}</p>}
      {!hasFailed && !session && <p className="preview-notice">{translate("preview.office.loading")}</p>}
      {session && session.loaded.document.numPages > pageCount && (
        <p className="pdf-truncated">{translate("preview.pdf.pagesTruncated", { n: MAX_PDF_PREVIEW_PAGES })}</p>
      )}
      <div
        ref={pane}
        className="pdf-pages"
        hidden={!session || hasFailed}
        role="region"
        aria-label={translate("wb.preview.pdfPages")}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the pages scroll here, so the keyboard must reach it
        tabIndex={0}
        onScroll={reading.save}
      >
        {session &&
          reading.width > 0 &&
          session.loaded.ratios.map((_, index) => (
            <PdfPageCanvas
              // biome-ignore lint/suspicious/noArrayIndexKey: a page is its number
              key={index}
              loaded={session.loaded}
              pageNumber={index + 1}
              width={pdfPageWidth(reading.width, reading.zoom)}
              viewport={pane}
            />
          ))}
        <div aria-hidden="true" style={{ height: pdfTrailingSpace(reading.height), flex: "none" }} />
      </div>
    </div>
  );
}

/**
 * Keeps the reader's place: across sizes, zooms and visits. The reader's own scrolling and zooming always count more.
 */
function usePdfReading(pane: RefObject<HTMLElement | null>, session: PdfSession | undefined, file: string) {
  const size = useElementSize(pane);
  const { width = 0, height = 0 } = size ?? {};
  const [zoom, setZoom] = useState(1);
  const [page, setPage] = useState(1);
  const [isRetained, setRetained] = useState(false);
  const marks = useRef({ hasInteracted: false, isRetained: false });
  /** The place to scroll to as soon as the layout allows it. */
  const pending = useRef<PdfViewport>(undefined);
  const last = useRef<PdfViewport>(undefined);
  const shown = useRef(session);
  const pageCount = session?.loaded.ratios.length ?? 0;

  const retain = () => {
    marks.current.isRetained = true;
    setRetained(true);
  };
  const save = () => {
    const element = pane.current;
    if (!element || !marks.current.isRetained || pending.current) return;
    const viewport = readPdfViewport(element, zoom);
    if (!viewport) return;
    last.current = viewport;
    PDF_PLACES.set(file, viewport);
    setPage(viewport.page);
    session?.memory?.save(viewport, pageCount);
  };

  if (shown.current !== session) {
    shown.current = session;
    marks.current.isRetained = false;
    // A file that has changed is read on at the same place.
    const place = session && (session.saved ?? PDF_PLACES.get(file));
    const saved = place && !marks.current.hasInteracted ? clampPdfViewport(place, pageCount) : null;
    pending.current = saved ?? undefined;
    const savedZoom = Math.min(PDF_ZOOM.max, Math.max(PDF_ZOOM.min, saved?.zoom ?? 1));
    if (!session) marks.current.hasInteracted = false;
    if (saved || !session) setZoom(saved ? savedZoom : 1);
    if (!session) setPage(1);
    setRetained(false);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the layout is another one
  useLayoutEffect(() => {
    const element = pane.current;
    if (!element || !session || width === 0) return;
    // Another size moves everything: the place that was read last is found again.
    if (marks.current.isRetained && !pending.current) pending.current = last.current;
    if (pending.current && !scrollToPdfViewport(element, pending.current)) return;
    pending.current = undefined;
    retain();
    save();
  }, [session, zoom, width, height]);

  return {
    width,
    height,
    zoom,
    page,
    isRetained,
    save,
    takeOver() {
      marks.current.hasInteracted = true;
      pending.current = undefined;
      if (session) retain();
    },
    goTo(number: number) {
      const element = pane.current;
      const target = element && listPdfPages(element)[number - 1];
      if (!target) return;
      marks.current.hasInteracted = true;
      pending.current = undefined;
      scrollToPdfViewport(element, { page: number, offsetX: element.scrollLeft, offsetY: 0 });
      save();
    },
    zoomBy(steps: number) {
      const element = pane.current;
      pending.current = (element && readPdfViewport(element, zoom)) ?? undefined;
      setZoom(zoomBy(zoom, steps, PDF_ZOOM));
    },
    /** The view goes: its place is kept one last time. */
    leave() {
      const { current: viewed } = shown;
      if (marks.current.isRetained && last.current) viewed?.memory?.save(last.current, viewed.loaded.ratios.length);
    },
  };
}
