import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLocale } from "../../../i18n/useLocale";
import { isRailMoving, railWidthDelta } from "../../../weather/page/railWidth";
import { sidePanel } from "../engine/camera";
import type { GalaxyStage, LabelMetrics, Rect, Size } from "../engine/model";

/** What the page leaves to the galaxy, in screen pixels. */
interface StageRoom {
  /** The window through which the galaxy is seen. */
  readonly viewport: Size;
  /** The whole view with heading and footer. */
  readonly frame: Size;
  /** The hub's button, from the hub's place. */
  readonly brand: Rect;
  /** Of the viewport inside the view. */
  readonly offset: { readonly left: number; readonly top: number };
  /** Widgets, heading and footer, from the viewport's corner. */
  readonly obstacles: readonly Rect[];
}

export interface StageMeasurements extends StageRoom {
  /** The size of the browser's window, for which places and views hold. */
  readonly window: string;
  /**
   * The page beside the side rail, open and closed, when the window got its size: planets are laid out for these, so that
   * the rail may come and go.
   */
  readonly lasting: { readonly open: StageRoom; readonly closed: StageRoom; readonly measuredAt: number };
}

const NOTHING: Size = { width: 0, height: 0 };
const EMPTY: StageRoom = {
  viewport: NOTHING,
  frame: NOTHING,
  brand: { x: -94, y: -60, width: 188, height: 204 },
  offset: { left: 0, top: 60 },
  obstacles: [],
};
const INITIAL: StageMeasurements = { ...EMPTY, window: "", lasting: { open: EMPTY, closed: EMPTY, measuredAt: 0 } };
const BRAND_MARGIN = 12;
/** On both sides together. */
const FOOTER_MARGIN = 40;
/** The least widths of the side rail. */
const RAIL_PX = { open: 208, closed: 52 };

const windowSize = () => `${window.innerWidth}x${window.innerHeight}`;

/** The last measurements. With them the home view shows its final picture at once when the user comes back. */
let cache = INITIAL;

/** `delta`: by how much the side rail will be wider. */
function measure(root: HTMLElement, viewport: HTMLElement, last: StageRoom, delta: number): StageRoom {
  const sizeOf = (element: HTMLElement): Size => ({
    width: Math.round(Math.max(0, element.offsetWidth - delta)),
    height: element.offsetHeight,
  });
  const frame = sizeOf(root);
  const view = viewport.getBoundingClientRect();
  const hub = root.querySelector<HTMLElement>('[data-testid="hub-scratch-open"]');
  const hubBox = hub?.getBoundingClientRect();
  // `transform` holds only the style sheet's own shift: the button's place in the layout is another property.
  const shift = hub && new DOMMatrix(getComputedStyle(hub).transform);
  const brand = shift &&
    hubBox && {
      x: Math.round(shift.e) - BRAND_MARGIN,
      y: Math.round(shift.f) - BRAND_MARGIN,
      width: Math.round(hubBox.width) + 2 * BRAND_MARGIN,
      height: Math.round(hubBox.height) + 2 * BRAND_MARGIN,
    };
  const stage = root.closest(".home-stage") ?? root;
  const obstacles = [
    ...stage.querySelectorAll(
      ".wdg-clock,.wdg-stack:not([data-open]),.galaxy-footer,.galaxy-heading,.galaxy-knowledge",
    ),
  ].flatMap((element) => {
    const box = element.getBoundingClientRect();
    // Widgets at the right edge move when the edge does; a long footer ends there.
    const isRight = element.matches(".wdg-clock,.wdg-stack");
    const isFooter = element.matches(".galaxy-footer");
    const rect = {
      x: Math.round(box.left - view.left - (isRight ? delta : 0)),
      y: Math.round(box.top - view.top),
      width: Math.round(isFooter ? Math.min(box.width, frame.width - FOOTER_MARGIN) : box.width),
      height: Math.round(box.height),
    };
    return rect.width > 0 && rect.height > 0 ? rect : [];
  });
  return {
    viewport: sizeOf(viewport),
    frame,
    brand: brand ?? last.brand,
    offset: { left: viewport.offsetLeft, top: viewport.offsetTop },
    obstacles,
  };
}

