import { createEmitter } from "@ostrel/protocol/collections";
import type { PromptRequest } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { useMemo, useSyncExternalStore } from "react";
import type { MessageKey } from "../i18n/catalogue";
import { requestFailureText } from "../i18n/requestFailures";
import { createMessageID, directorySessionKey, randomBase62 } from "../util/ids";
import { type KeyValueStorage, onStorageChange } from "../util/storage";
import { createPageClaims, type PageClaims, RELOAD_MS } from "./pageClaims";
import { type DatabaseTable, openTable } from "./pageDatabase";
import { promptStorage, promptStorageReady } from "./promptStorage";
import {
  completeHeavyEntry,
  isHeavyRequest,
  readSendQueue,
  recoverSendingEntries,
  type SendQueueDocument,
  type SendQueueEntry,
  writeSendQueue,
} from "./sendQueueDocument";
import { readStoredJson, writeStoredJson } from "./storedJson";

/**
 * Every prompt passes through this queue. It is stored with each change, so that a crash loses none; and an entry whose
 * sending was cut short comes back marked, so that none is sent twice. When to send is the dispatcher's decision.
 */

export const SEND_QUEUE_STORAGE_KEY = "ostrel.composerQueue.v1";
const DOCUMENT_KEYS = Array.from({ length: 32 }, (_, index) =>
  index === 0 ? SEND_QUEUE_STORAGE_KEY : `${SEND_QUEUE_STORAGE_KEY}.${index + 1}`,
);
/** Tells the other windows what has been stopped: a prompt may wait in each of them. */
const PAUSE_KEY = "ostrel.queuePause.v1";

const SEND_FAILED = "发送失败";
const DELIVERY_UNKNOWN = "发送结果待确认";

type SendQueueInput = Pick<SendQueueEntry, "directory" | "sessionID" | "text" | "request" | "knowledge">;

export interface SendQueueStore {
  /** Rises with each notification. */
  readonly version: number;
  subscribe(listener: () => void): () => void;
  /** All sessions' entries, oldest first; a new list after every change. */
  getSnapshot(): readonly SendQueueEntry[];
  entriesOf(directory: string, sessionID: string): readonly SendQueueEntry[];
  /** Called before an entry is queued: its session moves up in the lists. */
  onEnqueue(listener: (directory: string, sessionID: string) => void): () => void;
  /** A pause outlives the page: what the user has stopped doesn't start by itself. */
  isSessionPaused(directory: string, sessionID: string): boolean;
  /** Pauses a session's queue in all windows; the returned function ends this pause, but no later one. */
  pauseForOperation(directory: string, sessionID: string): () => void;
  pauseSession(directory: string, sessionID: string): void;
  /** Also queues a failed head again and lets an armed one go. */
  resumeSession(directory: string, sessionID: string): void;
  enqueue(input: SendQueueInput): SendQueueEntry;
  markSending(id: string, now?: number, engineUrl?: string): SendQueueEntry | undefined;
  arm(id: string, at?: number, parentID?: string): void;
  /** Nothing of this attempt has gone out: the entry waits again. */
  putBack(id: string, messageID: string): void;
  markFailed(id: string, error: unknown, messageID?: string): void;
  markDeliveryUnknown(id: string, messageID: string): void;
  markRecoveryChecked(id: string): void;
  complete(id: string): void;
  remove(id: string): void;
  /** The session was deleted. `isForeign`: not by this window's user, so `onLoss` tells what waited here. */
  removeSession(directory: string, sessionID: string, options?: { readonly isForeign?: boolean }): void;
  /** Told of what waited in a session that somebody else has deleted. */
  onLoss(listener: (entries: readonly SendQueueEntry[]) => void): () => void;
  retry(id: string): void;
  reset(): void;
}

export interface SendQueueParts {
  readonly storage?: KeyValueStorage | undefined;
  /** Tells apart the stored queues of several windows. Without it the store owns the only one. */
  readonly claims?: PageClaims | undefined;
  /** Holds requests that are too large for the storage. */
  readonly heavyRequests?: DatabaseTable | undefined;
  readonly now?: () => number;
  readonly onEnqueue?: (directory: string, sessionID: string) => void;
}

// Rules

function requeueEntry(entry: SendQueueEntry): SendQueueEntry {
  return {
    ...entry,
    retryGeneration: (entry.retryGeneration ?? 0) + 1,
    state: "queued",
    request: withoutMessageID(entry.request),
    messageID: undefined,
    sentAt: undefined,
    releaseAfter: undefined,
    releaseAfterParentID: undefined,
    error: undefined,
  };
}

function withoutMessageID({ messageID: _, ...request }: PromptRequest): PromptRequest {
  return request;
}

