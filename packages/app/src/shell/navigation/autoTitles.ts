import { abortableWait } from "@ostrel/protocol/async";
import { findSession } from "../../session/lists/metadataIndex";
import { type AutoTitleCandidate, autoTitleCandidate, isDefaultSessionTitle } from "../../session/titles/autoTitle";
import { giveTitle } from "./sessionActions";
import type { ShellContext } from "./shellContext";

/** The engine may find a better title in this time. */
const AUTO_TITLE_DELAY_MS = 1500;

/**
 * Names each conversation after its first prompt, once that is answered, unless somebody has named it. Those that the
 * user has left at work, too: in the lists they must be told apart.
 */
export function startAutoTitles({ runtime, changes, onceSettled, timers }: ShellContext): () => void {
  const end = new AbortController();
  const tried = new Set<string>();
  const failed = new Set<string>();

  const rename = async (directory: string, { sessionID, title }: AutoTitleCandidate) => {
    try {
      await abortableWait(AUTO_TITLE_DELAY_MS, end.signal, timers);
      await runtime.actions.refreshSessions(directory).catch(() => {}); // the known title is then the best guess
      const session = findSession(runtime.store.get().instances[directory], sessionID);
      if (session && isDefaultSessionTitle(session.title)) await giveTitle(runtime, directory, sessionID, title);
    } catch {
      failed.add(sessionID);
    }
  };

  const look = () => {
    for (const [directory, instance] of Object.entries(runtime.store.get().instances)) {
      for (const session of instance?.sessions ?? []) {
        if (!instance || session.directory !== directory || tried.has(session.id)) continue;
        const candidate = autoTitleCandidate({
          session,
          hydrated: instance.hydrated[session.id],
          status: instance.statuses[session.id]?.type,
          messages: instance.messages[session.id],
          parts: instance.parts,
        });
        if (!candidate) continue;
        tried.add(session.id);
        void rename(directory, candidate);
      }
    }
  };

  // A name that couldn't be given is tried again when the user goes elsewhere.
  const retry = () => {
    for (const sessionID of failed) tried.delete(sessionID);
    failed.clear();
    look();
  };

  const stops = [changes.subscribe(look), onceSettled(retry)];
  return () => {
    end.abort();
    for (const stop of stops) stop();
  };
}
