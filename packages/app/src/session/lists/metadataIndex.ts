import type { EngineEvent, SessionInfo } from "@ostrel/protocol/engine";
import type { EngineInstance, EngineState } from "../../runtime/store/engineStore";
import { eventTouches, isStreamingDeltaEvent, sessionOfEvent } from "../../runtime/store/eventEffects";
import type { UpdateHint } from "../../runtime/store/observableState";
import { sortedArray } from "../../runtime/store/sortedArray";
import { createRecentSessionUsageWriter, type RecentSessionUsageWriter } from "./recentUsage";
import { createSessionRows, type SessionMetadata } from "./sessionRows";
import { createSessionTimes, type SessionTimes } from "./sessionTimes";

/** The sessions of one workspace for lists: rows that change only when they show something else. */
export interface SessionMetadataIndex extends Omit<SessionTimes, "reconcile"> {
  /** Rises when a row changes. */
  readonly revision: number;
  /** Rises with each change that may concern a session's state. */
  readonly lifecycle: number;
  snapshot(): readonly SessionMetadata[];
  get(sessionID: string): SessionMetadata | undefined;
  childrenOf(sessionID: string): readonly SessionMetadata[];
  reconcile(instance: EngineInstance, event?: EngineEvent, writer?: RecentSessionUsageWriter): void;
  noteLifecycle(): void;
}

function createSessionMetadataIndex(directory: string): SessionMetadataIndex {
  const rows = createSessionRows();
  const times = createSessionTimes(directory);
  let lifecycle = 0;

  function updateRows({ sessions }: EngineInstance, event: EngineEvent | undefined): void {
    if (!event) {
      rows.updateAll(sessions);
      return;
    }
    const sessionID = sessionOfEvent(event);
    if (!eventTouches(event, "record") || sessionID === undefined) return;
    const { found, index } = sortedArray.search(sessions, sessionID, ({ id }) => id);
    rows.updateOne(sessionID, found ? sessions[index] : undefined);
  }

  return {
    get revision() {
      return rows.revision;
    },
    get lifecycle() {
      return lifecycle;
    },
    snapshot: rows.list,
    get: rows.get,
    childrenOf: rows.childrenOf,
    userTime: times.userTime,
    responseTime: times.responseTime,
    hasUserEvidence: times.hasUserEvidence,
    recordAccepted(sessionID, messageID, sentAt) {
      if (rows.get(sessionID)) times.recordAccepted(sessionID, messageID, sentAt);
    },
    noteLifecycle() {
      lifecycle += 1;
    },
    reconcile(instance, event, writer) {
      if (isStreamingDeltaEvent(event)) return;
      lifecycle += 1;
      const ownWriter = writer ?? createRecentSessionUsageWriter();
      times.reconcile(instance, event, ownWriter);
      if (!writer) ownWriter.flush();
      updateRows(instance, event);
    },
  };
}

const indexes = new WeakMap<EngineInstance, SessionMetadataIndex>();

export function getSessionIndex(instance: EngineInstance | undefined): SessionMetadataIndex | undefined {
  return instance && indexes.get(instance);
}

/** For a copy of a workspace that differs in other things: without an index each look-up would read the whole list. */
export function shareSessionIndex(instance: EngineInstance, copy: EngineInstance): void {
  const index = indexes.get(instance);
  if (index) indexes.set(copy, index);
}

export function findSession(
  instance: EngineInstance | undefined,
  sessionID: string | null | undefined,
): SessionMetadata | undefined {
  if (!instance || !sessionID) return undefined;
  return indexes.get(instance)?.get(sessionID) ?? instance.sessions.find(({ id }) => id === sessionID);
}

export function childSessionsOf(
  instance: EngineInstance | undefined,
  parentID: string | null | undefined,
): readonly SessionMetadata[] {
  if (!instance || !parentID) return [];
  const index = indexes.get(instance);
  return index
    ? index.childrenOf(parentID)
    : instance.sessions.filter((session: SessionInfo) => session.parentID === parentID);
}

/** Brings the lists in step with the store: after each of its changes, with the event that caused it. */
export function reconcileSessionMetadata(
  state: EngineState,
  event: EngineEvent | undefined,
  hint: UpdateHint | undefined,
): void {
  if (hint?.sessionMetadata === "unchanged") {
    getSessionIndex(state.instances[hint.directory])?.noteLifecycle();
    return;
  }
  if (isStreamingDeltaEvent(event)) return;
  const writer = createRecentSessionUsageWriter();
  for (const directory of event?.directory ? [event.directory] : Object.keys(state.instances)) {
    const instance = state.instances[directory];
    if (!instance) continue;
    const index = indexes.get(instance);
    if (index) {
      index.reconcile(instance, event, writer);
      continue;
    }
    const added = createSessionMetadataIndex(directory);
    indexes.set(instance, added);
    added.reconcile(instance, undefined, writer);
  }
  writer.flush();
}
