import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { useLatest } from "./hooks";
import { findWriter, isByMouse, isTextField } from "./writers";

const FOCUSABLE_SELECTOR = ["a[href]", "button", "input", "select", "textarea", "[tabindex]"].join(",");

/** A ref to an element that may be absent. */
export type ElementRef<T extends HTMLElement = HTMLElement> = RefObject<T | null>;

export interface FocusTrapOptions {
  active: boolean;
  /** Leaves the keys alone, for example while a dialog of its own stands above this one. */
  paused?: boolean | undefined;
  containerRef: ElementRef;
  initialFocusRef?: ElementRef | undefined;
  returnFocusRef?: ElementRef | undefined;
  /** The dialog opens by itself: see `firstFocus`. */
  unasked?: boolean | undefined;
  onClose: () => void;
}

export interface DismissibleLayerOptions {
  open: boolean;
  layerRef: ElementRef;
  triggerRef?: ElementRef | undefined;
  /** Only Escape closes it. */
  ignoresPresses?: boolean | undefined;
  onDismiss: () => void;
}

/** True while an input method still composes the text that a key belongs to. */
export function isComposingKey(event: { isComposing?: boolean; keyCode?: number }): boolean {
  return event.isComposing === true || event.keyCode === 229;
}

function isVisibleElement(element: HTMLElement): boolean {
  if (element.hidden) return false;
  if (element.offsetWidth === 0 && element.offsetHeight === 0 && element.getClientRects().length === 0) return false;
  const style = getComputedStyle(element);
  return style.visibility !== "hidden" && style.display !== "none";
}

/** All that can have the focus, in the order of the page, hidden and disabled ones too. */
export function listControls(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)];
}

/** Whether Tab stops there. Rows that the arrow keys reach have a negative `tabIndex` and are left out. */
export function isTabStop(element: HTMLElement): boolean {
  return (
    element.isConnected &&
    element.tabIndex >= 0 &&
    !element.matches(":disabled") &&
    element.getAttribute("aria-hidden") !== "true" &&
    !element.closest("[inert]") &&
    isVisibleElement(element)
  );
}

const listTabStops = (container: HTMLElement) => listControls(container).filter(isTabStop);

export function nextFocusIndex(count: number, current: number, backwards: boolean): number | undefined {
  if (count === 0) return undefined;
  if (current < 0 || current >= count) return backwards ? count - 1 : 0;
  return backwards ? (current + count - 1) % count : (current + 1) % count;
}

/** Where the focus goes when a layer closes: back to where it was, or to `trigger` if that has gone. */
export const focusReturnTarget = <T extends { isConnected: boolean }>(
  trigger: T | null | undefined,
  previous: T | null | undefined,
): T | null | undefined => [previous, trigger].find((place) => place?.isConnected);

/** What has the focus, if anything has. */
export const focusedElement = () =>
  document.activeElement instanceof HTMLElement && document.activeElement !== document.body
    ? document.activeElement
    : null;

/**
 * What gets the focus in a new layer: `place`, such as its first button. But the layer itself, if the user was writing
 * and hasn't opened it by a key: the next key would press the button.
 */
function firstFocus(place: HTMLElement, layer: HTMLElement, isWriting: boolean, unasked = false): HTMLElement {
  return (unasked || isByMouse()) && isWriting && !isTextField(place) ? layer : place;
}

/** Gives a menu or popover the focus while it is open, then puts it back, unless something else has got it. */
export function useLayerFocus(
  layerRef: ElementRef,
  findPlace: (layer: HTMLElement) => HTMLElement | null | undefined,
): ElementRef {
  const latest = useLatest(findPlace);
  const opener = useRef<HTMLElement>(null);
  useEffect(() => {
    const layer = layerRef.current;
    if (!layer) return;
    const previous = focusedElement();
    opener.current = previous;
    const place = latest.current(layer);
    if (place) firstFocus(place, layer, findWriter() !== undefined).focus({ preventScroll: true });
    return () => {
      const isLost = document.activeElement === document.body || layer.contains(document.activeElement);
      // After a click no button gets the focus back: the space bar would open the layer again.
      const isPressed = isByMouse() && previous?.matches("button") === true;
      if (isLost && !isPressed && previous?.isConnected) previous.focus({ preventScroll: true });
    };
  }, [layerRef, latest]);
  return opener;
}

// Open traps in opening order. Two dialogs may stand above each other: only the upper one takes the keys.
const focusTraps: { isPaused: () => boolean }[] = [];

