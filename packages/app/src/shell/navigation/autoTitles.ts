import { renameSession } from "../../session/actions/capabilityClient";
import { findSession } from "../../session/lists/metadataIndex";
import { type AutoTitleCandidate, autoTitleCandidate, isDefaultSessionTitle } from "../../session/titles/autoTitle";
import { findListedSession, type ShellContext } from "./shellContext";

/** The engine may find a better title in this time. */
const AUTO_TITLE_DELAY_MS = 1500;

/** Names each conversation after its first prompt, once that is answered, unless somebody has named it. */
export function startAutoTitles(context: ShellContext): () => void {
  const { directory, runtime, timers } = context;
  const tried = new Set<string>();
  const waiting = new Map<string, () => void>();

  function findCandidates(): ReadonlyMap<string, AutoTitleCandidate> {
    const found = new Map<string, AutoTitleCandidate>();
    const instance = runtime.store.get().instances[directory];
    for (const [sessionID, hydrated] of Object.entries(instance?.hydrated ?? {})) {
      const session = findSession(instance, sessionID);
      if (!instance || session?.directory !== directory || !isDefaultSessionTitle(session.title)) continue;
      const candidate = autoTitleCandidate({
        session,
        hydrated,
        status: instance.statuses[sessionID]?.type,
        messages: instance.messages[sessionID],
        parts: instance.parts,
      });
      if (candidate) found.set(JSON.stringify(candidate), candidate);
    }
    return found;
  }

  const rename = async (key: string, { sessionID, title }: AutoTitleCandidate) => {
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
    const found = findCandidates();
    for (const [key, stop] of waiting) {
      if (found.has(key)) continue;
      stop();
      waiting.delete(key);
    }
    for (const [key, candidate] of found) {
      if (waiting.has(key)) continue;
      waiting.set(
        key,
        timers.after(AUTO_TITLE_DELAY_MS, () => void rename(key, candidate)),
      );
    }
  };

  const stops = [context.changes.subscribe(look), context.onceSettled(look)];
  return () => {
    for (const stop of [...stops, ...waiting.values()]) stop();
  };
}
