export interface LruCacheOptions<K, V> {
  /** Most entries. */
  readonly entries: number;
  /** Greatest total weight; needs `weigh`. An entry that is heavier by itself is not kept. */
  readonly weight?: number;
  readonly weigh?: (value: V, key: K) => number;
  /** Milliseconds after which an entry is gone; needs `now`. */
  readonly maxAge?: number;
  readonly now?: () => number;
  /** Called for each entry that leaves, whatever the reason. */
  readonly onEvict?: (value: V, key: K) => void;
}

export interface LruCache<K, V> {
  readonly size: number;
  readonly weight: number;
  get(key: K): V | undefined;
  /** Reads without counting as a use. */
  peek(key: K): V | undefined;
  has(key: K): boolean;
  set(key: K, value: V): void;
  delete(key: K): boolean;
  clear(): void;
  /** From the least to the most recently used. */
  entries(): [K, V][];
}

/** A cache that drops the least recently used entries. */
export function createLruCache<K, V>(options: LruCacheOptions<K, V>): LruCache<K, V> {
  const { maxAge, onEvict, weigh = () => 0, now = Date.now } = options;
  const maxWeight = options.weight ?? Number.POSITIVE_INFINITY;
  const records = new Map<K, { value: V; weight: number; storedAt: number }>();
  let total = 0;

  function remove(key: K): boolean {
    const record = records.get(key);
    if (!record) return false;
    records.delete(key);
    total -= record.weight;
    onEvict?.(record.value, key);
    return true;
  }

  function live(key: K) {
    const record = records.get(key);
    if (!record || maxAge === undefined || now() - record.storedAt < maxAge) return record;
    remove(key);
    return undefined;
  }

  return {
    get size() {
      return records.size;
    },
    get weight() {
      return total;
    },
    get(key) {
      const record = live(key);
      if (!record) return undefined;
      records.delete(key);
      records.set(key, record);
      return record.value;
    },
    peek: (key) => live(key)?.value,
    has: (key) => live(key) !== undefined,
    set(key, value) {
      const weight = weigh(value, key);
      remove(key);
      if (weight > maxWeight || options.entries < 1) {
        onEvict?.(value, key);
        return;
      }
      records.set(key, { value, weight, storedAt: now() });
      total += weight;
      for (const oldest of records.keys()) {
        if (records.size <= options.entries && total <= maxWeight) break;
        remove(oldest);
      }
    },
    delete: remove,
    clear() {
      for (const key of [...records.keys()]) remove(key);
    },
    entries: () =>
      [...records.keys()].flatMap((key) => {
        const record = live(key);
        return record ? [[key, record.value] as [K, V]] : [];
      }),
  };
}

/** A map that drops the oldest inserted entries. Setting a key again keeps its place. */
export class LimitedMap<K, V> extends Map<K, V> {
  readonly #limit: number;

  constructor(limit: number) {
    super();
    this.#limit = limit;
  }

  override set(key: K, value: V): this {
    super.set(key, value);
    for (const oldest of this.keys()) {
      if (this.size <= this.#limit) break;
      this.delete(oldest);
    }
    return this;
  }
}

export interface Emitter<T> {
  readonly size: number;
  /** Adds a listener and returns its stop function. The same function may listen twice. */
  on(listener: (event: T) => void): () => void;
  emit(event: T): void;
  clear(): void;
}

/**
 * Calls listeners in the order they were added. One that fails doesn't keep the others from their turn: its error
 * goes to `onError`, by default to the console.
 */
export function createEmitter<T = void>(
  onError: (error: unknown) => void = (error) => console.error("A listener failed", error),
): Emitter<T> {
  const listeners = new Set<{ readonly call: (event: T) => void }>();
  return {
    get size() {
      return listeners.size;
    },
    on(listener) {
      const entry = { call: listener };
      listeners.add(entry);
      return () => {
        listeners.delete(entry);
      };
    },
    emit(event) {
      for (const entry of [...listeners]) {
        // An earlier listener may have stopped this one.
        if (!listeners.has(entry)) continue;
        try {
          entry.call(event);
        } catch (error) {
          onError(error);
        }
      }
    },
    clear: () => listeners.clear(),
  };
}
