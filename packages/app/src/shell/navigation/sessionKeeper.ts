import { hasComposerDraft } from "../../composer/drafts/composerDraft";
import { rescueDraft } from "../../composer/drafts/returnedDraft";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { fetchSessionIfPresent } from "../../session/actions/capabilityClient";
import { getSessionCatalogLoader } from "../../session/lists/catalogue";
import { readActiveSession, storeActiveSession } from "../../state/activeSession";
import { lastWorkspaceSession, rememberWorkspaceSession } from "../../state/viewMemory";
import { createRetryTimer } from "../../util/retryTimer";
import type { SessionNavigation } from "./sessionNavigation";
import { findListedSession, findShownSession, type ShellContext } from "./shellContext";

const MISSING_SESSION_CHECK_MS = 500;
const MISSING_SESSION_RECHECK_MS = 3000;

export const lastSessionKey = (directory: string) => `ostrel.lastSession.${directory}`;

/** Selects the session that a workspace starts with, and lets go of one that is gone. */
export function startSessionKeeper(context: ShellContext, navigation: SessionNavigation): () => void {
  const { directory, page, runtime, state, storage, timers } = context;
  const { pendingSelection } = page.memory;
  let check: { readonly sessionID: string; readonly stop: () => void } | undefined;
  let toldSession: string | null | undefined;
  const listRetry = createRetryTimer(timers);

  const stopCheck = () => {
    check?.stop();
    check = undefined;
  };

  const scheduleCheck = (sessionID: string, delayMs: number) => {
    stopCheck();
    check = { sessionID, stop: timers.after(delayMs, () => void readMissing(sessionID)) };
  };

  const readMissing = async (sessionID: string) => {
    const started = check;
    const isCurrent = () =>
      check === started && state.getSnapshot().selectedSessionID === sessionID && isWindowAt(directory);
    try {
      const session = await fetchSessionIfPresent(runtime.transport, directory, sessionID);
      if (!isCurrent()) return;
      if (!session) {
        stopCheck();
        if (context.expectedSessionID === sessionID) context.expectedSessionID = undefined;
        // The draft is kept for a new conversation, not put into another one that the user hasn't chosen.
        rescueDraft(directory, sessionID);
        navigation.selectSession(null);
        return;
      }
      context.lastSeenSession = session;
      if (!findListedSession(context, sessionID)) runtime.actions.upsertSession(directory, session);
      if (findListedSession(context, sessionID)) return stopCheck();
    } catch {
      if (!isCurrent()) return;
    }
    scheduleCheck(sessionID, MISSING_SESSION_RECHECK_MS);
  };

  const restore = () => {
    const { mode, view } = state.getSnapshot();
    const request = pendingSelection.take(directory);
    if (request) {
      const isListed = findListedSession(context, request.sessionID) !== undefined;
      if (isListed) {
        page.memory.clearSwitchMark(directory, mode);
        runtime.actions.selectSessionHistory(directory, request.sessionID);
        navigation.selectSession(request.sessionID);
      } else page.memory.markSwitch(directory, mode);
      pendingSelection.confirmSelection(request.owner, isListed);
      return;
    }
    if (view !== "work" || page.memory.isSwitchMarked(directory, mode)) return;
    // Signed in again, the window goes on where it was. What is stored may be another window's conversation.
    const own = findListedSession(context, lastWorkspaceSession(directory) ?? null);
    const remembered = readActiveSession(directory, mode, storage) ?? storage.getItem(lastSessionKey(directory));
    const sessions = runtime.store.get().instances[directory]?.sessions ?? [];
    // A subagent's session is only of use beside the one that it belongs to.
    const next =
      own ??
      findListedSession(context, remembered) ??
      sessions.findLast((session) => !session.parentID && !session.time.archived);
    // The window stays at a new conversation for which there is a draft.
    if (next && (own || !hasComposerDraft(directory, ""))) navigation.selectSession(next.id);
    // A conversation that begins later, here or in another window, mustn't take the place of what is written now.
    else page.memory.markSwitch(directory, mode);
  };

  const rememberShown = (sessionID: string) => {
    rememberWorkspaceSession(directory, sessionID);
    storeActiveSession(directory, state.getSnapshot().mode, sessionID, storage);
    try {
      storage.setItem(lastSessionKey(directory), sessionID);
    } catch {
      // The next start then opens the latest session.
    }
  };

  let rememberedSession: string | undefined;

  const settle = () => {
    const { selectedSessionID: selected, workspaceAvailable, view } = state.getSnapshot();
    if (check && check.sessionID !== selected) stopCheck();
    const listed = findListedSession(context, selected);
    if (listed) context.lastSeenSession = listed;

    const shown = findShownSession(context)?.id;
    if (shown && shown !== rememberedSession) rememberShown(shown);
    rememberedSession = shown;
    const told = view === "work" ? (shown ?? null) : null;
    if (told !== toldSession) {
      toldSession = told;
      // The host only uses it to open windows at the same place.
      context.bridge?.setActiveSession?.(told).catch(() => {});
    }

    const { hydration, hydrationError } = runtime.store.get().instances[directory] ?? {};
    if (hydrationError !== undefined) {
      // Until the list is there, the window shows a new conversation in place of the one it had open.
      listRetry.plan(() => void runtime.actions.hydrateInstance(directory).catch(() => {}));
    }
    if (!workspaceAvailable || hydration !== "ready") return;
    listRetry.reset();
    if (selected === null) restore();
    else if (listed) {
      stopCheck();
      if (context.expectedSessionID === selected) context.expectedSessionID = undefined;
    } else if (!check) scheduleCheck(selected, MISSING_SESSION_CHECK_MS);
  };

  // Once the sidebar has read its list, the engine can answer: then this list is read again without waiting.
  const catalog = getSessionCatalogLoader(runtime);
  let wasListed = catalog.isLoaded(directory);
  const followCatalog = () => {
    const isListed = catalog.isLoaded(directory);
    if (isListed && !wasListed) listRetry.hurry();
    wasListed = isListed;
  };

  const stops = [context.changes.subscribe(settle), context.onceSettled(settle), catalog.subscribe(followCatalog)];
  settle();
  return () => {
    for (const stop of stops) stop();
    stopCheck();
    listRetry.reset();
  };
}
