import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { FileStatusEntry } from "@ostrel/protocol/engine";
import type { EngineClient } from "../wire/engineClient";
import { createChangeActions } from "./actions";
import type { EngineStore } from "./engineStore";
import { createLoadActions } from "./loadActions";
import { conversationUnchanged, createStoreRecords } from "./records";
import { createReducer } from "./reducer";

const MESSAGE_CAP = 500;

export interface EngineStoreOptions {
  /** Loads the newest messages of a session into the store. */
  readonly loadSession: (directory: string, sessionID: string) => Promise<void>;
  /** The session that the user looks at is never cut or dropped. */
  readonly isSelected: (directory: string, sessionID: string) => boolean;
  readonly timers?: Timers;
  readonly messageCap?: number;
}

/** The engine's records as the page sees them, for every workspace that it touches. */
export function createEngineStore(client: EngineClient, options: EngineStoreOptions): EngineStore {
  const { loadSession, isSelected, timers = systemTimers, messageCap = MESSAGE_CAP } = options;
  const records = createStoreRecords(isSelected);
  const loads = createLoadActions(client, records, { loadSession, holdWork, timers });
  const ignored = () => {};

  /** Loads the conversations that are at work and not held yet. */
  function holdWork(directory: string): void {
    const hydrated = records.instance(directory)?.hydrated;
    for (const sessionID of records.sessionsAtWork(directory)) {
      if (!hydrated?.[sessionID]) loadSession(directory, sessionID).catch(ignored);
    }
  }

  function refreshFileStatus(directory: string): void {
    const instance = records.instance(directory);
    if (!instance) return;
    const take = (files: FileStatusEntry[]) => {
      if (!records.isCurrent(directory, instance)) return;
      records.box.update(() => {
        instance.fileStatus = files;
      }, conversationUnchanged(directory));
    };
    instance.editsListed = client.fileStatus(directory, true).then(take).catch(ignored);
  }

  const dispatch = createReducer({
    records,
    now: timers.now,
    messageCap,
    isSelected,
    loadSession: (directory, sessionID) => void loadSession(directory, sessionID).catch(ignored),
    holdWork,
    refreshProviders: (directory) => void loads.refreshProviders(directory).catch(ignored),
    refreshFileStatus,
  });

  return {
    ...loads,
    ...createChangeActions(client, records, loadSession),
    store: records.box,
    dispatch,
    applyEvents: (events) => events.forEach(dispatch),
    hydrateSession: loadSession,
    holdSession: records.holdSession,
    isDeleted: records.isDeleted,
    dispose: records.dispose,
  };
}
