import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { weatherInputKey } from "../scene/scene";
import type { WeatherPresentation } from "../scene/types";
import { WeatherBackdrop } from "./WeatherBackdrop";
import { createWeatherWorkerHost } from "./workerHost";

vi.mock("./workerHost", () => ({ createWeatherWorkerHost: vi.fn() }));

const createHost = vi.mocked(createWeatherWorkerHost);
const renderer = {
  update: vi.fn(),
  resize: vi.fn(),
  setReducedMotion: vi.fn(),
  resume: vi.fn(),
  pause: vi.fn(),
  dispose: vi.fn(),
  getStats: vi.fn(),
};

let stage: HTMLElement;
let root: Root;
let presentation: WeatherPresentation | null;

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  createHost.mockReturnValue(renderer);
  presentation = null;
  stage = document.body.appendChild(document.createElement("div"));
  stage.className = "home-stage";
  stage.dataset["weatherActive"] = "true";
  stage.style.cssText = "position: relative; width: 320px; height: 200px";
  root = createRoot(stage);
});
afterEach(() => {
  root.unmount();
  stage.remove();
  vi.restoreAllMocks();
});

function render(code: string, fx = true) {
  const present = (next: WeatherPresentation | null) => {
    presentation = next;
  };
  root.render(
    <>
      <WeatherBackdrop code={code} part="day" night={false} fx={fx} onPresentationChange={present} />
      <span className="wc-time">09:41</span>
    </>,
  );
}

const scene = () => ({ ...stage.querySelector<HTMLElement>(".weather-scene")?.dataset });
const ink = () => stage.querySelector(".wc-time")?.getAttribute("data-home-foreground-tone");
const callbacks = () => createHost.mock.lastCall?.[1];
const isAskedFor = (code: string) => expect.poll(() => renderer.update.mock.lastCall?.[0].code).toBe(code);

function reportReady(code: string) {
  const inputKey = weatherInputKey({ code, part: "day", night: false });
  callbacks()?.onStateChange("ready", { sceneId: null, inputKey, transitioning: false });
}

test("shows still pictures first, and keeps a scene until the live renderer has the next one", async () => {
  render("rain");
  await isAskedFor("rain");
  await expect.poll(scene).toMatchObject({ code: "rain", weatherEnabled: "true", renderer: "initializing" });
  reportReady("rain");
  expect(scene()).toMatchObject({ renderer: "ready" });

  render("snow");
  await isAskedFor("snow");
  expect([scene()["code"], presentation?.tone]).toEqual(["rain", "dark"]);
  reportReady("snow");
  await expect.poll(scene).toMatchObject({ code: "snow", renderer: "ready" });
  expect([presentation?.tone, stage.querySelectorAll(".weather-scene__static").length]).toEqual(["light", 1]);

  // The canvas must not show another weather than the texts were coloured for.
  reportReady("rain");
  expect(scene()).toMatchObject({ code: "snow", renderer: "static" });
});

test("pauses without focus, and leaves nothing behind when it is turned off", async () => {
  render("snow");
  await expect.poll(ink).toBe("dark");
  window.dispatchEvent(new Event("blur"));
  expect(renderer.pause).toHaveBeenCalled();
  window.dispatchEvent(new Event("focus"));
  expect([createHost.mock.calls.length, renderer.resume.mock.calls.length]).toEqual([1, 2]);

  render("snow", false);
  await expect.poll(() => presentation).toBeNull();
  expect(renderer.dispose).toHaveBeenCalled();
  expect([stage.querySelector("canvas, img"), ink()]).toEqual([null, null]);
});

test("goes on with still pictures where the live renderer fails", async () => {
  render("rain");
  await isAskedFor("rain");
  callbacks()?.onError(new Error("Worker WebGL2 is unavailable"));
  render("snow");
  await expect.poll(scene).toMatchObject({ code: "snow", weatherEnabled: "true", renderer: "static" });
  await expect.poll(ink).toBe("dark");
  expect([createHost.mock.calls.length, stage.querySelector("canvas")]).toEqual([1, null]);
});

test("shows no weather rather than half of one, and starts afresh with the next", async () => {
  render("rain");
  await isAskedFor("rain");
  stage.querySelector("img")?.dispatchEvent(new Event("error"));
  await expect.poll(() => stage.querySelector("canvas, img")).toBeNull();
  expect(presentation).toBeNull();
  render("snow");
  await expect.poll(() => presentation?.tone).toBe("light");
});
