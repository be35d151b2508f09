import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { createLocalCalendarDayStore } from "../util/day";
import type { Store } from "../util/store";

const MIN_SECOND_STEP_MS = 50;

export const useStoreValue = <T>(store: Store<T>): T => useSyncExternalStore(store.subscribe, store.getSnapshot);

/** The time, once a second while enabled and the page is visible; the steps fall on whole seconds since `since`. */
export function useSecondClock(enabled: boolean, since?: number): number {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    if (!enabled) return;
    let timer: ReturnType<typeof setTimeout>;
    const read = (): void => {
      if (!document.hidden) setNow(Date.now());
    };
    read();
    const elapsed = Math.max(0, Date.now() - (since ?? 0));
    timer = setTimeout(
      () => {
        read();
        timer = setInterval(read, 1000);
      },
      Math.max(MIN_SECOND_STEP_MS, 1000 - (elapsed % 1000)),
    );
    document.addEventListener("visibilitychange", read);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("visibilitychange", read);
    };
  }, [enabled, since]);
  return now;
}

/** All views follow the same day with one timer. */
const calendarDay = createLocalCalendarDayStore();
const subscribeNever = () => () => {};
const noDay = () => 0;

/** Today's local midnight, moving on by itself; 0 while disabled. */
export function useLocalCalendarDay(enabled = true): number {
  return useSyncExternalStore(
    enabled ? calendarDay.subscribe : subscribeNever,
    enabled ? calendarDay.getSnapshot : noDay,
  );
}

export interface ElementSize {
  width: number;
  height: number;
}

/** Size of an element's content box; nothing before the first measurement. */
export function useElementSize(ref: RefObject<Element | null>): ElementSize | undefined {
  const [size, setSize] = useState<ElementSize>();
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    const sizes = new ResizeObserver(([entry]) => {
      if (!entry) return;
      const { width, height } = entry.contentRect;
      setSize((last) => (last?.width === width && last.height === height ? last : { width, height }));
    });
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [ref]);
  return size;
}

/** Whether any part of an element is on screen. */
export function useIsVisible(ref: RefObject<Element | null>): boolean {
  const [visible, setVisible] = useState(false);
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    const sights = new IntersectionObserver((entries) => setVisible(entries.at(-1)?.isIntersecting === true));
    sights.observe(element);
    return () => sights.disconnect();
  }, [ref]);
  return visible;
}

type CopyState = "idle" | "copied" | "failed";

export interface CopyMark {
  state: CopyState;
  copy: (text: string) => Promise<boolean>;
}

/** Copies texts and remembers for a moment that it worked. A failure stays until the next try. */
export function useCopyMark(shownMs = 1400): CopyMark {
  const [state, setState] = useState<CopyState>("idle");
  const latest = useRef(0);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(
    () => () => {
      latest.current += 1;
      clearTimeout(timer.current);
    },
    [],
  );
  const copy = useCallback(
    async (text: string): Promise<boolean> => {
      latest.current += 1;
      const mine = latest.current;
      let copied = true;
      try {
        await navigator.clipboard.writeText(text);
      } catch {
        // No permission, or the window has lost the focus: the caller shows it.
        copied = false;
      }
      if (mine !== latest.current) return copied;
      clearTimeout(timer.current);
      setState(copied ? "copied" : "failed");
      if (copied && Number.isFinite(shownMs)) timer.current = setTimeout(() => setState("idle"), shownMs);
      return copied;
    },
    [shownMs],
  );
  return { state, copy };
}

/** The newest value, for handlers that must not restart an effect when it changes. */
export function useLatest<T>(value: T): RefObject<T> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}
