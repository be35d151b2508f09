import { useLocale } from "../../i18n/useLocale";
import { useRuntimeSelector } from "../../runtime/provider/hooks";
import { findSession } from "../lists/metadataIndex";
import { type ListedSession, rowTitle } from "./autoTitle";

/** The name of a conversation as lists show it; nothing while it isn't known. */
export function useListedTitle(directory: string, sessionID: string | undefined): string | undefined {
  return useRuntimeSelector(
    ({ instances }) => {
      const session = sessionID === undefined ? undefined : findSession(instances[directory], sessionID);
      return session && rowTitle(instances[directory], session);
    },
    [directory, sessionID],
  );
}

/** The same for a record of a list, which may know more conversations than the window has loaded. */
export function useRowTitle(session: ListedSession, untitled?: string): string {
  const locale = useLocale();
  return useRuntimeSelector(
    ({ instances }) => rowTitle(instances[session.directory], session, untitled),
    [session, untitled, locale],
  );
}
