import { useSyncExternalStore } from "react";
import type { Store } from "../util/store";

export const useStoreValue = <T>(store: Store<T>): T => useSyncExternalStore(store.subscribe, store.getSnapshot);
