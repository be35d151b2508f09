/** Two collections as one, without copying them. Both may go on growing. */

/** Where both maps know a key, the newer one holds. */
export function joinMaps<K, V>(older: ReadonlyMap<K, V>, newer: ReadonlyMap<K, V>): ReadonlyMap<K, V> {
  function* entries(): Generator<[K, V], undefined> {
    for (const entry of older) if (!newer.has(entry[0])) yield entry;
    yield* newer;
  }
  function* keys(): Generator<K, undefined> {
    for (const [key] of entries()) yield key;
  }
  function* values(): Generator<V, undefined> {
    for (const [, value] of entries()) yield value;
  }
  const joined: ReadonlyMap<K, V> = {
    get size() {
      return [...keys()].length;
    },
    get: (key) => (newer.has(key) ? newer.get(key) : older.get(key)),
    has: (key) => newer.has(key) || older.has(key),
    forEach: (visit) => {
      for (const [key, value] of entries()) visit(value, key, joined);
    },
    entries,
    keys,
    values,
    [Symbol.iterator]: entries,
  };
  return joined;
}

/** What a set is mostly asked for. */
export type Lookup<T> = Pick<ReadonlySet<T>, "has">;

export function joinLookups<T>(older: Lookup<T>, newer: Lookup<T>): Lookup<T> {
  return { has: (value) => newer.has(value) || older.has(value) };
}
