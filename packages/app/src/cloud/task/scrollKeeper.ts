const FOLLOW_BOTTOM_PX = 64;
const EDGE_PX = 4;
const OUTCOME_GAP_PX = 12;
const MAX_ANCHORS = 5;
const SCROLL_KEYS: ReadonlySet<string> = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "]);

/** What opens or closes a part of the record. */
const TOGGLES = '.disclosure-toggle, [data-testid="cloud-chapter-earlier"], [data-testid="cloud-trace-full"]';
const CONTROLS = "input, textarea, select, button, a, [contenteditable]";
/** What the user has to see when the agent stops: its question, or what has come of the task. */
const OUTCOMES = '[data-testid="cloud-task-question"], [data-testid="cloud-task-result"]';
/** What a reader's place is remembered by. */
const ANCHORS = [
  OUTCOMES,
  ".cloud-task-objective",
  '[data-testid="cloud-task-plan"]',
  "[data-chapter-id] > .disclosure-toggle",
  "[data-entry-id]",
].join(", ");

interface ScrollAnchor {
  readonly kind: "outcome" | "objective" | "plan" | "chapter" | "entry";
  readonly id: string;
  /** From the top of the container. */
  readonly offset: number;
}

function identify(element: HTMLElement): Omit<ScrollAnchor, "offset"> {
  if (element.matches(OUTCOMES)) return { kind: "outcome", id: "outcome" };
  const { entryId } = element.dataset;
  if (entryId !== undefined) return { kind: "entry", id: entryId };
  const chapterId = element.parentElement?.dataset["chapterId"];
  if (chapterId !== undefined) return { kind: "chapter", id: chapterId };
  return element.matches(".cloud-task-objective")
    ? { kind: "objective", id: "objective" }
    : { kind: "plan", id: "plan" };
}

/** The first parts of the record that can be seen. */
function captureScrollAnchors(container: HTMLElement): ScrollAnchor[] {
  const { top, bottom, height } = container.getBoundingClientRect();
  const anchors: ScrollAnchor[] = [];
  if (height === 0) return anchors;
  for (const element of container.querySelectorAll<HTMLElement>(ANCHORS)) {
    const place = element.getBoundingClientRect();
    if (place.height === 0 || place.bottom <= top + EDGE_PX || place.top >= bottom - EDGE_PX) continue;
    const anchor = { ...identify(element), offset: place.top - top };
    // A result still grows while its files are read: it only serves as an anchor while its beginning is in view.
    if (anchor.kind !== "outcome" || anchor.offset >= 0) anchors.push(anchor);
    if (anchors.length === MAX_ANCHORS) break;
  }
  return anchors;
}

function findScrollAnchor(container: HTMLElement, { kind, id }: ScrollAnchor): HTMLElement | null {
  const quoted = CSS.escape(id);
  if (kind === "outcome") return container.querySelector(OUTCOMES);
  if (kind === "objective") return container.querySelector(".cloud-task-objective");
  if (kind === "plan") return container.querySelector('[data-testid="cloud-task-plan"]');
  return kind === "entry"
    ? container.querySelector(`[data-entry-id="${quoted}"]`)
    : container.querySelector(`[data-chapter-id="${quoted}"] > .disclosure-toggle`);
}

/** "outcome": the keeper has left the end for what the agent waits for, and goes back there when the task goes on. */
type Place = "end" | "outcome" | "reading";

/**
 * Decides where a growing record stands: at its end while the task runs and the user hasn't scrolled away, else with
 * what the user reads at the same place.
 */
