import { compareInLanguage } from "../../util/text";

/** The order of sessions, and of the parts of a message. */
export const compareIds = compareInLanguage;

/** Lists that stay sorted by a key. */
export const sortedArray = {
  search<T>(list: readonly T[], key: string, keyOf: (item: T) => string): { found: boolean; index: number } {
    const last = list.at(-1);
    // Mostly the newest one changes, and comparing is slow.
    if (last !== undefined && keyOf(last) === key) return { found: true, index: list.length - 1 };
    let low = 0;
    let high = list.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      const item = list[middle];
      if (item !== undefined && compareIds(keyOf(item), key) < 0) low = middle + 1;
      else high = middle;
    }
    const at = list[low];
    return { found: at !== undefined && keyOf(at) === key, index: low };
  },

  /** Replaces the item with the same key, or puts the new one in its place. */
  insert<T>(list: T[], item: T, keyOf: (item: T) => string): T[] {
    const { found, index } = sortedArray.search(list, keyOf(item), keyOf);
    list.splice(index, found ? 1 : 0, item);
    return list;
  },
};
