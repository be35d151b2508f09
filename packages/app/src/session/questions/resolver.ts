import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter, LimitedMap } from "@ostrel/protocol/collections";
import type { EngineEvent, QuestionRecord, SessionInfo } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";
import type { EngineInstance, EngineState } from "../../runtime/store/engineStore";
import { sessionOfEvent } from "../../runtime/store/eventEffects";
import type { EngineTransport } from "../../runtime/wire/transport";
import { isQuestionOpen } from "../../thread/models/questions";
import { callEngine } from "../../util/engineHttp";
import { findSession } from "../lists/metadataIndex";
import { directoryOfNewestSession, findLiveQuestion, sessionsWithId } from "./lookup";

const MAX_SESSIONS = 4096;
const MAX_FETCHES = 2;
const FETCH_TIMEOUT_MS = 5_000;
const RETRY_MS = 30_000;
/** Whatever revision of the question may still come, it is settled. */
const ANY_REVISION = Number.POSITIVE_INFINITY;

/** Which workspace a session's questions belong to, and which are settled. */
export interface QuestionOwnershipResolver {
  owner(state: EngineState, sessionID: string, sessions?: readonly SessionInfo[]): string | undefined;
  resolved(sessionID: string, questionID: string): boolean;
  refresh(): void;
  observeQuestions(questions: readonly QuestionRecord[]): void;
  observe(event: EngineEvent): void;
  subscribe(listener: () => void): () => void;
  dispose(): void;
}

/**
 * Asks the engine for a session that waits for the user and that its list leaves out, and for those above it: without
 * them the page can't tell in which workspace and conversation to show the question. `adopt` puts them beside the
 * listed ones.
 */
