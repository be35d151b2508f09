import { asPlainRecord } from "@ostrel/protocol/records";
import type { KeyboardEvent, PointerEvent } from "react";
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from "react";
import { isComposingKey } from "../../ui/layers";
import { type KeyValueStorage, localPageStorage } from "../../util/storage";
import { createStore, type Store } from "../../util/store";

const MIN_WIDTH = 200;
const MAX_WIDTH = 360;
const CONVERSATION_WIDTH = 480;
/** The gap between sheets and the window's edge. */
const COLUMN_RESERVE = 4;
const NARROW_VIEWPORT = 1100;
const UNKNOWN_VIEWPORT = NARROW_VIEWPORT + 1;
const KEY_STEP = 8;
const WIDE_KEY_STEP = 24;

/** The conversation list of a project, or the navigation of the home view. */
export type SidebarScope = "project" | "home";

const STORAGE_KEYS: Readonly<Record<SidebarScope, string>> = {
  project: "ostrel.rail.width.v1",
  home: "ostrel.home-navigation.width.v1",
};

export interface SidebarOptions {
  readonly scope: SidebarScope;
  readonly open: boolean;
  readonly viewportWidth: number | undefined;
  readonly platform: string | undefined;
}

interface SidebarWidthSnapshot {
  readonly preferredWidth: number | null;
  readonly bounds: { readonly min: number; readonly max: number };
  /** 0 while the column is closed. */
  readonly width: number;
  readonly expandedWidth: number;
  readonly resizing: boolean;
}

/** On macOS the rail is as wide as the window's own buttons. */
export const railWidthFor = (platform: string | undefined): number => (platform === "darwin" ? 60 : 52);

const clamp = (width: number, min: number, max: number) => Math.max(min, Math.min(max, width));

export function sidebarWidthBounds(
  viewportWidth = UNKNOWN_VIEWPORT,
  scope: SidebarScope = "project",
  platform?: string,
): { readonly min: number; readonly max: number } {
  const room = Math.max(0, viewportWidth) - COLUMN_RESERVE - CONVERSATION_WIDTH;
  if (scope === "home") return { min: MIN_WIDTH, max: clamp(room, MIN_WIDTH, MAX_WIDTH) };
  const max = clamp(room - railWidthFor(platform), 0, MAX_WIDTH);
  return { min: Math.min(MIN_WIDTH, max), max };
}

export function defaultSidebarWidth(viewportWidth = UNKNOWN_VIEWPORT, scope?: SidebarScope, platform?: string): number {
  const { min, max } = sidebarWidthBounds(viewportWidth, scope, platform);
  return clamp(viewportWidth <= NARROW_VIEWPORT ? 208 : 224, min, max);
}

function parseWidth(text: string | null): number | null {
  try {
    const record = asPlainRecord(JSON.parse(text ?? "null"));
    const width = record?.["version"] === 1 ? record["width"] : undefined;
    return typeof width === "number" && width >= MIN_WIDTH && width <= MAX_WIDTH ? width : null;
  } catch {
    return null; // the default width is as good
  }
}

function readSidebarWidth(storage: KeyValueStorage | undefined, key: string): number | null {
  try {
    return parseWidth(storage?.getItem(key) ?? null);
  } catch {
    return null; // see above
  }
}

function writeSidebarWidth(storage: KeyValueStorage | undefined, width: number | null, key: string): void {
  try {
    if (width === null) storage?.removeItem(key);
    else storage?.setItem(key, JSON.stringify({ version: 1, width }));
  } catch {
    // The width then lasts as long as the window.
  }
}

export interface SidebarWidthStore extends Store<SidebarWidthSnapshot> {
  configure(options: SidebarOptions): void;
  mount(): () => void;
  onPointerDown(event: PointerEvent<HTMLElement>): void;
  onKeyDown(event: KeyboardEvent<HTMLElement>): void;
  resetWidth(): void;
}

interface Drag {
  readonly pointerId: number;
  readonly target: HTMLElement;
  readonly startWidth: number;
  readonly startX: number;
  x: number;
  moved: boolean;
  frame: number | undefined;
  readonly stopListening: () => void;
}

