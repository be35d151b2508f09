/** One measured figure; `ok` says whether it keeps its limit. */
export interface BenchRow {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  readonly limit?: number;
  readonly ok?: boolean;
}

export function row(name: string, value: number, unit: string, limit?: number): BenchRow {
  return limit === undefined ? { name, value, unit } : { name, value, unit, limit, ok: value <= limit };
}

export function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
}
