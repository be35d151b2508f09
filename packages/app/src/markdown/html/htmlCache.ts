import { createLruCache } from "@ostrel/protocol/collections";

/** Sanitised HTML of finished sections, so that reopening a conversation neither lexes nor sanitises again. */
export interface HtmlCache {
  has(key: string): boolean;
  get(key: string): string | undefined;
  set(key: string, html: string): void;
  stats(): { readonly entries: number; readonly bytes: number };
}

export function createHtmlCache(maxEntries = 128, maxBytes = 2 * 1024 * 1024): HtmlCache {
  const weigh = (html: string, key: string) => 2 * (key.length + html.length);
  const cache = createLruCache<string, string>({ entries: maxEntries, weight: maxBytes, weigh });
  return {
    has: (key) => cache.has(key),
    get: (key) => cache.get(key),
    set(key, html) {
      // A text that is too large isn't cached.
      if (maxEntries >= 1 && weigh(html, key) <= maxBytes) cache.set(key, html);
    },
    stats: () => ({ entries: cache.size, bytes: cache.weight }),
  };
}
