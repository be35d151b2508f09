import type { KeyValueStorage } from "../../util/storage";

const LEGACY_TOKEN_KEY = "ostrel.knowledgeNexil.token";

/** Earlier versions kept the token in the page's storage, readable for everybody. It is only taken over and removed. */
export function legacyTokenIn(storage: KeyValueStorage | undefined) {
  const read = () => storage?.getItem(LEGACY_TOKEN_KEY)?.trim() ?? "";
  return {
    read,
    exists(): boolean {
      try {
        return read() !== "";
      } catch {
        return false; // what can't be read can't be taken over
      }
    },
    /** Whether it is gone. */
    remove(): boolean {
      try {
        if (read() !== "") storage?.removeItem(LEGACY_TOKEN_KEY);
        return read() === "";
      } catch {
        return false; // the user is told that the copy is still there
      }
    },
  };
}
