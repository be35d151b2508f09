import { findSession } from "../../session/lists/metadataIndex";
import { type AutoTitleCandidate, autoTitleCandidate, isDefaultSessionTitle } from "../../session/titles/autoTitle";
import { giveTitle } from "./sessionActions";
import type { ShellContext } from "./shellContext";

/** The engine may find a better title in this time. */
const AUTO_TITLE_DELAY_MS = 1500;

interface Candidate extends AutoTitleCandidate {
  readonly directory: string;
}

/**
 * Names each conversation after its first prompt, once that is answered, unless somebody has named it. Those that the
 * user has left at work, too: in the lists they must be told apart.
 */
export function startAutoTitles(context: ShellContext): () => void {
  const { runtime, state, timers } = context;
  const tried = new Set<string>();
  let waiting: { readonly key: string; readonly stop: () => void } | undefined;

  function findCandidate(): Candidate | undefined {
    for (const [directory, instance] of Object.entries(runtime.store.get().instances)) {
      if (!instance) continue;
      for (const session of instance.sessions) {
        if (session.directory !== directory || tried.has(session.id)) continue;
        const candidate = autoTitleCandidate({
          session,
          hydrated: instance.hydrated[session.id],
          status: instance.statuses[session.id]?.type,
          messages: instance.messages[session.id],
          parts: instance.parts,
        });
        if (candidate) return { ...candidate, directory };
      }
    }
    return undefined;
  }

  const rename = async ({ directory, sessionID, title }: Candidate) => {
    tried.add(sessionID);
    try {
      await runtime.actions.refreshSessions(directory).catch(() => {}); // the known title is then the best guess
      const session = findSession(runtime.store.get().instances[directory], sessionID);
      if (session && isDefaultSessionTitle(session.title)) await giveTitle(runtime, directory, sessionID, title);
    } catch {
      // It is tried again when the conversation is selected.
    }
  };

  const look = () => {
    const candidate = findCandidate();
    const key = JSON.stringify(candidate);
    if (waiting?.key === key) return;
    waiting?.stop();
    waiting = candidate && { key, stop: timers.after(AUTO_TITLE_DELAY_MS, () => void rename(candidate)) };
  };

  const retrySelected = () => {
    tried.delete(state.getSnapshot().selectedSessionID ?? "");
    look();
  };

  const stops = [context.changes.subscribe(look), context.onceSettled(retrySelected)];
  return () => {
    for (const stop of [...stops, waiting?.stop]) stop?.();
  };
}
