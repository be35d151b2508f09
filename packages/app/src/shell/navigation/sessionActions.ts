import type { SessionInfo } from "@ostrel/protocol/engine";
import { forgetComposerDrafts } from "../../composer/drafts/composerDraft";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { renameSession } from "../../session/actions/capabilityClient";
import { orderRootSessions } from "../../session/lists/activity";
import { getSessionCatalogLoader } from "../../session/lists/catalogue";
import { readActiveSession, storeActiveSession } from "../../state/activeSession";
import { forgetSessionViewState } from "../../state/viewMemory";
import { lastSessionKey } from "./sessionKeeper";
import type { SessionNavigation } from "./sessionNavigation";
import { findListedSession, type ShellContext } from "./shellContext";

export interface SessionActions {
  /** Rejects when the engine refuses; a session that was on show then comes back, unless the user has gone on. */
  deleteSession(directory: string, sessionID: string): Promise<void>;
  renameSession(directory: string, sessionID: string, title: string): Promise<void>;
}

/**
 * Gives a session a title. All else in the answer may be old by the time it comes: events have told what changed since,
 * another title too.
 */
export async function giveTitle(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  title: string,
): Promise<SessionInfo> {
  const find = () => runtime.store.get().instances[directory]?.sessions.find(({ id }) => id === sessionID);
  const before = find()?.title;
  const answer = await renameSession(runtime.transport, directory, sessionID, title);
  const known = find();
  if (known && known.title !== before) return known;
  const session = { ...answer, ...known, title };
  runtime.actions.upsertSession(directory, session);
  return session;
}

export function createSessionActions(context: ShellContext, navigation: SessionNavigation): SessionActions {
  const { directory, page, runtime, state, storage } = context;

  /** The session that takes the place of a deleted one: the next in the list, else the one before. */
  const findNeighbour = (sessionID: string): SessionInfo | undefined => {
    const listed = runtime.store.get().instances[directory]?.sessions ?? [];
    const sessions = orderRootSessions(listed, directory).filter(({ time }) => !time.archived);
    const index = sessions.findIndex((session) => session.id === sessionID);
    return index < 0 ? sessions[0] : (sessions[index + 1] ?? sessions[index - 1]);
  };

  const showStart = () => {
    page.memory.markSwitch(directory, state.getSnapshot().mode);
    context.expectedSessionID = undefined;
    navigation.selectSession(null);
    navigation.setView("work");
  };

  const forget = (target: string, sessionID: string) => {
    forgetSessionViewState(target, sessionID);
    forgetComposerDrafts(target, sessionID);
    const { mode } = state.getSnapshot();
    if (readActiveSession(target, mode, storage) === sessionID) storeActiveSession(target, mode, null, storage);
    if (storage.getItem(lastSessionKey(target)) === sessionID) storage.removeItem(lastSessionKey(target));
  };

  const deleteShown = async (sessionID: string) => {
    const { mode } = state.getSnapshot();
    const neighbour = findNeighbour(sessionID);
    if (!neighbour) {
      const intent = navigation.beginIntent();
      await runtime.actions.deleteSession(directory, sessionID);
      forget(directory, sessionID);
      if (page.isNavigationIntentCurrent(intent)) showStart();
      return;
    }
    const generation = navigation.publish(directory, neighbour.id, mode);
    const deletion = runtime.actions.deleteSession(directory, sessionID);
    deletion.catch(() => {}); // it is awaited below, after the neighbour is on show
    if (!(await navigation.navigateToSession(directory, neighbour.id, generation, mode))) showStart();
    const left = state.getSnapshot();
    try {
      await deletion;
    } catch (error) {
      const { selectedSessionID, view } = state.getSnapshot();
      const hasStayed =
        page.isNavigationIntentCurrent(generation) &&
        isWindowAt(directory) &&
        selectedSessionID === left.selectedSessionID &&
        view === left.view;
      if (hasStayed && findListedSession(context, sessionID)) {
        void navigation.navigateToSession(directory, sessionID, navigation.publish(directory, sessionID));
      }
      throw error;
    }
    forget(directory, sessionID);
  };

  return {
    async deleteSession(target, sessionID) {
      const { view, selectedSessionID } = state.getSnapshot();
      if (page.memory.pendingSelection.cancelLatestIfMatches(target, sessionID)) navigation.beginIntent();
      if (target === directory && view === "work" && selectedSessionID === sessionID) return deleteShown(sessionID);
      await runtime.actions.deleteSession(target, sessionID);
      forget(target, sessionID);
    },
    async renameSession(target, sessionID, title) {
      const session = await giveTitle(runtime, target, sessionID, title);
      getSessionCatalogLoader(runtime).applyEvent(target, "session.updated", session);
      // The new title is in place already.
      runtime.actions.refreshSessions(target).catch(() => {});
    },
  };
}
