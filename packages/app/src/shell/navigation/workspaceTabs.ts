import {
  clearUnclaimedBootstrapFlag,
  isWindowAt,
  unclaimedBootstrapFlag,
} from "../../runtime/workspace/currentWorkspace";
import { closeWorkspaceViewState, lastWorkspaceSession, unmarkWorkspaceClosed } from "../../state/viewMemory";
import {
  addWorkspace,
  claimBootstrapWorkspace,
  closeProjectTab,
  isWorkspacePinned,
  moveProjectTab,
  openProjectTab,
  readOpenProjectTabs,
  readStoredWorkspaceList,
  rememberActiveWorkspace,
  removeWorkspace,
  restoreActiveWorkspaceKeys,
  retainProjectTabs,
  SHARED_WORKSPACE_KEYS,
  snapshotActiveWorkspaceKeys,
  toggleWorkspacePin,
  writeOpenProjectTabs,
  writeWorkspaceList,
} from "../../state/workspaces";
import { findFolder } from "../../util/paths";
import { readRouteDirectory } from "../../util/route";
import { onStorageChange } from "../../util/storage";
import type { SessionNavigation } from "./sessionNavigation";
import { recordWorkspaceActivation, type ShellContext } from "./shellContext";

export interface WorkspaceTabs {
  /** Takes up the stored tabs, and follows what other windows do to them until the returned function is called. */
  start(hash: string): () => void;
  /** Shows a workspace as it was left. */
  selectProject(directory: string): Promise<void>;
  closeProject(directory: string): Promise<void>;
  /** Adds a folder that the user picks, or the given one. */
  addWorkspace(path?: string): Promise<boolean>;
  /** From the home view: shows the work on a project. */
  openProject(directory: string): Promise<void>;
  selectEnvironment(directory: string): Promise<void>;
  removeWorkspace(directory: string): Promise<void>;
  togglePin(directory: string): void;
  showInFileManager(directory: string): void;
  reorderProjects(from: string, to: string): void;
}

export interface WorkspaceTabsParts {
  /** The host has no dialog for folders: the user types the path. */
  readonly askForPath: () => void;
  /** No project is left in the work view. */
  readonly closeWorkbench: () => void;
}

