import { createLruCache } from "@ostrel/protocol/collections";
import { type RefObject, useLayoutEffect, useMemo } from "react";

interface Place {
  readonly top: number;
  readonly left: number;
  readonly request: string | undefined;
}

const PLACES = createLruCache<string, Place>({ entries: 200 });

/** The same for documents with pages: how far down a text, which slide or sheet. */
export const DOCUMENT_PLACES = createLruCache<string, number>({ entries: 200 });

/**
 * Brings the reader back to where they were in a file: its view is built anew each time its tab is chosen. A `request`
 * for a line counts once. Tells whether they were here before.
 */
export function useKeptPlace(view: RefObject<HTMLElement | null>, file = "", request?: string): boolean {
  const kept = useMemo(() => {
    const place = PLACES.get(file);
    return request === undefined || place?.request === request ? place : undefined;
  }, [file, request]);
  useLayoutEffect(() => {
    const element = view.current;
    if (!element || !file) return undefined;
    if (kept) element.scrollTo(kept);
    const keep = () => PLACES.set(file, { top: element.scrollTop, left: element.scrollLeft, request });
    element.addEventListener("scroll", keep, { passive: true });
    return () => element.removeEventListener("scroll", keep);
  }, [view, kept, file, request]);
  return kept !== undefined;
}
