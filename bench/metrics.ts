import type { Page } from "playwright-core";

/** What the page's main thread has spent: processor time, so that other programs on the machine don't count. */
export async function openMetrics(page: Page) {
  const protocol = await page.context().newCDPSession(page);
  await protocol.send("Performance.enable", { timeDomain: "threadTicks" });
  return {
    async readMs(name: "TaskDuration" | "ScriptDuration"): Promise<number> {
      const { metrics } = await protocol.send("Performance.getMetrics");
      return 1000 * (metrics.find((metric) => metric.name === name)?.value ?? Number.NaN);
    },
    close: () => protocol.detach(),
  };
}
