import { findSession } from "../../session/lists/metadataIndex";
import { type AutoTitleCandidate, autoTitleCandidate, isDefaultSessionTitle } from "../../session/titles/autoTitle";
import { giveTitle } from "./sessionActions";
import { findListedSession, type ShellContext } from "./shellContext";

/** The engine may find a better title in this time. */
const AUTO_TITLE_DELAY_MS = 1500;

/** Names the selected conversation after its first prompt, once that is answered, unless somebody has named it. */
export function startAutoTitles(context: ShellContext): () => void {
  const { directory, runtime, state, timers } = context;
  const tried = new Set<string>();
  let waiting: { readonly key: string; readonly stop: () => void } | undefined;

  function findCandidate(): AutoTitleCandidate | undefined {
    const { selectedSessionID } = state.getSnapshot();
    const instance = runtime.store.get().instances[directory];
    const session = findSession(instance, selectedSessionID);
    if (!instance || session?.directory !== directory) return undefined;
    return autoTitleCandidate({
      session,
      hydrated: instance.hydrated[session.id],
      status: instance.statuses[session.id]?.type,
      messages: instance.messages[session.id],
      parts: instance.parts,
    });
  }

  const rename = async (key: string, { sessionID, title }: AutoTitleCandidate) => {
    if (tried.has(key)) return;
    tried.add(key);
    try {
      await runtime.actions.refreshSessions(directory).catch(() => {}); // the known title is then the best guess
      const session = findListedSession(context, sessionID);
      if (!session || !isDefaultSessionTitle(session.title)) return;
      await giveTitle(runtime, directory, sessionID, title);
    } catch {
      tried.delete(key);
    }
  };

  const look = () => {
    const candidate = findCandidate();
    const key = JSON.stringify(candidate);
    if (waiting?.key === key) return;
    waiting?.stop();
    // `waiting` stays set after the wait: a name that couldn't be given is tried again only when the conversation is
    // selected anew.
    waiting = candidate && { key, stop: timers.after(AUTO_TITLE_DELAY_MS, () => void rename(key, candidate)) };
  };

  const stops = [context.changes.subscribe(look), context.onceSettled(look)];
  return () => {
    for (const stop of [...stops, waiting?.stop]) stop?.();
  };
}