export function createScrollKeeper(container: HTMLElement, isAtRest: () => boolean) {
  let place: Place = "reading";
  let isInitialised = false;
  /** The position that the keeper itself has set last. */
  let ownTarget: number | undefined;
  let hasIntent = false;
  let isSuppressed = false;
  let frame = 0;
  let anchors: readonly ScrollAnchor[] = [];

  const remaining = () => container.scrollHeight - container.clientHeight - container.scrollTop;
  const capture = () => {
    anchors = place === "end" ? [] : captureScrollAnchors(container);
  };

  function scrollTo(position: number): void {
    const target = Math.max(0, Math.min(position, container.scrollHeight - container.clientHeight));
    if (Math.abs(container.scrollTop - target) < 0.5) return;
    ownTarget = target;
    container.scrollTop = target;
  }

  function reconcile(): void {
    if (!isInitialised) {
      isInitialised = true;
      if (!isAtRest() && remaining() <= FOLLOW_BOTTOM_PX) place = "end";
    } else if (!isSuppressed) {
      if (place === "outcome" && !isAtRest()) place = "end";
      if (place === "end") follow();
      else restore();
    }
    capture();
  }

  function follow(): void {
    if (!isAtRest()) {
      scrollTo(container.scrollHeight);
      return;
    }
    const outcome = container.querySelector(OUTCOMES);
    if (!outcome) return;
    place = "outcome";
    const { top } = container.getBoundingClientRect();
    scrollTo(container.scrollTop + outcome.getBoundingClientRect().top - top - OUTCOME_GAP_PX);
  }

  function restore(): void {
    const { top } = container.getBoundingClientRect();
    for (const anchor of anchors) {
      const box = findScrollAnchor(container, anchor)?.getBoundingClientRect();
      if (!box || box.height === 0) continue;
      const moved = box.top - top - anchor.offset;
      if (Math.abs(moved) >= 0.5) scrollTo(container.scrollTop + moved);
      return;
    }
  }

  /** An opening part pushes what is below it; the view itself stays. */
  function suppressForToggle(): void {
    isSuppressed = true;
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        isSuppressed = false;
      });
    });
  }

  const isInside = (target: EventTarget | null, selector: string) =>
    target instanceof Element && target.closest(selector) !== null;

  const handlers = {
    wheel(event: WheelEvent) {
      hasIntent = true;
      if (event.deltaY >= 0 || container.scrollHeight - container.clientHeight <= 2) return;
      place = "reading";
      capture();
    },
    touchmove() {
      hasIntent = true;
    },
    pointerdown({ target }: PointerEvent) {
      if (isInside(target, TOGGLES)) suppressForToggle();
      else hasIntent = true;
    },
    // A press lasts longer than two frames: the part opens only now.
    click({ target }: MouseEvent) {
      if (isInside(target, TOGGLES)) suppressForToggle();
    },
    keydown(event: KeyboardEvent) {
      const { target, key } = event;
      if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
      if (isInside(target, TOGGLES) && (key === "Enter" || key === " ")) suppressForToggle();
      else if (SCROLL_KEYS.has(key) && !isInside(target, CONTROLS)) hasIntent = true;
    },
    scroll() {
      const isOwn = ownTarget !== undefined && Math.abs(container.scrollTop - ownTarget) <= 1;
      ownTarget = undefined;
      if (isOwn) return;
      if (remaining() <= FOLLOW_BOTTOM_PX) {
        place = "end";
        hasIntent = false;
        anchors = [];
      } else if (hasIntent || isAtRest() || place !== "end") {
        // Also a move of the focus scrolls; old anchors would pull the view back.
        place = "reading";
        capture();
      }
    },
  };

  const stop = new AbortController();
  const options = { capture: true, passive: true, signal: stop.signal };
  container.addEventListener("wheel", handlers.wheel, options);
  container.addEventListener("touchmove", handlers.touchmove, options);
  container.addEventListener("pointerdown", handlers.pointerdown, options);
  container.addEventListener("click", handlers.click, options);
  container.addEventListener("keydown", handlers.keydown, options);
  container.addEventListener("scroll", handlers.scroll, options);

  return {
    reconcile,
    dispose() {
      stop.abort();
      cancelAnimationFrame(frame);
    },
  };
}
