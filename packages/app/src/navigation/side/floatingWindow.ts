import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";

/** A window inside the page: moved by its title, sized at its corner. */

export interface WindowRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}
export type Viewport = Pick<WindowRect, "width" | "height">;

const MARGIN = 12;
const DEFAULT_SIZE = { width: 520, height: 620 };
const DEFAULT_TOP = 64;
const MIN_SIZE = { width: 360, height: 320 };
const KEY_STEP = 24;
const RESIZE_KEYS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-KEY_STEP, 0],
  ArrowRight: [KEY_STEP, 0],
  ArrowUp: [0, -KEY_STEP],
  ArrowDown: [0, KEY_STEP],
};

const amount = (value: number) => (Number.isFinite(value) ? Math.max(0, value) : 0);
const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), Math.max(min, max));
const largest = (length: number) => Math.max(0, amount(length) - 2 * MARGIN);
const lowest = (length: number) => (amount(length) >= 2 * MARGIN ? MARGIN : 0);

/** The same window, wholly inside the viewport. */
export function fitWindowRect(rect: WindowRect, viewport: Viewport): WindowRect {
  const width = Math.min(amount(rect.width), largest(viewport.width));
  const height = Math.min(amount(rect.height), largest(viewport.height));
  const place = (value: number, size: number, length: number) =>
    clamp(Number.isFinite(value) ? value : MARGIN, lowest(length), amount(length) - MARGIN - size);
  return { x: place(rect.x, width, viewport.width), y: place(rect.y, height, viewport.height), width, height };
}

export function defaultWindowRect(viewport: Viewport): WindowRect {
  const width = Math.min(DEFAULT_SIZE.width, largest(viewport.width));
  const x = viewport.width - 2 * MARGIN - width;
  return fitWindowRect({ x, y: DEFAULT_TOP, width, height: DEFAULT_SIZE.height }, viewport);
}

export function resizeWindowRect(rect: WindowRect, dx: number, dy: number, viewport: Viewport): WindowRect {
  const { x, y } = rect;
  const width = clamp(rect.width + dx, MIN_SIZE.width, viewport.width - MARGIN - x);
  const height = clamp(rect.height + dy, MIN_SIZE.height, viewport.height - MARGIN - y);
  return fitWindowRect({ x, y, width, height }, viewport);
}

const readViewport = (): Viewport => ({ width: innerWidth, height: innerHeight });

interface Drag {
  readonly pointerId: number;
  readonly kind: "move" | "resize";
  readonly from: { readonly x: number; readonly y: number };
  readonly rect: WindowRect;
}

export function useFloatingWindow() {
  const [viewport, setViewport] = useState(readViewport);
  const [own, setOwn] = useState(() => defaultWindowRect(readViewport()));
  const [isMaximized, setMaximized] = useState(false);
  const drag = useRef<Drag>(undefined);
  useEffect(() => {
    const measure = () => setViewport(readViewport());
    window.addEventListener("resize", measure);
    return () => window.removeEventListener("resize", measure);
  }, []);
  const rect = fitWindowRect(isMaximized ? { x: 0, y: 0, ...viewport } : own, viewport);

  const start = (kind: Drag["kind"]) => (event: PointerEvent<HTMLElement>) => {
    const isOnButton = event.target instanceof Element && event.target.closest("button") !== null;
    if (isMaximized || isOnButton || event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointerId: event.pointerId, kind, from: { x: event.clientX, y: event.clientY }, rect };
  };
  const onPointerMove = (event: PointerEvent<HTMLElement>) => {
    const now = drag.current;
    if (now?.pointerId !== event.pointerId) return;
    const dx = event.clientX - now.from.x;
    const dy = event.clientY - now.from.y;
    const moved = { ...now.rect, x: now.rect.x + dx, y: now.rect.y + dy };
    setOwn(now.kind === "move" ? fitWindowRect(moved, viewport) : resizeWindowRect(now.rect, dx, dy, viewport));
  };
  const end = () => {
    drag.current = undefined;
  };
  const handlers = (kind: Drag["kind"]) => ({
    onPointerDown: start(kind),
    onPointerMove,
    onPointerUp: end,
    onLostPointerCapture: end,
  });
  const onKeyDown = (event: KeyboardEvent) => {
    const step = RESIZE_KEYS[event.key];
    if (!step) return;
    event.preventDefault();
    setOwn(resizeWindowRect(rect, ...step, viewport));
  };
  return {
    rect,
    isMaximized,
    toggleMaximized: () => setMaximized(!isMaximized),
    titleHandlers: handlers("move"),
    cornerHandlers: { ...handlers("resize"), onKeyDown },
  };
}
