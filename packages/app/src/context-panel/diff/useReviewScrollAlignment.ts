import { useCallback, useEffect, useMemo, useRef } from "react";
import { feedScrollContainer, holdFeedWindow } from "./DiffFeed";

const KEEP_ALIGNED_MS = 5000;
/** Keys by which the user scrolls away: the alignment ends. */
const REVIEW_ALIGNMENT_STOP_KEYS: ReadonlySet<string> = new Set([
  "ArrowUp",
  "ArrowDown",
  "PageUp",
  "PageDown",
  "Home",
  "End",
  " ",
]);

interface AlignmentRequest {
  readonly path: string;
  readonly behavior: ScrollBehavior;
  readonly keepAligned: boolean;
}

export interface ReviewScrollAlignment {
  scrollToPath(path: string, behavior?: ScrollBehavior, keepAligned?: boolean): void;
  /** For the sections of the feed. */
  sectionRef(path: string, element: HTMLElement | null): void;
  selectPath(path: string): void;
}

function alignSection(section: HTMLElement, behavior: ScrollBehavior): void {
  const container = feedScrollContainer(section);
  if (!container) return;
  const distance = section.getBoundingClientRect().top - container.getBoundingClientRect().top;
  container.scrollTo({ top: container.scrollTop + distance, behavior });
}

/** Holds a section at the top while what stands above it still finds its height. Ends with the reader's own scrolling. */
function keepSectionAligned(section: HTMLElement): () => void {
  const container = feedScrollContainer(section);
  const feed = section.parentElement;
  if (!container || !feed) return () => {};
  const controller = new AbortController();
  const { signal } = controller;
  let timer: ReturnType<typeof setTimeout>;
  const stop = () => controller.abort();
  const releaseWindow = holdFeedWindow(feed);
  const sizes = new ResizeObserver(() => {
    alignSection(section, "auto");
    clearTimeout(timer);
    timer = setTimeout(stop, KEEP_ALIGNED_MS);
  });
  sizes.observe(feed);
  for (const type of ["wheel", "pointerdown", "touchstart"]) {
    container.addEventListener(type, stop, { passive: true, signal });
  }
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (REVIEW_ALIGNMENT_STOP_KEYS.has(key)) stop();
  };
  window.addEventListener("keydown", onKeyDown, { capture: true, signal });
  signal.addEventListener("abort", () => {
    sizes.disconnect();
    clearTimeout(timer);
    releaseWindow();
  });
  return stop;
}

/** Brings files of the feed to the top, also those that aren't rendered yet. */
export function useReviewScrollAlignment(setActivePath: (path: string) => void): ReviewScrollAlignment {
  const sections = useRef(new Map<string, HTMLElement>());
  const waiting = useRef<AlignmentRequest>(undefined);
  const stopKeeping = useRef(() => {});
  useEffect(() => () => stopKeeping.current(), []);

  const perform = useCallback(() => {
    const request = waiting.current;
    const section = request && sections.current.get(request.path);
    if (!section) return;
    waiting.current = undefined;
    stopKeeping.current();
    alignSection(section, request.behavior);
    if (request.keepAligned) stopKeeping.current = keepSectionAligned(section);
  }, []);

  return useMemo(() => {
    const scrollToPath: ReviewScrollAlignment["scrollToPath"] = (path, behavior = "auto", keepAligned = false) => {
      waiting.current = { path, behavior, keepAligned };
      perform();
    };
    return {
      scrollToPath,
      sectionRef(path, element) {
        if (element) sections.current.set(path, element);
        else sections.current.delete(path);
        if (element && waiting.current?.path === path) perform();
      },
      selectPath(path) {
        setActivePath(path);
        scrollToPath(path, "auto", true);
      },
    };
  }, [perform, setActivePath]);
}
