/** By how much the side rail will still grow, while it opens or closes. Undefined where there is no rail. */
export function railWidthDelta(element: Element): number | undefined {
  const app = element.closest<HTMLElement>('[data-testid="app"]');
  const rail = app?.querySelector("#global-rail");
  const target = Number.parseFloat(app?.style.getPropertyValue("--left-w") ?? "");
  return rail && target > 0 ? target - rail.getBoundingClientRect().width : undefined;
}

export const isRailMoving = (element: Element): boolean => Math.abs(railWidthDelta(element) ?? 0) > 1;
