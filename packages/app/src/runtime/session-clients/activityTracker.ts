import { createEmitter, type Emitter, LimitedMap } from "@ostrel/protocol/collections";
import type { EngineEvent, MessageInfo, RecoveryAction, SessionStatus } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, type PlainRecord } from "@ostrel/protocol/records";
import { useCallback, useSyncExternalStore } from "react";
import { normalizeRecoveryAction } from "../../thread/models/errorPresentation";
import { isCompactionSummaryMessage } from "../../thread/models/records";
import { isRecoveryContinuing } from "../../util/engineErrors";
import { subscribePerFrame } from "../../util/frames";
import { directorySessionKey } from "../../util/ids";
import { eventTouches, sessionOfEvent } from "../store/eventEffects";

const REMEMBERED_SESSIONS = 200;
const REMEMBERED_COMPACTIONS = 64;

/** What the agent does right now. Replaced as a whole at every change. */
export interface SessionActivity {
  readonly active: boolean;
  /** "thinking", "working", "retrying", or the engine's own word. */
  readonly phase?: string;
  readonly label?: string;
  /** How long the engine has waited for the model. */
  readonly stalledMs?: number;
  readonly observedAt?: number;
  readonly retry?: SessionRetry;
}

export interface SessionRetry {
  readonly attempt: number;
  readonly next: number;
  readonly message: string;
  readonly recovery?: RecoveryAction | "unknown";
  /** "backoff" until the next attempt, then the model hasn't answered yet. */
  readonly phase: "backoff" | "awaiting-response";
}

const INACTIVE_SESSION_ACTIVITY: SessionActivity = Object.freeze({ active: false });

type FindMessage = (sessionID: string, messageID: string) => MessageInfo | undefined;

const activities = new Map<string, SessionActivity>();
const changes = new Map<string, Emitter<void>>();
const eventCounts = new Map<string, number>();
/** User messages that came while a retry was shown: their parts aren't the model's progress. */
const usersDuringRetry = new Map<string, Set<unknown>>();
const compactions = new LimitedMap<string, LimitedMap<string, true>>(REMEMBERED_SESSIONS);
/** The last retry that was over, so that a late copy isn't shown again. */
const clearedRetries = new LimitedMap<string, string>(REMEMBERED_SESSIONS);

export function getSessionActivity(directory: string, sessionID: string): SessionActivity {
  return activities.get(directorySessionKey(directory, sessionID)) ?? INACTIVE_SESSION_ACTIVITY;
}

function subscribeSessionActivity(directory: string, sessionID: string, listener: () => void): () => void {
  const key = directorySessionKey(directory, sessionID);
  const emitter = changes.get(key) ?? createEmitter();
  changes.set(key, emitter);
  const stop = emitter.on(listener);
  return () => {
    stop();
    if (emitter.size === 0 && changes.get(key) === emitter) changes.delete(key);
  };
}

export function useSessionActivity(directory: string, sessionID: string): SessionActivity {
  return useSyncExternalStore(
    useCallback(
      // Notified in the same frame as the store's change: otherwise the conversation would be drawn twice.
      (listener: () => void) =>
        subscribePerFrame((tell) => subscribeSessionActivity(directory, sessionID, tell), listener),
      [directory, sessionID],
    ),
    () => getSessionActivity(directory, sessionID),
  );
}

/** Number of events seen. Noted before a poll, it tells afterwards whether the poll's answer is out of date. */
export function sessionActivityEventCount(directory: string): number {
  return eventCounts.get(directory) ?? 0;
}

export function resetSessionActivity(): void {
  const listening = [...changes.values()];
  for (const memory of [activities, eventCounts, usersDuringRetry, compactions, clearedRetries]) memory.clear();
  for (const emitter of listening) emitter.emit();
}

function setActivity(key: string, activity: SessionActivity): void {
  activities.set(key, activity);
  changes.get(key)?.emit();
}

function clearActivity(key: string): void {
  const { retry } = activities.get(key) ?? {};
  if (retry) clearedRetries.set(key, retryFingerprint(retry));
  usersDuringRetry.delete(key);
  if (activities.delete(key)) changes.get(key)?.emit();
}

function retryFingerprint({ attempt, next, message, recovery }: Omit<SessionRetry, "phase">): string {
  return JSON.stringify([attempt, next, message, recovery]);
}

function readRetry(status: PlainRecord): SessionRetry | undefined {
  const { attempt, next, message } = status;
  const recovery = normalizeRecoveryAction(status["recovery"]);
  if (typeof attempt !== "number" || !Number.isFinite(attempt)) return undefined;
  if (typeof next !== "number" || !Number.isFinite(next) || typeof message !== "string") return undefined;
  return {
    attempt: Math.max(1, Math.floor(attempt)),
    next,
    message,
    ...(recovery && { recovery }),
    phase: "backoff",
  };
}

