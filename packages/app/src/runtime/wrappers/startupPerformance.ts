/** Counters of the start-up for measurements. They exist only while a mark in the tab's storage asks for them. */
export interface StartupPerformanceCounters {
  requests: number;
  active: number;
  peak: number;
  queued: number;
  completed: number;
  failed: number;
  elapsedMs: number;
  /** Reads of whole workflow runs. */
  fullGraphs: number;
  stages: Record<StartupStage, { requests: number; elapsedMs: number }>;
  computations: Record<string, number>;
  sessionReadRetries?: number;
}

export type StartupStage = "models" | "sessions" | "metadata";

declare global {
  var __ORVANE_STARTUP_PERFORMANCE__: StartupPerformanceCounters | undefined;
}

const STORAGE_KEY = "ostrel.performanceDiagnostics";

export function enableStartupPerformanceCounters(): void {
  try {
    if (globalThis.sessionStorage?.getItem(STORAGE_KEY) !== "1") return;
  } catch {
    // Without access to the storage there is no mark.
    return;
  }
  globalThis.__ORVANE_STARTUP_PERFORMANCE__ = {
    requests: 0,
    active: 0,
    peak: 0,
    queued: 0,
    completed: 0,
    failed: 0,
    elapsedMs: 0,
    fullGraphs: 0,
    stages: {
      models: { requests: 0, elapsedMs: 0 },
      sessions: { requests: 0, elapsedMs: 0 },
      metadata: { requests: 0, elapsedMs: 0 },
    },
    computations: {},
  };
}

export function getStartupPerformanceCounters(): StartupPerformanceCounters | undefined {
  return globalThis.__ORVANE_STARTUP_PERFORMANCE__;
}

export function countStartupComputation(name: string, count = 1): void {
  const computations = getStartupPerformanceCounters()?.computations;
  if (computations) computations[name] = (computations[name] ?? 0) + count;
}
