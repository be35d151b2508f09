import { createRequire } from "node:module";
import path from "node:path";
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { Stop, Window } from "@ostrel/shell/port";

/** Optional module of the macOS build. Without it the system lays its three buttons out by itself. */
export interface NativeWindowControls {
  /** True when it laid the buttons out compactly. */
  layout?(handle: Buffer): unknown;
  measure?(handle: Buffer): unknown;
}

export interface ButtonFrame {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

const DISC_DIAMETER = 12;
const DISC_DISTANCE = 20;
const FALLBACK_PLACE = { x: 16, y: 10 };
const MAX_FRAME_EXTENT = 400;
const INACTIVE_MARK = "data-ostrel-window-inactive";

/** Loads the module from the host's folder `native`, at most once, when it is first wanted. */
export function nativeWindowControls(hostFolder: string): () => NativeWindowControls | null {
  let loaded: NativeWindowControls | null | undefined;
  return () => {
    if (loaded !== undefined) return loaded;
    try {
      loaded = createRequire(import.meta.url)(path.join(hostFolder, "native", "window-controls.node"));
    } catch {
      console.warn("Compact macOS window controls unavailable; using system layout");
    }
    loaded ??= null;
    return loaded;
  };
}

export function createMacOSWindowControls(parts: {
  readonly platform: string;
  readonly native: () => NativeWindowControls | null;
  readonly timers?: Timers;
}) {
  const { platform, native, timers = systemTimers } = parts;
  const compactWindows = new Set<number>();

  /** Keeps the three buttons compact: the system puts them back at every change of the window. */
  function attachMacOSWindowControls(window: Window): Stop {
    const controls = platform === "darwin" ? native() : null;
    const { chrome } = window;
    if (!controls?.layout || !chrome) return () => {};
    const buttons = chrome.buttons;
    let isDisposed = false;
    let cancelSecond: Stop | null = null;

    const applyLayout = () => {
      if (isDisposed || !window.alive || window.state.fullscreen) return;
      try {
        chrome.buttons = buttons;
        if (controls.layout?.(chrome.handle()) === true) compactWindows.add(window.page.id);
      } catch {
        // The buttons stay where the system put them.
      }
    };
    const refresh = () => {
      applyLayout();
      cancelSecond ??= timers.after(0, () => {
        cancelSecond = null;
        applyLayout();
      });
    };
    const stops = [
      window.on("state", refresh),
      window.on("focus", refresh),
      window.on("blur", refresh),
      window.page.on("loaded", refresh),
    ];
    const dispose = () => {
      if (isDisposed) return;
      isDisposed = true;
      compactWindows.delete(window.page.id);
      cancelSecond?.();
      for (const stop of stops) stop();
    };
    stops.push(window.on("closed", dispose));
    refresh();
    return dispose;
  }

  function measureFrames(window: Window): readonly ButtonFrame[] {
    try {
      const measured = window.chrome && !window.state.fullscreen ? native()?.measure?.(window.chrome.handle()) : null;
      if (isPlainRecord(measured) && Array.isArray(measured["buttons"]) && measured["fullscreen"] !== true) {
        return measured["buttons"].filter(isButtonFrame);
      }
    } catch {
      // Without measured frames the configured places are used.
    }
    const { x, y } = window.chrome?.buttons ?? FALLBACK_PLACE;
    return [0, 1, 2].map((index) => ({
      x: x + index * DISC_DISTANCE,
      y,
      width: DISC_DIAMETER,
      height: DISC_DIAMETER,
    }));
  }

  /** Three pale discs where the buttons are, while the window isn't focused and the system hides them. */
  function attachInactiveWindowControls(window: Window): Stop {
    if (platform !== "darwin") return () => {};
    const { page } = window;
    const mark = () => {
      const inactive = !window.state.focused && !window.state.fullscreen;
      void page.run(`document.documentElement.toggleAttribute("${INACTIVE_MARK}", ${inactive})`).catch(() => {});
    };
    const draw = () => {
      const css = inactiveWindowControlsCSS(measureFrames(window), page.zoom);
      if (css) void page.run(insertStyle(css)).catch(() => {}); // the page may be on its way out
      mark();
    };
    const stops = [
      window.on("blur", draw),
      page.on("loaded", draw),
      window.on("focus", mark),
      window.on("state", mark),
    ];
    const dispose = () => {
      for (const stop of stops.splice(0)) stop();
    };
    stops.push(window.on("closed", dispose));
    return dispose;
  }

  return {
    attachMacOSWindowControls,
    attachInactiveWindowControls,
    hasCompactMacOSWindowControls: (window: Window) => compactWindows.has(window.page.id),
  };
}

function isButtonFrame(value: unknown): value is ButtonFrame {
  return isPlainRecord(value) && ["x", "y", "width", "height"].every((key) => typeof value[key] === "number");
}

/** The style of the three discs, or "" when the frames can't be those of window buttons. Those don't zoom with the page. */
export function inactiveWindowControlsCSS(frames: readonly ButtonFrame[], zoom = 1): string {
  const [first, second, third] = frames;
  const isSound = ({ x, y, width, height }: ButtonFrame) =>
    [x, y, width, height].every((value) => Number.isFinite(value) && value >= 0 && value < MAX_FRAME_EXTENT) &&
    width > 0 &&
    height > 0;
  if (!first || !second || !third || frames.length !== 3 || !frames.every(isSound)) return "";
  const diameter = Math.min(DISC_DIAMETER, ...frames.flatMap(({ width, height }) => [width, height]));
  const centre = ({ x, y, width, height }: ButtonFrame) => ({ x: x + width / 2, y: y + height / 2 });
  const start = centre(first);
  const px = (value: number) => `${Math.round((value / zoom) * 100) / 100}px`;
  const fill = "color-mix(in srgb, var(--text, #1a1c1f) 18%, transparent)";
  const copies = [second, third].map((frame) => {
    const { x, y } = centre(frame);
    return `${px(x - start.x)} ${px(y - start.y)} 0 0 ${fill}`;
  });
  return `:root[${INACTIVE_MARK}] body::before{content:"";position:fixed;z-index:2147483647;pointer-events:none;left:${px(
    start.x - diameter / 2,
  )};top:${px(start.y - diameter / 2)};width:${px(diameter)};height:${px(diameter)};border-radius:50%;background:${fill};box-shadow:${copies.join(",")}}`;
}

/** Puts the new style in before the old one goes, so that the discs don't flicker. */
function insertStyle(css: string): string {
  return `(() => {
  const old = document.querySelector("style[data-ostrel-window-controls]");
  const style = document.createElement("style");
  style.dataset.ostrelWindowControls = "";
  style.textContent = ${JSON.stringify(css)};
  document.head.append(style);
  old?.remove();
})()`;
}
