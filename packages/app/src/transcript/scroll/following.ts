import { listWaitingSections } from "../../markdown/sections/waitingSections";
import { createFrameCoalescer, runForFrames, subscribeAfterBeat } from "../../util/frames";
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
import { createRowDrawing, type DrawnRows } from "./drawnRows";
import {
  distanceToEnd,
  FOLLOW_THRESHOLD_PX,
  isCutShort,
  isNearTop,
  readScrollPosition,
  SCROLL_EPSILON_PX,
  SCROLLED_THRESHOLD_PX,
} from "./position";
import { createScrollIntentReader, isPressOnWords, isScrollBarPress } from "./readerInput";
import {
  disclosureSignature,
  findLiveRow,
  findRowElement,
  isInViewport,
  listRows,
  rowKeyOf,
  viewportAnchorOf,
} from "./rowElements";
import { findWordsBelow, topOfWords } from "./wordsInView";

const SETTLE_STABLE_FRAMES = 3;
const SETTLE_MAX_FRAMES = 180;
const REVEAL_MAX_FRAMES = 8;
const REVEAL_MARGIN_MIN_PX = 16;
const REVEAL_MARGIN_MAX_PX = 80;
const TOGGLE_SETTLE_FRAMES = 3;
/** How long the view waits for a picture to load. */
const PICTURE_MAX_FRAMES = 600;
const RESTORE_FALLBACK_OFFSET_PX = 16;
const WINDOW_EDGE_PX = 120;

/** What the view knows at its last render. */
export interface ScrollFacts {
  readonly rows: RowLookup;
  /** Changes when rows come, go or change places. */
  readonly boundaryKey: string;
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
  /** The view stays at the end while the conversation grows. */
  readonly pinned: boolean;
  /** Rises when other rows are to be drawn, or the room of those outside the document has changed. */
  readonly layout: number;
  /** The row of a running turn's work that the reader is at. It stays until he has left it, also when the turn ends. */
  readonly readRowID?: string | undefined;
}

type RememberedAnchor = Extract<ReadingPosition, { kind: "anchor" }>;

export interface ScrollerOptions {
  readonly sessionID: string;
  /** Where the reader was when the conversation was last shown. */
  readonly restore?: RememberedAnchor | undefined;
  readonly autoScroll: () => boolean;
  readonly loadOlder: () => void;
}

export type TranscriptScroller = ReturnType<typeof createTranscriptScroller>;

/** What the view is busy with. Without a step it follows the end or holds the reader's place. */
type Step =
  /** The view hasn't got its first scroll position yet. */
  | {
      readonly kind: "placing";
      readonly restore?: RememberedAnchor | undefined;
      /** The reader scrolled before there was anything to see. */
      readonly startsAtTop?: boolean;
    }
  /** A message is being brought into view. */
  | { readonly kind: "revealing"; readonly rowID: string; readonly finish: (isVisible: boolean) => void }
  /** A disclosure opens or closes. */
  | { readonly kind: "toggling"; readonly anchor: ToggleAnchor | undefined; readonly stop: () => void };

type Selecting =
  /** The mouse is down on text: nothing may move before the first letter is selected. */
  | "pressing"
  /** The view has stopped following only because the reader selects text at the end. */
  | "holding"
  /** The reader has scrolled since he selected text: his scrolling decides whether the view follows. */
  | "leaving";

/**
 * Follows the newest words while the reader is at the end, and holds still what the reader looks at otherwise, whatever
 * happens above it. Any input of his that leads up lets go of the end at once, before the browser scrolls; his own way
 * down leads back to it. All corrections are made before the next picture is painted.
 */
