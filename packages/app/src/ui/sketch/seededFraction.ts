/** A number from 0 up to 1 that is always the same for a text: each note keeps its own tilt. */
export function seededFraction(text: string): number {
  let hash = 0;
  for (let index = 0; index < text.length; index += 1) hash = (hash * 31 + text.charCodeAt(index)) % 100003;
  const wide = Math.sin(hash + 1) * 43758.5453;
  return wide - Math.floor(wide);
}
