interface ZoomRange {
  readonly min: number;
  readonly max: number;
  readonly step: number;
}

export function zoomBy(zoom: number, steps: number, { min, max, step }: ZoomRange): number {
  return Math.min(max, Math.max(min, Math.round((zoom + steps * step) * 100) / 100));
}