export function createTranscriptScroller(options: ScrollerOptions) {
  const view = createStore<ScrollView>({ pinned: options.restore === undefined, layout: 0 });
  const drawing = createRowDrawing(options.sessionID, () =>
    view.update((current) => ({ ...current, layout: current.layout + 1 })),
  );
  const observed = new Set<Element>();
  const evaluation = createFrameCoalescer(evaluate);
  const selectionEnd = createFrameCoalescer(followAfterSelection);
  const readScrollIntent = createScrollIntentReader();

  let container: HTMLElement | undefined;
  let sizes: ResizeObserver | undefined;
  let facts: ScrollFacts | undefined;
  let step: Step | undefined = { kind: "placing", restore: options.restore };
  let anchor: ScrollAnchor | undefined;
  let hasUserScrolled = false;
  /** While the scroll bar is dragged, its lower end counts as the end of the conversation, even if rows measured on the way move the view up. */
  let holdsScrollBar = false;
  /** `scrollTop` as last set or seen. If it differs, the reader has scrolled. */
  let lastTop = 0;
  let wasRunning = false;
  /** Until the newest row says more, the view stays where a disclosure was opened at the end. */
  let contentAtToggle: string | undefined;
  let selecting: Selecting | undefined;
  /** A jump to the end, which follows what comes even where the settings say otherwise. */
  let jump: { readonly stop: () => void } | undefined;

  const isPinned = (): boolean => view.getSnapshot().pinned;
  /** The user edits a sent prompt in place: the view mustn't scroll away from it. */
  const isWriting = (): boolean => {
    const { activeElement } = document;
    return (
      activeElement instanceof HTMLTextAreaElement && container?.contains(activeElement.closest(ROW_SELECTOR)) === true
    );
  };
  /** Text of the conversation is selected, or about to be: the view mustn't scroll it away. */
  const isSelecting = (): boolean => {
    if (selecting === "leaving") return false;
    if (selecting === "pressing") return true;
    const { isCollapsed = true, anchorNode } = getSelection() ?? {};
    const row = isCollapsed ? null : anchorNode?.parentElement?.closest(ROW_SELECTOR);
    return row ? container?.contains(row) === true : false;
  };
  const phase = () => step?.kind ?? (isPinned() && !isWriting() && !isSelecting() ? "following" : "reading");

  // Scrolling

  function scrollTo(top: number): void {
    if (!container) return;
    const target = Math.max(0, Math.min(top, container.scrollHeight - container.clientHeight));
    if (Math.abs(container.scrollTop - target) < SCROLL_EPSILON_PX) return;
    container.scrollTop = target;
    lastTop = container.scrollTop;
    updateShadow();
  }

  function scrollToEnd(): void {
    if (!container) return;
    scrollTo(container.scrollHeight);
    // When the conversation has got shorter, the browser has moved the view there already.
    lastTop = container.scrollTop;
  }

  function updateShadow(): void {
    const shadow = container?.querySelector(":scope > .scroll-shadow");
    shadow?.classList.toggle("visible", (container?.scrollTop ?? 0) > SCROLLED_THRESHOLD_PX);
  }

  function setPinned(pinned: boolean): void {
    const wasPinned = isPinned();
    if (selecting === "holding") selecting = undefined;
    if (pinned) {
      anchor = undefined;
      contentAtToggle = undefined;
    }
    if (pinned === wasPinned) return;
    view.update((current) => ({ ...current, pinned }));
    drawing.repin(wasPinned, pinned);
  }

  /** There is nothing to scroll, so no scrolling could ever lead back to the end. */
  function isAllInView(): boolean {
    if (!container || container.clientHeight === 0) return false;
    return drawing.reachesStart && drawing.reachesEnd && container.scrollHeight <= container.clientHeight;
  }

  /** What was opened stays in its place until the reader scrolls, also when the text above it breaks into other lines. */
  function captureReader(toggle = anchor?.[0].toggle): void {
    const isHeld = !isPinned() || contentAtToggle !== undefined;
    anchor = container && isHeld ? captureAnchor(container, toggle) : undefined;
  }

  /** Holds what the reader looks at in its place. */
  function holdReader(): void {
    if (!container) return;
    if (isAllInView()) {
      // What was opened at the end is still held when more of it comes.
      if (!isPinned()) setPinned(true);
      return;
    }
    if (isPinned() && distanceToEnd(container) > 1 && isSelecting()) {
      setPinned(false);
      selecting = "holding";
    }
    const wasCut = isCutShort(container, lastTop);
    const followed = anchor && followAnchor(container, anchor);
    if (followed) {
      anchor = followed.anchor;
      scrollTo((wasCut ? lastTop : container.scrollTop) + followed.drift);
    } else captureReader();
    if (wasCut) lastTop = container.scrollTop;
  }

  function followAfterSelection(): void {
    if (selecting !== "holding" || isSelecting()) return;
    selecting = undefined;
    if (facts?.running) jumpToLatest();
  }

  function endPress(): void {
    if (selecting === "pressing") selecting = undefined;
  }

  function letGo(): void {
    setPinned(false);
    holdReader();
  }

  function holdToggle(): void {
    const toggle = step?.kind === "toggling" ? step.anchor : undefined;
    const top = container && toggle && scrollTopForToggle(container, toggle);
    if (top !== undefined) scrollTo(top);
  }

  /** After each render of the view, and when the words of a row have made it higher. */
  function follow(running: boolean): void {
    const hasEnded = wasRunning && !running;
    const mayFollow = options.autoScroll() || jump !== undefined;
    if (running && !mayFollow && !isAllInView()) {
      letGo();
      return;
    }
    if (hasEnded && !mayFollow) return;
    if (hasEnded) endJump();
    keepAtEnd();
  }

  /** New words are followed at once, before the frame that shows them has begun. */
  function followWords(): void {
    if (facts?.hydrated && facts.running && phase() === "following") follow(true);
  }

  function keepAtEnd(): void {
    if (contentAtToggle !== undefined && contentAtToggle === facts?.lastRowContent()) {
      holdReader();
      return;
    }
    setPinned(true);
    scrollToEnd();
  }

  // The first place

  function place(): void {
    if (!container || !facts || step?.kind !== "placing") return;
    const { restore, startsAtTop } = step;
    if (startsAtTop) {
      if (drawing.count === 0) return;
      step = undefined;
      setPinned(false);
      drawing.showAround(0);
      scrollTo(0);
      return;
    }
    const target = restore && facts.restoreTarget();
    if (target?.state === "pending") return;
    if (restore && target?.state === "ready") {
      const row = findRowElement(container, target.rowID);
      if (!row) {
        drawing.showAround(target.index);
        return;
      }
      // Until all of the row is drawn, its words can't be told apart: it stands as high as it did, which is near.
      const isWhole = listWaitingSections(row).length === 0;
      const words = isWhole ? restore.words : undefined;
      const top = words && topOfWords(row, words);
      if (words && top !== undefined) {
        scrollTo(container.scrollTop + top - container.getBoundingClientRect().top - words.offset);
      } else {
        const isUnchanged = disclosureSignature(row) === restore.disclosureSignature;
        scrollTo(contentTopOf(container, row) - (isUnchanged ? restore.offset : RESTORE_FALLBACK_OFFSET_PX));
      }
      // The end of the row above may be in view: its words are held from now on, so they must be told apart, too.
      const { topmost } = viewportAnchorOf(container);
      if (!isWhole || listWaitingSections(topmost?.row ?? null).length > 0) {
        evaluation.request();
        return;
      }
      captureReader();
    } else if (restore) {
      setPinned(true);
      drawing.showNewest();
    }
    step = undefined;
    if (isPinned()) scrollToEnd();
  }

  // The reader's own scrolling

  function onInput(event: Event): void {
    const direction = container && readScrollIntent(container, event, lastTop);
    const isPressed = event instanceof MouseEvent && event.buttons > 0;
    if (isPressed && selecting !== "holding") selecting = isPressOnWords(event) ? "pressing" : undefined;
    if (!container || direction === undefined) return;
    if (!facts?.hydrated) {
      // A press on something else, such as the button that loads again, doesn't scroll.
      const isScrolling = event.type !== "pointerdown" || isScrollBarPress(event, container);
      if (isScrolling) step = { kind: "placing", startsAtTop: true };
      return;
    }
    if (step?.kind !== "revealing") endStep();
    endJump();
    hasUserScrolled = true;
    holdsScrollBar = isScrollBarPress(event, container);
    if (holdsScrollBar || !isPressed) selecting = "leaving";
    if (direction === "up") {
      leaveEnd();
    } else if (event instanceof KeyboardEvent && event.key === "End") {
      // The rest of a long conversation has only an estimated height: the browser would stop before its end.
      jumpToLatest();
    } else if ((direction === "down" || holdsScrollBar) && drawing.reachesEnd && distanceToEnd(container) <= 1) {
      // The view is at the end already: no `scroll` event will follow.
      setPinned(true);
    }
  }

  function leaveEnd(): void {
    if (container?.scrollTop === 0) loadOlder();
    // The view is at the top already: no `scroll` event will follow.
    if (lastTop === 0) return;
    setPinned(false);
    if (!anchor) captureReader();
  }

  function onScroll(): void {
    if (!container || !facts?.hydrated) return;
    const position = readScrollPosition(container, lastTop);
    updateShadow();
    if (position.kind === "programmatic") {
      if (view.getSnapshot().readRowID !== undefined) evaluation.request();
      return;
    }
    if (!step && isCutShort(container, lastTop)) {
      if (phase() === "reading") holdReader();
      else follow(facts.running);
      return;
    }
    const isDownward = container.scrollTop > lastTop;
    const isOwnWay = isPinned() || holdsScrollBar || isDownward;
    lastTop = container.scrollTop;
    // The page may be too short for a moment while a disclosure changes or other rows are drawn.
    if (step) return;
    const hasJustCome = !hasUserScrolled && options.restore === undefined;
    // What was opened at the end may be longer than the view: the reader goes through it himself.
    if (phase() === "following" && contentAtToggle === undefined && (isDownward || hasJustCome)) {
      // The end has moved on meanwhile, or something else scrolled, such as a card that took the focus.
      scrollToEnd();
      return;
    }
    hasUserScrolled = true;
    const isAtEnd = position.pinned && isOwnWay;
    // The old place is out of date from now on.
    anchor = undefined;
    if (isAtEnd && !drawing.reachesEnd) {
      jumpToLatest();
      return;
    }
    setPinned(isAtEnd);
    evaluation.request();
  }

  function loadOlder(): void {
    if (facts?.canLoadOlder) options.loadOlder();
  }

  function growOlder(): void {
    if (drawing.reachesStart) loadOlder();
    else drawing.growOlder();
  }

  /**
   * After the reader has scrolled or rows have come: moves the window along, and asks for older messages in time. At most
   * once for each frame.
   */
  function evaluate(): void {
    if (!container || !facts?.hydrated) return;
    place();
    if (step) return;
    noteReadSteps(container);
    const { first, last, hasVisibleMessage } = viewportAnchorOf(container);
    if (!first || !last) return;
    const viewport = container.getBoundingClientRect();
    if (isPinned() && drawing.reachesEnd) {
      // The newest rows may be too small to fill the view.
      if (first.top > viewport.top) growOlder();
      return;
    }
    if (!hasVisibleMessage) {
      // The scroll bar was dragged far away.
      drawing.showAround(drawing.indexAt(container.scrollTop - contentTopOf(container, first.row)));
      return;
    }
    captureReader();
    // One viewport ahead, so that quick scrolling doesn't show an empty page.
    const edge = Math.max(WINDOW_EDGE_PX, viewport.height);
    if (!drawing.reachesEnd && last.bottom < viewport.bottom + edge) {
      drawing.growNewer();
    } else if (first.top > viewport.top - edge) {
      growOlder();
    } else if (drawing.reachesStart && isNearTop(container.scrollTop, container.clientHeight, isPinned())) loadOlder();
  }

  function noteReadSteps(within: HTMLElement): void {
    const { readRowID } = view.getSnapshot();
    const known = readRowID === undefined ? undefined : findRowElement(within, readRowID);
    const live = isPinned() ? undefined : findLiveRow(within);
    const row = known && isInViewport(within, known) ? known : live;
    const next = row && rowKeyOf(row);
    if (next !== readRowID) view.update((current) => ({ ...current, readRowID: next }));
  }

  // Disclosures

  function keepOpened({ target }: Event): void {
    const toggle = target instanceof Element ? target.closest("[aria-expanded]") : null;
    const row = toggle?.closest<HTMLElement>(ROW_SELECTOR);
    const key = row && rowKeyOf(row);
    if (key !== undefined && key !== null) drawing.keep(key);
  }

  function beforeDisclosureToggle(element: HTMLElement): void {
    if (!container) return;
    endStep();
    const wasOpen = element.getAttribute("aria-expanded") === "true";
    const stop = runForFrames(PICTURE_MAX_FRAMES, (frame) => {
      holdToggle();
      const isLate = frame === PICTURE_MAX_FRAMES - 1;
      if (frame < TOGGLE_SETTLE_FRAMES - 1 || (!isLate && isLoading(element))) return;
      stop();
      settleToggle(element, wasOpen);
    });
    const isSeen = isInViewport(container, element);
    step = { kind: "toggling", anchor: isSeen ? captureToggle(container, element) : undefined, stop };
  }

  /** A picture that loads only when it is clicked grows like a disclosure. */
  function holdPicture({ target }: Event): void {
    if (target instanceof HTMLImageElement && !target.hasAttribute("src")) beforeDisclosureToggle(target);
  }

  function settleToggle(element: HTMLElement, wasOpen: boolean): void {
    step = undefined;
    if (!container || !facts) return;
    const distance = distanceToEnd(container);
    const isNearEnd = distance < FOLLOW_THRESHOLD_PX && drawing.reachesEnd;
    // The user wants to read what they have opened: the next words of the turn must not scroll it away. When it is closed
    // again, they are back at the end.
    if (facts.running || isNearEnd) setPinned(isNearEnd);
    if (isPinned() && !(wasOpen && distance <= 1)) contentAtToggle = facts.lastRowContent();
    captureReader(element);
  }

  /** Ends the current step: the reader's input, or a newer step, takes its place. */
  function endStep(): void {
    if (step?.kind === "toggling") step.stop();
    if (step?.kind === "revealing") step.finish(false);
    step = undefined;
  }

  // Going somewhere

  function endJump(): void {
    jump?.stop();
    jump = undefined;
  }

  function jumpToLatest(): void {
    if (!facts) return;
    endStep();
    endJump();
    const contentAtJump = facts.lastRowContent();
    if (isSelecting()) getSelection()?.removeAllRanges();
    drawing.showNewest();
    setPinned(true);
    let stableFrames = 0;
    let height = 0;
    const stop = runForFrames(SETTLE_MAX_FRAMES, (frame) => {
      if (!container || !facts) {
        endJump();
        return;
      }
      if (!options.autoScroll() && facts.lastRowContent() !== contentAtJump) {
        endJump();
        letGo();
        return;
      }
      scrollToEnd();
      const isStable =
        distanceToEnd(container) < SCROLL_EPSILON_PX && Math.abs(container.scrollHeight - height) < SCROLL_EPSILON_PX;
      height = container.scrollHeight;
      stableFrames = isStable ? stableFrames + 1 : 0;
      if (stableFrames < SETTLE_STABLE_FRAMES && frame < SETTLE_MAX_FRAMES - 1) return;
      // `jump` stays set while the turn runs: the view goes on following it.
      stop();
      if (!facts.running) endJump();
    });
    jump = { stop };
  }

  /** Brings a message into view. False when it has no row or can't be reached. */
  function revealMessage(messageID: string): Promise<boolean> {
    const index = facts && rowIndexForMessage(facts.rows, messageID);
    const rowID = index === undefined ? undefined : facts?.rows.rowIDs[index];
    if (index === undefined || rowID === undefined) return Promise.resolve(false);
    endStep();
    endJump();
    return new Promise((resolve) => {
      const finish = (isVisible: boolean) => {
        stop();
        step = undefined;
        if (isVisible) hasUserScrolled = true;
        captureReader();
        resolve(isVisible);
      };
      const stop = runForFrames(REVEAL_MAX_FRAMES, (frame) => {
        if (showRow(rowID)) finish(true);
        else if (frame === REVEAL_MAX_FRAMES - 1) finish(false);
      });
      step = { kind: "revealing", rowID, finish };
      const row = container && findRowElement(container, rowID);
      if (!container || !row || !isInViewport(container, row)) setPinned(false);
      drawing.showAround(index);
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
      const key = target instanceof HTMLElement ? rowKeyOf(target) : undefined;
      if (key !== undefined) drawing.measure(key, borderBoxSize[0]?.blockSize ?? 0);
    }
    drawing.reestimate(isPinned());
    if (!facts?.hydrated) return;
    switch (phase()) {
      case "toggling":
        holdToggle();
        break;
      case "following":
        // What has changed below the rows may be a card that waits for the user: the view scrolls to it, even if a
        // disclosure was opened above.
        if (facts.running && entries.some(({ target }) => target.matches(TAIL_SELECTOR))) contentAtToggle = undefined;
        follow(facts.running);
        break;
      case "reading":
        holdReader();
    }
  }

  function observeSizes(): void {
    if (!container || !sizes) return;
    const tail = container.querySelector(TAIL_SELECTOR);
    const wanted = new Set<Element>([container, ...listRows(container), ...(tail ? [tail] : [])]);
    for (const element of observed) {
      if (wanted.has(element)) continue;
      sizes.unobserve(element);
      observed.delete(element);
    }
    for (const element of wanted) {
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

    /** Asked at each render. It changes nothing, so a render may be thrown away. */
    drawnRows(rows: RowLookup, sequenceKey: string): DrawnRows {
      const readerID = step?.kind === "placing" ? step.restore?.messageID : anchor?.[0].messageID;
      const index = readerID === undefined ? undefined : rowIndexForMessage(rows, readerID);
      return drawing.plan(rows.rowIDs, sequenceKey, { pinned: isPinned(), index });
    },

    /** Begins to watch the scrolling element; returns the function that ends it. */
    attach(element: HTMLElement): () => void {
      container = element;
      sizes = new ResizeObserver(onResize);
      const capture = { capture: true, passive: true } as const;
      const inputs = ["wheel", "touchmove", "pointerdown", "keydown", "focusin"] as const;
      for (const input of inputs) element.addEventListener(input, onInput, capture);
      element.addEventListener("scroll", onScroll, { passive: true });
      element.addEventListener("click", keepOpened);
      element.addEventListener("click", holdPicture, { capture: true });
      // Only when the button is up: while it is down, the selection may be empty for a moment.
      for (const end of ["mouseup", "keyup"]) document.addEventListener(end, selectionEnd.request);
      for (const end of PRESS_ENDS) document.addEventListener(end, endPress);
      const stopWords = subscribeAfterBeat(followWords);
      return () => {
        stopWords();
        for (const end of ["mouseup", "keyup"]) document.removeEventListener(end, selectionEnd.request);
        for (const end of PRESS_ENDS) document.removeEventListener(end, endPress);
        for (const input of inputs) element.removeEventListener(input, onInput, capture);
        element.removeEventListener("scroll", onScroll);
        element.removeEventListener("click", keepOpened);
        element.removeEventListener("click", holdPicture, { capture: true });
        sizes?.disconnect();
        observed.clear();
        if (phase() !== "placing") endStep();
        endJump();
        container = undefined;
      };
    },

    /** After each render, before it is painted. */
    commit(next: ScrollFacts, drawn: DrawnRows): void {
      const hasOtherBoundary = next.boundaryKey !== facts?.boundaryKey;
      facts = next;
      if (drawing.commit(next.rows.rowIDs, drawn.window) || hasOtherBoundary) {
        observeSizes();
        evaluation.request();
      }
      if (!next.hydrated) return;
      // A page of history may hold no message that is shown.
      if (drawing.count === 0 && container && container.clientHeight > 0) loadOlder();
      switch (phase()) {
        case "placing":
          place();
          break;
        case "revealing":
          if (step?.kind === "revealing") showRow(step.rowID);
          break;
        case "toggling":
          holdToggle();
          break;
        case "following":
          follow(next.running);
          break;
        case "reading":
          holdReader();
      }
      wasRunning = next.running;
    },

    /** Where the reader is, to come back to it later. Nothing when that can't be told. */
    readingPosition(): ReadingPosition | undefined {
      if (!container || !facts?.hydrated || phase() === "placing") return undefined;
      if (isPinned() || (!hasUserScrolled && options.restore === undefined)) return { kind: "bottom" };
      const box = viewportAnchorOf(container).anchor;
      const messageID = box?.row.dataset["messageId"];
      if (!box || !messageID) return undefined;
      const edge = container.getBoundingClientRect().top;
      const words = box.top < edge ? findWordsBelow(box.row, edge)?.words : undefined;
      return {
        kind: "anchor",
        messageID,
        rowID: rowKeyOf(box.row) ?? messageID,
        sourceMessageID: box.row.dataset["sourceMessageIds"]?.split(" ")[0],
        offset: box.top - edge,
        words: words && { ...words, offset: (topOfWords(box.row, words) ?? edge) - edge },
        disclosureSignature: disclosureSignature(box.row),
        userInitiated: true,
      };
    },

    /** When the setting is turned off in the middle of a turn. */
    stopFollowing(): void {
      if (isPinned() && facts?.running) letGo();
    },
  };
}

/** Other pictures of the same row load with it, and may push it down. */
function isLoading(element: HTMLElement): boolean {
  const pictures = element instanceof HTMLImageElement ? element.closest(ROW_SELECTOR)?.querySelectorAll("img") : [];
  return [...(pictures ?? [])].some(({ complete }) => !complete);
}

const ROW_SELECTOR = ".thread-message";
/** `pointercancel` comes when selected text is dragged. */
const PRESS_ENDS = ["pointerup", "pointercancel"] as const;
/** What follows the rows: requests that wait, errors, the state of the turn. */
const TAIL_SELECTOR = ".thread-tail";
