import type { MessageEntry, MessagePart } from "@ostrel/protocol/engine";
import type { EngineState, EngineStore } from "../store/engineStore";
import { idOf, settleFinish } from "../store/records";
import { compareIds, sortedArray } from "../store/sortedArray";
import type { HistoryRecordValue } from "./historyRecords";
import {
  clearHistoryWindowState,
  HISTORY_PAGE_SIZE,
  type MergeOptions,
  mergeHistoryPage,
  type WindowDeferredRecord,
} from "./historyWindows";

/** What the history tells of its changes to the store. */
export interface HistoryObservers {
  readonly revisions: {
    withHistoryRead<T>(read: () => T): T;
    beginContentUpdate(storeVersion: number): void;
    endContentUpdate(storeVersion: number): void;
    refreshSession(directory: string, sessionID: string, state: EngineState, keep?: ReadonlySet<string>): void;
    forgetSession(directory: string, sessionID: string): void;
  };
  readonly owners: {
    recordMessage(directory: string, sessionID: string, messageID: string): void;
    replaceSession(directory: string, sessionID: string, messages: readonly { readonly id: string }[]): void;
  };
}

/** Messages that were fetched, as they go into the store and out of it again. */
export interface HeldHistory {
  /** Puts a page into its session, which is held from then on. Gives the number of messages held. */
  applyPage(directory: string, sessionID: string, entries: readonly MessageEntry[], options: MergeOptions): number;
  installRecord(directory: string, sessionID: string, record: WindowDeferredRecord, value: HistoryRecordValue): boolean;
  evictRecord: HeldHistory["installRecord"];
  /** Makes the index of a session's messages anew. */
  reindex(directory: string, sessionID: string): void;
}

export function createHeldHistory(
  engineStore: Pick<EngineStore, "store" | "holdSession">,
  { revisions, owners }: HistoryObservers,
): HeldHistory {
  const { store, holdSession } = engineStore;
  const instanceOf = (directory: string) => store.get().instances[directory];

  function reindex(directory: string, sessionID: string): void {
    owners.replaceSession(directory, sessionID, instanceOf(directory)?.messages[sessionID] ?? []);
  }

  function applyPage(
    directory: string,
    sessionID: string,
    entries: readonly MessageEntry[],
    options: MergeOptions,
  ): number {
    const instance = instanceOf(directory);
    if (!instance) return 0;
    let evicted: readonly string[] = [];
    revisions.withHistoryRead(() =>
      store.update(() => {
        const held = instance.messages[sessionID] ?? [];
        for (const { info, parts } of entries) {
          settleFinish(info);
          instance.parts[info.id] = [...parts].sort((a, b) => compareIds(a.id, b.id));
        }
        const merged = mergeHistoryPage(held, entries, options);
        if (options.replaceLatest) {
          const kept = new Set(merged.map(idOf));
          for (const message of held) if (!kept.has(message.id)) delete instance.parts[message.id];
        }
        instance.messages[sessionID] = merged;
        instance.hydrated[sessionID] = true;
        delete instance.hydrationErrors[sessionID];
        evicted = holdSession(directory, sessionID);
      }),
    );
    for (const id of evicted) {
      revisions.forgetSession(directory, id);
      clearHistoryWindowState(directory, id);
      owners.replaceSession(directory, id, []);
    }
    return instance.messages[sessionID]?.length ?? 0;
  }

  /** A change to one message that no event has brought. */
  function changeMessage(directory: string, sessionID: string, messageID: string, change: () => void): void {
    revisions.beginContentUpdate(store.version);
    change();
    reindex(directory, sessionID);
    revisions.refreshSession(directory, sessionID, store.get(), new Set([messageID]));
    revisions.endContentUpdate(store.version);
  }

  return {
    applyPage,
    reindex,

    installRecord(directory, sessionID, record, value) {
      const instance = instanceOf(directory);
      if (!instance?.hydrated[sessionID]) return false;
      const { messageID } = record;
      const held = instance.messages[sessionID]?.find((message) => message.id === messageID);
      const info = "role" in value ? value : held;
      if (!info) return false;
      const parts: MessagePart[] = [...(instance.parts[messageID] ?? [])];
      if (!("role" in value)) sortedArray.insert(parts, value, idOf);
      changeMessage(directory, sessionID, messageID, () =>
        applyPage(directory, sessionID, [{ info, parts }], { replaceLatest: false, limit: HISTORY_PAGE_SIZE }),
      );
      return true;
    },

    evictRecord(directory, sessionID, record, value) {
      const instance = instanceOf(directory);
      const { messageID } = record;
      const messages = instance?.messages[sessionID] ?? [];
      const parts = instance?.parts[messageID] ?? [];
      const isHeld = "role" in value ? messages.includes(value) : parts.includes(value);
      if (!instance || !isHeld) return false;
      changeMessage(directory, sessionID, messageID, () =>
        revisions.withHistoryRead(() =>
          store.update(() => {
            if ("role" in value) instance.messages[sessionID] = messages.filter((message) => message !== value);
            else instance.parts[messageID] = parts.filter((part) => part !== value);
          }),
        ),
      );
      return true;
    },
  };
}
