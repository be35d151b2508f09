import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { MemoryPressure, MemoryTarget } from "@ostrel/protocol/bridge";

const ENGINE_MEMORY_BUDGET_BYTES = 3 * 1024 ** 3;
const RENDERER_MEMORY_BUDGET_BYTES = 1536 * 1024 ** 2;
const MEMORY_WARN_RATIO = 0.8;
const MEMORY_CRITICAL_RATIO = 0.9;
const SAMPLE_INTERVAL_MS = 20_000;

export interface MemoryReading {
  readonly engineRSSBytes?: number | undefined;
  readonly rendererBytes?: number | undefined;
}

export interface MemoryBudgets {
  readonly engineBudgetBytes?: number;
  readonly rendererBudgetBytes?: number;
}

function memoryTarget(usedBytes: number | undefined, budgetBytes: number): MemoryTarget | undefined {
  if (usedBytes === undefined || !Number.isFinite(usedBytes) || usedBytes < 0) return undefined;
  if (!Number.isFinite(budgetBytes) || budgetBytes <= 0) return undefined;
  return { usedBytes: Math.round(usedBytes), budgetBytes, ratio: Math.round((usedBytes / budgetBytes) * 100) / 100 };
}

/** How close the engine and the largest page are to their budgets; null when nothing could be measured. */
export function memoryPressure(reading: MemoryReading, budgets: MemoryBudgets = {}): MemoryPressure | null {
  const engine = memoryTarget(reading.engineRSSBytes, budgets.engineBudgetBytes ?? ENGINE_MEMORY_BUDGET_BYTES);
  const renderer = memoryTarget(reading.rendererBytes, budgets.rendererBudgetBytes ?? RENDERER_MEMORY_BUDGET_BYTES);
  if (!engine && !renderer) return null;
  const ratio = Math.max(engine?.ratio ?? 0, renderer?.ratio ?? 0);
  const level = ratio >= MEMORY_CRITICAL_RATIO ? "critical" : ratio >= MEMORY_WARN_RATIO ? "warn" : "ok";
  return { level, ...(engine ? { engine } : {}), ...(renderer ? { renderer } : {}) };
}

/** Whether pages have to hear of the new state. */
export function memoryPressureChanged(sent: MemoryPressure | null, next: MemoryPressure | null): boolean {
  if (sent === next) return false;
  if (next === null) return false; // a sample that yielded nothing clears no alarm
  if (sent === null) return next.level !== "ok";
  if (sent.level !== next.level) return true;
  if (next.level === "ok") return false;
  return sent.engine?.ratio !== next.engine?.ratio || sent.renderer?.ratio !== next.renderer?.ratio;
}

/** Takes a sample every 20 s and reports what changes. One sample at a time. */
export function createMemoryPressureWatch(parts: {
  readonly sample: () => MemoryReading | Promise<MemoryReading>;
  readonly onChange: (pressure: MemoryPressure) => void;
  readonly intervalMs?: number;
  readonly budgets?: MemoryBudgets;
  readonly timers?: Timers;
}): { start(): void; dispose(): void } {
  const { sample, onChange, intervalMs = SAMPLE_INTERVAL_MS, budgets, timers = systemTimers } = parts;
  let sent: MemoryPressure | null = null;
  let disposed = false;
  let sampling = false;
  let cancel = () => {};

  const arm = () => {
    cancel();
    cancel = timers.after(intervalMs, () => void takeSample());
  };

  const takeSample = async () => {
    if (sampling) {
      arm();
      return;
    }
    sampling = true;
    let next: MemoryPressure | null = null;
    try {
      next = memoryPressure(await sample(), budgets);
    } catch {
      // without a sample the state that was sent last holds
    }
    sampling = false;
    if (disposed) return;
    if (next && memoryPressureChanged(sent, next)) {
      sent = next;
      try {
        onChange(next);
      } catch (error) {
        console.error("memory pressure could not be reported:", error);
      }
    }
    arm();
  };

  return {
    start() {
      if (!disposed) arm();
    },
    dispose() {
      disposed = true;
      cancel();
    },
  };
}
