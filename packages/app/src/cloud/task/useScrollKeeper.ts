import { type RefObject, useLayoutEffect, useRef } from "react";
import { useLatest } from "../../ui/hooks";
import { createScrollKeeper } from "./scrollKeeper";

/** Keeps the reader's place in a scrolling record whenever it is drawn anew, or it or its window changes its size. */
export function useScrollKeeper(ref: RefObject<HTMLElement | null>, enabled: boolean, isAtRest: boolean): void {
  const atRest = useLatest(isAtRest);
  const reconcile = useRef<() => void>(undefined);
  useLayoutEffect(() => {
    const container = ref.current;
    if (!enabled || !container) return;
    const keeper = createScrollKeeper(container, () => atRest.current);
    reconcile.current = keeper.reconcile;
    const sizes = new ResizeObserver(keeper.reconcile);
    sizes.observe(container);
    for (const content of container.children) sizes.observe(content);
    return () => {
      reconcile.current = undefined;
      sizes.disconnect();
      keeper.dispose();
    };
  }, [ref, enabled, atRest]);
  useLayoutEffect(() => reconcile.current?.());
}