/** Measures the page before it is painted, and again when something in it changes its size. */
export function useStageMeasurements(
  rootRef: RefObject<HTMLElement | null>,
  viewportRef: RefObject<HTMLElement | null>,
  focusClusterId: string | undefined,
  hasKnowledge: boolean,
): StageMeasurements {
  const locale = useLocale();
  const lastWindow = useRef(cache.window);
  const [measured, setMeasured] = useState(() => (cache.window === windowSize() ? cache : INITIAL));

  const update = useCallback(() => {
    const root = rootRef.current;
    const viewport = viewportRef.current;
    if (!root || !viewport) return;
    lastWindow.current = windowSize();
    setMeasured((last) => {
      const delta = railWidthDelta(root) ?? 0;
      const deltaTo = (width: number) => railWidthDelta(root, width) ?? 0;
      const room = measure(root, viewport, last, delta);
      const measuredAt = room.frame.width;
      const isOtherRail = last.window === windowSize() && last.lasting.measuredAt !== measuredAt;
      const lasting = {
        open: measure(root, viewport, last, Math.max(delta, deltaTo(RAIL_PX.open))),
        closed: measure(root, viewport, last, deltaTo(RAIL_PX.closed)),
        measuredAt,
      };
      const next = { ...room, window: windowSize(), lasting: isOtherRail ? last.lasting : lasting };
      return JSON.stringify(next) === JSON.stringify(last) ? last : next;
    });
  }, [rootRef, viewportRef]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the hub comes and goes with the focus, texts with the language
  useLayoutEffect(() => {
    const root = rootRef.current;
    const heading = root?.querySelector<HTMLElement>(".galaxy-heading");
    if (!root) return;
    const follow = () => {
      // Sizes on the way to the rail's final width would each mean another picture.
      if (isRailMoving(root) && lastWindow.current === windowSize()) return;
      if (heading) {
        root.style.setProperty("--galaxy-heading-bottom", `${heading.offsetTop + heading.offsetHeight + 8}px`);
      }
      update();
    };
    follow();
    update();
    const sizes = new ResizeObserver(follow);
    const stage = root.closest(".home-stage");
    const watched = [
      root,
      viewportRef.current,
      heading,
      ...(stage?.querySelectorAll(
        ".wdg-clock,.wdg-stack:not([data-open]),.galaxy-footer,[data-testid='hub-scratch-open']",
      ) ?? []),
    ];
    for (const element of watched) if (element) sizes.observe(element);
    return () => sizes.disconnect();
  }, [update, focusClusterId, hasKnowledge, locale]);

  useEffect(() => {
    if (measured.viewport.width > 0 && measured.frame.width > 0) cache = measured;
  }, [measured]);
  return measured;
}

/** Between panels this close above each other no planet has room. */
const MIN_PANEL_GAP_PX = 120;

/** Makes one panel of those that stand above each other, as wide as each other, with nothing but a slit between them. */
function joinPanels(panels: readonly Rect[]): readonly Rect[] {
  const joined: Rect[] = [];
  for (const panel of panels.toSorted((a, b) => a.y - b.y)) {
    const above = joined.findIndex(
      (each) =>
        Math.abs(each.x + each.width - panel.x - panel.width) < MIN_PANEL_GAP_PX &&
        Math.abs(each.x - panel.x) < MIN_PANEL_GAP_PX &&
        panel.y - each.y - each.height < MIN_PANEL_GAP_PX,
    );
    const other = joined[above];
    if (!other) {
      joined.push(panel);
      continue;
    }
    const x = Math.min(other.x, panel.x);
    joined[above] = {
      x,
      y: other.y,
      width: Math.max(other.x + other.width, panel.x + panel.width) - x,
      height: Math.max(other.y + other.height, panel.y + panel.height) - other.y,
    };
  }
  return joined;
}

/** The stage of the overview; nothing before it was measured. A side panel isn't part of it: the view goes beside that. */
export function stageOf(
  { viewport, frame, offset, brand, obstacles }: StageRoom,
  labels: LabelMetrics,
): GalaxyStage | undefined {
  if (viewport.width === 0) return undefined;
  const panel = sidePanel(obstacles, viewport);
  return {
    ...viewport,
    target: { x: frame.width / 2 - offset.left, y: frame.height / 2 - offset.top },
    brand,
    obstacles: joinPanels(obstacles.filter((each) => each !== panel)).filter(
      ({ y, height }) => y + height > 0 && y < viewport.height,
    ),
    labels,
  };
}
