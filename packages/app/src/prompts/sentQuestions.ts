import type { QuestionRecord } from "@ostrel/protocol/engine";
import { useMemo } from "react";
import { useStoreValue } from "../ui/hooks";
import { createStore, perOwner, type Store } from "../util/store";

/** Questions whose answer is on its way, as they were sent: the runtime hides them meanwhile, the reader still sees them. */

interface SentQuestion {
  readonly directory: string;
  readonly request: QuestionRecord;
}

export interface SentQuestions extends Store<readonly SentQuestion[]> {
  /** On its way until the returned function is called. */
  add(directory: string, request: QuestionRecord): () => void;
  of(directory: string): readonly QuestionRecord[];
}

export function createSentQuestions(): SentQuestions {
  const { getSnapshot, subscribe, update } = createStore<readonly SentQuestion[]>([]);
  return {
    getSnapshot,
    subscribe,
    add(directory, request) {
      const sent = { directory, request };
      update((all) => [...all, sent]);
      return () => update((all) => all.filter((each) => each !== sent));
    },
    of: (directory) => getSnapshot().flatMap((sent) => (sent.directory === directory ? [sent.request] : [])),
  };
}

export const getSentQuestions: (runtime: object) => SentQuestions = perOwner(createSentQuestions);

export function useSentQuestions(runtime: object, directory: string): readonly QuestionRecord[] {
  const sent = getSentQuestions(runtime);
  const all = useStoreValue(sent);
  // `all` stands for what `sent.of` reads.
  return useMemo(() => sent.of(directory), [sent, all, directory]);
}

export type QuestionsBySession = ReadonlyMap<string, readonly QuestionRecord[]>;

export function withSentQuestions(questions: QuestionsBySession, sent: readonly QuestionRecord[]): QuestionsBySession {
  const missing = sent.filter(({ id, sessionID }) => !questions.get(sessionID)?.some((each) => each.id === id));
  if (missing.length === 0) return questions;
  const all = new Map(questions);
  for (const request of missing) all.set(request.sessionID, [...(all.get(request.sessionID) ?? []), request]);
  return all;
}
