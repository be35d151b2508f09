/**
 * Counts how often views render or do expensive work, for a tool that put the audit object on the page. Without it every
 * call is one look at a global, so hot views may call it on each render.
 */
type Counts = Record<string, number>;

interface PerformanceAudit {
  /** A gauge of its own, not a group. */
  activeBrowserActivitySubscriptions?: number;
  rowRendersBySession?: Record<string, Counts>;
  [group: string]: Counts | Record<string, Counts> | number | undefined;
}

declare global {
  var __ORVANE_PERFORMANCE_AUDIT__: PerformanceAudit | undefined;
}

export function bumpPerformanceAuditCount(group: string, key: string, rowKey?: string): void {
  const audit = globalThis.__ORVANE_PERFORMANCE_AUDIT__;
  if (!audit) return;
  if (group !== "rowRendersBySession") {
    const counts = groupOf(audit, group);
    counts[key] = (counts[key] ?? 0) + 1;
  } else if (rowKey !== undefined) {
    audit.rowRendersBySession ??= {};
    const rows = audit.rowRendersBySession[key] ?? {};
    rows[rowKey] = (rows[rowKey] ?? 0) + 1;
    audit.rowRendersBySession[key] = rows;
  }
}

export function setPerformanceAuditValue(group: string, key: string, value: number): void {
  const audit = globalThis.__ORVANE_PERFORMANCE_AUDIT__;
  if (audit) groupOf(audit, group)[key] = value;
}

/** Levels never fall below 0. */
export function adjustPerformanceAuditGauge(group: string, key: string, delta: number): void {
  const audit = globalThis.__ORVANE_PERFORMANCE_AUDIT__;
  if (!audit) return;
  if (group === "activeBrowserActivitySubscriptions") {
    audit[group] = Math.max(0, (audit[group] ?? 0) + delta);
    return;
  }
  const levels = groupOf(audit, group);
  levels[key] = Math.max(0, (levels[key] ?? 0) + delta);
}

function groupOf(audit: PerformanceAudit, group: string): Counts {
  const known = audit[group];
  if (isCounts(known)) return known;
  const counts: Counts = {};
  audit[group] = counts;
  return counts;
}

function isCounts(value: PerformanceAudit[string]): value is Counts {
  return typeof value === "object";
}