/** The width of a column that the user drags. It is shared by all windows; a drag shows in its own window first. */
function createSidebarWidthStore(
  first: SidebarOptions,
  environment: { readonly window: Window; readonly storage: KeyValueStorage | undefined },
): SidebarWidthStore {
  const { window: page, storage } = environment;
  const key = STORAGE_KEYS[first.scope];
  let options = first;
  let preferredWidth = readSidebarWidth(storage, key);
  let isMounted = false;
  let drag: Drag | undefined;
  let dragWidth: number | undefined;

  const bounds = () => sidebarWidthBounds(options.viewportWidth, options.scope, options.platform);
  const bounded = (width: number) => clamp(width, bounds().min, bounds().max);
  const compute = (): SidebarWidthSnapshot => {
    const fallback = defaultSidebarWidth(options.viewportWidth, options.scope, options.platform);
    const expandedWidth = bounded(dragWidth ?? preferredWidth ?? fallback);
    return {
      preferredWidth,
      bounds: bounds(),
      expandedWidth,
      width: options.open ? expandedWidth : 0,
      resizing: drag !== undefined,
    };
  };
  const store = createStore(compute());
  const publish = () => {
    const next = compute();
    if (JSON.stringify(next) !== JSON.stringify(store.getSnapshot())) store.set(next);
  };

  const commit = (width: number) => {
    preferredWidth = clamp(bounded(width), MIN_WIDTH, MAX_WIDTH);
    writeSidebarWidth(storage, preferredWidth, key);
    publish();
  };

  const widthOf = (current: Drag) => bounded(Math.round(current.startWidth + current.x - current.startX));

  const endDrag = () => {
    const ended = drag;
    if (!ended) return;
    drag = undefined;
    dragWidth = undefined;
    if (ended.frame !== undefined) page.cancelAnimationFrame(ended.frame);
    ended.stopListening();
    if (ended.target.hasPointerCapture(ended.pointerId)) ended.target.releasePointerCapture(ended.pointerId);
  };
  const cancelDrag = () => {
    endDrag();
    publish();
  };

  const listen = (target: HTMLElement, pointerId: number) => {
    const controller = new AbortController();
    const { signal } = controller;
    const ofDrag = (handle: (event: globalThis.PointerEvent) => void) => (event: globalThis.PointerEvent) => {
      if (event.pointerId === pointerId) handle(event);
    };
    const takeX = (event: globalThis.PointerEvent) => {
      if (!drag || !Number.isFinite(event.clientX)) return;
      drag.x = event.clientX;
      drag.moved ||= drag.x !== drag.startX;
    };
    const onMove = ofDrag((event) => {
      takeX(event);
      if (!drag || drag.frame !== undefined) return;
      drag.frame = page.requestAnimationFrame(() => {
        if (!drag) return;
        drag.frame = undefined;
        dragWidth = widthOf(drag);
        publish();
      });
    });
    const onUp = ofDrag((event) => {
      takeX(event);
      const width = drag?.moved ? widthOf(drag) : undefined;
      endDrag();
      if (width === undefined) publish();
      else commit(width);
    });
    page.addEventListener("pointermove", onMove, { signal, capture: true });
    page.addEventListener("pointerup", onUp, { signal, capture: true });
    page.addEventListener("pointercancel", ofDrag(cancelDrag), { signal, capture: true });
    page.addEventListener("blur", cancelDrag, { signal });
    page.addEventListener(
      "keydown",
      (event) => {
        if (event.key !== "Escape" || event.defaultPrevented || isComposingKey(event)) return;
        event.preventDefault();
        event.stopPropagation();
        cancelDrag();
      },
      { signal, capture: true },
    );
    target.addEventListener("lostpointercapture", ofDrag(cancelDrag), { signal });
    return () => controller.abort();
  };

  const resetWidth = () => {
    endDrag();
    preferredWidth = null;
    writeSidebarWidth(storage, null, key);
    publish();
  };

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    configure(next) {
      options = next;
      if (!next.open) endDrag();
      publish();
    },
    mount() {
      isMounted = true;
      const onStorage = (event: StorageEvent) => {
        if (drag || (event.key !== null && event.key !== key)) return;
        preferredWidth = event.key === null ? null : parseWidth(event.newValue);
        publish();
      };
      page.addEventListener("storage", onStorage);
      return () => {
        isMounted = false;
        page.removeEventListener("storage", onStorage);
        endDrag();
      };
    },
    onPointerDown(event) {
      const isWanted = isMounted && options.open && !drag && !event.defaultPrevented;
      if (!isWanted || event.button !== 0 || !event.isPrimary || !Number.isFinite(event.clientX)) return;
      event.preventDefault();
      const target = event.currentTarget;
      drag = {
        pointerId: event.pointerId,
        target,
        startWidth: store.getSnapshot().width,
        startX: event.clientX,
        x: event.clientX,
        moved: false,
        frame: undefined,
        stopListening: listen(target, event.pointerId),
      };
      target.focus({ preventScroll: true });
      try {
        target.setPointerCapture(event.pointerId);
      } catch {
        // The window hears of the pointer anyway.
      }
      publish();
    },
    onKeyDown(event) {
      if (!options.open || event.defaultPrevented || isComposingKey(event.nativeEvent) || drag) return;
      if (event.altKey || event.ctrlKey || event.metaKey) return;
      const { width } = store.getSnapshot();
      const step = event.shiftKey ? WIDE_KEY_STEP : KEY_STEP;
      const targets: Readonly<Record<string, number>> = {
        ArrowLeft: width - step,
        ArrowRight: width + step,
        Home: bounds().min,
        End: bounds().max,
      };
      const target = Object.hasOwn(targets, event.key) ? targets[event.key] : undefined;
      if (target === undefined && event.key !== "Enter") return;
      event.preventDefault();
      event.stopPropagation();
      if (target === undefined) resetWidth();
      else commit(target);
    },
    resetWidth,
  };
}

export function useSidebarWidth(options: SidebarOptions) {
  const { scope, open, viewportWidth, platform } = options;
  const [store] = useState(() => createSidebarWidthStore(options, { window, storage: localPageStorage() }));
  const snapshot = useSyncExternalStore(store.subscribe, store.getSnapshot);
  useLayoutEffect(
    () => store.configure({ scope, open, viewportWidth, platform }),
    [store, scope, open, viewportWidth, platform],
  );
  useEffect(() => store.mount(), [store]);
  return { ...snapshot, onPointerDown: store.onPointerDown, onKeyDown: store.onKeyDown, resetWidth: store.resetWidth };
}
