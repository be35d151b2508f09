import { useCallback, useEffect, useRef, useState } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import { askBtwQuestion, type BtwEntry, clearBtwEntries, listBtwEntries } from "../../session/actions/capabilityClient";

const SHOWN_ENTRIES = 20;

type Work = "loading" | "asking" | "clearing";

interface SideQuestionsState {
  readonly entries: readonly BtwEntry[];
  readonly work?: Work;
  /** What is being answered. */
  readonly pending?: string;
  readonly error?: unknown;
}

/** The side questions of one session. The latest request decides what is shown; a question is never given up. */
export function useSideQuestions(directory: string, sessionID: string) {
  const { transport } = useRuntime();
  const [state, setState] = useState<SideQuestionsState>({ entries: [] });
  const session = useRef<{ readonly signal: AbortSignal; latest: number; isAsking: boolean }>(undefined);

  /** False when it failed. */
  const run = useCallback(
    async (work: Work, request: (signal: AbortSignal) => Promise<readonly BtwEntry[]>, pending?: string) => {
      const own = session.current;
      // The answer to a question that is under way contains the list.
      if (!own || own.isAsking) return false;
      own.isAsking = work === "asking";
      own.latest += 1;
      const mine = own.latest;
      const isLatest = () => !own.signal.aborted && mine === own.latest;
      setState(({ entries }) => ({ entries, work, ...(pending !== undefined && { pending }) }));
      try {
        const entries = await request(own.signal);
        if (isLatest()) setState({ entries: entries.slice(-SHOWN_ENTRIES) });
        return true;
      } catch (error) {
        if (isLatest()) setState(({ entries }) => ({ entries, error }));
        return own.signal.aborted;
      } finally {
        if (work === "asking") own.isAsking = false;
      }
    },
    [],
  );

  const load = useCallback(
    () => run("loading", (signal) => listBtwEntries(transport, directory, sessionID, signal)),
    [run, transport, directory, sessionID],
  );
  const ask = (question: string) =>
    run(
      "asking",
      async (signal) => (await askBtwQuestion(transport, directory, sessionID, question, signal)).entries,
      question,
    );
  const clear = () => run("clearing", (signal) => clearBtwEntries(transport, directory, sessionID, signal));

  useEffect(() => {
    const controller = new AbortController();
    session.current = { signal: controller.signal, latest: 0, isAsking: false };
    setState({ entries: [] });
    void load();
    return () => controller.abort();
  }, [load]);
  return { ...state, load, ask, clear };
}

export type SideQuestions = ReturnType<typeof useSideQuestions>;
