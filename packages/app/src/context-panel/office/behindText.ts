import { attribute, child, isOn, make, prefixedAttribute } from "./xml";

/**
 * Seals and letterheads lie behind the text. The renderer would lay them over it, and make room for them. Drawings of the
 * old kind it lays where their style says, as far as browsers understand that.
 */

const EMU_PER_POINT = 12_700;
const AXES = [
  { position: "positionH", word: "mso-position-horizontal", edge: "left", length: "width", extent: "cx" },
  { position: "positionV", word: "mso-position-vertical", edge: "top", length: "height", extent: "cy" },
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
  const picture = prefixedAttribute(drawing.querySelector("graphicData > pic blip") ?? undefined, "embed");
  const run = child(drawing.closest("p") ?? undefined, "r");
  // Text that flows around a picture isn't in front of it, though Word may say so.
  if (!picture || !run || !child(anchor, "wrapNone") || !isOn(anchor, "behindDoc")) return false;
  const points = (emus: string | null | undefined) => `${Number(emus ?? 0) / EMU_PER_POINT}pt`;
  const style = AXES.flatMap(({ position, word, edge, length, extent }) => {
    const place = child(anchor, position);
    return [
      `${length}:${points(attribute(child(anchor, "extent"), extent))}`,
      `margin-${edge}:${points(child(place, "posOffset")?.textContent)}`,
      `${word}:${child(place, "align")?.textContent ?? ""}`,
      `${word}-relative:${attribute(place, "relativeFrom") ?? ""}`,
    ];
  });
  const shape = make(drawing, "shape", make(drawing, "imagedata"));
  shape.firstElementChild?.setAttribute("id", picture.value);
  shape.setAttribute("style", ["position:absolute;z-index:-1", ...style].join(";"));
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
