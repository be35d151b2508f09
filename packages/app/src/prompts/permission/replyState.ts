import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { perOwner } from "../../util/store";

/**
 * What the user is doing with a permission request. It outlives the card: the conversation unmounts cards that scroll
 * away, and neither a note nor a reply under way may be lost with them.
 */
interface PermissionReplyState {
  /** The note that goes with a rejection. */
  readonly message: string;
  readonly editing: boolean;
  readonly error: string;
  readonly pending: boolean;
}

const EMPTY_REPLY_STATE: PermissionReplyState = Object.freeze({
  message: "",
  editing: false,
  error: "",
  pending: false,
});

export interface PermissionReplyHandle {
  read(): PermissionReplyState;
  write(state: PermissionReplyState): void;
  subscribe(listener: () => void): () => void;
  clear(): void;
}

interface ReplyRecord {
  value: PermissionReplyState;
  readonly listeners: Set<() => void>;
  stopWatching: (() => void) | undefined;
}

type ReplyRuntime = Pick<EngineRuntime, "store">;

const recordsOf = perOwner((_runtime: ReplyRuntime) => new Map<string, ReplyRecord>());

export function isPermissionPending(
  runtime: ReplyRuntime,
  directory: string,
  ownerSessionID: string,
  requestID: string,
): boolean {
  const requests = runtime.store.get().instances[directory]?.permissions[ownerSessionID];
  return requests?.some(({ id }) => id === requestID) === true;
}

export function getPermissionReplyState(
  runtime: ReplyRuntime,
  directory: string,
  ownerSessionID: string,
  requestID: string,
): PermissionReplyHandle {
  const records = recordsOf(runtime);
  const key = JSON.stringify([directory, ownerSessionID, requestID]);
  const isPending = () => isPermissionPending(runtime, directory, ownerSessionID, requestID);
  const obtain = (): ReplyRecord => {
    const record = records.get(key) ?? { value: EMPTY_REPLY_STATE, listeners: new Set(), stopWatching: undefined };
    records.set(key, record);
    return record;
  };
  const notify = (record: ReplyRecord) => {
    for (const listener of [...record.listeners]) listener();
  };
  const clear = () => {
    const record = records.get(key);
    if (!record) return;
    record.stopWatching?.();
    record.stopWatching = undefined;
    record.value = EMPTY_REPLY_STATE;
    notify(record);
    if (record.listeners.size === 0) records.delete(key);
  };
  return {
    read: () => records.get(key)?.value ?? EMPTY_REPLY_STATE,
    write(state) {
      const record = obtain();
      record.value = state;
      record.stopWatching ??= runtime.store.subscribe(() => {
        if (!isPending()) clear();
      });
      if (isPending()) notify(record);
      else clear();
    },
    subscribe(listener) {
      const record = obtain();
      record.listeners.add(listener);
      return () => {
        record.listeners.delete(listener);
        const isIdle = record.value === EMPTY_REPLY_STATE && !isPending();
        if (record.listeners.size === 0 && isIdle && records.get(key) === record) records.delete(key);
      };
    },
    clear,
  };
}
