import { waitWithAbort } from "@ostrel/protocol/async";
import type { EngineRuntime } from "../core/engineRuntime";
import { getHistoryWindowState } from "./historyWindows";

/** Reads older history until the message is there. False when the history ends before it. */
export async function ensureMessageLoaded(
  { store, actions }: Pick<EngineRuntime, "store" | "actions">,
  directory: string,
  sessionID: string,
  messageID: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const instance = () => store.get().instances[directory];
  const isLoaded = () => instance()?.messages[sessionID]?.some(({ id }) => id === messageID) ?? false;
  if (!isLoaded() && !instance()?.hydrated[sessionID]) {
    await waitWithAbort(actions.hydrateSession(directory, sessionID), signal);
  }
  const seen = new Set<string>();
  while (!isLoaded()) {
    const { hasOlder, strategy, nextCursor, loadedCount } = getHistoryWindowState(directory, sessionID);
    if (!hasOlder) return false;
    const place = JSON.stringify([strategy, nextCursor, loadedCount]);
    if (seen.has(place)) throw new Error("Message history did not advance");
    seen.add(place);
    await waitWithAbort(actions.loadOlderSessionMessages(directory, sessionID), signal);
  }
  return true;
}
