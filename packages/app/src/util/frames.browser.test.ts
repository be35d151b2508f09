import { afterEach, expect, test, vi } from "vitest";
import { createFrameCoalescer } from "./frames";

afterEach(() => vi.restoreAllMocks());

test("a frame that was waited for when the page got hidden still runs", async () => {
  vi.spyOn(window, "requestAnimationFrame").mockReturnValue(1);
  const callback = vi.fn();
  const coalescer = createFrameCoalescer(callback);
  coalescer.request();
  vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
  expect(callback).toHaveBeenCalledTimes(1);
  coalescer.request();
  await expect.poll(() => callback).toHaveBeenCalledTimes(2);
  coalescer.dispose();
});
