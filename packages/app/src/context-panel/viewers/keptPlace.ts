import { createLruCache } from "@ostrel/protocol/collections";
import { type RefObject, useEffect, useLayoutEffect, useMemo } from "react";
import type { PdfViewport } from "../../state/viewMemory";
import { leadIntoText } from "../../ui/keptFocus";

/** In pixels of the size that a file has at first: it may come back in another one. */
interface Place {
  readonly top: number;
  readonly left: number;
  readonly request: string | undefined;
}

const PLACES = createLruCache<string, Place>({ entries: 200 });

/** The same for documents with pages: how far down a text, which slide or sheet. */
export const DOCUMENT_PLACES = createLruCache<string, number>({ entries: 200 });

/** The same for PDFs, also for those that have changed since and those beside a new conversation. */
export const PDF_PLACES = createLruCache<string, PdfViewport>({ entries: 200 });

function findPlace(file: string, request: string | undefined): Place | undefined {
  const place = PLACES.get(file);
  return request === undefined || place?.request === request ? place : undefined;
}

interface ShownFile {
  readonly file?: string | undefined;
  /** For a line. It counts once. */
  readonly request?: string | undefined;
  readonly zoom?: number;
}

/**
 * Brings the reader back to where they were in a file: its view is built anew each time its tab is chosen. The place
 * also stays when the file gets larger. Tells whether they were here before.
 */
export function useKeptPlace(
  view: RefObject<HTMLElement | null>,
  { file = "", request, zoom = 1 }: ShownFile,
): boolean {
  const wasHere = useMemo(() => findPlace(file, request) !== undefined, [file, request]);
  useLayoutEffect(() => {
    const element = view.current;
    if (!element || !file) return undefined;
    const place = findPlace(file, request);
    if (place) element.scrollTo(place.left * zoom, place.top * zoom);
    const keep = () => PLACES.set(file, { top: element.scrollTop / zoom, left: element.scrollLeft / zoom, request });
    element.addEventListener("scroll", keep, { passive: true });
    return () => element.removeEventListener("scroll", keep);
  }, [view, file, request, zoom]);
  useEffect(() => {
    if (file) leadIntoText(view.current);
  }, [view, file]);
  return wasHere;
}
