// Draws the pictures of the weather, and the small data that the page and its worker derive from them:
//   node packages/app/scripts/weather/draw.mjs [part of a name ...]
// Needs ImageMagick's `convert` with WebP. The pictures are checked in; run it only to change how the sky looks.
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { drawClouds } from "./clouds.mjs";
import { drawMotif } from "./motifs.mjs";
import { createNoise, layeredNoise } from "./noise.mjs";
import { packedBytes, packWeatherData } from "./pack.mjs";
import { CLOUDS, drawnSize, MOTIFS, storedSizes } from "./recipes.mjs";

const WEATHER = join(import.meta.dirname, "../../src/weather");
const IMAGES = join(WEATHER, "page/images");
const wanted = process.argv.slice(2);
const scratch = mkdtempSync(join(tmpdir(), "ostrel-weather-"));

function write(path, { width, height }, pixels, format) {
  const raw = join(scratch, "picture.rgba");
  writeFileSync(raw, pixels);
  mkdirSync(dirname(path), { recursive: true });
  execFileSync("convert", ["-size", `${width}x${height}`, "-depth", "8", `rgba:${raw}`, ...format, path]);
}

function read(path, width, height) {
  const raw = join(scratch, "read.rgba");
  execFileSync("convert", [path, "-filter", "Box", "-resize", `${width}x${height}!`, "-depth", "8", `rgba:${raw}`]);
  return readFileSync(raw);
}

// The grid of a stronger compression shows in an even sky. The transparency makes up most of a cloud's file: fewer steps
// of it save a third, but on a plain glow they would show as rings.
const lossy = ({ clouds }) => [
  "-quality",
  clouds ? "96" : "74",
  "-define",
  `webp:alpha-quality=${clouds ? 82 : 100}`,
  "-define",
  "webp:method=6",
];

for (const recipe of [...CLOUDS, ...MOTIFS]) {
  if (wanted.length > 0 && !wanted.some((part) => recipe.name.includes(part))) continue;
  const drawn = drawnSize(recipe);
  const pixels = recipe.clouds
    ? drawClouds(drawn.width, drawn.height, recipe.clouds)
    : drawMotif({ ...recipe, ...drawn });
  for (const { step, width, height } of storedSizes(recipe)) {
    const format = ["-resize", `${width}x${height}!`, ...lossy(recipe)];
    write(join(IMAGES, `${recipe.name}${step}.webp`), drawn, pixels, format);
  }
  console.log(recipe.name);
}

/** How the clouds of a layer stir: a swirl that closes at the sides, as RGBA texels. */
function drawFlow(seed, strength) {
  const [width, height] = [96, 36];
  const noise = createNoise(seed);
  const pixels = new Uint8Array(width * height * 4);
  const potential = (column, row) => {
    const angle = (column / width) * Math.PI * 2;
    const distance = 1.6 + (row / height) * 2.2;
    return layeredNoise(noise, Math.cos(angle) * distance, Math.sin(angle) * distance, { octaves: 3, footprint: 0.01 });
  };
  for (let row = 0; row < height; row += 1) {
    for (let column = 0; column < width; column += 1) {
      // Along the contours of a height map nothing piles up or tears apart.
      const x = potential(column, row + 1) - potential(column, row - 1);
      const y = potential(column - 1, row) - potential(column + 1, row);
      const length = Math.max(0.0001, Math.hypot(x, y));
      const texel = [0.5 + x / length / 2, 0.5 + y / length / 2, Math.min(1, length * strength), 1];
      pixels.set(
        texel.map((value) => Math.round(value * 255)),
        (row * width + column) * 4,
      );
    }
  }
  return { width, height, pixels };
}

const flows = { main: drawFlow(201, 2.4), far: drawFlow(202, 2.1), cirrus: drawFlow(203, 2.6) };
for (const [key, { width, height, pixels }] of Object.entries(flows)) {
  // Without the time of writing: the same pixels make the same file.
  const format = ["-define", "png:color-type=6", "-define", "png:exclude-chunks=date,time"];
  write(join(IMAGES, `cloud-${key}-flow.png`), { width, height }, pixels, format);
}
const fields = Object.entries(flows).map(([key, { width, height, pixels }]) => [
  key,
  { width, height, values: packedBytes(pixels, false) },
]);
writeFileSync(join(WEATHER, "scene/motionFields.bin"), packWeatherData(Object.fromEntries(fields), 4));

const find = (name) => CLOUDS.find((recipe) => recipe.name === name);
const alphaMaps = { main: "v7/cloud-day-main-detail", far: "v7/cloud-day-far-detail", cirrus: "v7/cirrus-day-detail" };
const maps = Object.entries(alphaMaps).map(([key, name]) => {
  const [{ width: sourceWidth, height: sourceHeight }] = storedSizes(find(name));
  const pixels = read(join(IMAGES, `${name}.webp`), 384, 72);
  const values = packedBytes(
    Uint8Array.from({ length: 384 * 72 }, (_, at) => pixels[at * 4 + 3]),
    false,
  );
  return [key, { width: 384, height: 72, sourceWidth, sourceHeight, values }];
});
writeFileSync(join(WEATHER, "scene/alphaMaps.bin"), packWeatherData(Object.fromEntries(maps), 1));

const assets = {};
for (const recipe of [...CLOUDS, ...MOTIFS]) {
  const { name, width, height } = recipe;
  const thumbWidth = width === height ? 24 : 64;
  const thumbHeight = Math.round((thumbWidth * height) / width);
  const straight = read(join(IMAGES, `${name}.webp`), thumbWidth, thumbHeight);
  const pixels = straight.map((value, at) => (at % 4 === 3 ? value : Math.round((value * straight[at | 3]) / 255)));
  for (const { step, width: sourceWidth, height: sourceHeight } of storedSizes(recipe)) {
    const rgba = packedBytes(pixels, true);
    assets[`${name}${step}`] = { sourceWidth, sourceHeight, width: thumbWidth, height: thumbHeight, rgba };
  }
}
const thumbnails = packWeatherData({ schemaVersion: 1, colorSpace: "srgb-premultiplied", assets }, 4);
writeFileSync(join(WEATHER, "page/thumbnails.bin"), thumbnails);
rmSync(scratch, { recursive: true });
