import type { ForegroundRole } from "./foregroundChoice";

/** A place on the backdrop, as fractions of its size. */
export interface ScenePoint {
  readonly x: number;
  readonly y: number;
}

export interface ForegroundTarget {
  readonly element: HTMLElement | SVGElement;
  readonly points: readonly ScenePoint[];
  readonly role: ForegroundRole;
  /** By how much its card darkens what lies behind it, 0 to 1. */
  readonly shade: number;
}

interface Area {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

const LABEL = '[data-home-scene-surface="label"]';

export const TARGETS = `${LABEL},[data-home-scene-surface="control"][data-home-scene-role],.galaxy-empty-group > svg,.wc-time,.wc-greet,.wc-meta,.wc-recap`;

/** Views over the galaxy with a ground of their own. */
const OVERLAYS =
  ".galaxy-inspector,.galaxy-knowledge,.galaxy-manager,.galaxy-toast,.galaxy-drag-ghost,.galaxy-focus-drop,.scratch,.inspect";
const WIDGETS = ".wdg-clock,.wdg-stack";
const SECONDARY = ".wc-greet,.wc-meta,.wc-recap";

const GLYPH_STEP = 24;
const CLIPPING = /hidden|clip|auto|scroll|overlay/;

const isEmpty = (area: Area) => area.right <= area.left || area.bottom <= area.top;

const cut = (a: Area, b: Area, axes: { readonly x: boolean; readonly y: boolean } = { x: true, y: true }): Area => ({
  left: axes.x ? Math.max(a.left, b.left) : a.left,
  right: axes.x ? Math.min(a.right, b.right) : a.right,
  top: axes.y ? Math.max(a.top, b.top) : a.top,
  bottom: axes.y ? Math.min(a.bottom, b.bottom) : a.bottom,
});

/** Finds the texts and icons that stand on the backdrop, and points behind their glyphs. */
export function scanForegroundTargets(root: HTMLElement): ForegroundTarget[] {
  const frame = root.getBoundingClientRect();
  if (isEmpty(frame)) return [];
  const boxOf = remembered((element: Element): Area => element.getBoundingClientRect());
  /** The part of an element that its parents don't cut off. */
  const clipOf = remembered((element: Element): Area => {
    if (element === root || !element.parentElement) return frame;
    const outer = clipOf(element.parentElement);
    const { overflowX, overflowY } = getComputedStyle(element);
    const axes = { x: CLIPPING.test(overflowX), y: CLIPPING.test(overflowY) };
    return axes.x || axes.y ? cut(outer, boxOf(element), axes) : outer;
  });
  const pointsOf = (element: Element): ScenePoint[] =>
    glyphAreas(element, boxOf, clipOf).flatMap((area) =>
      gridOver(area).map(({ x, y }) => ({ x: (x - frame.left) / frame.width, y: (y - frame.top) / frame.height })),
    );

  const isScratching = root.dataset["scratch"] === "true";
  const targets: ForegroundTarget[] = [];
  for (const element of root.querySelectorAll<HTMLElement | SVGElement>(TARGETS)) {
    if (element.closest(OVERLAYS) || (isScratching && element.closest(WIDGETS))) continue;
    if (element.parentElement?.closest(LABEL)) continue;
    const points = pointsOf(element);
    if (points.length === 0) continue;
    const shade = Number(getComputedStyle(element).getPropertyValue("--scene-shade")) || 0;
    targets.push({ element, points, role: roleOf(element), shade });
  }
  return targets;
}

function remembered<T>(compute: (element: Element) => T): (element: Element) => T {
  const known = new Map<Element, T>();
  return (element) => {
    const value = known.get(element) ?? compute(element);
    known.set(element, value);
    return value;
  };
}

function roleOf(element: HTMLElement | SVGElement): ForegroundRole {
  const role = element.dataset["homeSceneRole"];
  if (role === "interactive") return role;
  return role === "secondary" || element.matches(SECONDARY) ? "secondary" : "primary";
}

function glyphAreas(element: Element, boxOf: (of: Element) => Area, clipOf: (of: Element) => Area): Area[] {
  const areas: Area[] = [];
  const range = document.createRange();
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    if (!node.textContent?.trim() || !node.parentElement) continue;
    range.selectNodeContents(node);
    const clip = clipOf(node.parentElement);
    for (const rect of range.getClientRects()) areas.push(cut(rect, clip));
  }
  if (areas.length === 0) {
    const icon = element instanceof SVGSVGElement ? element : element.querySelector("svg");
    if (icon) areas.push(cut(boxOf(icon), clipOf(element)));
  }
  return areas.filter((area) => !isEmpty(area));
}

/** Three rows, and a column for every few letters. */
function gridOver({ left, top, right, bottom }: Area): ScenePoint[] {
  const columns = Math.min(9, Math.max(3, Math.ceil((right - left) / GLYPH_STEP)));
  return Array.from({ length: columns * 3 }, (_, index) => ({
    x: left + ((right - left) * ((index % columns) + 0.5)) / columns,
    y: top + ((bottom - top) * (Math.floor(index / columns) + 0.5)) / 3,
  }));
}
