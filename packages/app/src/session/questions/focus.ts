import { useSyncExternalStore } from "react";
import { createStore, perOwner } from "../../util/store";

/** The question that a notice wants to reveal. It waits until the view of its conversation finds it. */
export interface PendingPromptFocus {
  readonly directory: string;
  readonly sessionID: string;
  readonly requestID: string;
}

const focusOf = perOwner((_runtime: object) => createStore<PendingPromptFocus | undefined>(undefined));

export function setPendingPromptFocus(runtime: object, focus: PendingPromptFocus): void {
  focusOf(runtime).set(focus);
}

export function usePendingPromptFocus(runtime: object): PendingPromptFocus | undefined {
  const { subscribe, getSnapshot } = focusOf(runtime);
  return useSyncExternalStore(subscribe, getSnapshot);
}

/** Clears only this very record: a newer one stays. */
export function clearPendingPromptFocus(runtime: object, focus: PendingPromptFocus): void {
  const store = focusOf(runtime);
  if (store.getSnapshot() === focus) store.set(undefined);
}
