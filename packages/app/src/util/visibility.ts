import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { Store } from "./store";

/** The user sees the page and works in it. */
export function isPageActive(page: Document = document): boolean {
  return !page.hidden && page.hasFocus();
}

export interface VisibilityEnvironment {
  readonly document: Pick<EventTarget, "addEventListener" | "removeEventListener">;
  readonly window: Pick<EventTarget, "addEventListener" | "removeEventListener">;
  readonly visible: () => boolean;
  readonly timers: Timers;
}

/**
 * Ticks at once and then at the interval, but only while the page is active. `onHidden` hears when it stops being so.
 * Returns the function that ends it.
 */
export function startVisibleInterval(
  tick: () => void,
  intervalMs: number,
  onHidden?: () => void,
  environment: Partial<VisibilityEnvironment> = {},
): () => void {
  const page = environment.document ?? document;
  const view = environment.window ?? window;
  const { visible = () => isPageActive(), timers = systemTimers } = environment;
  let wasVisible = false;
  let isDisposed = false;
  let stopTimer = () => {};

  const run = () => {
    stopTimer = timers.after(intervalMs, run);
    tick();
  };
  const check = () => {
    const isVisible = visible();
    if (isDisposed || isVisible === wasVisible) return;
    wasVisible = isVisible;
    if (isVisible) {
      run();
      return;
    }
    stopTimer();
    onHidden?.();
  };

  page.addEventListener("visibilitychange", check);
  view.addEventListener("focus", check);
  view.addEventListener("blur", check);
  check();
  return () => {
    isDisposed = true;
    stopTimer();
    page.removeEventListener("visibilitychange", check);
    view.removeEventListener("focus", check);
    view.removeEventListener("blur", check);
  };
}

/** Whether a media query matches, as a store: for wishes such as "(prefers-reduced-motion: reduce)". */
export function watchMediaQuery(query: string): Store<boolean> {
  const list = globalThis.matchMedia?.(query);
  return {
    getSnapshot: () => list?.matches ?? false,
    subscribe(listener) {
      list?.addEventListener("change", listener);
      return () => list?.removeEventListener("change", listener);
    },
  };
}
