/** What the page keeps between starts. All windows share it, so read, change and write in one go. */
export type KeyValueStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** The browser's own storage, whose writes may throw; nothing when access is refused. */
export function localPageStorage(): KeyValueStorage | undefined {
  try {
    return globalThis.localStorage ?? undefined;
  } catch {
    return undefined;
  }
}

/** Storage that never throws: what can't be read is missing, and a failed write answers false. */
export interface PageStorage {
  read(key: string): string | undefined;
  write(key: string, value: string): boolean;
  remove(key: string): boolean;
  keys(): readonly string[];
}

export function createPageStorage(open: () => KeyValueStorage | undefined): PageStorage {
  const attempt = <T>(use: (storage: KeyValueStorage) => T, failure: T): T => {
    try {
      const storage = open();
      return storage ? use(storage) : failure;
    } catch {
      // Full or refused: the caller is told by the answer.
      return failure;
    }
  };
  return {
    read: (key) => attempt((storage) => storage.getItem(key) ?? undefined, undefined),
    write: (key, value) =>
      attempt((storage) => {
        storage.setItem(key, value);
        return true;
      }, false),
    remove: (key) =>
      attempt((storage) => {
        storage.removeItem(key);
        return true;
      }, false),
    keys: () => attempt<readonly string[]>(Object.keys, []),
  };
}

export const pageStorage: PageStorage = createPageStorage(localPageStorage);

/** Of this window alone. A reload finds it again, a restart doesn't. */
export const windowStorage: PageStorage = createPageStorage(() => globalThis.sessionStorage);

type StorageChange = Pick<StorageEvent, "oldValue" | "newValue">;

/** Calls back when another window changed the storage. The key is null when everything was cleared. */
export function onStorageChange(listener: (key: string | null, change: StorageChange) => void): () => void {
  const page = globalThis.window;
  if (!page) return () => {};
  const onStorage = (event: StorageEvent) => {
    if (event.storageArea === null || event.storageArea === localPageStorage()) listener(event.key, event);
  };
  page.addEventListener("storage", onStorage);
  return () => page.removeEventListener("storage", onStorage);
}
