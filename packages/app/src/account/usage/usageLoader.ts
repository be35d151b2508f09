import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { loadUsageStats, type UsageLoadResult, type UsageSource } from "./client";
import { emptyLocalUsage } from "./localUsage";
import type { UsageRange, UsageStats } from "./usageStats";

const LOCAL_REFRESH_MS = 1000;

export interface UsageLoadState {
  /** For whom it was loaded. */
  readonly owner: string;
  readonly loading: boolean;
  readonly result?: UsageLoadResult;
}

export interface UsageLoaderOptions {
  readonly client?: UsageSource | undefined;
  readonly local: () => UsageStats;
  /** Tells when `local` may answer differently. */
  readonly subscribeLocal?: ((listener: () => void) => () => void) | undefined;
  readonly range?: UsageRange | undefined;
  readonly onChange: (state: UsageLoadState) => void;
  readonly timers?: Timers;
}

export interface UsageLoader {
  load(owner: string): Promise<void>;
  dispose(): void;
}

/** Loads once for each owner. Figures of the loaded conversations follow them, at most once a second. */
export function createUsageLoader(options: UsageLoaderOptions): UsageLoader {
  const { client, local, subscribeLocal, range, onChange, timers = systemTimers } = options;
  let cancel = () => {};
  let isDisposed = false;

  function followLocal(owner: string, result: UsageLoadResult, signal: AbortSignal): void {
    let stopTimer: (() => void) | undefined;
    const refresh = () => {
      stopTimer = undefined;
      onChange({ owner, loading: false, result: { ...result, stats: local() } });
    };
    const stop = subscribeLocal?.(() => {
      stopTimer ??= timers.after(LOCAL_REFRESH_MS, refresh);
    });
    signal.addEventListener("abort", () => {
      stop?.();
      stopTimer?.();
    });
  }

  return {
    async load(owner) {
      if (isDisposed) return;
      cancel();
      const controller = new AbortController();
      const { signal } = controller;
      cancel = () => controller.abort();
      onChange({ owner, loading: true });
      const result = await loadUsageStats(client, local, range, signal).catch(
        (error: unknown): UsageLoadResult => ({ stats: emptyLocalUsage(), source: "local", error }),
      );
      if (signal.aborted) return;
      onChange({ owner, loading: false, result });
      if (result.source === "local") followLocal(owner, result, signal);
    },
    dispose() {
      isDisposed = true;
      cancel();
    },
  };
}