/** Keeps Tab inside a dialog, closes it on Escape and gives the focus back when it ends. */
export function useFocusTrap(options: FocusTrapOptions): void {
  const { active, containerRef } = options;
  const latest = useLatest(options);
  // Read before the dialog is drawn: a field in it with `autoFocus` has the focus before any effect runs.
  const opener = useMemo(() => (active ? focusedElement() : null), [active]);
  const isWriting = useMemo(() => active && findWriter() !== undefined, [active]);

  useEffect(() => {
    if (!active) return;
    const focused = focusedElement();
    const previous = containerRef.current?.contains(focused) ? opener : focusedElement();
    const trap = { isPaused: () => latest.current.paused === true };
    focusTraps.push(trap);

    const frame = requestAnimationFrame(() => {
      const chosen = focusedElement();
      // The user has already focused something else in the layer.
      if (chosen !== focused && containerRef.current?.contains(chosen)) return;
      const { initialFocusRef, unasked } = latest.current;
      const initial = initialFocusRef?.current;
      const container = containerRef.current;
      if (!container) return;
      const isUsable = initial?.isConnected && isVisibleElement(initial) && !initial.hasAttribute("disabled");
      const place = isUsable ? initial : listTabStops(container)[0];
      if (place) firstFocus(place, container, isWriting, unasked).focus();
    });

    const onKeyDown = (event: KeyboardEvent): void => {
      const container = containerRef.current;
      if (!container || event.defaultPrevented || isComposingKey(event)) return;
      if (focusTraps.findLast((one) => !one.isPaused()) !== trap) return;
      if (event.key === "Escape") {
        event.preventDefault();
        latest.current.onClose();
      } else if (event.key === "Tab") {
        event.preventDefault();
        const elements = listTabStops(container);
        const current = elements.findIndex((element) => element.matches(":focus"));
        const next = nextFocusIndex(elements.length, current, event.shiftKey);
        if (next !== undefined) elements[next]?.focus();
      }
    };
    window.addEventListener("keydown", onKeyDown);

    return () => {
      cancelAnimationFrame(frame);
      window.removeEventListener("keydown", onKeyDown);
      focusTraps.splice(focusTraps.indexOf(trap), 1);
      focusReturnTarget(latest.current.returnFocusRef?.current, previous)?.focus();
    };
  }, [active, containerRef, latest, opener, isWriting]);
}

// Open menus and popovers in opening order; only the last one reacts to Escape and outside presses.
const dismissLayers: ElementRef[] = [];

/** The newest layer that can be seen: a hidden pane keeps its open menus, but they take no keys. */
const findTopLayer = () =>
  dismissLayers.findLast(({ current }) => current?.checkVisibility({ visibilityProperty: true }));

/** Some layer is open: Escape closes it, wherever the focus is. */
export const isLayerOpen = (): boolean => findTopLayer() !== undefined;

/** Closes a menu, popover or panel on Escape or a press outside of it and its trigger. */
export function useDismissibleLayer(options: DismissibleLayerOptions): void {
  const { open } = options;
  const latest = useLatest(options);
  // Read before the layer is drawn, which may take the focus at once.
  const opener = useMemo(() => (open ? focusedElement() : null), [open]);
  const writer = useMemo(() => (open ? findWriter() : undefined), [open]);

  useEffect(() => {
    if (!open) return;
    const { layerRef } = latest.current;
    dismissLayers.push(layerRef);
    const isTop = () => findTopLayer() === layerRef;

    const onPointerDown = (event: PointerEvent): void => {
      const layer = latest.current.layerRef.current;
      if (!layer || latest.current.ignoresPresses || !isTop()) return;
      const path = event.composedPath();
      const trigger = latest.current.triggerRef?.current;
      if (path.includes(layer) || (trigger && path.includes(trigger))) return;
      latest.current.onDismiss();
    };
    /**
     * After a click on the layer's trigger, or on a button in a layer that has interrupted the user's writing, the
     * layer has the focus, not the button: the next key would press it.
     */
    const onPress = (event: MouseEvent): void => {
      const layer = latest.current.layerRef.current;
      const button = event.target instanceof Element ? event.target.closest("button") : null;
      if (!button || !isByMouse() || !isTop() || !layer?.contains(focusedElement())) return;
      if (!(writer && layer.contains(button)) && !latest.current.triggerRef?.current?.contains(button)) return;
      // A button also gets the focus by a click on its label. That isn't prevented, since it has to press the button.
      if (event.type === "mousedown") event.preventDefault();
      layer.focus({ preventScroll: true });
    };
    /** A letter typed in the layer is meant for the field that it has interrupted. The space bar presses a button. */
    const isWritingOn = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent, layer: HTMLElement): boolean => {
      const focus = focusedElement();
      const isHere = focus === layer || (key !== " " && layer.contains(focus) && !isTextField(focus));
      return writer !== undefined && isHere && key.length === 1 && !(ctrlKey || metaKey || altKey);
    };
    const onKeyDown = (event: KeyboardEvent): void => {
      const layer = latest.current.layerRef.current;
      if (!layer || !isTop() || event.defaultPrevented || isComposingKey(event)) return;
      if (isWritingOn(event, layer)) {
        // The window has shortcuts on digits and "?".
        event.stopPropagation();
        latest.current.onDismiss();
        writer?.focus();
      } else if (event.key === "Escape") {
        event.preventDefault();
        const focus = focusedElement();
        const trigger = latest.current.triggerRef?.current;
        latest.current.onDismiss();
        if (!focus || layer.contains(focus)) focusReturnTarget(trigger, opener)?.focus();
      }
    };
    document.addEventListener("pointerdown", onPointerDown, true);
    document.addEventListener("mousedown", onPress, true);
    document.addEventListener("click", onPress, true);
    document.addEventListener("keydown", onKeyDown);
    return () => {
      dismissLayers.splice(dismissLayers.indexOf(layerRef), 1);
      document.removeEventListener("pointerdown", onPointerDown, true);
      document.removeEventListener("mousedown", onPress, true);
      document.removeEventListener("click", onPress, true);
      document.removeEventListener("keydown", onKeyDown);
    };
  }, [open, latest, opener, writer]);
}

