import {
  EMPTY_RUN_STATE,
  EMPTY_SESSION_WORKFLOWS,
  type WorkflowController,
  type WorkspaceWorkflowActivity,
} from "../src/runtime/core/workflowStates";

const nothing = () => {};

export const UNSUPPORTED_WORKSPACE_ACTIVITY: WorkspaceWorkflowActivity = Object.freeze({
  status: "unsupported",
  runs: Object.freeze([]),
  truncated: false,
});

/** A controller that sends no requests. Its status is "unsupported": with "idle" nothing would be known yet. */
export function createIdleWorkflowController(): WorkflowController {
  const unsupported = () => Promise.reject(new Error("Workflows are not supported"));
  return {
    getWorkspaceSnapshot: () => UNSUPPORTED_WORKSPACE_ACTIVITY,
    acquireWorkspace: () => nothing,
    refreshWorkspace: async () => {},
    subscribeActivity: () => nothing,
    getSessionSnapshot: () => EMPTY_SESSION_WORKFLOWS,
    getRunSnapshot: () => EMPTY_RUN_STATE,
    subscribe: () => nothing,
    acquireSession: () => nothing,
    acquireRun: () => nothing,
    refreshSession: async () => {},
    refreshRun: async () => {},
    loadHistory: unsupported,
    loadArtifact: unsupported,
    captureCommand() {
      throw new Error("Workflows are not supported");
    },
    executeCommand: unsupported,
    retryCommand: unsupported,
    onEvent: nothing,
    onConnectionState: nothing,
    dispose: nothing,
  };
}
