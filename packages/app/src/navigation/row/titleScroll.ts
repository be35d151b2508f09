import { watchMediaQuery } from "../../util/visibility";

const PIXELS_PER_SECOND = 28;
const MIN_TRAVEL_MS = 800;
const HOLD_MS = 900;
const START_DELAY_MS = 450;

export interface TitleScrollPlan {
  readonly distance: number;
  readonly duration: number;
  readonly keyframes: readonly { readonly offset: number; readonly transform: string }[];
}

/** How a title that is wider than its box moves to its end and back; nothing when it fits. */
export function sessionTitleScrollPlan(
  visibleWidth: number,
  textWidth: number,
  direction: "ltr" | "rtl" = "ltr",
): TitleScrollPlan | undefined {
  if (!Number.isFinite(visibleWidth) || !Number.isFinite(textWidth)) return undefined;
  if (visibleWidth <= 0 || textWidth - visibleWidth <= 1) return undefined;
  const distance = Math.ceil(textWidth - visibleWidth);
  const travel = Math.max(MIN_TRAVEL_MS, (distance / PIXELS_PER_SECOND) * 1000);
  const duration = 2 * travel + 2 * HOLD_MS;
  const end = direction === "rtl" ? distance : -distance;
  const at = (time: number, shift: number) => ({ offset: time / duration, transform: `translateX(${shift}px)` });
  return {
    distance,
    duration,
    keyframes: [at(0, 0), at(HOLD_MS, 0), at(HOLD_MS + travel, end), at(2 * HOLD_MS + travel, end), at(duration, 0)],
  };
}

interface Marquee {
  readonly id: string;
  readonly animation: Animation;
  /** Elements that get their tooltips back afterwards: these would repeat the moving title. */
  readonly silenced: readonly (readonly [element: HTMLElement, title: string])[];
}

const closest = (target: EventTarget | null, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null;

/**
 * Lets a title that is cut off move past while the pointer rests on it or its row has the keyboard's focus. One title of
 * the container moves at a time. Returns the function that ends it.
 */
export function bindSessionTitleScroll(container: HTMLElement): () => void {
  const reducedMotion = watchMediaQuery("(prefers-reduced-motion: reduce)");
  const listeners = new AbortController();
  let target: HTMLElement | undefined;
  let marquee: Marquee | undefined;
  let isByKeyboard = false;

  const stopMarquee = () => {
    if (!marquee) return;
    marquee.animation.cancel();
    for (const [element, title] of marquee.silenced) if (element.title === "") element.title = title;
    target?.removeAttribute("data-title-scrolling");
    marquee = undefined;
  };

  const refresh = () => {
    const box = target;
    if (!box) return;
    const text = box.querySelector<HTMLElement>(".sitem-title-text");
    const row = box.closest("button");
    if (!text || !container.contains(box) || box.clientWidth === 0 || row?.disabled) return release();
    const direction = getComputedStyle(box).direction === "rtl" ? "rtl" : "ltr";
    const plan = sessionTitleScrollPlan(box.clientWidth, text.getBoundingClientRect().width, direction);
    if (!plan || reducedMotion.getSnapshot() || document.hidden || !text.animate) return stopMarquee();
    const id = `${plan.distance}:${text.textContent}`;
    if (marquee?.id === id) return;
    stopMarquee();
    const silenced = [box, row].flatMap((element) => (element?.title ? [[element, element.title] as const] : []));
    for (const [element] of silenced) element.title = "";
    box.dataset["titleScrolling"] = "true";
    const animation = text.animate([...plan.keyframes], {
      duration: plan.duration,
      delay: START_DELAY_MS,
      iterations: Number.POSITIVE_INFINITY,
    });
    marquee = { id, animation, silenced };
  };

  const sizes = new ResizeObserver(refresh);
  const content = new MutationObserver(refresh);

  function release(): void {
    stopMarquee();
    sizes.disconnect();
    content.disconnect();
    target = undefined;
  }

  const aim = (box: HTMLElement | null) => {
    if (box === (target ?? null)) return;
    release();
    if (!box) return;
    target = box;
    refresh();
    // Looking at it may have shown that there is nothing to move.
    if (!target) return;
    sizes.observe(box);
    const text = box.querySelector(".sitem-title-text");
    if (text) sizes.observe(text);
    content.observe(container, { subtree: true, childList: true, characterData: true });
  };

  const releaseAll = () => {
    isByKeyboard = false;
    release();
  };
  const { signal } = listeners;
  container.addEventListener(
    "pointermove",
    (event) => {
      if (event.pointerType !== "mouse") return;
      isByKeyboard = false;
      aim(closest(event.target, ".sitem-t"));
    },
    { signal },
  );
  container.addEventListener(
    "pointerout",
    (event) => {
      if (!isByKeyboard && closest(event.target, ".sitem-t") && !closest(event.relatedTarget, ".sitem-t")) release();
    },
    { signal },
  );
  container.addEventListener(
    "focusin",
    (event) => {
      const row = closest(event.target, '[data-testid="session-item"]');
      if (!row?.matches(":focus-visible")) return releaseAll();
      isByKeyboard = true;
      aim(row.querySelector<HTMLElement>(".sitem-t"));
    },
    { signal },
  );
  container.addEventListener("focusout", releaseAll, { signal });
  container.addEventListener("pointerdown", releaseAll, { signal });
  container.addEventListener(
    "scroll",
    () => {
      if (!isByKeyboard) release();
    },
    { signal, capture: true },
  );
  window.addEventListener("blur", releaseAll, { signal });
  document.addEventListener("visibilitychange", releaseAll, { signal });
  const stopMotion = reducedMotion.subscribe(refresh);

  return () => {
    listeners.abort();
    stopMotion();
    release();
  };
}
