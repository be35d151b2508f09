import type { QuestionRecord } from "@ostrel/protocol/engine";
import { useCallback, useMemo, useSyncExternalStore } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { getRuntimeChangeSignal } from "../../runtime/provider/changeSignal";
import type { EngineState } from "../../runtime/store/engineStore";
import { createQuestionLookup, questionText } from "./lookup";
import type { QuestionOwnershipResolver } from "./resolver";

const resolvers = new WeakMap<EngineRuntime, QuestionOwnershipResolver>();

export function registerQuestionOwnershipResolver(runtime: EngineRuntime, resolver: QuestionOwnershipResolver): void {
  resolvers.set(runtime, resolver);
}

export function getQuestionOwnershipResolver(runtime: EngineRuntime): QuestionOwnershipResolver | undefined {
  return resolvers.get(runtime);
}

/** By session. */
export type SessionQuestions = ReadonlyMap<string, readonly QuestionRecord[]>;

const NO_QUESTIONS: SessionQuestions = new Map();

/** The questions of all sessions that this workspace owns, wherever they were reported. */
export function collectOwnedSessionQuestions(
  runtime: EngineRuntime,
  directory: string,
  state: EngineState = runtime.store.get(),
): SessionQuestions {
  const resolver = resolvers.get(runtime);
  const lookup = createQuestionLookup(state, resolver?.owner, resolver?.resolved);
  const owned = new Map<string, QuestionRecord[]>();
  const seen = new Set<string>();
  for (const instance of Object.values(state.instances)) {
    for (const { id, sessionID } of Object.values(instance?.questions ?? {}).flatMap((list) => list ?? [])) {
      const key = JSON.stringify([sessionID, id]);
      if (seen.has(key)) continue;
      seen.add(key);
      const question = lookup.owner(sessionID) === directory ? lookup.question(sessionID, id) : undefined;
      if (question) owned.set(sessionID, [...(owned.get(sessionID) ?? []), question]);
    }
  }
  return owned.size > 0 ? owned : NO_QUESTIONS;
}

/** The same for views: a new map only when a question has changed. */
export function useOwnedSessionQuestions(runtime: EngineRuntime, directory: string): SessionQuestions {
  const subscribe = useCallback(
    (listener: () => void) => {
      const stops = [
        getRuntimeChangeSignal(runtime).subscribe(listener),
        getQuestionOwnershipResolver(runtime)?.subscribe(listener),
      ];
      return () => {
        for (const stop of stops) stop?.();
      };
    },
    [runtime],
  );
  const read = useMemo(() => {
    let cached = { text: "[]", questions: NO_QUESTIONS };
    return () => {
      const questions = collectOwnedSessionQuestions(runtime, directory);
      const text = JSON.stringify([...questions]);
      if (text !== cached.text) cached = { text, questions };
      return cached.questions;
    };
  }, [runtime, directory]);
  return useSyncExternalStore(subscribe, read);
}

/** Answers a question as the user saw it, or rejects it when there are no answers at all. */
export async function respondToQuestion(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  question: QuestionRecord,
  answers?: readonly (readonly string[])[],
): Promise<void> {
  const current = collectOwnedSessionQuestions(runtime, directory)
    .get(sessionID)
    ?.find(({ id }) => id === question.id);
  if (!current || questionText(current) !== questionText(question)) {
    throw new Error("Question changed; refresh before responding");
  }
  if (answers) await runtime.actions.replyQuestion(directory, sessionID, current, answers);
  else await runtime.actions.rejectQuestion(directory, sessionID, current);
  // The question disappears from every view at once, without waiting for the engine's event.
  resolvers.get(runtime)?.observeQuestions([{ ...current, status: answers ? "answered" : "cancelled" }]);
}
