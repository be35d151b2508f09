import type { TaskCompletionInput } from "@ostrel/protocol/bridge";
import type { EngineEvent, QuestionRecord } from "@ostrel/protocol/engine";
import { useEffect, useSyncExternalStore } from "react";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import type { EngineInstance, EngineState } from "../../runtime/store/engineStore";
import { loadSettings } from "../../state/settings";
import { hasAnswerDeadline, isQuestionSuperseded, isQuestionWaiting } from "../../thread/models/questions";
import { getDesktopBridge } from "../../util/bridge";
import { createStore, perOwner, type Store } from "../../util/store";
import { type FindOwner, findLiveQuestion, type IsResolved, resolveQuestionOwner } from "../questions/lookup";
import { getQuestionOwnershipResolver } from "../questions/ownedQuestions";
import { noticeTitle } from "../titles/autoTitle";
import { type NotificationRecord, notificationId, QUESTION_SUMMARY } from "./notificationRecords";
import { sanitizeNotificationText } from "./notificationText";
import { loadNotificationPreferences } from "./preferences";

/** Each question raises at most one notice, and only if it was asked while the window was connected. */
export interface QuestionNoticeStore extends Store<readonly NotificationRecord[]> {
  /** `live` is false for what is only repeated after the connection came back. */
  observe(event: EngineEvent, state: EngineState, live: boolean): void;
  schedule(getState: () => EngineState): void;
  /** The notice never comes back. */
  dismiss(id: string): void;
  dispose(): void;
}

interface Candidate {
  readonly directory: string;
  readonly sessionID: string;
  readonly requestID: string;
}

const keyOf = (sessionID: string, requestID: string) => JSON.stringify([sessionID, requestID]);
const neverResolved: IsResolved = () => false;

export function createQuestionNoticeStore(
  findOwner: FindOwner = resolveQuestionOwner,
  resolved: IsResolved = neverResolved,
  now: () => number = Date.now,
): QuestionNoticeStore {
  const notices = createStore<readonly NotificationRecord[]>([]);
  const seen = new Set<string>();
  const candidates = new Map<string, Candidate>();
  let isScheduled = false;
  let isDisposed = false;

  function noteStored(state: EngineState): void {
    for (const instance of Object.values(state.instances)) {
      for (const questions of Object.values(instance?.questions ?? {})) {
        for (const { sessionID, id } of questions ?? []) seen.add(keyOf(sessionID, id));
      }
    }
  }

  const isAsking = (question: QuestionRecord | undefined, instance: EngineInstance | undefined) =>
    question !== undefined && isQuestionWaiting(question) && !isQuestionSuperseded(question, instance);

  /** The notice of a candidate. It waits until the question's owner is known. */
  function release(state: EngineState, key: string, isWanted: boolean): NotificationRecord[] {
    const candidate = candidates.get(key);
    if (!candidate) return [];
    const { sessionID, requestID } = candidate;
    const directory = findOwner(state, sessionID);
    const question = findLiveQuestion(state, sessionID, requestID, resolved);
    if (question && directory === undefined && isWanted) return [];
    candidates.delete(key);
    if (!isWanted || directory === undefined) return [];
    // The owner's workspace may not be loaded: the one that reported the question knows how its turn stands.
    if (!isAsking(question, state.instances[directory] ?? state.instances[candidate.directory])) return [];
    return [
      {
        id: notificationId("question", directory, sessionID, requestID),
        kind: "question",
        directory,
        sessionID,
        requestID,
        summary: QUESTION_SUMMARY,
        createdAt: now(),
        read: false,
        persistent: false,
      },
    ];
  }

  const isActive = (state: EngineState, { directory, sessionID, requestID = "" }: NotificationRecord) =>
    findOwner(state, sessionID) === directory &&
    isAsking(findLiveQuestion(state, sessionID, requestID, resolved), state.instances[directory]);

  function pass(state: EngineState): void {
    const isWanted = loadSettings().notifications && loadNotificationPreferences().questions;
    const released = [...candidates.keys()].flatMap((key) => release(state, key, isWanted));
    const current = notices.getSnapshot();
    const next = isWanted ? [...current.filter((notice) => isActive(state, notice)), ...released] : [];
    noteStored(state);
    if (next.length !== current.length || next.some((notice, index) => notice !== current[index])) notices.set(next);
  }

  return {
    getSnapshot: notices.getSnapshot,
    subscribe: notices.subscribe,
    dismiss: (id) => notices.update((current) => current.filter((notice) => notice.id !== id)),
    observe({ directory, payload }, state, live) {
      const { type, properties = {} } = payload;
      const { id, sessionID } = properties;
      if (type !== "question.asked" && type !== "question.updated") return;
      noteStored(state);
      if (typeof id !== "string" || typeof sessionID !== "string") return;
      const key = keyOf(sessionID, id);
      const isNew = !seen.has(key);
      seen.add(key);
      if (isNew && live && type === "question.asked" && directory) {
        candidates.set(key, { directory, sessionID, requestID: id });
      }
    },
    schedule(getState) {
      // Most changes of the store have nothing to do with questions.
      const isIdle = candidates.size === 0 && notices.getSnapshot().length === 0;
      if (isScheduled || isDisposed || isIdle) return;
      isScheduled = true;
      queueMicrotask(() => {
        isScheduled = false;
        if (!isDisposed) pass(getState());
      });
    },
    dispose() {
      isDisposed = true;
      candidates.clear();
    },
  };
}

