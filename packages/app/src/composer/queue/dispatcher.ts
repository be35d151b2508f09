import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { PromptRequest } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineInstance } from "../../runtime/store/engineStore";
import type { SessionError } from "../../runtime/store/sessionNotes";
import { givenEngineUrl, isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { getWorkspaceSwitchController } from "../../runtime/workspace/switchController";
import { onWorkObstacle, workObstacle } from "../../runtime/workspace/workObstacle";
import { clearSessionError } from "../../session/turns/errors";
import { isEntryDispatchable, type SendQueueStore } from "../../state/sendQueue";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { acknowledgeStopRequest } from "../../state/stopRequests";
import { latestUserMessageID } from "../../thread/models/records";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { EngineError } from "../../util/engineHttp";
import { directorySessionKey } from "../../util/ids";
import { onPageEvent } from "../../util/pageEvents";
import { isHistoricalDraftBusy } from "../drafts/draftLock";
import { SendHeldBackError } from "../knowledge/gate";
import { confirmQueuedDelivery } from "./delivery";
import {
  isArmedReleaseDue,
  isUserMessagePersisted,
  QUEUE_RELEASE_GRACE_MS,
  sendingEntryOutcome,
} from "./dispatchRules";
import { createIdleWatch } from "./idleWatch";
import { isDeliveryUnknown, isTooEarly, postQueuedPrompt, resolveQueuedRequest } from "./post";
import { isSessionOwnershipBlocked } from "./sessionDriver";
import { createStatusGate } from "./statusGate";

/** How long the event of a delivered message may take before the engine is asked for it. */
const PROOF_DELAY_MS = 3_000;
/** An engine that has taken a prompt may begin its turn later: it reads attachments or starts tools first. */
const ACCEPTED_PROOF_DELAY_MS = 60_000;
const FIRST_CHECK_DELAY_MS = 500;
const LAST_CHECK_DELAY_MS = 30_000;

export interface SendQueueDispatcherParts {
  readonly runtime: EngineRuntime;
  readonly queue: SendQueueStore;
  readonly timers?: Timers;
}

interface SessionView {
  readonly instance: EngineInstance;
  readonly status: "idle" | "busy" | "retry";
  /** Its history is in memory, so that a message that is missing there can be told from one that isn't loaded. */
  readonly isHeld: boolean;
}

function errorSince(instance: EngineInstance | undefined, sessionID: string, time: number): SessionError | undefined {
  const error = instance?.errors[sessionID];
  return error && error.time >= time ? error : undefined;
}

/**
 * Sends the queued prompts, one session's strictly one after another. A prompt leaves the queue only when the engine
 * has its message under the id that the page gave it: so a lost answer, a crash or a restart can neither lose a prompt
 * nor send it twice. Returns the function that ends it.
 */
export function createSendQueueDispatcher(parts: SendQueueDispatcherParts): () => void {
  const { runtime, queue, timers = systemTimers } = parts;
  const { store, sseState } = runtime;
  const switchController = getWorkspaceSwitchController(runtime);
  /** Running or planned questions to the engine, by entry; and how many of them got no answer. */
  const checks = new Map<string, () => void>();
  const unanswered = new Map<string, number>();
  /** Message ids whose preparing or posting hasn't ended. */
  const underWay = new Set<string>();
  /** Why posts failed whose messages may have arrived all the same. */
  const postFailures = new WeakMap<PromptRequest, EngineError>();
  /** By workspace: functions that end the watch over what keeps its prompts from being sent. */
  const obstacles = new Map<string, () => void>();
  let isDisposed = false;
  let isPassPlanned = false;

  const schedule = () => {
    if (isPassPlanned || isDisposed) return;
    isPassPlanned = true;
    queueMicrotask(() => {
      isPassPlanned = false;
      if (!isDisposed) runPass();
    });
  };

  const { noteIdle, waitUntil, forget, ...idleWatch } = createIdleWatch(timers, schedule);
  const statuses = createStatusGate(runtime, schedule, timers);

  // Proof of delivery

  const isPersisted = (entry: SendQueueEntry, { instance }: SessionView): boolean => {
    const { sessionID, messageID } = entry;
    if (!messageID) return false;
    const session = instance.sessions.find(({ id }) => id === sessionID);
    return isUserMessagePersisted(
      instance.messages[sessionID] ?? [],
      instance.parts,
      messageID,
      getRevertMessageID(session),
    );
  };

  /** The entry's turn has begun: the one behind it waits for the reply. */
  const settle = (entry: SendQueueEntry) => {
    const { directory, sessionID, messageID, sentAt = entry.createdAt } = entry;
    const [, next] = queue.entriesOf(directory, sessionID);
    if (next?.state === "queued") queue.arm(next.id, sentAt, messageID);
    forget(entry.id);
    queue.complete(entry.id);
  };

  const findAttempt = (entry: SendQueueEntry): SendQueueEntry | undefined =>
    queue.getSnapshot().find(({ id, messageID }) => id === entry.id && messageID === entry.messageID);

  const checkDelivery = async (entry: SendQueueEntry) => {
    const answer = await confirmQueuedDelivery(runtime, entry, timers);
    const current = isDisposed ? undefined : findAttempt(entry);
    if (!current) return;
    const { id, directory, sessionID, messageID, sentAt = current.createdAt } = current;
    // As long as its engine runs, a message may arrive some time after its post; only later its absence is a proof.
    const hasEngineEnded = current.engineUrl !== undefined && current.engineUrl !== givenEngineUrl;
    const proofDelayMs = current.deliveryUnknown || hasEngineEnded ? PROOF_DELAY_MS : ACCEPTED_PROOF_DELAY_MS;
    const isMissing = answer === "missing" && timers.now() - sentAt >= proofDelayMs;
    const instance = store.get().instances[directory];
    const isIdle = (instance?.statuses[sessionID]?.type ?? "idle") === "idle";
    const isRefused = current.state === "failed" && !current.deliveryUnknown && !current.recoveredAfterRestart;
    if (answer === "accepted") settle(current);
    else if (!isMissing || isRefused || (!isIdle && !current.deliveryUnknown))
      unanswered.set(id, (unanswered.get(id) ?? 0) + 1);
    else if (current.recoveredAfterRestart) queue.markRecoveryChecked(id);
    else {
      const reason = errorSince(instance, sessionID, sentAt)?.message ?? postFailures.get(current.request);
      queue.markFailed(id, reason, messageID);
    }
  };

  /** Plans a question to the engine, unless one is under way. Later ones come less and less often. */
  const askForProof = (entry: SendQueueEntry, firstDelayMs = FIRST_CHECK_DELAY_MS) => {
    if (checks.has(entry.id) || sseState.get().state !== "connected") return;
    const delayMs = Math.min(LAST_CHECK_DELAY_MS, firstDelayMs * 2 ** (unanswered.get(entry.id) ?? 0));
    const cancel = timers.after(delayMs, async () => {
      const current = findAttempt(entry);
      if (current && sseState.get().state === "connected") await checkDelivery(current);
      checks.delete(entry.id);
      schedule();
    });
    checks.set(entry.id, cancel);
  };

  // One session's head

  const viewSession = ({ directory, sessionID }: SendQueueEntry): SessionView | undefined => {
    const instance = store.get().instances[directory];
    const isListed = instance?.sessions.some(({ id }) => id === sessionID);
    if (!instance || !isListed || instance.deleting[sessionID]) return undefined;
    const isHeld = instance.hydrated[sessionID] === true;
    return { instance, status: instance.statuses[sessionID]?.type ?? "idle", isHeld };
  };

  /** Whether the reply to a message has come, or none will: the session has been idle for a while. */
  const isAnswered = (entry: SendQueueEntry, view: SessionView, timestamp: number, parentID: string | undefined) => {
    const { instance, status } = view;
    const messages = instance.messages[entry.sessionID] ?? [];
    const idleSince = noteIdle(entry, status);
    if (isArmedReleaseDue({ messages, timestamp, parentID, status, idleSince, now: timers.now() })) return true;
    if (idleSince !== undefined) waitUntil(entry, idleSince + QUEUE_RELEASE_GRACE_MS);
    return false;
  };

  const watchSending = (entry: SendQueueEntry, view: SessionView) => {
    const { sentAt = entry.createdAt, messageID = "" } = entry;
    const error = errorSince(view.instance, entry.sessionID, sentAt);
    const hasFailed = error !== undefined && error.publicError?.recovery !== "continuing";
    // The messages of a conversation that isn't in memory are unknown: then the error proves nothing.
    const outcome = sendingEntryOutcome({ persisted: isPersisted(entry, view), failed: hasFailed && view.isHeld });
    if (outcome === "complete") {
      // The engine has the message a moment before it is busy: in between the conversation would look idle.
      if (view.status !== "idle" || hasFailed || isAnswered(entry, view, sentAt, messageID)) settle(entry);
    } else if (outcome === "fail") queue.markFailed(entry.id, error?.message, entry.messageID);
    else if (!underWay.has(messageID)) askForProof(entry, view.isHeld ? PROOF_DELAY_MS : FIRST_CHECK_DELAY_MS);
  };

  const watchFailed = (entry: SendQueueEntry, view: SessionView) => {
    // A failed entry's message in the store proves nothing: an engine may announce one that it then can't keep.
    if (entry.deliveryUnknown || entry.recoveredAfterRestart || isPersisted(entry, view)) askForProof(entry);
  };

  const isBlocked = ({ directory, sessionID }: SendQueueEntry): boolean =>
    workObstacle(runtime, directory) !== undefined ||
    isSessionOwnershipBlocked(runtime, directory, sessionID) ||
    queue.isSessionPaused(directory, sessionID);

  /** Whether a queued prompt's turn has come. */
  const isReleased = (entry: SendQueueEntry, view: SessionView): boolean => {
    const { releaseAfter, releaseAfterParentID } = entry;
    if (releaseAfter !== undefined) return isAnswered(entry, view, releaseAfter, releaseAfterParentID);
    if (view.status === "idle") return true;
    forget(entry.id);
    const latest = latestUserMessageID(view.instance.messages[entry.sessionID] ?? []);
    if (latest) queue.arm(entry.id, timers.now(), latest);
    return false;
  };

  /** The attempt may still go out. */
  const isCurrentAttempt = (entry: SendQueueEntry): boolean =>
    !isDisposed &&
    !isBlocked(entry) &&
    viewSession(entry) !== undefined &&
    isEntryDispatchable(entry, isWindowAt) &&
    findAttempt(entry)?.state === "sending";

  const send = async (entry: SendQueueEntry, messageID: string, request: PromptRequest) => {
    underWay.add(messageID);
    try {
      await postQueuedPrompt(runtime, entry, request, { isCurrent: () => isCurrentAttempt(entry), timers });
    } catch (error) {
      // The conversation was opened or stopped just now: the prompt goes out once it may.
      if (error instanceof SendHeldBackError) queue.putBack(entry.id, messageID);
      else if (isTooEarly(error)) {
        queue.putBack(entry.id, messageID);
        queue.arm(entry.id, timers.now());
      } else if (isDeliveryUnknown(error)) {
        if (error instanceof EngineError) postFailures.set(entry.request, error);
        queue.markDeliveryUnknown(entry.id, messageID);
      } else queue.markFailed(entry.id, error, messageID);
    } finally {
      underWay.delete(messageID);
      schedule();
    }
  };

  const dispatch = (entry: SendQueueEntry, view: SessionView) => {
    const { id, directory, sessionID } = entry;
    if (isBlocked(entry) || sseState.get().state !== "connected" || !statuses.isKnown(directory)) return;
    if (!isEntryDispatchable(entry, isWindowAt)) return forget(id);
    if (!isReleased(entry, view)) return;
    forget(id);
    let request: PromptRequest;
    try {
      request = resolveQueuedRequest(entry, view.instance.providers);
    } catch (error) {
      queue.markFailed(id, error);
      return;
    }
    acknowledgeStopRequest(directory, sessionID);
    // An error of an earlier turn must not fail this one.
    if (view.instance.errors[sessionID]) store.update((state) => clearSessionError(state, directory, sessionID));
    const sending = queue.markSending(id, timers.now(), givenEngineUrl);
    const { messageID } = sending ?? {};
    if (sending && messageID) void send(sending, messageID, { ...request, messageID });
  };

  const runPass = () => {
    if (switchController?.getSnapshot().committing) return;
    // The statuses are read ahead, so that the first prompt doesn't have to wait for them.
    for (const directory of Object.keys(store.get().instances)) if (isWindowAt(directory)) statuses.isKnown(directory);
    const entries = queue.getSnapshot();
    const known = new Set(entries.map(({ id }) => id));
    idleWatch.keepOnly(known);
    for (const id of [...unanswered.keys()]) if (!known.has(id)) unanswered.delete(id);
    const heads = new Map<string, SendQueueEntry>();
    for (const entry of entries) {
      if (!obstacles.has(entry.directory)) {
        obstacles.set(entry.directory, onWorkObstacle(runtime, entry.directory, schedule));
      }
      // What waited in another window may belong to a workspace that this one has never shown.
      if (!isWindowAt(entry.directory)) statuses.isKnown(entry.directory);
      const key = directorySessionKey(entry.directory, entry.sessionID);
      if (!heads.has(key)) heads.set(key, entry);
    }
    for (const entry of heads.values()) {
      const view = isHistoricalDraftBusy(entry.directory, entry.sessionID) ? undefined : viewSession(entry);
      if (!view) continue;
      if (entry.state === "sending") watchSending(entry, view);
      else if (entry.state === "failed") watchFailed(entry, view);
      else dispatch(entry, view);
    }
  };

  const stops = [
    queue.subscribe(schedule),
    store.subscribe(schedule),
    sseState.subscribe(schedule),
    switchController?.subscribe(schedule) ?? (() => {}),
    onPageEvent("ostrel:historical-draft", schedule),
    onPageEvent("ostrel:session-ownership-changed", schedule),
    onPageEvent("ostrel:queue-check-delivery", (detail) => {
      const id = isPlainRecord(detail) ? detail["id"] : undefined;
      const entry = queue.getSnapshot().find((each) => each.id === id && each.deliveryUnknown);
      if (entry) void checkDelivery(entry);
    }),
  ];
  schedule();
  return () => {
    isDisposed = true;
    for (const stop of stops) stop();
    for (const cancel of [...checks.values(), ...obstacles.values()]) cancel();
    statuses.dispose();
    idleWatch.keepOnly(new Set());
  };
}
