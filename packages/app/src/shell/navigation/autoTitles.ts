import { renameSession } from "../../session/actions/capabilityClient";
import { autoTitleCandidate, isDefaultSessionTitle } from "../../session/titles/autoTitle";
import { findListedSession, type ShellContext } from "./shellContext";

/** The engine may find a better title in this time. */
const AUTO_TITLE_DELAY_MS = 1500;

/** Names a conversation after its first prompt, once that is answered, unless somebody has named it. */
export function startAutoTitles(context: ShellContext): () => void {
  const { directory, runtime, state, timers } = context;
  const tried = new Set<string>();
  let waiting: { readonly key: string; readonly stop: () => void } | undefined;

  const candidate = () => {
    const sessionID = state.getSnapshot().selectedSessionID ?? "";
    const instance = runtime.store.get().instances[directory];
    const session = findListedSession(context, sessionID);
    if (!instance || !session || !isDefaultSessionTitle(session.title)) return undefined;
    return autoTitleCandidate({
      session,
      hydrated: instance.hydrated[sessionID],
      status: instance.statuses[sessionID]?.type,
      messages: instance.messages[sessionID],
      parts: instance.parts,
    });
  };

  const rename = async (key: string, sessionID: string, title: string) => {
    if (tried.has(key)) return;
    tried.add(key);
    try {
      await runtime.actions.refreshSessions(directory).catch(() => {}); // the known title is then the best guess
      const session = findListedSession(context, sessionID);
      if (!session || !isDefaultSessionTitle(session.title)) return;
      runtime.actions.upsertSession(directory, await renameSession(runtime.transport, directory, sessionID, title));
    } catch {
      tried.delete(key);
    }
  };

  const look = () => {
    const next = candidate();
    const key = next ? JSON.stringify([directory, next.sessionID, next.userMessageID, next.title]) : "";
    if (waiting?.key === key) return;
    waiting?.stop();
    waiting = next && {
      key,
      stop: timers.after(AUTO_TITLE_DELAY_MS, () => void rename(key, next.sessionID, next.title)),
    };
  };

  const stops = [context.changes.subscribe(look), context.onceSettled(look)];
  return () => {
    for (const stop of stops) stop();
    waiting?.stop();
  };
}