// On the desktop

export interface QuestionDesktopNotifier {
  consume(
    notices: readonly NotificationRecord[],
    state: EngineState,
    wanted: { readonly enabled: boolean; readonly questions: boolean },
    now?: number,
  ): readonly TaskCompletionInput[];
}

/** The host shows them only while the application isn't in front. */
export function createQuestionDesktopNotifier(
  findOwner: FindOwner = resolveQuestionOwner,
  resolved: IsResolved = neverResolved,
): QuestionDesktopNotifier {
  const taken = new Set<string>();
  return {
    consume: (notices, state, { enabled, questions }, now = Date.now()) =>
      notices.flatMap(({ id, kind, directory, sessionID, requestID }) => {
        const isOwned = kind === "question" && requestID !== undefined && findOwner(state, sessionID) === directory;
        if (!isOwned || taken.has(id)) return [];
        taken.add(id);
        const instance = state.instances[directory];
        const question = findLiveQuestion(state, sessionID, requestID, resolved);
        if (!enabled || !questions || !instance || !question?.questions.length) return [];
        const isLate = hasAnswerDeadline(question) && (question.deadline ?? 0) <= now;
        if (isLate || !isQuestionWaiting(question) || isQuestionSuperseded(question, instance)) return [];
        const title = sanitizeNotificationText(noticeTitle(instance, sessionID, "Orvane Ostrel"), 80);
        const finalReply = translate("shell.desktopQuestion");
        return [{ completionID: `question:${id}`, directory, sessionID, requestID, title, finalReply }];
      }),
  };
}

// One for each runtime

const stores = new WeakMap<EngineRuntime, QuestionNoticeStore>();

export function registerQuestionNoticeStore(runtime: EngineRuntime, store: QuestionNoticeStore): void {
  stores.set(runtime, store);
}

export function getQuestionNoticeStore(runtime: EngineRuntime): QuestionNoticeStore | undefined {
  return stores.get(runtime);
}

const NO_NOTICES: readonly NotificationRecord[] = Object.freeze([]);
const nothing = () => {};

export function useQuestionNotices(runtime: EngineRuntime): {
  readonly notices: readonly NotificationRecord[];
  readonly dismiss: (id: string) => void;
} {
  const store = getQuestionNoticeStore(runtime);
  const notices = useSyncExternalStore(store?.subscribe ?? (() => nothing), store?.getSnapshot ?? (() => NO_NOTICES));
  return { notices, dismiss: store?.dismiss ?? nothing };
}

const getDesktopNotifier: (runtime: EngineRuntime) => QuestionDesktopNotifier = perOwner((runtime) => {
  const resolver = getQuestionOwnershipResolver(runtime);
  return createQuestionDesktopNotifier(resolver?.owner, resolver?.resolved);
});

export function useQuestionDesktopNotices(enabled: boolean, notices: readonly NotificationRecord[]): void {
  const runtime = useRuntime();
  useEffect(() => {
    const { questions } = loadNotificationPreferences();
    const requests = getDesktopNotifier(runtime).consume(notices, runtime.store.get(), { enabled, questions });
    // The window shows the notice all the same.
    for (const request of requests) getDesktopBridge()?.notifyTaskComplete?.(request).catch(nothing);
  }, [runtime, enabled, notices]);
}
