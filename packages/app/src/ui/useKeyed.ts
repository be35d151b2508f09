import { useMemo, useRef } from "react";

/**
 * Like `useMemo`, for data that is changed in place: the keys are texts that stand for it, such as the revisions of a
 * session. There may be more or fewer of them than last time.
 */
export function useKeyed<T>(keys: readonly unknown[], make: () => T): T {
  // A render that React throws away leaves its keys here, but not its value: at worst `make` runs once more.
  const last = useRef(keys);
  const known = last.current;
  const isKnown = known.length === keys.length && known.every((key, index) => Object.is(key, keys[index]));
  if (!isKnown) last.current = keys;
  // React's own memo, since hot reload makes only that anew when the code changes.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys stand for what `make` reads
  return useMemo(make, [last.current]);
}

/** The object given last, as long as its content is the same: what depends on it isn't computed again. */
export function useSameWhileEqual<T>(value: T, content: unknown = value): T {
  return useKeyed([JSON.stringify(content)], () => value);
}