export function createQuestionOwnershipResolver(
  getState: () => EngineState,
  transport: EngineTransport,
  timers: Timers = systemTimers,
  adopt: (directory: string, session: SessionInfo) => void = () => {},
): QuestionOwnershipResolver {
  const changes = createEmitter();
  const known = new Map<string, SessionInfo>();
  const resolvedRevisions = new Map<string, number>();
  const deleted = new Set<string>();
  /** Sessions that were asked for, each with what ends its wait for the next try. */
  const attempted = new LimitedMap<string, () => void>(MAX_SESSIONS);
  const fetches = new Map<string, AbortController>();
  let isDisposed = false;

  const keyOf = (sessionID: string, questionID: string) => JSON.stringify([sessionID, questionID]);

  function owner(state: EngineState, sessionID: string, sessions = sessionsWithId(state, sessionID)) {
    if (deleted.has(sessionID)) return undefined;
    const record = known.get(sessionID);
    return directoryOfNewestSession(record ? [...sessions, record] : sessions);
  }

  function resolved(sessionID: string, questionID: string): boolean {
    return resolvedRevisions.has(keyOf(sessionID, questionID));
  }

  /** True when it wasn't settled before, or only at a lower revision. */
  function settle(sessionID: string, questionID: string, revision = ANY_REVISION): boolean {
    const key = keyOf(sessionID, questionID);
    const before = resolvedRevisions.get(key);
    const next = Math.max(before ?? 0, revision);
    if (before === next) return false;
    resolvedRevisions.set(key, next);
    return true;
  }

  function settleQuestion({ id, sessionID, status, revision }: QuestionRecord): boolean {
    return (status === "answered" || status === "cancelled") && settle(sessionID, id, revision);
  }

  async function fetchOwner(sessionID: string, directory: string): Promise<void> {
    const controller = new AbortController();
    fetches.set(sessionID, controller);
    try {
      const path = `/session/${encodeURIComponent(sessionID)}`;
      const options = { directory, signal: controller.signal, timeoutMs: FETCH_TIMEOUT_MS };
      const session = await callEngine<SessionInfo>(transport, path, options);
      const isValid = session?.id === sessionID && isNonBlankText(session.directory);
      const isWanted = !controller.signal.aborted && !deleted.has(sessionID) && !known.has(sessionID);
      if (isValid && isWanted && known.size < MAX_SESSIONS) {
        known.set(sessionID, structuredClone(session));
        changes.emit();
      }
    } catch {
      // Tried again below: without an owner the question isn't shown, and the agent waits for its answer.
    } finally {
      if (fetches.get(sessionID) === controller) fetches.delete(sessionID);
      if (!isDisposed && !known.has(sessionID)) {
        const retry = () => {
          attempted.delete(sessionID);
          refresh();
        };
        attempted.set(sessionID, timers.after(RETRY_MS, retry));
      }
      refresh();
    }
  }

  function refresh(): void {
    if (isDisposed) return;
    const state = getState();
    const asking = new Map<string, string>();
    for (const [directory, instance] of Object.entries(state.instances)) {
      if (!instance) continue;
      for (const waiting of sessionsThatWait(instance)) {
        let id: string | undefined = waiting;
        for (; id && !asking.has(id); id = (findSession(instance, id) ?? known.get(id))?.parentID) {
          asking.set(id, directory);
        }
      }
    }
    for (const sessionID of [...attempted.keys(), ...known.keys()]) {
      if (asking.has(sessionID) || fetches.has(sessionID)) continue;
      attempted.get(sessionID)?.();
      attempted.delete(sessionID);
      known.delete(sessionID);
    }
    for (const [sessionID, directory] of asking) {
      const record = known.get(sessionID);
      if (record && !findSession(state.instances[directory], sessionID)) adopt(directory, record);
    }
    for (const [sessionID, directory] of asking) {
      if (fetches.size >= MAX_FETCHES || attempted.size >= MAX_SESSIONS) return;
      const isSettled = deleted.has(sessionID) || known.has(sessionID) || attempted.has(sessionID);
      if (isSettled || owner(state, sessionID) !== undefined) continue;
      attempted.set(sessionID, () => {});
      void fetchOwner(sessionID, directory);
    }
  }

  function noteSession(info: SessionInfo): void {
    const before = known.get(info.id);
    if (deleted.has(info.id) || (!before && known.size >= MAX_SESSIONS)) return;
    if (!before || directoryOfNewestSession([before, info]) === info.directory)
      known.set(info.id, structuredClone(info));
    fetches.get(info.id)?.abort(new DOMException("The session's owner was reported", "AbortError"));
  }

  return {
    owner,
    resolved,
    refresh,
    subscribe: changes.on,
    observeQuestions(questions) {
      if (questions.map(settleQuestion).some(Boolean)) changes.emit();
    },
    observe(event) {
      const { type, properties = {} } = event.payload;
      const { id, sessionID, requestID, status, revision } = properties;
      switch (type) {
        case "question.asked":
        case "question.updated": {
          if (typeof id !== "string" || typeof sessionID !== "string") return;
          const isSettled = status === "answered" || status === "cancelled";
          if (isSettled && settle(sessionID, id, typeof revision === "number" ? revision : undefined)) changes.emit();
          return;
        }
        case "question.replied":
        case "question.rejected": {
          if (typeof sessionID !== "string" || typeof requestID !== "string") return;
          // A question that has run out of time can still be answered.
          const isLate = findLiveQuestion(getState(), sessionID, requestID)?.status === "timed-out";
          if (!(type === "question.rejected" && isLate) && settle(sessionID, requestID)) changes.emit();
          return;
        }
        case "session.deleted": {
          const gone = sessionOfEvent(event);
          if (gone === undefined) return;
          deleted.add(gone);
          known.delete(gone);
          fetches.get(gone)?.abort(new DOMException("The session was deleted", "AbortError"));
          changes.emit();
          return;
        }
        case "session.created":
        case "session.updated": {
          const info = asPlainRecord(properties["info"]);
          if (isSession(info)) noteSession(info);
        }
      }
    },
    dispose() {
      isDisposed = true;
      for (const cancel of attempted.values()) cancel();
      for (const controller of fetches.values()) controller.abort(new DOMException("Runtime disposed", "AbortError"));
      for (const records of [known, resolvedRevisions, deleted, attempted]) records.clear();
      changes.clear();
    },
  };
}

function sessionsThatWait(instance: EngineInstance): readonly string[] {
  const asking = Object.entries(instance.questions).filter(([, questions]) =>
    questions?.some((question) => isQuestionOpen(question, instance)),
  );
  const blocked = Object.entries(instance.permissions).filter(([, requests]) => requests?.length);
  return [...asking, ...blocked].map(([sessionID]) => sessionID);
}

function isSession(info: object | undefined): info is SessionInfo {
  return info !== undefined && "id" in info && typeof info.id === "string" && "directory" in info;
}
