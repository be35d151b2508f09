import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { cdp } from "vitest/browser";
import { BrandMark } from "./BrandMark";

let host: HTMLElement;
let root: Root;

beforeEach(() => {
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  root.unmount();
  host.remove();
});

const stateOf = (index = 0): string | null | undefined =>
  host.querySelectorAll(".brand-mark")[index]?.getAttribute("data-orbit-state");
const planeOf = (index = 0): string | null | undefined =>
  host.querySelectorAll("[data-orbit-plane]")[index]?.getAttribute("transform");
const frames = async (count: number): Promise<void> => {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
};

/** Processor time of the page's own thread, which other programs on the machine don't add to. */
async function busyMs(): Promise<number> {
  const { metrics } = await cdp().send("Performance.getMetrics");
  return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
}

test("a busy mark turns through all its states, and a frame of it fits into a frame of the screen", async () => {
  await cdp().send("Performance.enable", { timeDomain: "threadTicks" });
  const marks = (busy: boolean) => [14, 24, 48, 96].map((size) => <BrandMark key={size} size={size} busy={busy} />);
  root.render(marks(true));
  await expect.poll(() => stateOf(3)).toBe("orbiting");
  const before = planeOf(3);
  const startMs = await busyMs();
  await frames(30);
  expect(((await busyMs()) - startMs) / 30).toBeLessThan(16);
  expect(planeOf(3)).not.toBe(before);
  flushSync(() => root.render(marks(false)));
  expect(stateOf(3)).toBe("returning");
  await expect.poll(() => [0, 1, 2, 3].map(stateOf)).toEqual(["idle", "idle", "idle", "idle"]);
  await cdp().send("Performance.disable");
  const live = host.querySelector<SVGElement>("[data-orbit-live]");
  const master = host.querySelector<SVGElement>("[data-orbit-master]");
  expect([live?.style.display, master?.style.opacity]).toEqual(["none", "1"]);
});

test("beside a text the mark turns as a film, for which the page does nothing", async () => {
  await cdp().send("Performance.enable", { timeDomain: "threadTicks" });
  const filmOf = () => host.querySelector<HTMLElement>(".brand-mark-film");
  root.render(<BrandMark size={24} busy />);
  await expect.poll(filmOf).not.toBeNull();
  const stylesGiven = async () => {
    const { metrics } = await cdp().send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "RecalcStyleCount")?.value ?? Number.NaN;
  };
  await frames(2);
  const before = await stylesGiven();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect((await stylesGiven()) - before).toBeLessThan(3);
  expect(getComputedStyle(filmOf()?.firstElementChild ?? host).transform).not.toBe("none");

  // The ring goes on from where the film has brought it.
  const left = planeOf();
  flushSync(() => root.render(<BrandMark size={24} />));
  expect([filmOf(), stateOf()]).toEqual([null, "returning"]);
  expect(planeOf()).not.toBe(left);
  await expect.poll(() => stateOf()).toBe("idle");
  await cdp().send("Performance.disable");
});

test("a paused mark keeps its frame, and a hidden page rests", async () => {
  root.render(<BrandMark size={48} busy />);
  await expect.poll(() => stateOf()).toBe("orbiting");
  root.render(<BrandMark size={48} busy paused />);
  await expect.poll(() => host.querySelector("[data-orbit-paused=true]")).not.toBeNull();
  const frozen = planeOf();
  await frames(5);
  expect(planeOf()).toBe(frozen);

  root.render(<BrandMark size={48} busy />);
  await expect.poll(() => planeOf()).not.toBe(frozen);
  Object.defineProperty(document, "hidden", { configurable: true, value: true });
  try {
    document.dispatchEvent(new Event("visibilitychange"));
    const resting = planeOf();
    await frames(5);
    expect(planeOf()).toBe(resting);
    // No longer busy: nothing is left to wind back when the page shows again.
    root.render(<BrandMark size={48} />);
    await expect.poll(() => stateOf()).toBe("idle");
  } finally {
    Reflect.deleteProperty(document, "hidden");
    document.dispatchEvent(new Event("visibilitychange"));
  }
});

test("a title names the mark; without it screen readers pass it over", async () => {
  root.render(
    <>
      <BrandMark size={24} title="Orvane" />
      <BrandMark size={24} />
    </>,
  );
  await expect.poll(() => host.querySelectorAll("svg").length).toBe(2);
  const [named, silent] = host.querySelectorAll("svg");
  expect(named?.getAttribute("role")).toBe("img");
  expect(named?.querySelector("title")?.textContent).toBe("Orvane");
  expect(silent?.getAttribute("aria-hidden")).toBe("true");
});
