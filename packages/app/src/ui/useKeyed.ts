import { useState } from "react";

/**
 * Like `useMemo`, for data that is changed in place: the keys are texts that stand for it, such as the revisions of a
 * session.
 */
export function useKeyed<T>(keys: readonly unknown[], make: () => T): T {
  const [last] = useState<{ entry?: { readonly keys: readonly unknown[]; readonly value: T } }>(() => ({}));
  const known = last.entry?.keys;
  const isKnown = known?.length === keys.length && known.every((key, index) => Object.is(key, keys[index]));
  if (!last.entry || !isKnown) last.entry = { keys, value: make() };
  return last.entry.value;
}
