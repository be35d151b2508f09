import type { OstrelBridge } from "@ostrel/protocol/bridge";
import {
  currentWorkspaceDirectory,
  setCurrentWorkspace,
  unclaimedBootstrapFlag,
} from "../runtime/workspace/currentWorkspace";
import { createWorkspaceSwitchController, type WorkspaceSwitchController } from "../runtime/workspace/switchController";
import { addWorkspace, readWorkspaceList, writeWorkspaceList } from "../state/workspaces";
import { getDesktopBridge } from "../util/bridge";
import { isAbsoluteWorkspacePath } from "../util/paths";
import { localPageStorage } from "../util/storage";

export interface WindowSwitchParts {
  readonly onActivate: (directory: string) => void;
  readonly onCommit: (directory: string) => void;
}

/** The switch controller of this window. */
export function createWindowSwitch(parts: WindowSwitchParts): WorkspaceSwitchController {
  return createWorkspaceSwitchController({
    isValid: isAbsoluteWorkspacePath,
    getCurrent: () => currentWorkspaceDirectory,
    async invoke(directory) {
      const setDirectory = getDesktopBridge()?.setDirectory;
      return setDirectory ? setDirectory(directory) : true;
    },
    activate: parts.onActivate,
    commit(directory) {
      rememberMove(currentWorkspaceDirectory, directory);
      setCurrentWorkspace(directory, false);
      parts.onCommit(directory);
    },
  });
}

/** Both workspaces stay in the list, but the start directory only if the user has made it a workspace. */
function rememberMove(from: string, to: string): void {
  const storage = localPageStorage();
  if (!storage) return;
  const list = readWorkspaceList(storage, unclaimedBootstrapFlag ? undefined : from);
  if (list.includes(from)) writeWorkspaceList(storage, list);
  addWorkspace(storage, to);
}

/** Asks the user for a folder. */
export async function pickWorkspace(bridge: OstrelBridge | undefined): Promise<string | null | undefined> {
  try {
    return await (bridge?.pickWorkspaceDirectory ?? bridge?.pickDirectory)?.();
  } catch {
    // Without a choice the window stays where it is.
    return undefined;
  }
}
