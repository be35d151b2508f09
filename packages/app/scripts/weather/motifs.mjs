import { createNoise, layeredNoise, mix, seededRandom, smoothstep } from "./noise.mjs";

/** A transparent picture that light is added to. Returns straight RGBA. */
function canvas(width, height, colour) {
  const alpha = new Float32Array(width * height);
  return {
    /** `coverage(x, y)` answers 0 to 1 around a point, within `reachX` and `reachY`. */
    stamp(x, y, reachX, reachY, coverage) {
      const left = Math.max(0, Math.floor(x - reachX));
      const right = Math.min(width - 1, Math.ceil(x + reachX));
      for (
        let row = Math.max(0, Math.floor(y - reachY));
        row <= Math.min(height - 1, Math.ceil(y + reachY));
        row += 1
      ) {
        for (let column = left; column <= right; column += 1) {
          const at = row * width + column;
          alpha[at] = 1 - (1 - alpha[at]) * (1 - coverage(column + 0.5 - x, row + 0.5 - y));
        }
      }
    },
    pixels() {
      const pixels = new Uint8Array(width * height * 4);
      for (let at = 0; at < alpha.length; at += 1) {
        pixels.set(colour, at * 4);
        pixels[at * 4 + 3] = Math.round(alpha[at] * 255);
      }
      return pixels;
    },
  };
}

function drawStreaks(width, height, { seed, count, slant, alpha }) {
  const random = seededRandom(seed);
  const picture = canvas(width, height, [196, 217, 240]);
  const scale = height / 900;
  for (let index = 0; index < count; index += 1) {
    const depth = random() ** 3;
    const half = (mix(6, 26, depth) * scale) / 2;
    const thick = mix(0.35, 0.75, depth) * scale;
    const strength = mix(0.35, 1, depth) * alpha * 1.6;
    picture.stamp(random() * width, random() * height, thick * 3 + half * Math.abs(slant), half, (x, y) => {
      const across = (x - y * slant) / thick;
      return Math.exp(-across * across) * (1 - smoothstep(0.45, 1, Math.abs(y) / half)) * strength;
    });
  }
  return picture.pixels();
}

function drawFlakes(width, height, { seed, count }) {
  const random = seededRandom(seed);
  const picture = canvas(width, height, [232, 242, 255]);
  const scale = height / 900;
  for (let index = 0; index < count; index += 1) {
    const depth = random() ** 4;
    const radius = mix(0.85, 3, depth) * scale;
    const strength = mix(0.2, 0.6, depth);
    const turn = random() * Math.PI * 2;
    picture.stamp(random() * width, random() * height, radius * 1.4, radius * 1.4, (x, y) => {
      const edge = 0.78 + 0.1 * Math.cos(6 * Math.atan2(y, x) + turn);
      return (1 - smoothstep(edge - 0.3, edge + 0.3, Math.hypot(x, y) / radius)) * strength;
    });
  }
  return picture.pixels();
}

function drawStars(width, height, { seed, count }) {
  const random = seededRandom(seed);
  const picture = canvas(width, height, [226, 234, 255]);
  const scale = height / 900;
  for (let index = 0; index < count; index += 1) {
    const brightness = random() ** 5;
    const radius = mix(0.5, 1.25, brightness) * scale;
    // Fewer towards the horizon, where haze swallows them.
    const y = random() ** 1.35 * height;
    const strength = mix(0.22, 1, brightness) * (1 - 0.7 * smoothstep(0.5, 1, y / height));
    picture.stamp(random() * width, y, radius * 4, radius * 4, (dx, dy) => {
      const distance = Math.hypot(dx, dy) / radius;
      return Math.min(1, Math.exp(-distance * distance * 1.1) + brightness * 0.12 * Math.exp(-distance)) * strength;
    });
  }
  return picture.pixels();
}

const moonNoise = createNoise(77);
const clamp = (value) => Math.min(1, Math.max(0, value));

/** Colour and alpha at a point of a disc, with the radius 1 at the picture's edge. */
const DISCS = {
  sun(x, y) {
    const distance = Math.hypot(x, y);
    const body = 1 - smoothstep(0.72, 0.82, distance);
    const glow = Math.exp(-Math.max(0, distance - 0.74) * 11) * 0.55 * (1 - smoothstep(0.85, 1, distance));
    return [255, mix(246, 252, body), mix(214, 240, body), Math.max(body, glow)];
  },
  moon(x, y) {
    const distance = Math.hypot(x, y) / 0.9;
    const maria = layeredNoise(moonNoise, x * 1.5 + 3, y * 1.5, { octaves: 5, footprint: 0.01 });
    const craters = layeredNoise(moonNoise, x * 6, y * 6 + 9, { octaves: 4, footprint: 0.01 });
    const limb = 0.72 + 0.28 * Math.sqrt(Math.max(0, 1 - distance * distance));
    // A little past full: the lower right falls into shadow.
    const lit = smoothstep(
      -0.95,
      -0.1,
      0.62 - (x * 0.8 + y * 0.6) / 0.9 - (1 - Math.sqrt(Math.max(0, 1 - distance * distance))),
    );
    const light = limb * (0.93 - 0.3 * smoothstep(-0.02, 0.32, maria) + craters * 0.09) * mix(0.3, 1, lit);
    return [238 * light, 241 * light, 250 * light, 1 - smoothstep(0.975, 1.01, distance)];
  },
  aureole(x, y) {
    const distance = Math.hypot(x, y);
    const fall =
      (1 - smoothstep(0.55, 1, distance)) * (Math.exp(-distance * 4.2) * 0.62 + Math.exp(-distance * 13) * 0.35);
    return [255, 246, 224, fall];
  },
  arc(x, y) {
    const distance = Math.hypot(x, y);
    const side = clamp(0.5 + 0.7 * ((x + y) / (Math.SQRT2 * Math.max(0.01, distance))));
    const band = (center) => Math.exp(-(((distance - center) / 0.045) ** 2));
    const colours = [band(0.86), band(0.81), band(0.75)];
    const strongest = Math.max(...colours, 0.001);
    return [...colours.map((value) => 255 * mix(value / strongest, 1, 0.25)), clamp(strongest * side ** 2 * 0.55)];
  },
  ghost(x, y) {
    const distance = Math.hypot(x, y);
    const rim = Math.exp(-(((distance - 0.8) / 0.1) ** 2)) * 0.12;
    const body = (1 - smoothstep(0.7, 0.9, distance)) * 0.16;
    return [186, 226, 208, rim + body];
  },
};

function drawDisc(size, point) {
  const pixels = new Uint8Array(size * size * 4);
  for (let row = 0; row < size; row += 1) {
    for (let column = 0; column < size; column += 1) {
      const [red, green, blue, alpha] = point(((column + 0.5) / size) * 2 - 1, ((row + 0.5) / size) * 2 - 1);
      pixels.set(
        [red, green, blue, clamp(alpha) * 255].map((value) => Math.min(255, Math.round(value))),
        (row * size + column) * 4,
      );
    }
  }
  return pixels;
}

export function drawMotif(motif) {
  const { width, height } = motif;
  if (motif.streaks) return drawStreaks(width, height, motif.streaks);
  if (motif.flakes) return drawFlakes(width, height, motif.flakes);
  if (motif.stars) return drawStars(width, height, motif.stars);
  return drawDisc(width, DISCS[motif.draw]);
}
