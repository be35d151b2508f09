import { createPageStorage, type KeyValueStorage, type PageStorage } from "../src/util/storage";

export interface TestStorage extends PageStorage, KeyValueStorage {
  /** Everything that is stored. */
  readonly content: Readonly<Record<string, string>>;
  /** From now on writes fail, as on a full disk; `false` ends that. */
  refuseWrites(refuse?: boolean): void;
}

/** Storage in memory, in both forms: the browser's own, whose writes throw, and the page's, which answers false. */
export function testStorage(initial: Readonly<Record<string, unknown>> = {}): TestStorage {
  const entries = new Map(
    Object.entries(initial).map(([key, value]) => [key, typeof value === "string" ? value : JSON.stringify(value)]),
  );
  let isRefusing = false;
  const checkWrite = () => {
    if (isRefusing) throw new DOMException("The quota has been exceeded.", "QuotaExceededError");
  };
  const raw: KeyValueStorage = {
    getItem: (key) => entries.get(key) ?? null,
    setItem(key, value) {
      checkWrite();
      entries.set(key, String(value));
    },
    removeItem(key) {
      checkWrite();
      entries.delete(key);
    },
  };
  return {
    ...raw,
    ...createPageStorage(() => raw),
    keys: () => [...entries.keys()],
    get content() {
      return Object.fromEntries(entries);
    },
    refuseWrites(refuse = true) {
      isRefusing = refuse;
    },
  };
}
