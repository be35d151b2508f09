// What each picture of the weather shows. Names are those of the texture tables in src/weather/scene/textures.ts, without
// ending; widths those that the scene model counts with.
const colour = (text) => [1, 3, 5].map((at) => Number.parseInt(text.slice(at, at + 2), 16));
const panorama = (width) => ({ width, height: (width * 3) / 16 });
// The part of the round that a panorama shows on the home view, as a picture of its own.
const section = (width) => ({ width, height: (width * 3) / 8, span: 0.5 });

const heaped = { coverage: 0.47, softness: 0.2, size: 0.8, puffy: 0.45, warp: 0.3, depth: 0.8, flatten: 2 };
const distant = { ...heaped, coverage: 0.42, softness: 0.26, size: 1.5, warp: 0.4, depth: 0.6, opacity: 0.72 };
const deck = { coverage: 0.66, softness: 0.42, size: 0.9, puffy: 0.4, warp: 0.4, flatten: 1.9, fade: [0.5, 1] };
// Thin enough for lightning to shine through.
const thinDeck = { ...deck, opacity: 0.68 };
const distantDeck = { ...deck, coverage: 0.72, softness: 0.5, size: 1.4, puffy: 0.25, opacity: 0.75, depth: 0.8 };
const lonely = { ...distant, isLonely: true };
// Nearly as bright as the sky, so that a line of text can be read across both.
const evening = { ...lonely, softness: 0.45, octaves: 5, opacity: 0.5 };
const veil = { ...deck, coverage: 0.74, softness: 0.6, puffy: 0.1, warp: 0.6, size: 0.7, opacity: 0.8, depth: 0.7 };

const small = { steps: ["", "-small"] };
const compact = { steps: ["", "-small", "-compact"] };

const ladder = (name, size, style, lit, dim, seed, steps) => ({
  name,
  ...size,
  ...steps,
  clouds: { ...style, span: size.span ?? 1, lit: colour(lit), dim: colour(dim), seed },
});

const flow = (name, seed, main, far, width = 4096) => [
  ladder(`${name}-main`, panorama(width), main.style, main.lit, main.dim, seed, compact),
  ladder(`${name}-far`, panorama(3072), far.style, far.lit, far.dim, seed + 1, compact),
];

const fog = {
  coverage: 0.6,
  softness: 0.95,
  octaves: 3,
  size: 0.3,
  puffy: 0,
  warp: 0.5,
  depth: 0.25,
  flatten: 1.2,
  fade: [1.2, 1.5],
};

const airy = (kind, part, seed, lit, dim, main, far) => [
  ladder(`v3/${kind}-${part}-main-airy`, section(3072), main, lit, dim, seed, small),
  ladder(`v3/${kind}-${part}-far-airy`, section(2048), far, lit, dim, seed + 1, small),
];

