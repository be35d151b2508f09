import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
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

// Another process may stall the page once: only what comes back each time is the mark's own.
test("a busy mark turns through all its states without a long task", { retry: 3 }, async () => {
  const longTasks: number[] = [];
  const watcher = new PerformanceObserver((list) => {
    longTasks.push(...list.getEntries().map(({ duration }) => duration));
  });
  const marks = (busy: boolean) => [14, 24, 48, 96].map((size) => <BrandMark key={size} size={size} busy={busy} />);
  root.render(marks(true));
  await expect.poll(() => stateOf(3)).toBe("orbiting");
  watcher.observe({ entryTypes: ["longtask"] });
  const before = planeOf(3);
  await frames(30);
  expect(planeOf(3)).not.toBe(before);
  // All marks of a page show the same frame.
  root.render(marks(false));
  await expect.poll(() => stateOf(3)).toBe("returning");
  await expect.poll(() => [0, 1, 2, 3].map(stateOf)).toEqual(["idle", "idle", "idle", "idle"]);
  watcher.disconnect();
  expect(longTasks).toEqual([]);
  const live = host.querySelector<SVGElement>("[data-orbit-live]");
  const master = host.querySelector<SVGElement>("[data-orbit-master]");
  expect([live?.style.display, master?.style.opacity]).toEqual(["none", "1"]);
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
