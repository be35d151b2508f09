import { createLruCache } from "@ostrel/protocol/collections";
import type { FileEntry } from "@ostrel/protocol/engine";

/** Folder listings and file searches of the engine, shared by the mentions of a view for a short while. */

const REFERENCE_LISTING_CACHE_ENTRIES = 128;
const REFERENCE_LISTING_CACHE_CHARS = 1024 * 1024;
const REFERENCE_LISTING_TTL_MS = 30_000;
/** What a listing's entry takes beside its texts. */
const ENTRY_CHARS = 32;

export interface ReferenceListingCache {
  list(directory: string, path: string, load: () => Promise<readonly FileEntry[]>): Promise<readonly FileEntry[]>;
  find(
    directory: string,
    query: string,
    limit: number,
    load: () => Promise<readonly string[]>,
  ): Promise<readonly string[]>;
  clear(): void;
}

/** A listing or a search, so that both share one set of limits. */
interface CacheEntry {
  readonly listing?: Promise<readonly FileEntry[]>;
  readonly search?: Promise<readonly string[]>;
  readonly chars: number;
}

export function createReferenceListingCache(now: () => number = Date.now): ReferenceListingCache {
  const cache = createLruCache<string, CacheEntry>({
    entries: REFERENCE_LISTING_CACHE_ENTRIES,
    weight: REFERENCE_LISTING_CACHE_CHARS,
    weigh: ({ chars }) => chars,
    maxAge: REFERENCE_LISTING_TTL_MS,
    now,
  });

  /** Keeps the running request at once, and its weight and age anew when it has ended. */
  function hold<T>(key: string, result: Promise<readonly T[]>, entry: CacheEntry, charsOf: (item: T) => number): void {
    cache.set(key, entry);
    result.then(
      (items) => {
        if (cache.peek(key) !== entry) return;
        const chars = items.reduce((total, item) => total + charsOf(item), key.length);
        // This also drops a result that is over the limit.
        cache.set(key, { ...entry, chars });
      },
      () => {
        if (cache.peek(key) === entry) cache.delete(key);
      },
    );
  }

  return {
    list(directory, path, load) {
      const key = JSON.stringify(["list", directory, path]);
      const known = cache.peek(key)?.listing;
      if (known) return known;
      const listing = Promise.resolve().then(load);
      hold(key, listing, { listing, chars: key.length }, (item) => {
        return item.name.length + item.path.length + item.absolute.length + ENTRY_CHARS;
      });
      return listing;
    },
    find(directory, query, limit, load) {
      const key = JSON.stringify(["find", directory, query, limit]);
      const known = cache.peek(key)?.search;
      if (known) return known;
      const search = Promise.resolve().then(load);
      hold(key, search, { search, chars: key.length }, (path) => path.length);
      return search;
    },
    clear: () => cache.clear(),
  };
}
