import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { createFrameCoalescer } from "../../util/frames";

/** From everything shown to icons alone. */
const FITS = ["full", "no-effort", "compact-controls", "icons"] as const;
const TOLERANCE_PX = 0.5;
const PILL_MOVE_MS = 180;

function widthOf(row: HTMLElement): number {
  // An open menu stands in the row, but takes no room there.
  const controls = [...row.children].filter((child) => !child.hasAttribute("popover"));
  const widths = controls.map((child) => child.getBoundingClientRect().width).filter((width) => width > 0);
  const gap = Number.parseFloat(getComputedStyle(row).columnGap) || 0;
  return widths.reduce((total, width) => total + width, 0) + gap * Math.max(0, widths.length - 1);
}

function fit(row: HTMLElement): void {
  const { width } = row.getBoundingClientRect();
  if (width === 0) return;
  for (const each of FITS) {
    row.dataset["toolbarFit"] = each;
    if (widthOf(row) <= width + TOLERANCE_PX) return;
  }
}

/** Hides what doesn't fit into the toolbar. `content` is a text that changes with the widths of the controls. */
export function useToolbarFit(rowRef: RefObject<HTMLElement | null>, content: string): void {
  const last = useRef<{ width?: number; move?: Animation }>({});

  const refit = useRef(() => {
    const row = rowRef.current;
    const pill = row?.querySelector<HTMLElement>(".pill-model");
    if (!row || !pill) return;
    const { move } = last.current;
    const before = move?.playState === "running" ? pill.getBoundingClientRect().width : last.current.width;
    move?.cancel();
    fit(row);
    const { width } = pill.getBoundingClientRect();
    last.current.width = width;
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    if (before === undefined || isCalm || Math.abs(width - before) <= TOLERANCE_PX) return;
    last.current.move = pill.animate([{ width: `${before}px` }, { width: `${width}px` }], {
      duration: PILL_MOVE_MS,
      easing: "ease-out",
    });
  });

  // Other content has other widths.
  useLayoutEffect(() => refit.current(), [content]);

  useEffect(() => {
    const row = rowRef.current;
    if (!row) return;
    const frames = createFrameCoalescer(() => refit.current());
    const sizes = new ResizeObserver(frames.request);
    sizes.observe(row);
    document.fonts.addEventListener("loadingdone", frames.request);
    return () => {
      frames.dispose();
      sizes.disconnect();
      document.fonts.removeEventListener("loadingdone", frames.request);
    };
  }, [rowRef]);
}
