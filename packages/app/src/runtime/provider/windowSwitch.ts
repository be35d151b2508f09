import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { addWorkspace, readWorkspaceList, writeWorkspaceList } from "../../state/workspaces";
import { getDesktopBridge } from "../../util/bridge";
import { isAbsoluteWorkspacePath } from "../../util/paths";
import { localPageStorage } from "../../util/storage";
import { getAuthSnapshot } from "../account/authStatus";
import { isModelInventoryTrusted } from "../account/modelTrust";
import { isSignedOut } from "../account/signInStatuses";
import type { EngineRuntime } from "../core/engineRuntime";
import {
  admitWorkspace,
  isWorkspaceAdmissionValid,
  prepareWorkspaceAdmission,
  type WorkspaceAdmissionProof,
} from "../workspace/admission";
import { WorkspaceAdmissionError } from "../workspace/admissionError";
import { currentWorkspaceDirectory, setCurrentWorkspace, unclaimedBootstrapFlag } from "../workspace/currentWorkspace";
import { createWorkspaceSwitchController, type WorkspaceSwitchController } from "../workspace/switchController";
import { pageAttention } from "./workspaceLoops";

export interface WindowSwitchParts {
  readonly runtime: () => EngineRuntime | undefined;
  readonly isEnabled: () => boolean;
  readonly onActivate: (directory: string) => void;
  readonly onCommit: () => void;
}

/** The switch controller of this window: it moves first and makes the workspace ready afterwards. */
export function createWindowSwitch(parts: WindowSwitchParts): WorkspaceSwitchController {
  const { runtime, isEnabled } = parts;
  return createWorkspaceSwitchController<WorkspaceAdmissionProof>({
    isValid: isAbsoluteWorkspacePath,
    getCurrent: () => currentWorkspaceDirectory,
    backgroundPreparation: true,
    canRecover: (directory) =>
      isEnabled() &&
      pageAttention.isVisible() &&
      runtime()?.sseState.get().state === "connected" &&
      !isSignedOut(getAuthSnapshot(directory)?.status),
    dispatchReady: (directory) => getAuthSnapshot(directory)?.status === "ready" && isModelInventoryTrusted(directory),
    async prepare(directory, signal) {
      const current = runtime();
      if (!current) throw new WorkspaceAdmissionError("superseded");
      return prepareWorkspaceAdmission(current, directory, signal, { reuse: true });
    },
    valid(directory, proof) {
      const current = runtime();
      return current !== undefined && isWorkspaceAdmissionValid(current, directory, proof);
    },
    admit(proof) {
      const current = runtime();
      return current !== undefined && admitWorkspace(current, proof);
    },
    async invoke(directory) {
      const setDirectory = getDesktopBridge()?.setDirectory;
      return setDirectory ? setDirectory(directory) : true;
    },
    activate: parts.onActivate,
    commit(directory) {
      rememberMove(currentWorkspaceDirectory, directory);
      setCurrentWorkspace(directory, false);
      parts.onCommit();
    },
  });
}

/** Both workspaces stay in the list; the start directory that nobody claimed doesn't get in. */
function rememberMove(from: string, to: string): void {
  const storage = localPageStorage();
  if (!storage) return;
  const list = readWorkspaceList(storage, unclaimedBootstrapFlag ? undefined : from);
  if (list.includes(from)) writeWorkspaceList(storage, list);
  addWorkspace(storage, to);
}

/** Asks the user for a folder. Some hosts bind the window to it at once. */
export async function pickWorkspace(
  bridge: OstrelBridge | undefined,
): Promise<{ readonly directory: string; readonly isBound: boolean } | undefined> {
  const isBound = !bridge?.pickWorkspaceDirectory;
  try {
    const directory = await (bridge?.pickWorkspaceDirectory ?? bridge?.pickDirectory)?.();
    return directory ? { directory, isBound } : undefined;
  } catch {
    // Without a choice the window stays where it is.
    return undefined;
  }
}
