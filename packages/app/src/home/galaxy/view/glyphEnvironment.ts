import { useSyncExternalStore } from "react";
import { relativeLuminance } from "../../../util/colour";
import { createStore } from "../../../util/store";
import { watchMediaQuery } from "../../../util/visibility";

/** What all planets of the page have in common. */
export interface GlyphEnvironment {
  /** Of the page's ground: 0 is black, 1 white. */
  readonly luminance: number;
  readonly hidden: boolean;
  readonly focused: boolean;
  /** The user wants less motion. */
  readonly reduced: boolean;
}

const reducedMotion = watchMediaQuery("(prefers-reduced-motion: reduce)");
const environment = createStore<GlyphEnvironment>({ luminance: 1, hidden: false, focused: true, reduced: false });
let watchers = 0;
let stopWatching = () => {};

function readLuminance(): number | undefined {
  const colour = getComputedStyle(document.documentElement).getPropertyValue("--bg").trim();
  if (!CSS.supports("color", colour)) return undefined;
  const context = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true });
  if (!context) return undefined;
  context.fillStyle = colour;
  context.fillRect(0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
  return relativeLuminance(red / 255, green / 255, blue / 255);
}

function update(change: Partial<GlyphEnvironment>): void {
  environment.update((current) => {
    const next = { ...current, ...change };
    return JSON.stringify(next) === JSON.stringify(current) ? current : next;
  });
}

function watch(): () => void {
  const readGround = () => update({ luminance: readLuminance() ?? environment.getSnapshot().luminance });
  const readWindow = () =>
    update({ hidden: document.hidden, focused: document.hasFocus(), reduced: reducedMotion.getSnapshot() });
  const listeners = new AbortController();
  const { signal } = listeners;
  const theme = new MutationObserver(readGround);
  theme.observe(document.documentElement, { attributeFilter: ["data-theme", "class", "style"] });
  document.addEventListener("visibilitychange", readWindow, { signal });
  window.addEventListener("focus", readWindow, { signal });
  window.addEventListener("blur", readWindow, { signal });
  const stopMotion = reducedMotion.subscribe(readWindow);
  readGround();
  readWindow();
  return () => {
    theme.disconnect();
    listeners.abort();
    stopMotion();
  };
}

/** One watcher serves all planets; it stops with the last one. */
function subscribeGlyphEnvironment(listener: () => void): () => void {
  const stop = environment.subscribe(listener);
  watchers += 1;
  if (watchers === 1) stopWatching = watch();
  return () => {
    stop();
    watchers -= 1;
    if (watchers === 0) stopWatching();
  };
}

export const useGlyphEnvironment = (): GlyphEnvironment =>
  useSyncExternalStore(subscribeGlyphEnvironment, environment.getSnapshot);
