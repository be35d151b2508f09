import { type RefObject, useEffect, useState } from "react";
import { createFrameCoalescer } from "../../util/frames";

/** True as soon as the reader can see the conversation; with no rows as soon as it is loaded. */
export function useFirstVisiblePaint(
  containerRef: RefObject<HTMLElement | null>,
  hydrated: boolean,
  rowCount: number,
): boolean {
  const [isPainted, setPainted] = useState(false);
  const hasRows = rowCount > 0;
  useEffect(() => {
    if (!hydrated) {
      setPainted(false);
      return;
    }
    const container = containerRef.current;
    if (isPainted) return;
    if (!hasRows) {
      setPainted(true);
      return;
    }
    if (!container) return;
    const check = createFrameCoalescer(() => {
      if (isInSight(container)) setPainted(true);
    });
    const sizes = new ResizeObserver(check.request);
    sizes.observe(container);
    if (container.firstElementChild) sizes.observe(container.firstElementChild);
    const changes = new MutationObserver(check.request);
    changes.observe(container, { childList: true, subtree: true, attributeFilter: ["style", "class"] });
    container.addEventListener("scroll", check.request, { passive: true });
    check.request();
    return () => {
      check.dispose();
      sizes.disconnect();
      changes.disconnect();
      container.removeEventListener("scroll", check.request);
    };
  }, [containerRef, hydrated, hasRows, isPainted]);
  return hydrated && isPainted;
}

/** Whether a row is in view, or what follows the last row, if that alone fills the view. */
function isInSight(container: HTMLElement): boolean {
  const viewport = container.getBoundingClientRect();
  if (viewport.height <= 0) return false;
  const tail = container.querySelector(".thread-tail")?.getBoundingClientRect();
  if (tail && tail.top <= viewport.top && tail.bottom > viewport.top) return true;
  return [...container.querySelectorAll(".thread-message")].some((row) => {
    const { top, bottom, height } = row.getBoundingClientRect();
    return height > 0 && bottom > viewport.top && top < viewport.bottom;
  });
}
