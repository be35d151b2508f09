import { afterEach, expect, test, vi } from "vitest";
import { createFrameCoalescer, paceAnimations } from "./frames";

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

test("whatever moves without end, the page has thirty pictures a second", async () => {
  paceAnimations();
  const style = document.createElement("style");
  style.textContent =
    "@keyframes fade { to { opacity: 0 } } @keyframes appear { from { opacity: 0 } } [data-paused=true] { animation-play-state: paused !important }";
  document.head.append(style);
  const nextFrame = () => new Promise(requestAnimationFrame);
  const add = (...animations: string[]) =>
    animations.map((animation) => {
      const element = document.createElement("div");
      element.style.animation = `${animation} infinite`;
      document.body.append(element);
      return getComputedStyle(element);
    });
  const styles = add("fade 2.4s linear", "appear 2.4s linear");
  for (const animation of ["fade 1.4s linear", "fade 1.6s ease-in-out alternate"]) {
    for (let frame = 0; frame < 3; frame += 1) await nextFrame();
    styles.push(...add(animation));
  }
  const last = document.body.lastElementChild as HTMLElement;
  last.dataset["paused"] = "true";
  for (let frame = 0; frame < 3; frame += 1) await nextFrame();
  last.dataset["paused"] = "false";
  for (let frame = 0; frame < 3; frame += 1) await nextFrame();

  const pictures = new Set<string>();
  const end = performance.now() + 1000;
  while (performance.now() < end) {
    await nextFrame();
    const [there = 0, back = 0, ...others] = styles.map(({ opacity }) => Number(opacity));
    expect(there + back).toBeCloseTo(1);
    pictures.add([there, ...others].join());
  }
  expect(pictures.size).toBeLessThan(34);
});
