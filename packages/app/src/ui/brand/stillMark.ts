import { BRAND_MARK_VIEW_BOX, BRAND_RING_GEOMETRY, type GradientStop, type LinearGradient } from "./ringGeometry";
import { IDENTITY_POSE, planeMatrixForPose, RING_PATHS } from "./ringPaths";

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
  const { palette } = BRAND_RING_GEOMETRY;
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
    `<clipPath id="o"><path transform="matrix(${rest})" d="${RING_PATHS.opening}"/></clipPath>`,
    `<clipPath id="n"><path d="${RING_PATHS.nearClip}"/></clipPath>`,
    `<g id="r"><path fill="url(#w)" d="${RING_PATHS.sidewall}"/><path fill="url(#f)" d="${RING_PATHS.face}"/>`,
    `<path fill="url(#e)" d="${RING_PATHS.edge}"/></g></defs>`,
    `${ring}${starPath}<g clip-path="url(#n)">${ring}</g></svg>\n`,
  ].join("");
}
