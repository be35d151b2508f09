import { BRAND_MARK_VIEW_BOX, type GradientStop, IDENTITY_POSE, type LinearGradient } from "./ringGeometry";
import { RING_PICTURE } from "./ringPicture";
import { planeMatrixForPose } from "./ringPose";

const gradient = (id: string, attributes: LinearGradient, stops: readonly GradientStop[]): string =>
  `<linearGradient id="${id}" gradientUnits="userSpaceOnUse" ${Object.entries(attributes)
    .map(([name, value]) => `${name}="${value}"`)
    .join(" ")}>${stops
    .map(({ offset, color, opacity }) => `<stop offset="${offset}" stop-color="${color}" stop-opacity="${opacity}"/>`)
    .join("")}</linearGradient>`;

/**
 * The logo at rest as one picture, from the same outlines and colours as the moving one: so nothing jumps when one
 * fades into the other. `mark-glyph.svg` holds its result.
 */
export function drawStillMark(ringMaterial: string, star: string): string {
  const { palette, paths } = RING_PICTURE;
  const material = /<linearGradient id="f"(.*?)<\/linearGradient>/s.exec(ringMaterial)?.[1] ?? "";
  const starPath = /<path.*?\/>/s.exec(star)?.[0] ?? "";
  const rest = planeMatrixForPose(IDENTITY_POSE)
    .map((value) => Number(value.toFixed(4)))
    .join(" ");
  const ring = '<g clip-path="url(#o)"><use href="#r"/></g>';
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${BRAND_MARK_VIEW_BOX}"><title>Orvane</title><defs>`,
    `<linearGradient id="f"${material}</linearGradient>`,
    gradient("w", palette.sidewallAttrs, palette.sidewall),
    gradient("e", palette.edgeAttrs, palette.edge),
    `<clipPath id="o"><path transform="matrix(${rest})" d="${paths.opening}"/></clipPath>`,
    `<clipPath id="n"><path d="${paths.nearClip}"/></clipPath>`,
    `<g id="r"><path fill="url(#w)" d="${paths.sidewall}"/><path fill="url(#f)" d="${paths.face}"/>`,
    `<path fill="url(#e)" d="${paths.edge}"/></g></defs>`,
    `${ring}${starPath}<g clip-path="url(#n)">${ring}</g></svg>\n`,
  ].join("");
}
