import { useEffect, useMemo, useState } from "react";
import { useRetractedMessageID } from "../../composer/drafts/retractRecord";
import { getLocale } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRecords, useRuntime, useSessionStructureRevision } from "../../runtime/provider/hooks";
import { listSessionTimeline } from "../../session/actions/capabilityClient";
import { findSession } from "../../session/lists/metadataIndex";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { useStoreValue } from "../../ui/hooks";
import { buildLocalTimelineEntries, mergeTimelineEntries } from "./entries";
import { createTimelineLoader } from "./pageLoader";

const SEARCH_DELAY_MS = 250;

/** The pages of this question, read anew for each other one. */
function useTimelinePages(directory: string, sessionID: string, query: string) {
  const { transport } = useRuntime();
  const [round, setRound] = useState(0);
  // `round` rises with a refresh, which begins at the first page.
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
  const state = useStoreValue(loader);
  return { loader, state, refresh: () => setRound((last) => last + 1) };
}

/** What the user has said in a conversation: the engine's pages, and what the window has of it already. */
export function useTimeline(directory: string, sessionID: string, query: string) {
  const locale = useLocale();
  const pages = useTimelinePages(directory, sessionID, query);
  const retractedMessageID = useRetractedMessageID(directory, sessionID);
  const session = findSession(useRuntime().store.get().instances[directory], sessionID);
  const revertMessageID = getRevertMessageID(session);
  const history = useRecords(
    useSessionStructureRevision(directory, sessionID),
    ({ instances }) => ({
      messages: instances[directory]?.messages[sessionID] ?? [],
      parts: instances[directory]?.parts ?? {},
      revertMessageID,
      retractedMessageID,
    }),
    [directory, sessionID, revertMessageID, retractedMessageID],
  );
  const { pages: pageCount, items } = pages.state;
  // Some words follow the language.
  const entries = useMemo(() => {
    const local = buildLocalTimelineEntries(history);
    if (pageCount > 0) return mergeTimelineEntries(items, local, history);
    const wanted = query.toLocaleLowerCase(getLocale());
    return local.filter((entry) => entry.text.toLocaleLowerCase(getLocale()).includes(wanted));
  }, [history, pageCount, items, query, locale]);
  return { ...pages, entries, parentID: session?.parentID };
}
