import { type PointerEvent, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";

const HOLD_DELAY_MS = 160;
const LONGEST_FRAME_MS = 32;
const HOLD_SPEED = 0.45; // px for each ms
const CLICK_DISTANCE = 160;

export interface TabOverflow {
  readonly overflowing: boolean;
  readonly atStart: boolean;
  readonly atEnd: boolean;
}

export interface TabStripRefs {
  readonly strip: RefObject<HTMLElement | null>;
  readonly scroller: RefObject<HTMLElement | null>;
  readonly track: RefObject<HTMLElement | null>;
}

function revealSelected(scroller: HTMLElement): void {
  const tab = scroller.querySelector('[role="tab"][aria-selected="true"]');
  if (!tab) return;
  const area = scroller.getBoundingClientRect();
  const box = tab.getBoundingClientRect();
  const left = box.left - area.left;
  const right = box.right - area.right;
  if (left < 0) scroller.scrollLeft += left;
  // Of a tab that is wider than the area the beginning shows.
  else if (right > 0) scroller.scrollLeft += Math.min(right, left);
}

/** Whether the tabs fit. Keeps the selected one in view; `tabs` changes with whatever changes the tabs. */
export function useTabOverflow({ strip, scroller, track }: TabStripRefs, tabs: string): TabOverflow {
  const [state, setState] = useState<TabOverflow>({ overflowing: false, atStart: true, atEnd: true });
  const measure = useCallback(() => {
    if (!strip.current || !scroller.current || !track.current) return;
    const { scrollLeft, clientWidth, scrollWidth } = scroller.current;
    const next = {
      overflowing: track.current.scrollWidth > strip.current.clientWidth,
      atStart: scrollLeft <= 1,
      atEnd: scrollLeft + clientWidth >= scrollWidth - 1,
    };
    setState((current) => (JSON.stringify(current) === JSON.stringify(next) ? current : next));
  }, [strip, scroller, track]);

  // The selected tab moves when `tabs` changes.
  useLayoutEffect(() => {
    measure();
    if (scroller.current) revealSelected(scroller.current);
  }, [measure, scroller, tabs, state.overflowing]);

  useEffect(() => {
    const area = scroller.current;
    const sizes = new ResizeObserver(() => {
      measure();
      if (area) revealSelected(area);
    });
    for (const { current } of [strip, track, scroller]) if (current) sizes.observe(current);
    area?.addEventListener("scroll", measure, { passive: true });
    return () => {
      sizes.disconnect();
      area?.removeEventListener("scroll", measure);
    };
  }, [measure, strip, scroller, track]);
  return state;
}

/** A scroll button: a click moves by a step, a hold moves on and on. */
export function useHoldScroll(scroller: RefObject<HTMLElement | null>, direction: 1 | -1) {
  const hold = useRef<(() => void) | undefined>(undefined);
  const hasMoved = useRef(false);

  const end = useCallback(() => {
    hold.current?.();
    hold.current = undefined;
  }, []);
  useEffect(() => end, [end]);

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || !event.isPrimary) return;
    end();
    hasMoved.current = false;
    event.currentTarget.setPointerCapture(event.pointerId);
    const startedAt = performance.now();
    let previous = startedAt;
    let frame = 0;
    const step = (now: number) => {
      const area = scroller.current;
      if (area && now - startedAt >= HOLD_DELAY_MS) {
        const before = area.scrollLeft;
        const distance = direction * Math.min(now - previous, LONGEST_FRAME_MS) * HOLD_SPEED;
        area.scrollTo({ left: before + distance, behavior: "instant" });
        if (area.scrollLeft !== before) hasMoved.current = true;
      }
      previous = now;
      frame = requestAnimationFrame(step);
    };
    frame = requestAnimationFrame(step);
    const enders = ["pointerup", "pointercancel", "blur"] as const;
    for (const name of enders) window.addEventListener(name, end);
    hold.current = () => {
      cancelAnimationFrame(frame);
      for (const name of enders) window.removeEventListener(name, end);
    };
  };

  const onClick = () => {
    // This click ends a hold, which has already scrolled the tabs.
    if (hasMoved.current) {
      hasMoved.current = false;
      return;
    }
    const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
    scroller.current?.scrollBy({ left: direction * CLICK_DISTANCE, behavior: isStill ? "instant" : "smooth" });
  };
  return { onPointerDown, onPointerLeave: end, onLostPointerCapture: end, onClick };
}
