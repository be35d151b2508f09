// Smooth noise over the plane, the same for the same seed.
const SIZE = 256;

export function seededRandom(seed) {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let value = Math.imul(state ^ (state >>> 15), state | 1);
    value ^= value + Math.imul(value ^ (value >>> 7), value | 61);
    return ((value ^ (value >>> 14)) >>> 0) / 4294967296;
  };
}

/** Gradient noise, about -1 to 1. */
export function createNoise(seed) {
  const random = seededRandom(seed);
  const order = Uint8Array.from({ length: SIZE }, (_, index) => index);
  for (let index = SIZE - 1; index > 0; index -= 1) {
    const other = Math.floor(random() * (index + 1));
    [order[index], order[other]] = [order[other], order[index]];
  }
  const table = new Uint8Array(SIZE * 2);
  for (let index = 0; index < table.length; index += 1) table[index] = order[index % SIZE];
  const gradientX = Float64Array.from({ length: SIZE }, (_, index) => Math.cos((index / SIZE) * Math.PI * 2));
  const gradientY = Float64Array.from({ length: SIZE }, (_, index) => Math.sin((index / SIZE) * Math.PI * 2));
  return (x, y) => {
    const cellX = Math.floor(x);
    const cellY = Math.floor(y);
    const fx = x - cellX;
    const fy = y - cellY;
    const left = table[cellX & 255];
    const right = table[(cellX + 1) & 255];
    const a = table[left + (cellY & 255)];
    const b = table[right + (cellY & 255)];
    const c = table[left + ((cellY + 1) & 255)];
    const d = table[right + ((cellY + 1) & 255)];
    const u = fx * fx * fx * (fx * (fx * 6 - 15) + 10);
    const v = fy * fy * fy * (fy * (fy * 6 - 15) + 10);
    const top = gradientX[a] * fx + gradientY[a] * fy;
    const topRight = gradientX[b] * (fx - 1) + gradientY[b] * fy;
    const bottom = gradientX[c] * fx + gradientY[c] * (fy - 1);
    const bottomRight = gradientX[d] * (fx - 1) + gradientY[d] * (fy - 1);
    const upper = top + u * (topRight - top);
    const lower = bottom + u * (bottomRight - bottom);
    return (upper + v * (lower - upper)) * 1.5;
  };
}

/**
 * Noise in ever finer octaves. `footprint` is the size of a pixel in the plane: octaves finer than that fade out, or they
 * would only sparkle. `puffy` folds the noise, which gives round heads as of heaped clouds.
 */
export function layeredNoise(noise, x, y, { octaves, footprint, puffy = 0, gain = 0.5 }) {
  let sum = 0;
  let total = 0;
  let amplitude = 1;
  let frequency = 1;
  for (let octave = 0; octave < octaves; octave += 1) {
    const visible = Math.min(1, Math.max(0, 1.6 - frequency * footprint * 3.2));
    if (visible === 0) break;
    const value = noise(x * frequency + octave * 17.3, y * frequency - octave * 9.1);
    const folded = puffy > 0 ? value * (1 - puffy) + (0.55 - Math.abs(value) * 1.7) * puffy : value;
    sum += folded * amplitude * visible;
    total += amplitude;
    amplitude *= gain;
    frequency *= 2.03;
  }
  return sum / total;
}

export const smoothstep = (from, to, value) => {
  const share = Math.min(1, Math.max(0, (value - from) / (to - from)));
  return share * share * (3 - 2 * share);
};

export const mix = (from, to, share) => from + (to - from) * share;
