/**
 * By how much the side rail has to grow to a width; without one given, how much it will still grow while it opens or
 * closes. Undefined where there is no rail.
 */
export function railWidthDelta(element: Element, width?: number): number | undefined {
  const app = element.closest<HTMLElement>('[data-testid="app"]');
  const rail = app?.querySelector("#global-rail");
  const target = width ?? Number.parseFloat(app?.style.getPropertyValue("--left-w") ?? "");
  return rail && target > 0 ? target - rail.getBoundingClientRect().width : undefined;
}

export const isRailMoving = (element: Element): boolean => Math.abs(railWidthDelta(element) ?? 0) > 1;
