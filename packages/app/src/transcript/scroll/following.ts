import { systemTimers } from "@ostrel/protocol/async";
import { createFrameCoalescer, runForFrames } from "../../util/frames";
import { createStore, type Store } from "../../util/store";
import type { ReadingPosition } from "../rows/base/geometry";
import {
  captureAnchor,
  captureToggle,
  contentTopOf,
  followAnchor,
  type RestoreTarget,
  type RowLookup,
  rowIndexForMessage,
  type ScrollAnchor,
  scrollTopForToggle,
  type ToggleAnchor,
} from "./anchors";
import {
  distanceToEnd,
  FOLLOW_THRESHOLD_PX,
  isDownwardKey,
  isNearTop,
  isScrollKey,
  readScrollPosition,
  SCROLL_EPSILON_PX,
  SCROLLED_THRESHOLD_PX,
  wheelDistance,
} from "./position";
import { disclosureSignature, findRowElement, isInViewport, listRows, rowKeyOf, viewportAnchorOf } from "./rowElements";
import { createRowHeights } from "./rowHeights";
import {
  clampWindow,
  growWindowNewer,
  growWindowOlder,
  initialWindow,
  isSameWindow,
  type RowWindow,
  reconcileWindow,
  windowAround,
} from "./virtualWindow";

const SETTLE_STABLE_FRAMES = 3;
const SETTLE_MAX_FRAMES = 180;
const REVEAL_MAX_FRAMES = 8;
const REVEAL_MARGIN_MIN_PX = 16;
const REVEAL_MARGIN_MAX_PX = 80;
const TOGGLE_SETTLE_FRAMES = 3;
const SCROLL_INTENT_WINDOW_MS = 700;
const RESTORE_FALLBACK_OFFSET_PX = 16;
const WINDOW_EDGE_PX = 120;

/** What the view knows at its last render. */
export interface ScrollFacts {
  readonly rows: RowLookup;
  /** Changes when rows come, go or change places. */
  readonly boundaryKey: string;
  /** Changes when the panes around the view are laid out anew. */
  readonly hydrated: boolean;
  /** The latest turn is shown as running. */
  readonly running: boolean;
  /** Changes when there is something new to read in the newest row. */
  readonly lastRowContent: () => string;
  /** There are older messages, and none are being loaded. */
  readonly canLoadOlder: boolean;
  readonly restoreTarget: () => RestoreTarget;
}

export interface ScrollView {
  /** The view follows what comes. */
  readonly pinned: boolean;
  /** Rises when other rows are to be drawn, or the room of those outside the document has changed. */
  readonly layout: number;
}

export interface ScrollerOptions {
  readonly sessionID: string;
  /** Where the reader was when the conversation was last shown. */
  readonly restore?: Extract<ReadingPosition, { kind: "anchor" }> | undefined;
  /** The reader's place is a paragraph, not a row. */
  readonly anchorsByBlock: boolean;
  readonly autoScroll: () => boolean;
  readonly loadOlder: () => void;
  readonly now?: () => number;
}

export interface DrawnRows {
  readonly window: RowWindow;
  /** The room of the rows before and after the window. */
  readonly above: number;
  readonly below: number;
}

export type TranscriptScroller = ReturnType<typeof createTranscriptScroller>;

/**
 * Follows the newest words while the reader is at the end, and holds still what the reader looks at otherwise, whatever
 * happens above it. All corrections are made before the next picture is painted.
 */
