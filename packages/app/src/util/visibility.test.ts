import { expect, test } from "vitest";
import { testPage } from "../../test/page";
import { startVisibleInterval } from "./visibility";

test("ticks at once and while the page is seen, and says once that it is hidden", async () => {
  const page = testPage();
  const log: string[] = [];
  const stop = startVisibleInterval(
    () => log.push(`tick ${page.clock.now()}`),
    1000,
    () => log.push("hidden"),
    { timers: page.clock },
  );
  await page.clock.advance(1500);
  page.setHidden(true);
  page.setHidden(true);
  await page.clock.advance(5000);
  page.setHidden(false);
  expect(log).toEqual(["tick 0", "tick 1000", "hidden", "tick 6500"]);
  stop();
  await page.clock.advance(5000);
  expect(log).toHaveLength(4);
});
