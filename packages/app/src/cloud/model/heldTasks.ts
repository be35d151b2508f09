import { useSyncExternalStore } from "react";
import { createStore } from "../../util/store";
import type { CloudStatus, CloudTaskRecord } from "./records";

export interface CloudTaskStoreState {
  readonly tasks: readonly CloudTaskRecord[];
  /** A first pass has ended, well or badly. */
  readonly loaded: boolean;
  readonly status?: CloudStatus | undefined;
  readonly error?: string | undefined;
}

export const NO_CLOUD_TASKS: CloudTaskStoreState = { tasks: [], loaded: false };

/** What the page's store holds. It stands apart, so that a conversation can look without loading the store's code. */
export const heldCloudTasks = createStore(NO_CLOUD_TASKS);

const never = () => () => {};

/** Whether the conversation was handed off to the cloud. Switched off, it listens to nothing. */
export function useSessionHasCloudTask(directory: string, sessionID: string, enabled = true): boolean {
  const isOurs = (task: CloudTaskRecord) =>
    task.sessionID === sessionID && (task.directory === directory || task.worktree === directory);
  return useSyncExternalStore(
    enabled ? heldCloudTasks.subscribe : never,
    () => enabled && heldCloudTasks.getSnapshot().tasks.some(isOurs),
  );
}