/** While its delivery is being confirmed, the engine may have it. */
function isRetryable(entry: SendQueueEntry): boolean {
  return entry.state === "failed" && !entry.deliveryUnknown && !entry.recoveredAfterRestart;
}

let entryCounter = 0;

function createQueueEntryID(now: number): string {
  entryCounter += 1;
  return `queue_${now.toString(36)}_${entryCounter.toString(36)}_${randomBase62(6)}`;
}

export function createSendQueueStore({
  storage,
  claims,
  heavyRequests,
  now = Date.now,
  onEnqueue,
}: SendQueueParts = {}): SendQueueStore {
  const changes = createEmitter();
  const enqueued = createEmitter<readonly [directory: string, sessionID: string]>();
  const losses = createEmitter<readonly SendQueueEntry[]>();
  /** For each paused session the pauses that haven't ended. */
  const pauses = new Map<string, Set<symbol>>();
  let entries: readonly SendQueueEntry[] = [];
  let version = 0;
  /** Ids of the entries whose request stands in the table of heavy ones. */
  let storedApart: ReadonlySet<string> = new Set();
  /** The stored document that belongs to this page; none until it is claimed. */
  let documentKey: string | undefined;
  /** Documents of other windows. */
  const watched = new Set<string>();

  function notify(): void {
    version += 1;
    changes.emit();
  }

  function persist(): void {
    if (!storage || !documentKey) return;
    writeSendQueue(storage, documentKey, { entries, paused: [...pauses.keys()] });
    if (!heavyRequests) return;
    const heavy = new Set(entries.flatMap(({ id, isHeavy }) => (isHeavy ? [id] : [])));
    // Either may fail: the entry then comes back without its files, or its request stays until the next start.
    for (const { id, text, request } of entries) {
      if (heavy.has(id) && !storedApart.has(id)) heavyRequests.write(id, { text, request }).catch(() => {});
    }
    for (const id of storedApart) if (!heavy.has(id)) heavyRequests.remove(id).catch(() => {});
    storedApart = heavy;
  }

  function commit(next: readonly SendQueueEntry[]): void {
    if (next === entries) return;
    entries = next;
    const sessions = new Set(entries.map((entry) => directorySessionKey(entry.directory, entry.sessionID)));
    for (const key of [...pauses.keys()]) if (!sessions.has(key)) pauses.delete(key);
    persist();
    notify();
  }

  /** Replaces one entry by what the rule makes of it; the same entry changes nothing. */
  function change(id: string, rule: (entry: SendQueueEntry) => SendQueueEntry): SendQueueEntry | undefined {
    const entry = entries.find((other) => other.id === id);
    const next = entry && rule(entry);
    if (!next || next === entry) return undefined;
    commit(entries.map((other) => (other === entry ? next : other)));
    return next;
  }

  const entriesOf = (directory: string, sessionID: string) =>
    entries.filter((entry) => entry.directory === directory && entry.sessionID === sessionID);

  /** Takes over a stored queue that no living page owns. */
  function adopt(key: string, document: SendQueueDocument): void {
    if (!storage) return;
    const known = new Set(entries.map((entry) => entry.id));
    const stored = document.entries.filter((entry) => !known.has(entry.id));
    const recovered = recoverSendingEntries(stored);
    const isOwn = documentKey === undefined;
    documentKey ??= key;
    for (const session of document.paused) if (!pauses.has(session)) pauses.set(session, new Set([Symbol(session)]));
    storedApart = new Set([...storedApart, ...recovered.flatMap(({ id, isHeavy }) => (isHeavy ? [id] : []))]);
    if (recovered.length > 0) entries = [...recovered, ...entries];
    // An untouched document needs no second writing; another page's is emptied once its entries are safe here.
    if (!isOwn || recovered !== stored || entries.length > recovered.length) persist();
    if (!isOwn) {
      storage.removeItem(key);
      // What didn't fit beside the other document fits now.
      persist();
    }
    if (recovered.length > 0) notify();
  }

  async function load(key: string): Promise<void> {
    if (!storage) return;
    const { entries: stored, paused } = readSendQueue(storage, key);
    const complete =
      heavyRequests && stored.some(({ isHeavy }) => isHeavy)
        ? await Promise.all(stored.map((entry) => completeHeavyEntry(heavyRequests, entry)))
        : stored;
    adopt(key, { entries: complete, paused });
  }

  /** Removes stored requests that no entry needs: a page may have ended after it had removed only the entry. */
  async function removeForgottenRequests(): Promise<void> {
    const ids = (await heavyRequests?.keys()) ?? [];
    const documents = DOCUMENT_KEYS.map((key) => storage?.getItem(key) ?? "").join("\n");
    for (const id of ids) if (!documents.includes(id)) await heavyRequests?.remove(id);
  }

  /** Each window keeps a document of its own: windows can't write to one without losing each other's entries. */
  async function claimDocuments(owner: PageClaims): Promise<void> {
    const others: string[] = [];
    for (const key of DOCUMENT_KEYS) {
      if (documentKey === undefined && (await owner.claim(key))) await load(key);
      else others.push(key);
    }
    // A browser that refuses claims: then all windows write to one document, which is still better than to none.
    if (documentKey === undefined) return load(SEND_QUEUE_STORAGE_KEY);
    await Promise.all(
      others.map(async (key) => {
        if (!storage || storage.getItem(key) === null) return;
        const release = await owner.claim(key, RELOAD_MS);
        if (!release) {
          inherit(owner, key).catch(() => {});
          return;
        }
        await load(key);
        release();
      }),
    );
  }

  /** When another window is closed, what waits there goes on from here. */
  async function inherit(owner: PageClaims, key: string): Promise<void> {
    if (key === documentKey || watched.has(key) || !storage?.getItem(key)) return;
    watched.add(key);
    const release = await owner.inherit(key);
    if (release && storage.getItem(key) !== null) await load(key);
    release?.();
    watched.delete(key);
  }

  /** The returned function ends this pause, but no later one. */
  function pause(session: string): () => void {
    const isEmpty = !entries.some((entry) => directorySessionKey(entry.directory, entry.sessionID) === session);
    if (isEmpty) return () => {};
    const token = Symbol(session);
    const tokens = pauses.get(session) ?? new Set<symbol>();
    pauses.set(session, tokens.add(token));
    persist();
    notify();
    return () => {
      if (!tokens.delete(token) || tokens.size > 0 || pauses.get(session) !== tokens) return;
      pauses.delete(session);
      persist();
      notify();
    };
  }

  /** Functions that end the pauses which other windows have asked for, by the ids of these. */
  const followed = new Map<unknown, () => void>();

  function followPause(): void {
    const { id, session, isPaused } = asPlainRecord(readStoredJson(PAUSE_KEY, storage)) ?? {};
    if (isPaused === true && typeof session === "string") followed.set(id, pause(session));
    else followed.get(id)?.();
  }

  if (onEnqueue) enqueued.on((session) => onEnqueue(...session));
  if (storage && claims) {
    // Refused claims or storage leave the queue in memory.
    promptStorageReady
      .then(() => claimDocuments(claims))
      .then(removeForgottenRequests)
      .catch(() => {});
    onStorageChange((key) => {
      if (key === PAUSE_KEY) followPause();
      else if (key && documentKey && DOCUMENT_KEYS.includes(key)) inherit(claims, key).catch(() => {});
    });
  } else if (storage) {
    adopt(SEND_QUEUE_STORAGE_KEY, readSendQueue(storage, SEND_QUEUE_STORAGE_KEY));
  }

  const store: SendQueueStore = {
    get version() {
      return version;
    },
    subscribe: changes.on,
    getSnapshot: () => entries,
    entriesOf,
    onEnqueue: (listener) => enqueued.on((session) => listener(...session)),

    isSessionPaused: (directory, sessionID) => pauses.has(directorySessionKey(directory, sessionID)),

    pauseForOperation(directory, sessionID) {
      const session = directorySessionKey(directory, sessionID);
      const id = crypto.randomUUID();
      const tellOthers = (isPaused: boolean) =>
        claims && writeStoredJson(PAUSE_KEY, { id, session, isPaused }, storage);
      const release = pause(session);
      tellOthers(true);
      return () => {
        release();
        tellOthers(false);
      };
    },

    pauseSession(directory, sessionID) {
      store.pauseForOperation(directory, sessionID);
    },

    resumeSession(directory, sessionID) {
      if (!pauses.delete(directorySessionKey(directory, sessionID))) return;
      const [head] = entriesOf(directory, sessionID);
      if (head && isRetryable(head)) {
        change(head.id, requeueEntry);
      } else if (head?.state === "queued" && head.releaseAfter !== undefined) {
        change(head.id, (entry) => ({ ...entry, releaseAfter: undefined, releaseAfterParentID: undefined }));
      } else {
        persist();
        notify();
      }
    },

    enqueue({ directory, sessionID, text, request, knowledge }) {
      enqueued.emit([directory, sessionID]);
      const createdAt = now();
      const entry: SendQueueEntry = {
        id: createQueueEntryID(createdAt),
        directory,
        sessionID,
        text,
        request: withoutMessageID({ ...request, parts: request.parts.map((part) => ({ ...part })) }),
        ...(knowledge && { knowledge: structuredClone(knowledge) }),
        createdAt,
        state: "queued",
        ...(heavyRequests && isHeavyRequest(text, request) && { isHeavy: true }),
      };
      commit([...entries, entry]);
      return entry;
    },

    markSending: (id, at = now(), engineUrl) =>
      change(id, (entry) => {
        if (entry.state !== "queued") return entry;
        const messageID = createMessageID(at);
        const request = { ...entry.request, messageID };
        return { ...entry, messageID, request, state: "sending", sentAt: at, engineUrl, error: undefined };
      }),

    arm(id, at = now(), parentID) {
      change(id, (entry) =>
        entry.state === "queued" && entry.releaseAfter === undefined
          ? { ...entry, releaseAfter: at, releaseAfterParentID: parentID }
          : entry,
      );
    },

    putBack(id, messageID) {
      change(id, (entry) => (entry.messageID === messageID ? requeueEntry(entry) : entry));
    },

    markFailed(id, error, messageID) {
      change(id, (entry) =>
        messageID === undefined || messageID === entry.messageID
          ? { ...entry, state: "failed", error: requestFailureText(error, SEND_FAILED), deliveryUnknown: undefined }
          : entry,
      );
    },

    markDeliveryUnknown(id, messageID) {
      change(id, (entry) =>
        entry.messageID === messageID
          ? { ...entry, state: "failed", deliveryUnknown: true, error: DELIVERY_UNKNOWN }
          : entry,
      );
    },

    markRecoveryChecked(id) {
      change(id, (entry) => (entry.recoveredAfterRestart ? { ...entry, recoveredAfterRestart: undefined } : entry));
    },

    complete(id) {
      const next = entries.filter((entry) => entry.id !== id);
      if (next.length < entries.length) commit(next);
    },

    remove(id) {
      const next = entries.filter((entry) => entry.id !== id || entry.deliveryUnknown);
      if (next.length < entries.length) commit(next);
    },

    removeSession(directory, sessionID, { isForeign = false } = {}) {
      const removed = entriesOf(directory, sessionID);
      if (removed.length === 0) return;
      commit(entries.filter((entry) => !removed.includes(entry)));
      if (isForeign) losses.emit(removed);
    },
    onLoss: losses.on,

    retry(id) {
      change(id, (entry) => (isRetryable(entry) ? requeueEntry(entry) : entry));
    },

    reset() {
      pauses.clear();
      commit([]);
      persist();
    },
  };
  return store;
}