export function trackSessionActivity(event: EngineEvent, now: number, findMessage: FindMessage): void {
  const { directory, payload } = event;
  if (!directory) return;
  const properties = payload.properties ?? {};
  const info = asPlainRecord(properties["info"]);
  const part = asPlainRecord(properties["part"]);
  const sessionID = sessionOfEvent(event);
  // A session's own record says nothing of what it does.
  const isRecord = eventTouches(event, "listing") && payload.type !== "session.deleted";
  if (sessionID === undefined || isRecord) return;
  eventCounts.set(directory, sessionActivityEventCount(directory) + 1);
  const key = directorySessionKey(directory, sessionID);
  const end = () => {
    compactions.delete(key);
    clearActivity(key);
  };

  switch (payload.type) {
    case "session.error":
    case "session.deleted":
      end();
      return;
    case "message.updated":
      if (info) trackMessage(key, info, end);
      return;
    case "session.status":
      trackStatus(key, asPlainRecord(properties["status"]) ?? {}, now, end);
      return;
    case "session.progress":
    case "session.stalled": {
      const { phase, label, waitedMs } = properties;
      const isStalled = payload.type === "session.stalled" && typeof waitedMs === "number" && Number.isFinite(waitedMs);
      const { retry } = activities.get(key) ?? {};
      setActivity(key, {
        active: true,
        ...(isNonBlankText(phase) && { phase }),
        ...(isNonBlankText(label) && { label }),
        ...(isStalled && { stalledMs: Math.max(0, waitedMs) }),
        observedAt: now,
        ...(retry && { retry }),
      });
      return;
    }
    case "message.part.updated":
      if (part?.["sessionID"] === sessionID) trackPart(key, sessionID, part, now, findMessage);
      return;
    default:
      return;
  }
}

function noteCompaction(key: string, messageID: string): void {
  const known = compactions.get(key) ?? new LimitedMap<string, true>(REMEMBERED_COMPACTIONS);
  compactions.set(key, known.set(messageID, true));
}

function trackMessage(key: string, info: PlainRecord, end: () => void): void {
  const { id, role, error } = info;
  const isCompaction =
    role === "assistant" &&
    (info["summary"] === true || info["mode"] === "compaction" || info["agent"] === "compaction");
  if (isCompaction && typeof id === "string") noteCompaction(key, id);
  if (role === "assistant" && !isCompaction && error && !isRecoveryContinuing(error)) end();
  if (role === "user" && id && activities.get(key)?.retry) {
    usersDuringRetry.set(key, (usersDuringRetry.get(key) ?? new Set()).add(id));
  }
}

function trackStatus(key: string, status: PlainRecord, now: number, end: () => void): void {
  const previous = activities.get(key);
  if (status["type"] === "idle") end();
  if (status["type"] === "retry") {
    const retry = readRetry(status);
    if (!retry || retryFingerprint(retry) === clearedRetries.get(key)) return;
    setActivity(key, { active: true, phase: "retrying", observedAt: now, retry });
  }
  if (status["type"] === "busy") {
    const wasRetrying = previous?.phase === "retrying";
    setActivity(key, {
      active: true,
      phase: wasRetrying ? "working" : (previous?.phase ?? "thinking"),
      ...(previous?.label && !wasRetrying && { label: previous.label }),
      observedAt: now,
      ...(previous?.retry && { retry: { ...previous.retry, phase: "awaiting-response" } }),
    });
  }
}

/** The first progress of the answer ends a retry or a wait. */
function trackPart(key: string, sessionID: string, part: PlainRecord, now: number, findMessage: FindMessage): void {
  const previous = activities.get(key);
  const messageID = part["messageID"];
  if (typeof messageID !== "string" || !previous || (!previous.retry && previous.stalledMs === undefined)) return;
  const message = findMessage(sessionID, messageID);
  if (isCompactionSummaryMessage(message)) noteCompaction(key, messageID);
  if (message?.role === "user" || !showsProgress(part)) return;
  if (previous.stalledMs !== undefined) {
    const { stalledMs: _waited, phase, ...rest } = previous;
    const next = part["type"] === "reasoning" ? "thinking" : phase;
    setActivity(key, { ...rest, ...(next && { phase: next }), observedAt: now });
  }
  if (!previous.retry || compactions.get(key)?.has(messageID) || usersDuringRetry.get(key)?.has(messageID)) return;
  clearActivity(key);
}

function showsProgress(part: PlainRecord): boolean {
  if (part["type"] === "tool") {
    const status = asPlainRecord(part["state"])?.["status"];
    return status === "running" || status === "completed";
  }
  const isText = part["type"] === "text" || part["type"] === "reasoning";
  return isText && part["synthetic"] !== true && isNonBlankText(part["text"]);
}

/** Takes polled statuses, unless events came while the poll was under way. */
export function reconcileSessionActivity(
  directory: string,
  statuses: Readonly<Record<string, SessionStatus>>,
  now: number,
  expectedEventCount?: number,
): void {
  if (expectedEventCount !== undefined && expectedEventCount !== sessionActivityEventCount(directory)) return;
  for (const [sessionID, status] of Object.entries(statuses)) {
    const current = getSessionActivity(directory, sessionID);
    const retry = status.type === "retry" ? readRetry({ ...status }) : undefined;
    if (retry && current.retry && retryFingerprint(retry) === retryFingerprint(current.retry)) continue;
    if (status.type === "busy" && current.active && current.retry?.phase !== "backoff") continue;
    const payload = { type: "session.status", properties: { sessionID, status } };
    trackSessionActivity({ directory, payload }, now, () => undefined);
  }
}