export type LayerSide = "below" | "above" | "right" | "left";
export type LayerAlign = "start" | "center" | "end";

interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface PlaceRequest {
  anchor: Box;
  layer: { width: number; height: number };
  viewport: { width: number; height: number };
  side?: LayerSide | undefined;
  align?: LayerAlign | undefined;
  /** Distance to the anchor. */
  gap?: number | undefined;
  /** Least distance to the edge of the window. */
  margin?: number | undefined;
}

const OPPOSITE: Record<LayerSide, LayerSide> = { below: "above", above: "below", right: "left", left: "right" };

/** Puts a layer beside its anchor, on the other side where there is more room, and always inside the window. */
export function placeInWindow(request: PlaceRequest): { left: number; top: number; side: LayerSide } {
  const { anchor, layer, viewport, side = "below", align = "start", gap = 4, margin = 8 } = request;
  const room: Record<LayerSide, number> = {
    below: viewport.height - anchor.top - anchor.height,
    above: anchor.top,
    right: viewport.width - anchor.left - anchor.width,
    left: anchor.left,
  };
  const vertical = side === "below" || side === "above";
  const needed = (vertical ? layer.height : layer.width) + gap + margin;
  const other = OPPOSITE[side];
  const chosen = room[side] >= needed || room[side] >= room[other] ? side : other;

  const along = (start: number, length: number, own: number): number =>
    align === "start" ? start : align === "end" ? start + length - own : start + (length - own) / 2;
  const left = vertical
    ? along(anchor.left, anchor.width, layer.width)
    : chosen === "right"
      ? anchor.left + anchor.width + gap
      : anchor.left - gap - layer.width;
  const top = !vertical
    ? along(anchor.top, anchor.height, layer.height)
    : chosen === "below"
      ? anchor.top + anchor.height + gap
      : anchor.top - gap - layer.height;
  const keepInside = (value: number, own: number, whole: number): number =>
    Math.max(margin, Math.min(value, whole - own - margin));
  return {
    left: keepInside(left, layer.width, viewport.width),
    top: keepInside(top, layer.height, viewport.height),
    side: chosen,
  };
}

export interface AnchoredLayerOptions {
  open: boolean;
  layerRef: ElementRef;
  anchorRef?: ElementRef | undefined;
  /** A point of the page instead of an element, for context menus. */
  point?: { x: number; y: number } | undefined;
  side?: LayerSide | undefined;
  align?: LayerAlign | undefined;
  gap?: number | undefined;
}

/**
 * Shows a `popover="manual"` element above everything else and keeps it beside its anchor. The element stays
 * where it stands in the document, so a dialog's focus trap still reaches it, and no ancestor can cut it off.
 */
export function useAnchoredLayer(options: AnchoredLayerOptions): void {
  const { open, layerRef } = options;
  const latest = useLatest(options);

  useLayoutEffect(() => {
    const layer = layerRef.current;
    if (!open || !layer) return;
    if (layer.popover && !layer.matches(":popover-open")) layer.showPopover();

    const place = (): void => {
      const { anchorRef, point, side, align, gap } = latest.current;
      const anchor = point
        ? { left: point.x, top: point.y, width: 0, height: 0 }
        : anchorRef?.current?.getBoundingClientRect();
      if (!anchor) return;
      const { left, top } = placeInWindow({
        anchor,
        layer: { width: layer.offsetWidth, height: layer.offsetHeight },
        viewport: { width: document.documentElement.clientWidth, height: document.documentElement.clientHeight },
        side,
        align,
        gap: point ? 0 : gap,
      });
      layer.style.left = `${left}px`;
      layer.style.top = `${top}px`;
    };
    place();

    const onScroll = (event: Event): void => {
      if (!(event.target instanceof Node) || !layer.contains(event.target)) place();
    };
    const sizes = new ResizeObserver(place);
    sizes.observe(layer);
    window.addEventListener("resize", place);
    window.addEventListener("scroll", onScroll, true);
    return () => {
      sizes.disconnect();
      window.removeEventListener("resize", place);
      window.removeEventListener("scroll", onScroll, true);
    };
  }, [open, layerRef, latest]);
}
