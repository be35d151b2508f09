/** Fingerprints and seeded numbers, over the UTF-16 code units of a text. None is fit for secrets. */
const FNV_OFFSET = 0x811c9dc5;
const FNV_PRIME = 0x01000193;

/** 32-bit FNV-1a. To hash several texts as one, pass on what the one before gave. */
export function fnv1a32(text: string, seed: number = FNV_OFFSET): number {
  let hash = seed;
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
  }
  return hash >>> 0;
}

/** The hash as 8 hexadecimal digits, a colon and the text's length. */
export function fnv1aToken(text: string): string {
  return `${fnv1a32(text).toString(16).padStart(8, "0")}:${text.length}`;
}

/** Spreads a 32-bit number over all 32 bits, so that neighbours get unrelated results. */
export function mix32(value: number): number {
  let hash = value;
  hash = Math.imul(hash ^ (hash >>> 16), 0x7feb352d);
  hash = Math.imul(hash ^ (hash >>> 15), 0x846ca68b);
  return (hash ^ (hash >>> 16)) >>> 0;
}

/** The hue, 0 to 359, that a name has everywhere. */
export function hueForLabel(label: string): number {
  let hue = 0;
  for (let index = 0; index < label.length; index += 1) hue = (hue * 31 + label.charCodeAt(index)) % 360;
  return hue;
}
