import type { AutoModeState, MessageInfo, SessionInfo, ShellRecord } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { sortMessages } from "../../thread/models/records";
import { isEquivalentPath } from "../../util/paths";
import { createEngineInstance, createEngineState, type EngineInstance, type EngineState } from "./engineStore";
import { createObservableState, type ObservableState, type UpdateHint } from "./observableState";
import { createQuestionTable, type QuestionTable } from "./questionTable";
import { sortedArray } from "./sortedArray";

/** How many sessions stay held while they aren't at work. */
const HELD_SESSIONS_PER_DIRECTORY = 5;
const UNHELD_DIFFS_PER_DIRECTORY = 8;

export interface PendingPermissionReply {
  readonly reply: string;
  confirmedByEvent: boolean;
  acceptedByEvent: boolean;
  readonly operation: Promise<boolean>;
}

/** The store's state with the bookkeeping that reducer and actions share. */
export interface StoreRecords {
  readonly box: ObservableState<EngineState>;
  readonly questions: QuestionTable;
  readonly pendingDeletes: Map<string, { confirmedByEvent: boolean; readonly operation: Promise<void> }>;
  readonly pendingPermissionReplies: Map<string, PendingPermissionReply>;
  /** Replies of unknown outcome: the engine is asked before the next one is sent. */
  readonly permissionsToVerify: Set<string>;
  /** What happened to sessions while their list is being read; undefined for a removed one. */
  readonly listOverlays: Map<string, Map<string, SessionInfo | undefined>>;
  isDisposed(): boolean;
  dispose(): void;
  /** Ends the waits before another try. */
  readonly disposal: AbortSignal;
  instance(directory: string): EngineInstance | undefined;
  ensureInstance(directory: string): EngineInstance;
  /** False once a late result must be dropped. */
  isCurrent(directory: string, instance: EngineInstance | undefined): instance is EngineInstance;
  isDeleted(directory: string, sessionID: string): boolean;
  /** Holds for good: late and repeated events still tell of the session. */
  markDeleted(directory: string, sessionID: string): void;
  belongsTo(directory: string, session: SessionInfo): boolean;
  upsertSession(directory: string, session: SessionInfo): void;
  /** Inside an update. */
  removeSessionData(directory: string, instance: EngineInstance, sessionID: string): void;
  holdSession(directory: string, sessionID: string): readonly string[];
  /** Moves a held session to the end of the order in which sessions are dropped. */
  touchSession(directory: string, sessionID: string): void;
  /** Conversations at work, without those of subagents. */
  sessionsAtWork(directory: string): readonly string[];
  /** Inside an update: bounds the diffs of sessions that aren't held. */
  noteDiff(directory: string, instance: EngineInstance, sessionID: string): void;
}

export function createStoreRecords(isSelected: (directory: string, sessionID: string) => boolean): StoreRecords {
  const box = createObservableState(createEngineState());
  const deleted = new Map<string, Set<string>>();
  const held = new Map<string, string[]>();
  const diffs = new Map<string, string[]>();
  const listOverlays: StoreRecords["listOverlays"] = new Map();
  const disposal = new AbortController();

  const instanceOf = (directory: string) => box.get().instances[directory];
  const isDeleted = (directory: string, sessionID: string) => deleted.get(directory)?.has(sessionID) ?? false;
  const questions = createQuestionTable({ box, isDeleted });

  function ensureInstance(directory: string): EngineInstance {
    const known = instanceOf(directory);
    if (known) return known;
    const made = createEngineInstance();
    box.update((state) => {
      state.instances[directory] = made;
    });
    return made;
  }

  function dropMessages(instance: EngineInstance, sessionID: string): void {
    for (const message of instance.messages[sessionID] ?? []) delete instance.parts[message.id];
    delete instance.messages[sessionID];
    delete instance.hydrated[sessionID];
    delete instance.sessionDiff[sessionID];
  }

  function removeSessionData(directory: string, instance: EngineInstance, sessionID: string): void {
    listOverlays.get(directory)?.set(sessionID, undefined);
    for (const shell of instance.shells) if (shell.sessionID === sessionID) delete instance.shellOutput[shell.id];
    instance.shells = instance.shells.filter((shell) => shell.sessionID !== sessionID);
    const { found, index } = sortedArray.search(instance.sessions, sessionID, idOf);
    if (found) instance.sessions.splice(index, 1);
    dropMessages(instance, sessionID);
    forget(held, directory, sessionID);
    forget(diffs, directory, sessionID);
    questions.removeSession(directory, sessionID);
    // Whatever is kept by session; nothing else has a session's id as its key.
    for (const records of Object.values(instance)) if (isPlainRecord(records)) delete records[sessionID];
  }

  /** Such a conversation stays held: its result comes as an event, and only held sessions take in messages. */
  const isAtWork = (instance: EngineInstance | undefined, sessionID: string) => {
    if ((instance?.statuses[sessionID]?.type ?? "idle") === "idle") return false;
    const { found, index } = sortedArray.search(instance?.sessions ?? [], sessionID, idOf);
    return found && !instance?.sessions[index]?.parentID;
  };

  const belongsTo = (directory: string, session: SessionInfo) =>
    Boolean(session.directory) && isEquivalentPath(directory, session.directory);

  return {
    box,
    questions,
    listOverlays,
    pendingDeletes: new Map(),
    pendingPermissionReplies: new Map(),
    permissionsToVerify: new Set(),
    isDisposed: () => disposal.signal.aborted,
    disposal: disposal.signal,
    dispose() {
      disposal.abort();
      box.seal();
    },
    instance: instanceOf,
    ensureInstance,
    isCurrent: (directory, instance): instance is EngineInstance =>
      !disposal.signal.aborted && instance !== undefined && instanceOf(directory) === instance,
    isDeleted,
    markDeleted(directory, sessionID) {
      const ids = deleted.get(directory) ?? new Set();
      deleted.set(directory, ids.add(sessionID));
    },
    belongsTo,
    upsertSession(directory, session) {
      if (isDeleted(directory, session.id)) return;
      const belongs = belongsTo(directory, session);
      listOverlays.get(directory)?.set(session.id, belongs ? session : undefined);
      const instance = instanceOf(directory);
      if (!instance) return;
      box.update(() => {
        if (!belongs) {
          removeSessionData(directory, instance, session.id);
          return;
        }
        sortedArray.insert(instance.sessions, session, idOf);
        const autoMode = normalizeAutoMode(session.autoMode);
        if (autoMode) instance.autoModes[session.id] = autoMode;
      });
    },
    removeSessionData,
    holdSession(directory, sessionID) {
      const order = moveToEnd(held, directory, sessionID);
      forget(diffs, directory, sessionID);
      const instance = instanceOf(directory);
      const resting = order.filter((id) => !isAtWork(instance, id));
      const spare = resting.filter((id) => id !== sessionID && !isSelected(directory, id));
      const evicted = spare.slice(0, Math.max(0, resting.length - HELD_SESSIONS_PER_DIRECTORY));
      for (const id of evicted) {
        forget(held, directory, id);
        if (instance) dropMessages(instance, id);
      }
      return evicted;
    },
    touchSession(directory, sessionID) {
      if (held.get(directory)?.includes(sessionID)) moveToEnd(held, directory, sessionID);
    },
    sessionsAtWork(directory) {
      const instance = instanceOf(directory);
      return Object.keys(instance?.statuses ?? {}).filter((id) => isAtWork(instance, id));
    },
    noteDiff(directory, instance, sessionID) {
      if (instance.hydrated[sessionID]) {
        forget(diffs, directory, sessionID);
        return;
      }
      const order = moveToEnd(diffs, directory, sessionID);
      while (order.length > UNHELD_DIFFS_PER_DIRECTORY) {
        const oldest = order.shift();
        if (oldest !== undefined && !instance.hydrated[oldest]) delete instance.sessionDiff[oldest];
      }
    },
  };
}

