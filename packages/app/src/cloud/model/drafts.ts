import { useStoreValue } from "../../ui/hooks";
import { createStore, perOwner } from "../../util/store";
import { useCloudServices } from "./services";
import type { CloudTaskStore } from "./taskStore";

type Drafts<T> = (tasks: CloudTaskStore) => ReturnType<typeof createStore<ReadonlyMap<string, T>>>;

/** What the user has begun to write to tasks. It waits while another view is on show. */
export function createTaskDrafts<T>(): Drafts<T> {
  return perOwner(() => createStore<ReadonlyMap<string, T>>(new Map()));
}

export function useTaskDraft<T>(drafts: Drafts<T>, key: string, empty: T): readonly [T, (next: T) => void] {
  const all = drafts(useCloudServices().store);
  const draft = useStoreValue(all).get(key) ?? empty;
  return [draft, (next) => all.update((held) => new Map(held).set(key, next))];
}
