import { isPlainRecord } from "@ostrel/protocol/records";

/**
 * The first property that says something else than before, or nothing: then the row needn't render. Properties that are
 * changed in place or made anew each time are left out; a fingerprint among the others stands for them.
 */
export function changedProp<P extends object>(
  previous: P,
  next: P,
  carried: ReadonlySet<keyof P>,
): keyof P | undefined {
  for (const key in next) {
    if (!carried.has(key) && !isSameValue(previous[key], next[key])) return key;
  }
  return undefined;
}

/** Small records are compared by what they hold. */
function isSameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (!isPlainRecord(a) || !isPlainRecord(b)) return false;
  const keys = Object.keys(b);
  return keys.length === Object.keys(a).length && keys.every((key) => Object.is(a[key], b[key]));
}