export const CLOUDS = [
  ...flow(
    "v9/overcast-day",
    6,
    { style: deck, lit: "#c3ced7", dim: "#65798a" },
    { style: distantDeck, lit: "#b4c0ca", dim: "#7a8c9b" },
  ),
  ...flow(
    "v9/rain-day",
    16,
    { style: { ...deck, coverage: 0.7 }, lit: "#a3b3c1", dim: "#3f5162" },
    { style: distantDeck, lit: "#8fa1b0", dim: "#526576" },
  ),
  ...flow(
    "v8/snow-day",
    26,
    { style: { ...deck, softness: 0.55, puffy: 0.2 }, lit: "#d5dfe7", dim: "#7b8fa0" },
    { style: distantDeck, lit: "#c2ced8", dim: "#8a9dad" },
  ),
  ...flow(
    "v8/fog-day",
    36,
    { style: fog, lit: "#c8d3db", dim: "#a3b3be" },
    { style: fog, lit: "#bac7d0", dim: "#98a9b5" },
    3072,
  ),
  ...flow(
    "v9/thunder-night",
    9,
    {
      style: { ...deck, coverage: 0.68, softness: 0.36, size: 0.8, puffy: 0.6, opacity: 0.68 },
      lit: "#5c6f86",
      dim: "#0b1220",
    },
    { style: distantDeck, lit: "#40536a", dim: "#131e2f" },
  ),
  ladder("v10/overcast-night-main", panorama(3072), deck, "#4a5a6d", "#121a26", 46, compact),
  ladder("v10/overcast-night-far", panorama(2048), distantDeck, "#3b4a5c", "#182230", 47, compact),

  ladder("v7/cloud-day-main-detail", panorama(6144), heaped, "#ffffff", "#a3bad1", 31, compact),
  ladder("v7/cloud-day-far-detail", panorama(4096), distant, "#f4f9ff", "#a9c3dd", 33, compact),
  ladder(
    "v7/cirrus-day-detail",
    panorama(6144),
    {
      coverage: 0.4,
      softness: 0.5,
      size: 0.5,
      puffy: 0,
      warp: 1.1,
      depth: 0.3,
      stretch: 0.3,
      turn: Math.PI / 2,
      opacity: 0.3,
    },
    "#ffffff",
    "#dce8f4",
    22,
    compact,
  ),
  ladder("v3/cloud-dawn-main-airy", section(3072), heaped, "#f7dccb", "#8288a6", 51, small),
  ladder("v3/cloud-dawn-far-airy", section(2048), evening, "#9a8f9f", "#5d6580", 52, small),
  ladder("v3/cloud-dusk-main-airy", section(3072), heaped, "#efc4ab", "#6f7396", 61, small),
  ladder("v3/cloud-dusk-far-airy", section(2048), evening, "#9a8f9f", "#5d6580", 62, small),
  ...airy("cloud", "night", 71, "#5f6f8c", "#1b2740", heaped, lonely),
  ...airy("rain", "day", 81, "#a0b0be", "#415364", thinDeck, distantDeck),
  ...airy("rain", "dawn", 91, "#95949f", "#353f52", thinDeck, distantDeck),
  ...airy("rain", "dusk", 101, "#928c9a", "#313a4d", thinDeck, distantDeck),
  ...airy("rain", "night", 111, "#46556a", "#101722", deck, distantDeck),
  ladder("v4/overcast-dawn-main-veil", section(3072), veil, "#a3a0aa", "#4c5566", 121, small),
  ladder("v4/overcast-dawn-far-veil", section(2048), distantDeck, "#94939f", "#515a6b", 122, small),
  ladder("v4/overcast-dusk-main-veil", section(3072), veil, "#9d96a3", "#434b5d", 131, small),
  ladder("v4/overcast-dusk-far-veil", section(2048), distantDeck, "#8c8895", "#474f61", 132, small),
];

/**
 * Pictures of one motif each: falling water and ice, and what stands in the sky. Rain and snow are as dense and as faint as
 * the live ones that take their place a moment later.
 */
export const MOTIFS = [
  {
    name: "v9/rain-still",
    width: 3072,
    height: 2048,
    ...small,
    streaks: { seed: 1, count: 700, slant: -0.035, alpha: 0.19 },
  },
  {
    name: "v9/thunder-still",
    width: 3072,
    height: 2048,
    ...small,
    streaks: { seed: 2, count: 600, slant: -0.22, alpha: 0.18 },
  },
  {
    name: "v3/rain-still",
    width: 3072,
    height: 2048,
    ...small,
    streaks: { seed: 3, count: 700, slant: -0.035, alpha: 0.34 },
  },
  { name: "v9/snow-still", width: 3072, height: 2048, ...small, flakes: { seed: 4, count: 240 } },
  { name: "v3/snow-still", width: 3072, height: 2048, ...small, flakes: { seed: 5, count: 350 } },
  { name: "v3/clear-night-stars", width: 3072, height: 2048, ...small, stars: { seed: 6, count: 1500 } },
  { name: "v6/sun-disc", width: 256, height: 256, steps: [""], draw: "sun" },
  { name: "v10/moon-disc", width: 256, height: 256, steps: [""], draw: "moon" },
  { name: "v5/solar-aureole", width: 512, height: 512, steps: [""], draw: "aureole" },
  { name: "v5/solar-chromatic-arc", width: 256, height: 256, steps: [""], draw: "arc" },
  { name: "v5/solar-ghost", width: 256, height: 256, steps: [""], draw: "ghost" },
];

/** Pictures are drawn at half the width that the scene model counts with: nothing in the sky is sharper. */
export const drawnSize = ({ width, height, steps }) =>
  steps.length === 1 ? { width, height } : { width: width / 2, height: height / 2 };

/**
 * The files of a picture, largest first. A deck of clouds keeps half of what was drawn, which saves most of the bytes and
 * shows no difference. Stars, rain and the lonely clouds of a fair sky keep all of it.
 */
export function storedSizes(recipe) {
  const { width, height } = drawnSize(recipe);
  const scale = recipe.clouds && !recipe.clouds.isLonely ? 0.5 : 1;
  const shares = [scale, scale * 0.75, scale * 0.5];
  return recipe.steps.map((step, index) => ({ step, width: width * shares[index], height: height * shares[index] }));
}
