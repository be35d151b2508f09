import {
  Children,
  isValidElement,
  type ReactElement,
  type ReactNode,
  use,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import type { FileChangeEntry } from "../../thread/models/fileChanges";
import {
  computeFeedWindow,
  FEED_SECTION_HEIGHT_ESTIMATE,
  type FeedWindow,
  followActiveFeedWindow,
  initialFeedWindow,
} from "./feedWindow";
import { ReviewActiveContext } from "./reviewContext";
import "./DiffFeed.css";

const NEAR_MARGIN = "720px 0px";

/** The main area of the review scrolls; feed and sections find it above themselves. */
export function feedScrollContainer(element: Element | null): HTMLElement | null {
  return element?.closest<HTMLElement>("[data-review-scroll]") ?? null;
}

/**
 * Keeps the rendered sections as they are while one of them is being held at the top: until the heights are known,
 * the scroll position would name others. The release measures anew.
 */
export function holdFeedWindow(feed: HTMLElement): () => void {
  feed.dataset["held"] = "";
  return () => {
    delete feed.dataset["held"];
    feedScrollContainer(feed)?.dispatchEvent(new Event("scroll"));
  };
}

interface FeedChildProps {
  readonly path: string;
  readonly active: boolean;
}

/** Sections of files, of which only those around the shown ones are rendered. Each child has `path` and `active`. */
export function VirtualDiffFeed({ children }: { readonly children: ReactNode }) {
  // Scrolling renders often, and there may be thousands of files.
  const sections = useMemo(
    () =>
      Children.toArray(children).filter((child): child is ReactElement<FeedChildProps> =>
        isValidElement<FeedChildProps>(child),
      ),
    [children],
  );
  const total = sections.length;
  const activeIndex = sections.findIndex(({ props }) => props.active);
  const pathKey = useMemo(() => sections.map(({ props }) => props.path).join("\0"), [sections]);
  const paths = useMemo(() => pathKey.split("\0"), [pathKey]);
  const feed = useRef<HTMLDivElement>(null);
  const [heights, setHeights] = useState<ReadonlyMap<string, number>>(new Map());
  const [shown, setShown] = useState<FeedWindow>(() => initialFeedWindow(total, activeIndex));
  const [followed, setFollowed] = useState({ total, activeIndex });
  if (followed.total !== total || followed.activeIndex !== activeIndex) {
    setFollowed({ total, activeIndex });
    setShown((last) => keepEqual(last, followActiveFeedWindow(last, { total, activeIndex })));
  }

  const heightAt = useCallback(
    (index: number) => Math.max(0, heights.get(paths[index] ?? "") ?? FEED_SECTION_HEIGHT_ESTIMATE),
    [heights, paths],
  );

  // After scrolling, and when sections turn out higher or lower than expected: that moves what is in view, too.
  useEffect(() => {
    const container = feedScrollContainer(feed.current);
    if (!container) return undefined;
    let frame = 0;
    const place = () => {
      frame = 0;
      if (feed.current?.dataset["held"] !== undefined) return;
      const scroll = { total, heightAt, scrollTop: container.scrollTop, viewportHeight: container.clientHeight };
      // Moves only when it must: each newly rendered section finds its height, and shifts the others with it.
      const needed = computeFeedWindow({ ...scroll, overscanSections: 1 });
      const next = computeFeedWindow(scroll);
      setShown((last) => (last.start <= needed.start && needed.end <= last.end ? last : next));
    };
    const schedule = () => {
      frame ||= requestAnimationFrame(place);
    };
    schedule();
    container.addEventListener("scroll", schedule, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      container.removeEventListener("scroll", schedule);
    };
  }, [total, heightAt]);

  // `shown` and `pathKey` tell that other sections are drawn: these are measured from now on.
  useEffect(() => {
    const sizes = new ResizeObserver((entries) =>
      setHeights((last) => {
        const changed = entries.flatMap(({ target, borderBoxSize }) => {
          const path = target.getAttribute("data-review-file-path");
          const height = Math.round(borderBoxSize[0]?.blockSize ?? 0);
          // While the panel is hidden, all heights are 0.
          return path !== null && height > 0 && last.get(path) !== height ? [[path, height] as const] : [];
        });
        return changed.length > 0 ? new Map([...last, ...changed]) : last;
      }),
    );
    for (const section of feed.current?.querySelectorAll(":scope > [data-review-file-path]") ?? []) {
      sizes.observe(section);
    }
    return () => sizes.disconnect();
  }, [shown, pathKey]);

  const { start, end } = shown;
  const sum = (from: number, to: number) =>
    paths.slice(from, to).reduce((height, _, index) => height + heightAt(from + index), 0);
  const above = sum(0, start);
  const below = sum(end, total);
  return (
    <div className="diff-feed" ref={feed}>
      {above > 0 && <div aria-hidden="true" style={{ height: above }} />}
      {sections.slice(start, end)}
      {below > 0 && <div aria-hidden="true" style={{ height: below }} />}
    </div>
  );
}

function keepEqual(last: FeedWindow, next: FeedWindow): FeedWindow {
  return last.start === next.start && last.end === next.end ? last : next;
}

/** Unchanged lines around a change, and those that tell how many are left out. */
const LINES_AROUND_CHANGE = 8;

function expectedLines({ additions = 0, deletions = 0, status }: Omit<FileChangeEntry, "path">): number | undefined {
  const changed = additions + deletions;
  if (changed === 0) return undefined;
  return status === "added" || status === "deleted" ? changed : changed + LINES_AROUND_CHANGE;
}

export interface DeferredDiffSectionProps {
  readonly path: string;
  /** What is known of its changes before they are here. */
  readonly change?: Omit<FileChangeEntry, "path"> | undefined;
  readonly active: boolean;
  readonly sectionRef: (path: string, element: HTMLElement | null) => void;
  readonly header: ReactNode;
  readonly deferBody?: boolean;
  /** The body may load only while it is in view. */
  readonly visibleOnly?: boolean;
  readonly children: ReactNode;
}

/** One file. Its body waits until it comes near the shown part. */
export function DeferredDiffSection(props: DeferredDiffSectionProps) {
  const { path, change, active, sectionRef, header, deferBody = true, visibleOnly = false, children } = props;
  const element = useRef<HTMLElement>(null);
  const isPaneActive = use(ReviewActiveContext);
  const waits = deferBody && typeof IntersectionObserver !== "undefined";
  const [isInView, setInView] = useState(false);
  const [hasBeenNear, setBeenNear] = useState(!waits);

  useLayoutEffect(() => {
    sectionRef(path, element.current);
    return () => sectionRef(path, null);
  }, [path, sectionRef]);

  const isSettled = hasBeenNear && !visibleOnly;
  useEffect(() => {
    const section = element.current;
    if (!waits || isSettled || !section || !isPaneActive) return undefined;
    const sights = new IntersectionObserver(
      (entries) => {
        const isSeen = entries.at(-1)?.isIntersecting === true;
        setInView(isSeen);
        if (isSeen) setBeenNear(true);
      },
      { root: feedScrollContainer(section), rootMargin: visibleOnly ? "0px" : NEAR_MARGIN },
    );
    sights.observe(section);
    return () => {
      sights.disconnect();
      setInView(false);
    };
  }, [waits, isSettled, visibleOnly, isPaneActive]);

  const isBodyActive = isPaneActive && (!visibleOnly || !waits || isInView);
  const body = useMemo(
    () => <ReviewActiveContext value={isBodyActive}>{children}</ReviewActiveContext>,
    [isBodyActive, children],
  );
  return (
    <section
      ref={element}
      className="diff-section"
      tabIndex={-1}
      data-review-file-path={path}
      data-active={active || undefined}
      style={{ "--expected-lines": change && expectedLines(change) }}
    >
      {header}
      {hasBeenNear ? body : <div className="diff-expected" aria-hidden="true" />}
    </section>
  );
}
