import { createEmitter } from "@ostrel/protocol/collections";
import type { EngineEvent, MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { hasOutputContent, sessionOutputPartSignature } from "../../thread/models/outputs/outputs";
import { partsOf } from "../../thread/models/records";
import { FILE_MUTATION_TOOL_NAMES } from "../../thread/models/toolDiffs";
import { WORKFLOW_TOOL_NAMES } from "../../thread/models/toolFamilies";
import { directorySessionKey } from "../../util/ids";
import { perOwner } from "../../util/store";
import type { EngineRuntime } from "../core/engineRuntime";
import type { EngineInstance, EngineState } from "../store/engineStore";
import { countersOfEvent, type RevisionCounter, sessionOfEvent } from "../store/eventEffects";
import {
  hasOutputReference,
  messageContentFingerprint,
  partChangeFingerprint,
  revertSummarySignature,
} from "./fingerprints";
import { createMessageOwnershipIndex } from "./messageOwnership";
import { createTextDigestCache } from "./textDigest";

/** Small counters for each session and message, which say what kind of thing has changed. Views key on them. */
export interface SessionRevisionTracker {
  readonly scope: number;
  withHistoryRead<T>(read: () => T): T;
  historyReadInProgress(): boolean;
  beginContentUpdate(storeVersion: number, event?: EngineEvent): void;
  endContentUpdate(storeVersion: number): void;
  currentEvent(): EngineEvent | undefined;
  contentCacheEpoch(storeVersion: number): string;
  contentVersionKnown(storeVersion: number): boolean;
  messageContentRevision(directory: string, sessionID: string, messageID: string): number;
  /**
   * The messages that have changed since an earlier call, whose `now` is `since`. Without ids if that is too long ago.
   */
  changedMessages(directory: string, sessionID: string, since: number | undefined): MessageChanges;
  forgetMessageContent(directory: string, sessionID: string, messageID?: string): void;
  forgetSession(directory: string, sessionID: string): void;
  subscribe(listener: () => void): () => void;
  get(directory: string, sessionID: string): number;
  snapshot(directory: string, sessionID: string): string;
  threadSnapshot(directory: string, sessionID: string): string;
  /** Like that of the thread, but words that only make a text longer leave it as it is. */
  threadShapeSnapshot(directory: string, sessionID: string): string;
  workflowActivitySnapshot(directory: string, sessionID: string): string;
  questionSnapshot(directory: string, sessionID: string): string;
  structureSnapshot(directory: string, sessionID: string): string;
  bump(directory: string, sessionID: string): void;
  /** With `keep` only the revisions of these messages are made anew. */
  refreshSession(directory: string, sessionID: string, state: EngineState, keep?: ReadonlySet<string>): void;
  recordEvent(event: EngineEvent, state: EngineState): void;
  dispose(): void;
}

export interface MessageChanges {
  readonly now: number;
  readonly messageIDs?: ReadonlySet<string> | undefined;
}

interface PartMemory {
  fingerprint?: string;
  /** What the part adds to the session's outputs. */
  outputClass?: string;
  /** The end of a text, so that a link is found that arrives in pieces. */
  tail?: string;
}

interface MessageMemory {
  /** 0 when forgotten. */
  revision: number;
  fingerprint?: string;
  readonly parts: Map<string, PartMemory>;
}

interface SessionMemory extends Record<RevisionCounter, number> {
  /** How often `thread` has risen only because a text got longer. */
  words: number;
  signature?: string;
  /** The latest changes, oldest first. A message that only changes again isn't noted again. */
  readonly touched: { readonly messageID: string; revision: number }[];
  readonly messages: Map<string, MessageMemory>;
}

const OUTPUT_TEXT_CLASS = "text:output";
const TAIL_CHARS = 512;
const MAX_TOUCHED = 1000;

/** Part of every snapshot, so that a new tracker's texts never equal those of an older one. */
let lastScope = 0;

/** Follows the store event by event, and counts for each session what kind of thing has changed. */
export function createSessionRevisionTracker(): SessionRevisionTracker {
  lastScope += 1;
  const scope = lastScope;
  const sessions = new Map<string, SessionMemory>();
  const owners = createMessageOwnershipIndex();
  const digests = createTextDigestCache();
  const changes = createEmitter();
  let lastRevision = 0;
  let epoch = 0;
  let knownVersion = -1;
  let currentEvent: EngineEvent | undefined;
  let historyReads = 0;

  const find = (directory: string, sessionID: string) => sessions.get(directorySessionKey(directory, sessionID));

  function memoryOf(directory: string, sessionID: string): SessionMemory {
    const known = find(directory, sessionID);
    if (known) return known;
    const memory = {
      outputs: 0,
      thread: 0,
      words: 0,
      structure: 0,
      workflowActivity: 0,
      questions: 0,
      touched: [],
      messages: new Map(),
    };
    sessions.set(directorySessionKey(directory, sessionID), memory);
    return memory;
  }

  function messageMemoryOf(session: SessionMemory, messageID: string): MessageMemory {
    const message = session.messages.get(messageID) ?? { revision: 0, parts: new Map() };
    session.messages.set(messageID, message);
    return message;
  }

  function raise(directory: string, sessionID: string, ...counters: readonly RevisionCounter[]): void {
    const session = memoryOf(directory, sessionID);
    for (const counter of counters) {
      session[counter] += 1;
      // `questions` alone notifies no listener: a question that comes or goes raises `thread`, too.
      if (counter !== "questions") changes.emit();
    }
  }

  function touchMessage(session: SessionMemory, messageID: string): MessageMemory {
    const message = messageMemoryOf(session, messageID);
    lastRevision += 1;
    message.revision = lastRevision;
    const latest = session.touched.at(-1);
    if (latest?.messageID === messageID) latest.revision = lastRevision;
    else session.touched.push({ messageID, revision: lastRevision });
    if (session.touched.length > MAX_TOUCHED) session.touched.splice(0, MAX_TOUCHED / 2);
    return message;
  }

  function checkVersion(storeVersion: number): void {
    if (storeVersion === knownVersion) return;
    digests.clear();
    epoch += 1;
    knownVersion = storeVersion;
  }

  function forgetMessageContent(directory: string, sessionID: string, messageID?: string): void {
    const messages = find(directory, sessionID)?.messages;
    const forgotten = messageID === undefined ? messages?.values() : [messages?.get(messageID)];
    for (const message of forgotten ?? []) if (message) message.revision = 0;
    epoch += 1;
  }

  function forgetSession(directory: string, sessionID: string): void {
    digests.clear();
    const session = find(directory, sessionID);
    session?.messages.clear();
    delete session?.signature;
    owners.removeSession(directory, sessionID);
    epoch += 1;
  }

  /** A message that now belongs to another session is removed from its former one. */
  function leaveFormerSession(directory: string, sessionID: string, messageID: string): void {
    const former = owners.lookup(directory, messageID);
    if (former === undefined || former === sessionID) return;
    forgetMessageContent(directory, former, messageID);
    raise(directory, former, "thread", "structure");
  }

  function updatePart(directory: string, part: MessagePart, delta: unknown): void {
    const { sessionID, messageID } = part;
    leaveFormerSession(directory, sessionID, messageID);
    const session = memoryOf(directory, sessionID);
    const message = touchMessage(session, messageID);
    owners.recordMessage(directory, sessionID, messageID);
    raise(directory, sessionID, "thread");
    if (part.type === "tool" && WORKFLOW_TOOL_NAMES.has(part.tool)) raise(directory, sessionID, "workflowActivity");

    const memory = message.parts.get(part.id) ?? {};
    message.parts.set(part.id, memory);
    const fingerprint = partChangeFingerprint(part);
    const isEdit = part.type === "tool" && FILE_MUTATION_TOOL_NAMES.has(part.tool) && part.state.status === "completed";
    if (isEdit || fingerprint !== memory.fingerprint) {
      memory.fingerprint = fingerprint;
      raise(directory, sessionID, "structure");
    } else if (part.type === "text" || part.type === "reasoning") {
      session.words += 1;
    }
    if (changesOutputs(memory, part, delta)) raise(directory, sessionID, "outputs");
  }

  function updateMessage(directory: string, info: MessageInfo, state: EngineState): void {
    const { id, sessionID } = info;
    leaveFormerSession(directory, sessionID, id);
    const session = memoryOf(directory, sessionID);
    const message = touchMessage(session, id);
    owners.recordMessage(directory, sessionID, id);
    const instance = state.instances[directory];
    const stored = instance?.messages[sessionID] ?? [];
    if (owners.reconcileBoundedSession(directory, sessionID, stored)) {
      const kept = new Set(stored.map((each) => each.id));
      for (const known of session.messages.keys()) if (!kept.has(known)) session.messages.delete(known);
    }
    raise(directory, sessionID, "thread");

    const hasTurnSummary = info.role === "user" && info.summary !== undefined;
    const fingerprint = messageContentFingerprint(info, digests.digest);
    if (hasTurnSummary || fingerprint !== message.fingerprint) {
      message.fingerprint = fingerprint;
      raise(directory, sessionID, "structure");
    }
    const isSummary = hasTurnSummary || typeof info.summary === "boolean";
    if (isSummary || hasStoredOutputs(instance, sessionID, id)) raise(directory, sessionID, "outputs");
  }

  function removePart(directory: string, messageID: string, partID: string): void {
    const sessionID = owners.lookup(directory, messageID);
    if (sessionID === undefined) return;
    touchMessage(memoryOf(directory, sessionID), messageID).parts.delete(partID);
    raise(directory, sessionID, "thread", "structure", "outputs");
  }

  function removeMessage(directory: string, sessionID: string, messageID: string): void {
    digests.clear();
    forgetMessageContent(directory, sessionID, messageID);
    owners.removeMessage(directory, sessionID, messageID);
    find(directory, sessionID)?.messages.delete(messageID);
    raise(directory, sessionID, "thread", "structure", "outputs");
  }

  function updateSession(directory: string, sessionID: string, info: PlainRecord): void {
    raise(directory, sessionID, "thread");
    const session = memoryOf(directory, sessionID);
    const signature = revertSummarySignature(info);
    if (signature === session.signature) return;
    session.signature = signature;
    raise(directory, sessionID, "structure", "outputs");
  }

  function recordEvent(event: EngineEvent, state: EngineState): void {
    const { directory, payload } = event;
    if (!directory) return;
    const { type, properties = {} } = payload;
    const info = asPlainRecord(properties["info"]);
    const { messageID, partID } = properties;
    if (type === "message.part.updated") {
      const part = properties["part"];
      if (isPart(part)) updatePart(directory, part, properties["delta"]);
      return;
    }
    if (type === "message.updated") {
      if (isMessage(info)) updateMessage(directory, info, state);
      return;
    }
    if (type === "message.part.removed") {
      if (typeof messageID === "string" && typeof partID === "string") removePart(directory, messageID, partID);
      return;
    }
    const sessionID = sessionOfEvent(event);
    if (sessionID === undefined) return;
    switch (type) {
      case "session.deleted":
        forgetSession(directory, sessionID);
        sessions.delete(directorySessionKey(directory, sessionID));
        changes.emit();
        return;
      case "session.updated":
        updateSession(directory, sessionID, info ?? {});
        return;
      case "message.removed":
        if (typeof messageID === "string") removeMessage(directory, sessionID, messageID);
        return;
      default:
        raise(directory, sessionID, ...countersOfEvent(event));
    }
  }

  function refreshSession(directory: string, sessionID: string, state: EngineState, keep?: ReadonlySet<string>): void {
    if (!keep) forgetMessageContent(directory, sessionID);
    raise(directory, sessionID, "outputs", "thread", "structure");
    const instance = state.instances[directory];
    const messages = instance?.messages[sessionID] ?? [];
    owners.replaceSession(directory, sessionID, messages);
    if (!instance) return;
    const session = memoryOf(directory, sessionID);
    const record = instance.sessions.find(({ id }) => id === sessionID);
    if (record) session.signature = revertSummarySignature(record);
    for (const message of messages) {
      if (keep && !keep.has(message.id)) continue;
      const memory = touchMessage(session, message.id);
      memory.fingerprint = messageContentFingerprint(message, digests.digest);
      for (const part of partsOf(instance.parts, message.id)) {
        memory.parts.set(part.id, { ...memory.parts.get(part.id), fingerprint: partChangeFingerprint(part) });
      }
    }
  }

  const snapshotOf = (counter: RevisionCounter) => (directory: string, sessionID: string) =>
    `${scope}:${find(directory, sessionID)?.[counter] ?? 0}`;

  return {
    scope,
    withHistoryRead(read) {
      historyReads += 1;
      try {
        return read();
      } finally {
        historyReads -= 1;
      }
    },
    historyReadInProgress: () => historyReads > 0,
    beginContentUpdate(storeVersion, event) {
      checkVersion(storeVersion);
      currentEvent = event;
    },
    endContentUpdate(storeVersion) {
      knownVersion = storeVersion;
      currentEvent = undefined;
    },
    currentEvent: () => currentEvent,
    contentCacheEpoch(storeVersion) {
      checkVersion(storeVersion);
      return `${scope}:${epoch}`;
    },
    contentVersionKnown: (storeVersion) => storeVersion === knownVersion,
    messageContentRevision: (directory, sessionID, messageID) =>
      find(directory, sessionID)?.messages.get(messageID)?.revision ?? 0,
    changedMessages(directory, sessionID, since) {
      const now = lastRevision;
      const touched = find(directory, sessionID)?.touched ?? [];
      // Older changes have been dropped from the list: `since` may lie before its first entry.
      const isKnown = since !== undefined && (touched.length < MAX_TOUCHED / 2 || (touched[0]?.revision ?? 0) <= since);
      if (!isKnown) return { now };
      const first = touched.findLastIndex(({ revision }) => revision <= since) + 1;
      return { now, messageIDs: new Set(touched.slice(first).map(({ messageID }) => messageID)) };
    },
    forgetMessageContent,
    forgetSession,
    subscribe: changes.on,
    get: (directory, sessionID) => find(directory, sessionID)?.outputs ?? 0,
    snapshot: snapshotOf("outputs"),
    threadSnapshot: snapshotOf("thread"),
    threadShapeSnapshot(directory, sessionID) {
      const { thread = 0, words = 0 } = find(directory, sessionID) ?? {};
      return `${scope}:${thread - words}`;
    },
    workflowActivitySnapshot: snapshotOf("workflowActivity"),
    questionSnapshot: snapshotOf("questions"),
    structureSnapshot: snapshotOf("structure"),
    bump: (directory, sessionID) => raise(directory, sessionID, "outputs"),
    refreshSession,
    recordEvent,
    dispose() {
      digests.clear();
      changes.clear();
    },
  };
}

/** Remembers what the part adds to the outputs, and tells whether that is something else than before. */
function changesOutputs(memory: PartMemory, part: MessagePart, delta: unknown): boolean {
  const before = memory.outputClass;
  if (part.type !== "text") {
    const signature = sessionOutputPartSignature(part);
    if (signature === undefined || signature === before) return false;
    memory.outputClass = signature;
    return true;
  }
  const isStreaming = typeof delta === "string";
  const tested = isStreaming ? (memory.tail ?? "") + delta : part.text;
  const isOutput = (isStreaming && before === OUTPUT_TEXT_CLASS) || hasOutputReference(tested);
  memory.outputClass = isOutput ? OUTPUT_TEXT_CLASS : "";
  memory.tail = part.text.slice(-TAIL_CHARS);
  // While a text streams, its links wait for the update that ends it.
  if (isStreaming || memory.outputClass === before) return false;
  return Boolean(before) || isOutput;
}

function hasStoredOutputs(instance: EngineInstance | undefined, sessionID: string, messageID: string): boolean {
  const message = instance?.messages[sessionID]?.findLast(({ id }) => id === messageID);
  return message !== undefined && hasOutputContent(message, partsOf(instance?.parts, messageID));
}

function isPart(value: unknown): value is MessagePart {
  const part = asPlainRecord(value);
  return (
    typeof part?.["id"] === "string" && typeof part["messageID"] === "string" && typeof part["sessionID"] === "string"
  );
}

function isMessage(value: unknown): value is MessageInfo {
  const info = asPlainRecord(value);
  return typeof info?.["id"] === "string" && typeof info["sessionID"] === "string";
}

// One for each runtime

const trackers = perOwner<EngineRuntime, { tracker?: SessionRevisionTracker }>(() => ({}));

export function registerRevisionTracker(runtime: EngineRuntime, tracker: SessionRevisionTracker): void {
  trackers(runtime).tracker = tracker;
}

function findRevisionTracker(runtime: EngineRuntime): SessionRevisionTracker | undefined {
  return trackers(runtime).tracker;
}

export function requireRevisionTracker(runtime: EngineRuntime): SessionRevisionTracker {
  const tracker = findRevisionTracker(runtime);
  if (!tracker) throw new Error("missing output summary revision tracker");
  return tracker;
}

export function currentRuntimeEvent(runtime: EngineRuntime): EngineEvent | undefined {
  return findRevisionTracker(runtime)?.currentEvent();
}
