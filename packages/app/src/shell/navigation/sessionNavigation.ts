import type { ConversationStart } from "../../composer/composerProps";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { markSessionActivity } from "../../session/lists/activity";
import { recordSessionOpened } from "../../session/lists/recentUsage";
import { storeActiveSession, storeWorkspaceMode, type WorkspaceMode } from "../../state/activeSession";
import { homeProjectViewOf, loadSettings } from "../../state/settings";
import { markConversationStarted, rememberWorkspaceSession, unmarkWorkspaceClosed } from "../../state/viewMemory";
import { openProjectTab } from "../../state/workspaces";
import type { ShellView } from "../../util/route";
import type { SessionNavigationRecord } from "./intents";
import { findListedSession, recordWorkspaceActivation, type ShellContext, settledView } from "./shellContext";

export interface SessionNavigation {
  setView(view: ShellView): void;
  /** Shows another page of the home view. */
  showHomePage(page: string): void;
  selectSession(sessionID: string | null): void;
  /**
   * Opens a session, in whichever workspace. False when it couldn't be opened, or the user has gone elsewhere. A caller
   * that passes a generation has published the navigation itself, and records the activation of the workspace.
   */
  navigateToSession(directory: string, sessionID: string, generation?: number, mode?: WorkspaceMode): Promise<boolean>;
  goHome(): void;
  /** Shows the start of a new conversation. */
  openNewSession(directory?: string): Promise<boolean>;
  /** For a first prompt that is sent now. */
  startConversation(): ConversationStart;
  /** Creates a conversation from the home view and shows it. `prepare` may still refuse the new session. */
  createSessionFor(prepare?: (sessionID: string) => Promise<void>): Promise<string>;
  changeMode(mode: WorkspaceMode): void;
  openSessionWindow(directory: string, sessionID?: string): void;
  /** Starts something that the user wants now: all that was under way before is outdated. */
  beginIntent(): number;
  publish(directory: string, sessionID: string, mode?: WorkspaceMode): number;
  /** Shows another workspace in the given view. */
  moveTo(directory: string, view: ShellView, intent: number): Promise<boolean>;
  /** The user has come back to this workspace while another one was being opened. */
  stayHere(): boolean;
  follow(navigation: SessionNavigationRecord): void;
}

export interface SessionNavigationParts {
  /** Loads the code of the conversation view ahead of its use. */
  readonly preloadConversation?: () => void;
}