export function createWorkspaceTabs(
  context: ShellContext,
  navigation: SessionNavigation,
  parts: WorkspaceTabsParts,
): WorkspaceTabs {
  const { directory, page, state, storage, bridge, patch } = context;
  const { memory } = page;
  const { setView, goHome, selectSession, beginIntent, moveTo, stayHere } = navigation;
  const mode = () => state.getSnapshot().mode;

  const showTabs = (openProjects: readonly string[]) => patch({ openProjects });

  const touchHistory = () =>
    state.update((current) => ({ ...current, workspaceHistoryRevision: current.workspaceHistoryRevision + 1 }));

  /** One picker or removal at a time. */
  const whileBusy = async (run: () => Promise<boolean>): Promise<boolean> => {
    if (state.getSnapshot().workspaceBusy) return false;
    patch({ workspaceBusy: true });
    try {
      return await run();
    } finally {
      patch({ workspaceBusy: false });
    }
  };

  /** The folder in which the engine started becomes a workspace once the user opens it. */
  const claimStartDirectory = () => {
    if (!unclaimedBootstrapFlag) return false;
    claimBootstrapWorkspace(storage, directory);
    clearUnclaimedBootstrapFlag();
    return true;
  };

  const enlistCurrent = () => {
    addWorkspace(storage, directory);
    patch({ workspaceAvailable: true });
    touchHistory();
  };

  /** On Windows git and the user may write a project's folder in another way, which would open it a second time. */
  const ownSpelling = (named: string) => findFolder(context.readWorkspaces(), named) ?? named;

  const openElsewhere = async (target: string, view: "home" | "work", intent: number) => {
    if (await moveTo(target, view, intent)) recordWorkspaceActivation(context, target);
  };

  const pickDirectory = async (): Promise<string | undefined> => {
    try {
      const picked = await (bridge?.pickWorkspaceDirectory ?? bridge?.pickDirectory)?.();
      return picked || undefined;
    } catch {
      // A dialog that fails counts as closed without a choice.
      return undefined;
    }
  };

  const takeUpCurrent = async () => {
    try {
      if (bridge?.setDirectory && (await bridge.setDirectory(directory)) !== true) return false;
    } catch {
      // The host refuses the folder.
      return false;
    }
    unmarkWorkspaceClosed(directory);
    claimStartDirectory();
    enlistCurrent();
    showTabs(openProjectTab(storage, directory));
    return true;
  };

  const selectProject: WorkspaceTabs["selectProject"] = async (target) => {
    const lastSession = lastWorkspaceSession(target);
    if (target === directory) {
      recordWorkspaceActivation(context, target);
      unmarkWorkspaceClosed(target);
      beginIntent();
      if (stayHere() && lastSession) await navigation.navigateToSession(target, lastSession);
      return;
    }
    if (lastSession) {
      await navigation.navigateToSession(target, lastSession);
      return;
    }
    const intent = beginIntent();
    memory.pendingSelection.cancelLatest();
    memory.markSwitch(target, mode(), intent);
    await openElsewhere(target, "work", intent);
  };

  const leaveLastWorkspace = () => {
    selectSession(null);
    goHome();
  };

  const removeCurrent = async (next: string, restore: () => void) => {
    showTabs(openProjectTab(storage, next));
    const intent = beginIntent();
    if (await moveTo(next, state.getSnapshot().view, intent)) return;
    restore();
    touchHistory();
    showTabs(readOpenProjectTabs(storage));
  };

  /** Another window has closed a tab, or added, removed or pinned a project. The one on show here keeps its tab. */
  const takeOver = (key: string | null) => {
    if (key !== null && !SHARED_WORKSPACE_KEYS.has(key)) return;
    const { openProjects } = state.getSnapshot();
    const stored = readOpenProjectTabs(storage);
    const at = openProjects.indexOf(directory);
    showTabs(at < 0 || stored.includes(directory) ? stored : stored.toSpliced(at, 0, directory));
    touchHistory();
    if (!state.getSnapshot().workspaceAvailable && !memory.isLeaving()) void takeUpAdded();
  };

  /** A window that had no project left goes to one that another window has added. */
  const takeUpAdded = () =>
    whileBusy(async () => {
      const added = readStoredWorkspaceList(storage) ?? [];
      const isBack = added.includes(directory);
      if (isBack) patch({ workspaceAvailable: true });
      return isBack || (added[0] !== undefined && (await moveTo(added[0], "home", beginIntent())));
    });

  return {
    start(hash) {
      const stop = onStorageChange(takeOver);
      if (!state.getSnapshot().workspaceAvailable) return stop;
      const list = context.readWorkspaces();
      const isNamed = readRouteDirectory(hash) === directory && !unclaimedBootstrapFlag;
      showTabs(retainProjectTabs(storage, list, directory, list.includes(directory) || isNamed));
      try {
        rememberActiveWorkspace(storage, directory, list);
      } catch {
        // The next start opens another workspace first.
      }
      return stop;
    },
    selectProject,
    async closeProject(target) {
      const tabs = readOpenProjectTabs(storage);
      const { open, fallback } = closeProjectTab(storage, target);
      showTabs(open);
      if (target === directory && fallback) {
        await selectProject(fallback);
        if (isWindowAt(directory) && !memory.isLeaving()) {
          // The other project couldn't be opened, and this one stays on show.
          writeOpenProjectTabs(storage, tabs);
          return showTabs(tabs);
        }
      }
      closeWorkspaceViewState(target);
      if (target !== directory || fallback) return;
      selectSession(null);
      parts.closeWorkbench();
      goHome();
    },
    async addWorkspace(path) {
      if (state.getSnapshot().workspaceBusy) return false;
      if (!path && !bridge?.pickDirectory && !bridge?.pickWorkspaceDirectory) {
        parts.askForPath();
        return false;
      }
      return whileBusy(async () => {
        const intent = beginIntent();
        const named = path ?? (await pickDirectory());
        if (!named) return false;
        const chosen = ownSpelling(named);
        if (chosen === directory) return takeUpCurrent();
        return moveTo(chosen, state.getSnapshot().view, intent);
      });
    },
    async openProject(target) {
      page.patchFrame({ leftOpen: true });
      showTabs(openProjectTab(storage, target));
      if (target !== directory) {
        const intent = beginIntent();
        memory.markSwitch(target, mode(), intent);
        return openElsewhere(target, "work", intent);
      }
      if (state.getSnapshot().selectedSessionID === null) memory.markSwitch(target, mode());
      recordWorkspaceActivation(context, target);
      unmarkWorkspaceClosed(target);
      if (claimStartDirectory()) enlistCurrent();
      setView("work");
    },
    async selectEnvironment(named) {
      const target = ownSpelling(named);
      if (!target || target === directory) return;
      const intent = beginIntent();
      memory.markSwitch(target, mode(), intent);
      await moveTo(target, "work", intent);
    },
    async removeWorkspace(target) {
      await whileBusy(async () => {
        const list = context.readWorkspaces();
        const tabs = readOpenProjectTabs(storage);
        const activeKeys = snapshotActiveWorkspaceKeys(storage);
        const wasPinned = isWorkspacePinned(storage, target);
        const remaining = removeWorkspace(storage, target, list);
        const { open, fallback } = closeProjectTab(storage, target);
        showTabs(open);
        touchHistory();
        if (target !== directory) return true;
        const next = fallback ?? remaining[0];
        if (next) {
          await removeCurrent(next, () => {
            writeWorkspaceList(storage, list);
            restoreActiveWorkspaceKeys(storage, activeKeys);
            if (isWorkspacePinned(storage, target) !== wasPinned) toggleWorkspacePin(storage, target);
            writeOpenProjectTabs(storage, tabs);
          });
          return true;
        }
        context.lastSeenSession = undefined;
        patch({ workspaceAvailable: false });
        leaveLastWorkspace();
        return true;
      });
    },
    togglePin(target) {
      toggleWorkspacePin(storage, target);
      touchHistory();
      showTabs(readOpenProjectTabs(storage));
    },
    showInFileManager(target) {
      // The host says itself what is wrong with the folder.
      bridge?.openWorkspaceInFileManager?.({ directory: target }).catch(() => {});
    },
    reorderProjects: (from, to) => showTabs(moveProjectTab(storage, from, to)),
  };
}
