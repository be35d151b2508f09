import type { EngineEvent, PermissionRequest, QuestionRecord, SessionStatus } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { eventTouches, sessionOfEvent } from "../../runtime/store/eventEffects";
import { isBlockingQuestion } from "../../thread/models/questions";

/** What is known of a project whose conversations aren't loaded: which ones work, and which ones wait for the user. */
export interface OverviewMetadata {
  readonly statuses: Readonly<Record<string, SessionStatus | undefined>>;
  readonly permissions: readonly PermissionRequest[];
  readonly questions: readonly QuestionRecord[];
  /** When it was read. */
  readonly observedAt: number;
  /** By session: when it went from busy to idle. */
  readonly settledAt: Readonly<Record<string, number | undefined>>;
}

export function isAtWork(status: SessionStatus | undefined): boolean {
  return status?.type === "busy" || status?.type === "retry";
}

/** One event folded into what is known. The same object when it changes nothing. */
export function applyOverviewEvent(
  metadata: OverviewMetadata,
  event: EngineEvent,
  observedAt: number,
): OverviewMetadata {
  if (!eventTouches(event, "overview")) return metadata;
  const { type, properties = {} } = event.payload;
  const { sessionID, requestID } = properties;
  switch (type) {
    case "session.status":
    case "session.idle": {
      const status = type === "session.idle" ? IDLE : properties["status"];
      if (typeof sessionID !== "string" || !isSessionStatus(status)) return metadata;
      const hasSettled = status.type === "idle" && isAtWork(metadata.statuses[sessionID]);
      return {
        ...metadata,
        statuses: { ...metadata.statuses, [sessionID]: status },
        // A stopped turn takes its requests along without a word.
        ...(status.type === "idle" && {
          permissions: metadata.permissions.filter((each) => each.sessionID !== sessionID),
          questions: metadata.questions.filter((each) => each.sessionID !== sessionID || !isBlockingQuestion(each)),
        }),
        ...(hasSettled && { settledAt: { ...metadata.settledAt, [sessionID]: observedAt } }),
      };
    }
    case "permission.asked":
      return isRequest<PermissionRequest>(properties)
        ? { ...metadata, permissions: [...without(metadata.permissions, properties.id), properties] }
        : metadata;
    case "question.asked":
    case "question.updated":
      return isRequest<QuestionRecord>(properties)
        ? { ...metadata, questions: [...without(metadata.questions, properties.id), properties] }
        : metadata;
    case "permission.replied":
      return { ...metadata, permissions: without(metadata.permissions, requestID) };
    case "question.replied":
    case "question.rejected":
      return { ...metadata, questions: without(metadata.questions, requestID) };
    case "session.deleted": {
      const deleted = sessionOfEvent(event);
      if (deleted === undefined) return metadata;
      const isOthers = (request: { readonly sessionID: string }) => request.sessionID !== deleted;
      return {
        ...metadata,
        statuses: { ...metadata.statuses, [deleted]: undefined },
        settledAt: { ...metadata.settledAt, [deleted]: undefined },
        permissions: metadata.permissions.filter(isOthers),
        questions: metadata.questions.filter(isOthers),
      };
    }
  }
}

const IDLE: SessionStatus = Object.freeze({ type: "idle" });
const STATUS_TYPES = { idle: true, busy: true, retry: true } satisfies Record<SessionStatus["type"], true>;

export function isSessionStatus(value: unknown): value is SessionStatus {
  return isPlainRecord(value) && typeof value["type"] === "string" && Object.hasOwn(STATUS_TYPES, value["type"]);
}

export function isRequest<T extends PermissionRequest | QuestionRecord>(value: unknown): value is T {
  return isPlainRecord(value) && typeof value["id"] === "string" && typeof value["sessionID"] === "string";
}

function without<T extends { readonly id: string }>(requests: readonly T[], id: unknown): readonly T[] {
  return requests.some((request) => request.id === id) ? requests.filter((request) => request.id !== id) : requests;
}

// Listeners

type Listener = (event: EngineEvent) => void;
const listeners = new WeakMap<EngineRuntime, Set<Listener>>();

export function onOverviewEvent(runtime: EngineRuntime, listener: Listener): () => void {
  const known = listeners.get(runtime) ?? new Set();
  listeners.set(runtime, known.add(listener));
  return () => {
    known.delete(listener);
    if (known.size === 0) listeners.delete(runtime);
  };
}

export function notifyOverviewListeners(runtime: EngineRuntime, event: EngineEvent): void {
  for (const listener of listeners.get(runtime) ?? []) listener(event);
}