export const idOf = (item: { readonly id: string }): string => item.id;

/** The hint of updates that touch statuses, requests of the agent, or the loading of a workspace. */
export const sessionsUnchanged = (directory: string): UpdateHint => ({ directory, sessionMetadata: "unchanged" });

/** The hint of updates that touch files, models and catalogues only. */
export const conversationUnchanged = (directory: string): UpdateHint => ({
  directory,
  sessionMetadata: "unchanged",
  conversation: "unchanged",
});

/** Engines have many words for why a reply ended. Those for tool calls say that the turn goes on. */
export const isToolFinish = (finish: string): boolean => /tool|function/i.test(finish);

/** Leaves two words for why a reply ended: all that counts is whether the turn goes on with tools. */
export function settleFinish(message: { finish?: string }): void {
  if (message.finish) message.finish = isToolFinish(message.finish) ? "tool-calls" : "stop";
}

/** Replaces the message where it stands, or puts a new one in its place. True for a new one. */
export function putMessage(messages: MessageInfo[], message: MessageInfo): boolean {
  settleFinish(message);
  const known = messages.findLastIndex((each) => each.id === message.id);
  if (known >= 0) {
    messages[known] = message;
    return false;
  }
  messages.push(message);
  sortMessages(messages);
  return true;
}

export function normalizeAutoMode(value: unknown): AutoModeState | undefined {
  if (!isPlainRecord(value) || typeof value["active"] !== "boolean") return undefined;
  return { ...value, active: value["active"], optIn: value["optIn"] === true };
}

/** Puts the fields of the newer record over those of the known one. */
export function mergeShell(shells: ShellRecord[], shell: ShellRecord): void {
  const known = shells.find((each) => each.id === shell.id);
  if (known) Object.assign(known, shell);
  else shells.push(shell);
}

/** What the engine has listed; but what came, changed or went since `before` is newer and stays as it is now. */
export function mergeListed<T extends { readonly id: string }>(
  listed: readonly T[],
  before: readonly T[],
  current: readonly T[],
): Map<string, T> {
  const merged = new Map(listed.map((item) => [item.id, item]));
  const known = new Set(before);
  const currentIDs = new Set(current.map(idOf));
  for (const { id } of before) if (!currentIDs.has(id)) merged.delete(id);
  for (const item of current) if (!known.has(item)) merged.set(item.id, item);
  return merged;
}

/** Begins a read of a workspace, and gives the test whether it is still the last one that was begun. */
export function createReadOrder(): (directory: string) => () => boolean {
  const latest = new Map<string, object>();
  return (directory) => {
    const read = {};
    latest.set(directory, read);
    return () => latest.get(directory) === read;
  };
}

function moveToEnd(orders: Map<string, string[]>, directory: string, sessionID: string): string[] {
  const order = (orders.get(directory) ?? []).filter((id) => id !== sessionID);
  order.push(sessionID);
  orders.set(directory, order);
  return order;
}

function forget(orders: Map<string, string[]>, directory: string, sessionID: string): void {
  const order = orders.get(directory);
  const index = order?.indexOf(sessionID) ?? -1;
  if (index >= 0) order?.splice(index, 1);
}
