import { attribute, child, isOn, make, numberOf, prefixedAttribute } from "./xml";

/**
 * Seals and letterheads lie behind the text. The renderer would lay them over it, and make room for them. Drawings of the
 * old kind it lays where their style says, as far as browsers understand that.
 */

const EMU_PER_POINT = 12_700;
const UNITS_PER_DEGREE = 60_000;
const UNITS_PER_WHOLE = 100_000;
const AXES = [
  { position: "positionH", word: "mso-position-horizontal", edge: "left", length: "width", extent: "cx", cut: "lr" },
  { position: "positionV", word: "mso-position-vertical", edge: "top", length: "height", extent: "cy", cut: "tb" },
] as const;

/** Word's own words for a place, and those of browsers. */
const PLACES = [
  ["horizontal-relative:page", "left:0"],
  ["horizontal:right", "left:auto;right:0"],
  ["horizontal:center", "inset-inline:0;margin-inline:auto"],
] as const;
/** Only for headers and footers: a page of text may be longer here. */
const HEIGHTS = [
  ["vertical-relative:page", "top:0"],
  ["vertical:center", "inset-block:0;margin-block:auto"],
] as const;

/** Puts a picture behind the text into the old form, at the beginning of its paragraph. */
export function layBehind(drawing: Element): boolean {
  const anchor = child(drawing, "anchor");
  const find = (selector: string) => drawing.querySelector(`graphicData > pic ${selector}`) ?? undefined;
  const picture = prefixedAttribute(find("blip"), "embed");
  const run = child(drawing.closest("p") ?? undefined, "r");
  // Text that flows around a picture isn't in front of it, though Word may say so.
  if (!picture || !run || !child(anchor, "wrapNone") || !isOn(anchor, "behindDoc")) return false;
  const points = (emus: string | null | undefined) => `${Number(emus ?? 0) / EMU_PER_POINT}pt`;
  const style = AXES.flatMap(({ position, word, edge, length, extent, cut }) => {
    const place = child(anchor, position);
    const [before = 0, after = 0] = [...cut].map((side) => (numberOf(find("srcRect"), side) ?? 0) / UNITS_PER_WHOLE);
    const shown = 1 - before - after;
    return [
      `--${edge}:${(-100 * before) / shown}%;--${length}:${100 / shown}%`,
      `${length}:${points(attribute(child(anchor, "extent"), extent))}`,
      `margin-${edge}:${points(child(place, "posOffset")?.textContent)}`,
      `${word}:${child(place, "align")?.textContent ?? ""}`,
      `${word}-relative:${attribute(place, "relativeFrom") ?? ""}`,
    ];
  });
  const shape = make(drawing, "shape", make(drawing, "imagedata"));
  shape.firstElementChild?.setAttribute("id", picture.value);
  const turn = `rotate:${(numberOf(find("xfrm"), "rot") ?? 0) / UNITS_PER_DEGREE}deg`;
  // Below zero for all heights, and in their order.
  const layer = `z-index:${(numberOf(anchor, "relativeHeight") ?? 0) - 2 ** 31}`;
  shape.setAttribute("style", ["position:absolute", layer, turn, ...style].join(";"));
  run.prepend(make(drawing, "pict", shape));
  placeBehind(shape);
  return true;
}

/** Of an old drawing. */
export function placeBehind(shape: Element): void {
  const style = attribute(shape, "style") ?? "";
  if (!style.includes("z-index:-")) return;
  const places = shape.closest("body") ? PLACES : [...PLACES, ...HEIGHTS];
  const own: string[] = places.flatMap(([word, place]) => (style.includes(word) ? [place] : []));
  // A watermark.
  if (attribute(child(shape, "imagedata"), "blacklevel")) own.push("opacity:0.3");
  shape.setAttribute("style", [style, "left:auto", ...own].join(";"));
}
