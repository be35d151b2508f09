import { type KeyValueStorage, localPageStorage } from "../util/storage";

/** The stored value, or nothing when there is none, it is no JSON or the storage can't be read. */
export function readStoredJson(key: string, storage: KeyValueStorage | undefined = localPageStorage()): unknown {
  try {
    return JSON.parse(storage?.getItem(key) || "null") ?? undefined;
  } catch {
    return undefined;
  }
}

/** False when the value couldn't be stored; for most records that only means to forget it with the page. */
export function writeStoredJson(
  key: string,
  value: unknown,
  storage: KeyValueStorage | undefined = localPageStorage(),
): boolean {
  try {
    storage?.setItem(key, JSON.stringify(value));
    return storage !== undefined;
  } catch {
    return false;
  }
}
