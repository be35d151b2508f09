import { createLruCache } from "@ostrel/protocol/collections";
import { fnv1a32 } from "../../util/hash";

const TEXT_DIGEST_CACHE_BUDGET = 1024 * 1024;
const MAX_ENTRIES = 256;

/** Stands for a long text wherever only a change matters: its length and two hashes of it. */
export function textDigest(text: string): string {
  let hash = 5381;
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash, 33) ^ text.charCodeAt(index);
  return `${text.length}:${fnv1a32(text)}:${hash >>> 0}`;
}

/** Digests of the files that are compared again and again, as far as memory allows. */
export interface TextDigestCache {
  /** `scans` counts the texts that had to be read. */
  readonly stats: { readonly bytes: number; readonly entries: number; readonly scans: number };
  digest(text: string): string;
  clear(): void;
}

export function createTextDigestCache(): TextDigestCache {
  const digests = createLruCache<string, string>({
    entries: MAX_ENTRIES,
    weight: TEXT_DIGEST_CACHE_BUDGET,
    weigh: (digest, text) => (text.length + digest.length) * 2 + 64,
  });
  let scans = 0;
  return {
    get stats() {
      return { bytes: digests.weight, entries: digests.size, scans };
    },
    digest(text) {
      const known = digests.get(text);
      if (known !== undefined) return known;
      scans += 1;
      const digest = textDigest(text);
      digests.set(text, digest);
      return digest;
    },
    clear: digests.clear,
  };
}
