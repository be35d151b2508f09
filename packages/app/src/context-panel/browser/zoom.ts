const BROWSER_ZOOM_STEPS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3] as const;
export const MIN_BROWSER_ZOOM = 0.25;
export const MAX_BROWSER_ZOOM = 3;
/** A page may report a factor that differs slightly from its step. */
const TOLERANCE = 0.001;

export function nextZoomOut(factor: number): number {
  return BROWSER_ZOOM_STEPS.findLast((step) => step < factor - TOLERANCE) ?? MIN_BROWSER_ZOOM;
}

export function nextZoomIn(factor: number): number {
  return BROWSER_ZOOM_STEPS.find((step) => step > factor + TOLERANCE) ?? MAX_BROWSER_ZOOM;
}