/** The page's queue. */
export const sendQueue = createSendQueueStore({
  storage: promptStorage,
  claims: createPageClaims(),
  heavyRequests: openTable("ostrel.send-queue.v1", "requests"),
});

// Reading the queue

export function countQueuedWork(entries: readonly SendQueueEntry[]): number {
  return entries.filter((entry) => entry.state !== "failed" || entry.recoveredAfterRestart || entry.deliveryUnknown)
    .length;
}

export function hasQueuedWork(entries: readonly SendQueueEntry[]): boolean {
  return countQueuedWork(entries) > 0;
}

export function hasQueueFailure(entries: readonly SendQueueEntry[]): boolean {
  return entries.some((entry) => entry.state === "failed" && !entry.recoveredAfterRestart);
}

/** A prompt with project knowledge is only sent from the window that shows its workspace. */
export function isEntryDispatchable(entry: SendQueueEntry, isWindowAt: (directory: string) => boolean): boolean {
  return !entry.knowledge || isWindowAt(entry.directory);
}

/** What a queued session shows while its first entry is more than waiting. */
export function queuedEntryLabelKey(state: string, head: SendQueueEntry | undefined): MessageKey | undefined {
  if (state !== "queued" || !head || head.state === "queued") return undefined;
  if (head.deliveryUnknown || head.recoveredAfterRestart) return "composer.queueConfirming";
  return head.state === "sending" ? "composer.queueSending" : undefined;
}

export function useSendQueueSnapshot(): readonly SendQueueEntry[] {
  return useSyncExternalStore(sendQueue.subscribe, sendQueue.getSnapshot);
}

export function useSessionQueue(directory: string, sessionID: string): readonly SendQueueEntry[] {
  const entries = useSendQueueSnapshot();
  // `entries` is another list after each change of the queue.
  return useMemo(() => sendQueue.entriesOf(directory, sessionID), [entries, directory, sessionID]);
}

export function useSessionQueuePaused(directory: string, sessionID: string): boolean {
  return useSyncExternalStore(sendQueue.subscribe, () => sendQueue.isSessionPaused(directory, sessionID));
}
