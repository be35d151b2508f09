import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type AdaptiveForeground, createAdaptiveWeatherForeground } from "./adaptiveForeground";
import type { ScenePoint } from "./foregroundTargets";

const COLOUR = "--home-scene-local-color";

let root: HTMLElement;
let foreground: AdaptiveForeground;
/** Night on the left half, day on the right. */
const sample = vi.fn((points: readonly ScenePoint[]) => points.map(({ x }) => (x < 0.5 ? [0, 0, 0] : [1, 1, 1])));

const element = (id: string) => root.querySelector<HTMLElement>(`#${id}`) ?? root;
const inks = () =>
  Object.fromEntries(
    Array.from(root.querySelectorAll("[id]"), (one) => [one.id, one.getAttribute("data-home-foreground-tone")]),
  );
const evaluate = () => vi.advanceTimersByTimeAsync(250);

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  root = document.body.appendChild(document.createElement("div"));
  root.style.cssText = "position: relative; width: 400px; height: 200px";
  root.dataset["weatherActive"] = "true";
  root.innerHTML = `
    <span id="left" data-home-scene-surface="label" data-home-scene-role="secondary" style="${COLOUR}: red">Tide</span>
    <div class="wdg-clock" style="position: absolute; right: 0"><span id="clock" class="wc-time">09:41</span></div>
    <div class="galaxy-inspector"><span id="covered" data-home-scene-surface="label">Gauge</span></div>`;
  foreground = createAdaptiveWeatherForeground({ root, sample });
  await evaluate();
});
afterEach(() => {
  foreground.destroy();
  root.remove();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("each text on the sky gets the ink for its own place, and follows when it moves", async () => {
  expect(inks()).toEqual({ left: "light", clock: "dark", covered: null });
  expect(element("left").style.getPropertyValue(COLOUR)).toContain("var(--home-scene-adaptive-light) 78.0%");
  element("left").style.marginLeft = "300px";
  root.dataset["scratch"] = "true";
  await evaluate();
  expect(inks()).toEqual({ left: "dark", clock: null, covered: null });
});

test("a window without focus has its inks too, and follows no moving sky", async () => {
  foreground.destroy();
  vi.spyOn(document, "hasFocus").mockReturnValue(false);
  // The test's own page may get the focus meanwhile.
  const ignore = (event: Event) => event.stopImmediatePropagation();
  window.addEventListener("focus", ignore, { capture: true });
  onTestFinished(() => window.removeEventListener("focus", ignore, { capture: true }));
  foreground = createAdaptiveWeatherForeground({ root, sample });
  window.dispatchEvent(new Event("blur"));
  await evaluate();
  expect(inks()).toEqual({ left: "light", clock: "dark", covered: null });
  // What watches the page's layout reports once with the next frames.
  for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
  await evaluate();
  sample.mockClear();
  for (const timeMs of [100, 400, 700]) {
    foreground.advance({ width: 400, height: 200, moving: true, active: true, timeMs });
    await evaluate();
  }
  expect(sample).not.toHaveBeenCalled();
});

test("without the weather every text has its own colour again", async () => {
  delete root.dataset["weatherActive"];
  await evaluate();
  expect(inks()).toEqual({ left: null, clock: null, covered: null });
  expect([element("left").style.getPropertyValue(COLOUR), root.dataset["weatherForegroundTargets"]]).toEqual([
    "red",
    undefined,
  ]);
});

test("looks at the sky four times a second at most, and at one that rests only for the texts' sake", async () => {
  const frame = { width: 400, height: 200, moving: true, active: true };
  sample.mockClear();
  for (let timeMs = 0; timeMs < 1_000; timeMs += 10) {
    foreground.advance({ ...frame, timeMs });
    await vi.advanceTimersByTimeAsync(10);
  }
  expect(sample.mock.calls.length).toBeGreaterThanOrEqual(4);
  expect(sample.mock.calls.length).toBeLessThanOrEqual(5);
  foreground.advance({ ...frame, timeMs: 1_000, active: false });
  await evaluate();
  sample.mockClear();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(sample).not.toHaveBeenCalled();
  element("left").style.marginLeft = "300px";
  foreground.refresh();
  await evaluate();
  expect([sample.mock.calls.length, inks()["left"]]).toEqual([1, "dark"]);
});
