import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { useRuntime } from "../../runtime/provider/hooks";
import { listSessionTimeline } from "../../session/actions/capabilityClient";
import { createTimelineLoader } from "./pageLoader";

const SEARCH_DELAY_MS = 250;

/** The pages of this question, read anew for each other one. */
export function useTimeline(directory: string, sessionID: string, query: string) {
  const { transport } = useRuntime();
  const [round, setRound] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new round begins at the first page
  const loader = useMemo(
    () => createTimelineLoader((request) => listSessionTimeline(transport, directory, sessionID, request), query),
    [transport, directory, sessionID, query, round],
  );
  useEffect(() => {
    const timer = setTimeout(() => void loader.load(), query === "" ? 0 : SEARCH_DELAY_MS);
    return () => {
      clearTimeout(timer);
      loader.cancel();
    };
  }, [loader, query]);
  const state = useSyncExternalStore(loader.subscribe, loader.getSnapshot);
  return { loader, state, refresh: () => setRound((last) => last + 1) };
}
