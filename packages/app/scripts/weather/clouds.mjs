import { createNoise, layeredNoise, mix, smoothstep } from "./noise.mjs";

/**
 * Draws a deck of clouds as a panorama, seen from below: the left and the right edge of the picture fit together.
 * `span` is the part of the full circle that it shows. Clouds shrink and flatten towards the lower edge, where the deck
 * is far. Returns straight RGBA.
 */
export function drawClouds(width, height, style) {
  const { seed, span = 1, near = 2.2, flatten = 1.7, size = 1, coverage, softness, puffy = 0.5, warp = 0.5 } = style;
  const { fade = [0.45, 0.97], top = 0, octaves = 7, stretch = 1, turn = 0, opacity = 1, gain = 0.52 } = style;
  const noise = createNoise(seed);
  const bend = createNoise(seed + 101);
  const density = new Float32Array(width * height);
  const radians = (Math.PI * 2 * span) / width;
  const shape = { octaves, puffy, gain };
  for (let row = 0; row < height; row += 1) {
    const v = row / height;
    const distance = near * Math.exp(row * radians * flatten);
    const footprint = distance * radians * size;
    // Thinner at the lower edge: the layer must end without an edge.
    const envelope = (1 - smoothstep(fade[0], fade[1], v)) * (top > 0 ? mix(1 - top, 1, smoothstep(0, 0.35, v)) : 1);
    for (let column = 0; column < width; column += 1) {
      const angle = column * radians + turn;
      const x = Math.cos(angle) * distance * size * stretch;
      const y = Math.sin(angle) * distance * size;
      const dx = layeredNoise(bend, x * 0.7, y * 0.7, { octaves: 3, footprint }) * warp;
      const dy = layeredNoise(bend, x * 0.7 + 40, y * 0.7 - 20, { octaves: 3, footprint }) * warp;
      const broad = noise(x * 0.31 + 7, y * 0.31 - 3);
      const value = layeredNoise(noise, x + dx, y + dy, { ...shape, footprint }) + broad * 0.35;
      const threshold = mix(0.62, -0.62, coverage) + (1 - envelope) * 0.75;
      density[row * width + column] = smoothstep(threshold - softness, threshold + softness, value) * envelope;
    }
  }
  return shade(density, width, height, { ...style, opacity });
}

/** Light falls in from the upper left and gets lost on its way through the cloud. */
function shade(density, width, height, { lit, dim, depth = 1, opacity, rim = 0.25 }) {
  const pixels = new Uint8Array(width * height * 4);
  const reach = Math.max(1, height / 52);
  const steps = 9;
  const at = (column, row) =>
    density[
      Math.max(0, Math.min(height - 1, Math.round(row))) * width + (((Math.round(column) % width) + width) % width)
    ];
  for (let row = 0; row < height; row += 1) {
    for (let column = 0; column < width; column += 1) {
      const here = density[row * width + column];
      const index = (row * width + column) * 4;
      if (here <= 0.002) {
        // Colour beneath transparent texels still shines through where the image is made smaller.
        for (let channel = 0; channel < 3; channel += 1) pixels[index + channel] = lit[channel];
        continue;
      }
      let shadow = 0;
      for (let step = 1; step <= steps; step += 1) {
        const way = reach * step * (0.6 + step * 0.12);
        shadow += at(column - way * 0.45, row - way * 0.75) / steps;
      }
      const light = Math.exp(-shadow * 2.1 * depth);
      const edge = (1 - here) * rim;
      const share = Math.min(1, (light - 0.1) * 1.12 + edge);
      for (let channel = 0; channel < 3; channel += 1) {
        pixels[index + channel] = Math.round(mix(dim[channel], lit[channel], Math.max(0, share)));
      }
      pixels[index + 3] = Math.round(255 * opacity * here);
    }
  }
  return pixels;
}