export function createTranscriptScroller(options: ScrollerOptions) {
  const { now = systemTimers.now } = options;
  const heights = createRowHeights(options.sessionID);
  const view = createStore<ScrollView>({ pinned: options.restore === undefined, layout: 0 });
  const observed = new Set<Element>();
  const evaluation = createFrameCoalescer(evaluate);

  let container: HTMLElement | undefined;
  let sizes: ResizeObserver | undefined;
  let facts: ScrollFacts | undefined;
  let drawnIDs: readonly string[] = [];
  let drawnWindow: RowWindow = { start: 0, end: 0 };
  /** What is to be drawn next. */
  let window = drawnWindow;
  let isPlaced = false;
  let restore = options.restore;
  let hasUserScrolled = false;
  /** The reader scrolled before there was anything to see. */
  let startsAtTop = false;
  let programmaticTop: number | undefined;
  let anchor: ScrollAnchor | undefined;
  /** After an upward turn of the wheel only a downward gesture leads back to following. */
  let hasLeftUpwards = false;
  let downward: { readonly top: number; readonly height: number; readonly until: number } | undefined;
  /** Where the last scrolling ended. The browser may scroll before it tells of the wheel. */
  let seen = { top: 0, height: 0 };
  let followsAfterJump = false;
  let wasRunning = false;
  let toggle: { readonly anchor: ToggleAnchor | undefined; readonly stop: () => void } | undefined;
  /** What the newest row said when a disclosure was opened at the end: until it says more, the view stays. */
  let contentAtToggle: string | undefined;
  let stopSettling: (() => void) | undefined;
  let reveal: { readonly rowID: string; readonly finish: (isVisible: boolean) => void } | undefined;

  // Scrolling

  function scrollTo(top: number): void {
    if (!container) return;
    const target = Math.max(0, Math.min(top, container.scrollHeight - container.clientHeight));
    if (Math.abs(container.scrollTop - target) < SCROLL_EPSILON_PX) return;
    container.scrollTop = target;
    programmaticTop = container.scrollTop;
    noteSeen();
    updateShadow();
  }

  function noteSeen(): void {
    if (container) seen = { top: container.scrollTop, height: container.scrollHeight };
  }

  function scrollToEnd(): void {
    if (container) scrollTo(container.scrollHeight);
  }

  function updateShadow(): void {
    const shadow = container?.querySelector(":scope > .scroll-shadow");
    shadow?.classList.toggle("visible", (container?.scrollTop ?? 0) > SCROLLED_THRESHOLD_PX);
  }

  function setPinned(pinned: boolean): void {
    const { pinned: wasPinned } = view.getSnapshot();
    if (pinned) anchor = undefined;
    if (pinned === wasPinned) return;
    const hasNewRoom = heights.repin(wasPinned, pinned);
    view.update((current) => ({ ...current, pinned, layout: current.layout + (hasNewRoom ? 1 : 0) }));
  }

  function setWindow(next: RowWindow): void {
    if (isSameWindow(window, next)) return;
    window = next;
    requestLayout();
  }

  function requestLayout(): void {
    view.update((current) => ({ ...current, layout: current.layout + 1 }));
  }

  const isPinned = (): boolean => view.getSnapshot().pinned;
  const rowCount = (): number => facts?.rows.rowIDs.length ?? 0;

  /** Holds what the reader looks at in its place. */
  function holdReader(): void {
    if (!container || isPinned() || reveal) return;
    const followed = anchor && followAnchor(container, anchor);
    if (followed?.drift) scrollTo(container.scrollTop + followed.drift);
    anchor = followed?.anchor ?? captureAnchor(container, options.anchorsByBlock);
  }

  function holdToggle(): void {
    const top = container && toggle?.anchor && scrollTopForToggle(container, toggle.anchor);
    if (top !== undefined) scrollTo(top);
  }

  /** After each change of what is shown. */
  function follow(): void {
    if (!facts || !isPinned()) return;
    const { running } = facts;
    const hasEnded = wasRunning && !running;
    const mayFollow = options.autoScroll() || followsAfterJump;
    if (running && !mayFollow) {
      setPinned(false);
      holdReader();
      return;
    }
    if (hasEnded && !mayFollow) return;
    if (hasEnded) followsAfterJump = false;
    keepAtEnd();
  }

  function keepAtEnd(): void {
    if (contentAtToggle !== undefined && contentAtToggle === facts?.lastRowContent()) return;
    contentAtToggle = undefined;
    scrollToEnd();
  }

  // The first place

  function place(): void {
    if (!container || !facts) return;
    if (startsAtTop) {
      if (rowCount() === 0) return;
      startsAtTop = false;
      isPlaced = true;
      setPinned(false);
      setWindow(windowAround(window, rowCount(), 0));
      scrollTo(0);
      return;
    }
    const target = restore && facts.restoreTarget();
    if (restore && target?.state === "pending") return;
    if (restore && target?.state === "ready") {
      const row = findRowElement(container, target.rowID);
      if (!row) {
        setWindow(windowAround(window, rowCount(), target.index));
        return;
      }
      const isUnchanged = disclosureSignature(row) === restore.disclosureSignature;
      scrollTo(contentTopOf(container, row) - (isUnchanged ? restore.offset : RESTORE_FALLBACK_OFFSET_PX));
      anchor = captureAnchor(container, options.anchorsByBlock);
    } else if (restore) {
      setPinned(true);
      setWindow(initialWindow(rowCount()));
    }
    restore = undefined;
    isPlaced = true;
    if (isPinned()) scrollToEnd();
  }

  // The reader's own scrolling

  function onScrollIntent(event: Event): void {
    if (!container || (event instanceof KeyboardEvent && !isScrollKey(event))) return;
    const nested = event.target instanceof Element ? event.target.closest(NESTED_SELECTOR) : null;
    if (nested && nested.scrollHeight > nested.clientHeight + 1) return;
    const hadRestore = restore !== undefined;
    restore = undefined;
    if (!facts?.hydrated) {
      startsAtTop = true;
      return;
    }
    if (hadRestore) isPlaced = true;
    hasUserScrolled = true;
    endJump();
    endToggle();
    if (event instanceof WheelEvent && event.deltaY < 0) {
      leaveUpwards(event);
      return;
    }
    const isDownward =
      event instanceof WheelEvent ||
      (event instanceof KeyboardEvent
        ? isDownwardKey(event)
        : event.type === "touchmove" || event.target === container);
    downward = isDownward ? { ...seen, until: now() + SCROLL_INTENT_WINDOW_MS } : undefined;
  }

  function leaveUpwards(event: WheelEvent): void {
    if (!container) return;
    downward = undefined;
    if (container.scrollTop <= 0) {
      loadOlder();
      return;
    }
    hasLeftUpwards = true;
    setPinned(false);
    anchor ??= captureAnchor(container, options.anchorsByBlock);
    const nextTop = Math.max(0, container.scrollTop + wheelDistance(event, container.clientHeight));
    if (window.start === 0 && isNearTop(nextTop, container.clientHeight, false)) loadOlder();
  }

  function onScroll(): void {
    if (!container || !facts?.hydrated || !isPlaced) return;
    const position = readScrollPosition(container, programmaticTop);
    programmaticTop = undefined;
    updateShadow();
    if (position.kind === "programmatic") return;
    if (isPinned() && !hasUserScrolled && options.restore === undefined && !reveal && !toggle) {
      // Something else scrolled, such as a field that took the focus.
      scrollToEnd();
      return;
    }
    // The page was too short for a moment while a disclosure changed.
    if (toggle) return;
    hasUserScrolled = true;
    setPinned(position.pinned && reachesEnd() && (!hasLeftUpwards || continuesDownwards()));
    noteSeen();
    // The old place is out of date from now on.
    anchor = undefined;
    evaluation.request();
  }

  /** The reader comes back to the end by an own movement, not because the conversation has grown shorter. */
  function continuesDownwards(): boolean {
    if (!container || !downward || now() > downward.until) return false;
    const { scrollTop: top, scrollHeight: height } = container;
    if (top - downward.top <= Math.max(0, height - downward.height)) return false;
    downward = { top, height, until: now() + SCROLL_INTENT_WINDOW_MS };
    if (distanceToEnd(container) <= 1) hasLeftUpwards = false;
    return true;
  }

  const reachesEnd = (): boolean => window.end >= rowCount();

  function loadOlder(): void {
    if (facts?.canLoadOlder) options.loadOlder();
  }

  function growOlder(): void {
    if (window.start > 0) setWindow(growWindowOlder(window, rowCount()));
    else loadOlder();
  }

  /**
   * After the reader has scrolled or rows have come: moves the window along, and asks for older messages in time. At most
   * once for each frame.
   */
  function evaluate(): void {
    if (!container || !facts?.hydrated || !isPlaced || toggle || reveal) return;
    const { first, last, hasVisibleMessage } = viewportAnchorOf(container);
    if (!first || !last) return;
    const viewport = container.getBoundingClientRect();
    if (isPinned() && reachesEnd()) {
      // The newest rows may be too small to fill the view.
      if (first.top > viewport.top) growOlder();
      return;
    }
    if (!hasVisibleMessage) {
      // The scroll bar was dragged far away.
      const rowsTop = contentTopOf(container, first.row) - heights.heightOf(0, window.start);
      setWindow(windowAround(window, rowCount(), heights.indexAt(container.scrollTop - rowsTop)));
      return;
    }
    anchor = captureAnchor(container, options.anchorsByBlock);
    // One viewport ahead, so that a quick hand doesn't meet an empty page.
    const edge = Math.max(WINDOW_EDGE_PX, viewport.height);
    if (!reachesEnd() && last.bottom < viewport.bottom + edge) {
      setWindow(growWindowNewer(window, rowCount()));
    } else if (first.top > viewport.top - edge) {
      growOlder();
    } else if (window.start === 0 && isNearTop(container.scrollTop, container.clientHeight, isPinned())) loadOlder();
  }

  // Disclosures

  function beforeDisclosureToggle(element: HTMLElement): void {
    if (!container) return;
    toggle?.stop();
    const isSeen = isInViewport(container, element);
    let frames = 0;
    const stop = runForFrames(TOGGLE_SETTLE_FRAMES, () => {
      holdToggle();
      frames += 1;
      if (frames === TOGGLE_SETTLE_FRAMES) settleToggle();
    });
    toggle = { anchor: isSeen ? captureToggle(container, element) : undefined, stop };
  }

  function settleToggle(): void {
    toggle = undefined;
    if (!container || !facts) return;
    const isReading = facts.running && distanceToEnd(container) >= FOLLOW_THRESHOLD_PX;
    if (isPinned() && !isReading) contentAtToggle = facts.lastRowContent();
    else if (isPinned()) {
      // Who opens something in the middle of a turn wants to read it: the next word must not take it away.
      setPinned(false);
      anchor = captureAnchor(container, options.anchorsByBlock);
    } else {
      const { pinned } = readScrollPosition(container, undefined);
      setPinned(pinned && reachesEnd() && !hasLeftUpwards);
      anchor = isPinned() ? undefined : captureAnchor(container, options.anchorsByBlock);
    }
  }

  function endToggle(): void {
    toggle?.stop();
    toggle = undefined;
  }

  // Going somewhere

  function endJump(): void {
    stopSettling?.();
    stopSettling = undefined;
    followsAfterJump = false;
  }

  function jumpToLatest(): void {
    if (!facts) return;
    restore = undefined;
    startsAtTop = false;
    isPlaced = true;
    reveal?.finish(false);
    endToggle();
    endJump();
    hasLeftUpwards = false;
    downward = undefined;
    contentAtToggle = undefined;
    followsAfterJump = true;
    const contentAtJump = facts.lastRowContent();
    setWindow(initialWindow(rowCount()));
    setPinned(true);
    let stableFrames = 0;
    let height = 0;
    const stop = runForFrames(SETTLE_MAX_FRAMES, (frame) => {
      if (!container || !facts) return stop();
      if (!options.autoScroll() && facts.lastRowContent() !== contentAtJump) {
        endJump();
        setPinned(false);
        holdReader();
        return;
      }
      scrollToEnd();
      const isStable =
        distanceToEnd(container) < SCROLL_EPSILON_PX && Math.abs(container.scrollHeight - height) < SCROLL_EPSILON_PX;
      height = container.scrollHeight;
      stableFrames = isStable ? stableFrames + 1 : 0;
      if (stableFrames < SETTLE_STABLE_FRAMES && frame < SETTLE_MAX_FRAMES - 1) return;
      stop();
      stopSettling = undefined;
      if (!facts.running) followsAfterJump = false;
    });
    stopSettling = stop;
  }

  /** Brings a message into view. False when it has no row or can't be reached. */
  function revealMessage(messageID: string): Promise<boolean> {
    const index = facts && rowIndexForMessage(facts.rows, messageID);
    const rowID = index === undefined ? undefined : facts?.rows.rowIDs[index];
    if (index === undefined || rowID === undefined) return Promise.resolve(false);
    restore = undefined;
    startsAtTop = false;
    isPlaced = true;
    reveal?.finish(false);
    endJump();
    endToggle();
    return new Promise((resolve) => {
      const stop = runForFrames(REVEAL_MAX_FRAMES, (frame) => {
        if (showRow(rowID)) reveal?.finish(true);
        else if (frame === REVEAL_MAX_FRAMES - 1) reveal?.finish(false);
      });
      reveal = {
        rowID,
        finish(isVisible) {
          stop();
          reveal = undefined;
          if (isVisible) hasUserScrolled = true;
          anchor = container && isVisible && !isPinned() ? captureAnchor(container, options.anchorsByBlock) : undefined;
          resolve(isVisible);
        },
      };
      const row = container && findRowElement(container, rowID);
      if (!container || !row || !isInViewport(container, row)) setPinned(false);
      setWindow(windowAround(window, rowCount(), index));
      showRow(rowID);
    });
  }

  /** True when the row was already visible. */
  function showRow(rowID: string): boolean {
    const row = container && findRowElement(container, rowID);
    if (!container || !row) return false;
    if (isInViewport(container, row)) return true;
    const free = (container.clientHeight - row.offsetHeight) / 2;
    const margin = Math.max(REVEAL_MARGIN_MIN_PX, Math.min(REVEAL_MARGIN_MAX_PX, free));
    scrollTo(contentTopOf(container, row) - margin);
    return false;
  }

  // Sizes

  function onResize(entries: readonly ResizeObserverEntry[]): void {
    if (!container) return;
    for (const { target, borderBoxSize } of entries) {
      const key = target instanceof HTMLElement && target !== container ? rowKeyOf(target) : undefined;
      if (key !== undefined) heights.measure(key, borderBoxSize[0]?.blockSize ?? 0);
    }
    if (heights.reestimate(isPinned())) requestLayout();
    if (!isPlaced || !facts?.hydrated || reveal) return;
    if (toggle) holdToggle();
    else if (isPinned()) keepAtEnd();
    else holdReader();
  }

  function observeRows(): void {
    if (!container || !sizes) return;
    const rows = new Set<Element>([container, ...listRows(container)]);
    for (const element of observed) {
      if (rows.has(element)) continue;
      sizes.unobserve(element);
      observed.delete(element);
    }
    for (const element of rows) {
      if (observed.has(element)) continue;
      sizes.observe(element, { box: "border-box" });
      observed.add(element);
    }
  }

  return {
    view: view as Store<ScrollView>,
    jumpToLatest,
    revealMessage,
    beforeDisclosureToggle,

    /** The rows to draw, asked at each render. It changes nothing, so a render may be thrown away. */
    drawnRows(rows: RowLookup, sequenceKey: string): DrawnRows {
      const { rowIDs } = rows;
      const readerIndex = anchor && rowIndexForMessage(rows, anchor.messageID);
      const drawn =
        drawnIDs.length === 0
          ? firstWindow(rows)
          : (reconcileWindow(window, drawnIDs, rowIDs, isPinned()) ??
            (readerIndex === undefined
              ? initialWindow(rowIDs.length)
              : windowAround({ start: 0, end: 0 }, rowIDs.length, readerIndex)));
      heights.sync(rowIDs, sequenceKey);
      return {
        window: drawn,
        above: heights.heightOf(0, drawn.start),
        below: heights.heightOf(drawn.end, rowIDs.length),
      };
    },

    /** Begins to watch the scrolling element; returns the function that ends it. */
    attach(element: HTMLElement): () => void {
      container = element;
      sizes = new ResizeObserver(onResize);
      const capture = { capture: true, passive: true } as const;
      const inputs = ["wheel", "touchmove", "pointerdown", "keydown"] as const;
      for (const input of inputs) element.addEventListener(input, onScrollIntent, capture);
      element.addEventListener("scroll", onScroll, { passive: true });
      return () => {
        for (const input of inputs) element.removeEventListener(input, onScrollIntent, capture);
        element.removeEventListener("scroll", onScroll);
        sizes?.disconnect();
        observed.clear();
        reveal?.finish(false);
        endToggle();
        endJump();
        container = undefined;
      };
    },

    /** After each render, before it is painted. */
    commit(next: ScrollFacts, drawn: DrawnRows): void {
      const hasOtherRows =
        next.boundaryKey !== facts?.boundaryKey ||
        next.rows.rowIDs !== drawnIDs ||
        !isSameWindow(drawn.window, drawnWindow);
      facts = next;
      drawnIDs = next.rows.rowIDs;
      drawnWindow = drawn.window;
      window = drawn.window;
      if (hasOtherRows) {
        observeRows();
        evaluation.request();
      }
      if (!next.hydrated) return;
      if (!isPlaced) place();
      else if (reveal) showRow(reveal.rowID);
      else if (toggle) holdToggle();
      else if (isPinned()) follow();
      else holdReader();
      wasRunning = next.running;
    },

    /** Where the reader is, to come back to it later. Nothing when that can't be told. */
    readingPosition(): { readonly position: ReadingPosition; readonly rowID?: string } | undefined {
      if (!container || !facts?.hydrated || !isPlaced || restore) return undefined;
      if (isPinned() || (!hasUserScrolled && options.restore === undefined)) return { position: { kind: "bottom" } };
      const box = viewportAnchorOf(container).anchor;
      const messageID = box?.row.dataset["messageId"];
      if (!box || !messageID) return undefined;
      return {
        rowID: rowKeyOf(box.row) ?? messageID,
        position: {
          kind: "anchor",
          messageID,
          sourceMessageID: box.row.dataset["sourceMessageIds"]?.split(" ")[0],
          offset: box.top - container.getBoundingClientRect().top,
          disclosureSignature: disclosureSignature(box.row),
          userInitiated: true,
        },
      };
    },

    /** When the setting is turned off in the middle of a turn. */
    stopFollowing(): void {
      if (!isPinned() || !facts?.running) return;
      setPinned(false);
      holdReader();
    },

    dispose(): void {
      evaluation.dispose();
    },
  };

  function firstWindow(rows: RowLookup): RowWindow {
    const count = rows.rowIDs.length;
    const index = restore && rowIndexForMessage(rows, restore.messageID);
    return index === undefined
      ? initialWindow(count)
      : clampWindow(windowAround({ start: 0, end: 0 }, count, index), count);
  }
}

const NESTED_SELECTOR = '[data-testid="turn-tool-batch-viewport"]';