export function createSessionNavigation(context: ShellContext, parts: SessionNavigationParts = {}): SessionNavigation {
  const { directory, page, runtime, state, storage, patch, changeDirectory } = context;
  const { memory } = page;
  const { pendingSelection } = memory;

  const mode = () => state.getSnapshot().mode;

  const beginIntent = () => {
    context.cancelSwitch();
    return page.beginNavigationIntent();
  };

  const publish: SessionNavigation["publish"] = (target, sessionID, chosenMode = mode()) => {
    context.cancelSwitch();
    return page.publishSessionNavigation(target, sessionID, chosenMode);
  };

  const setView = (wanted: ShellView) => {
    const view = settledView(wanted);
    memory.rememberView(directory, view);
    if (state.getSnapshot().cloudPage) patch({ cloudPage: undefined });
    patch(view === "home" ? { view, homeNav: homeProjectViewOf(loadSettings(storage)) } : { view });
  };

  const selectSession = (sessionID: string | null) => {
    rememberWorkspaceSession(directory, sessionID);
    if (state.getSnapshot().selectedSessionID === sessionID) return;
    patch({ selectedSessionID: sessionID, ownerEpoch: memory.beginPlace(directory) });
  };

  const showMode = (next: WorkspaceMode) => {
    storeWorkspaceMode(next, storage);
    patch({ mode: next });
  };

  const stayHere = () => {
    if (!pendingSelection.cancelLatest()) return false;
    void changeDirectory(directory);
    return true;
  };

  /** A newer navigation may have begun in a shell that is gone by now: the shell on show takes it over. */
  const followNewer = (generation: number) => {
    const newer = page.sessionNavigationAfter(generation);
    if (newer && !memory.runningNavigations.has(newer.generation)) page.shell?.follow(newer);
  };

  const moveTo: SessionNavigation["moveTo"] = async (target, view, intent) => {
    const startMode = mode();
    memory.setPendingView(target, view, intent);
    const isSwitched = await changeDirectory(target);
    if (page.isNavigationIntentCurrent(intent)) {
      if (!isSwitched) memory.holdPendingView();
      return isSwitched;
    }
    memory.clearPendingView(intent);
    memory.clearSwitchMark(target, startMode, intent);
    followNewer(intent);
    return false;
  };

  const openElsewhere = async (target: string, sessionID: string, intent: number): Promise<boolean> => {
    memory.setPendingView(target, "work", intent);
    const selection = pendingSelection.begin(target, sessionID);
    const isSwitched = await changeDirectory(target);
    if (!page.isNavigationIntentCurrent(intent)) {
      pendingSelection.completeSwitch(selection.owner, false);
      memory.clearPendingView(intent);
      followNewer(intent);
      return false;
    }
    pendingSelection.completeSwitch(selection.owner, isSwitched);
    if (!isSwitched) {
      // When the user tries to open the workspace again, it shows this conversation.
      memory.holdPendingView();
      pendingSelection.completeSwitch(pendingSelection.beginUntracked(target, sessionID), true);
    }
    const isSelected = await selection.result;
    if (!isSelected) page.cancelSessionNavigation(intent);
    return isSelected;
  };

  const openHere = (sessionID: string): true => {
    setView("work");
    unmarkWorkspaceClosed(directory);
    context.expectedSessionID = sessionID;
    runtime.actions.selectSessionHistory(directory, sessionID);
    selectSession(sessionID);
    stayHere();
    return true;
  };

  const navigateToSession: SessionNavigation["navigateToSession"] = async (target, sessionID, generation, wanted) => {
    // If another shell is on show by now, it carries out the navigation.
    if (page.shell && page.shell !== navigation) {
      return page.shell.navigateToSession(target, sessionID, generation, wanted);
    }
    parts.preloadConversation?.();
    const nextMode = wanted ?? mode();
    memory.clearSwitchMark(target, nextMode);
    const intent = generation ?? publish(target, sessionID, nextMode);
    patch({ openProjects: openProjectTab(storage, target) });
    if (nextMode !== mode()) showMode(nextMode);
    memory.runningNavigations.add(intent);
    try {
      const isOpen = target === directory ? openHere(sessionID) : await openElsewhere(target, sessionID, intent);
      if (!isOpen) return false;
      if (generation === undefined) recordWorkspaceActivation(context, target);
      recordSessionOpened(target, sessionID, target !== directory || Boolean(findListedSession(context, sessionID)));
      return true;
    } finally {
      memory.runningNavigations.delete(intent);
    }
  };

  const startConversation: SessionNavigation["startConversation"] = () => {
    const { selectedSessionID } = state.getSnapshot();
    const place = () => [memory.placeNumber(directory), memory.firstView(directory), state.getSnapshot().cloudPage];
    const before = place();
    return {
      create: async () => {
        requireWorkspace();
        return createSession();
      },
      isStillThere: () => place().every((part, index) => part === before[index]),
      show(sessionID) {
        if (isWindowAt(directory) && !memory.isLeaving()) {
          if (selectedSessionID === null) markConversationStarted(directory, sessionID);
          void navigateToSession(directory, sessionID, publish(directory, sessionID));
          return;
        }
        // The user is in another project, or on the way there: this one shows the new conversation when they come back.
        memory.clearSwitchMark(directory, mode());
        storeActiveSession(directory, mode(), sessionID, storage);
        selectSession(sessionID);
      },
    };
  };

  const createSession = async (): Promise<string> => {
    const { id } = await runtime.actions.createSession(directory);
    markSessionActivity(directory, id);
    // The view of the conversation loads it again and shows why it can't.
    runtime.actions.hydrateSession(directory, id).catch(() => {});
    return id;
  };

  const requireWorkspace = () => {
    if (!state.getSnapshot().workspaceAvailable) throw new Error("workspace required");
  };

  const navigation: SessionNavigation = {
    setView,
    showHomePage: (homeNav) => patch({ homeNav }),
    selectSession,
    navigateToSession,
    beginIntent,
    publish,
    moveTo,
    stayHere,
    goHome() {
      beginIntent();
      setView("home");
    },
    async openNewSession(target = directory) {
      const { creatingSession, workspaceAvailable } = state.getSnapshot();
      if (creatingSession || (!workspaceAvailable && target === directory)) return false;
      const intent = beginIntent();
      memory.markSwitch(target, mode(), intent);
      context.expectedSessionID = undefined;
      // Begins one more new conversation, even if one is being started already.
      memory.beginPlace(target);
      if (target !== directory) return moveTo(target, "work", intent);
      selectSession(null);
      patch({ ownerEpoch: memory.placeNumber(directory) });
      setView("work");
      stayHere();
      return true;
    },
    startConversation,
    async createSessionFor(prepare) {
      const start = startConversation();
      patch({ creatingSession: true });
      try {
        const sessionID = await start.create();
        try {
          await prepare?.(sessionID);
        } catch (error) {
          // The refusal is what the user has to know; an empty session that stays does no harm.
          await runtime.actions.deleteSession(directory, sessionID).catch(() => {});
          throw error;
        }
        if (start.isStillThere()) start.show(sessionID);
        return sessionID;
      } finally {
        patch({ creatingSession: false });
      }
    },
    changeMode(next) {
      const current = state.getSnapshot();
      if (next === current.mode) return;
      if (current.selectedSessionID === null && memory.isSwitchMarked(directory, current.mode)) {
        memory.markSwitch(directory, next);
      }
      page.updateSessionNavigationMode(next);
      showMode(next);
    },
    openSessionWindow(target, sessionID) {
      const { bridge } = context;
      const opening =
        sessionID && bridge?.openSessionWindow
          ? bridge.openSessionWindow({ directory: target, sessionID })
          : bridge?.newWindow?.();
      // The host tells the user itself when it can't open a window.
      opening?.catch(() => {});
    },
    follow(next) {
      if (next.directory === directory && next.sessionID === state.getSnapshot().selectedSessionID) return;
      void navigateToSession(next.directory, next.sessionID, next.generation, next.mode);
    },
  };
  return navigation;
}
