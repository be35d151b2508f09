import { useRuntimeSelector } from "../../runtime/provider/hooks";
import { findSession } from "../lists/metadataIndex";
import { listedTitle } from "./autoTitle";

/** The name of a conversation as lists show it; nothing while it isn't known. */
export function useListedTitle(directory: string, sessionID: string | undefined): string | undefined {
  return useRuntimeSelector(
    ({ instances }) => {
      const session = sessionID === undefined ? undefined : findSession(instances[directory], sessionID);
      return session && listedTitle(session);
    },
    [directory, sessionID],
  );
}
