import { afterEach, expect, test } from "vitest";
import { adjustPerformanceAuditGauge, bumpPerformanceAuditCount, setPerformanceAuditValue } from "./audit";

afterEach(() => {
  globalThis.__ORVANE_PERFORMANCE_AUDIT__ = undefined;
});

function countEverything() {
  bumpPerformanceAuditCount("terminalFits", "t1");
  bumpPerformanceAuditCount("terminalFits", "t1");
  bumpPerformanceAuditCount("rowRendersBySession", "s1", "r1");
  bumpPerformanceAuditCount("rowRendersBySession", "s1");
  setPerformanceAuditValue("terminalBufferedBytes", "t1", 9);
  adjustPerformanceAuditGauge("activeTerminalSockets", "t1", -1);
  adjustPerformanceAuditGauge("activeBrowserActivitySubscriptions", "window", 1);
}

test("counts only into an audit that somebody attached", () => {
  countEverything();
  expect(globalThis.__ORVANE_PERFORMANCE_AUDIT__).toBeUndefined();
  globalThis.__ORVANE_PERFORMANCE_AUDIT__ = { activeBrowserActivitySubscriptions: 0 };
  countEverything();
  expect(globalThis.__ORVANE_PERFORMANCE_AUDIT__).toEqual({
    terminalFits: { t1: 2 },
    rowRendersBySession: { s1: { r1: 1 } },
    terminalBufferedBytes: { t1: 9 },
    activeTerminalSockets: { t1: 0 },
    activeBrowserActivitySubscriptions: 1,
  });
});
