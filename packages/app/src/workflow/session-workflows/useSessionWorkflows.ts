import { useLayoutEffect, useMemo } from "react";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import { useRuntime } from "../../runtime/provider/hooks";
import { useWorkspaceWorkflowActivity } from "../../session/lifecycle/hooks";
import { useStoreValue } from "../../ui/hooks";
import { createSessionWorkflowAdapter, type SessionWorkflowActions } from "./adapter";
import type { SessionWorkflowSnapshot } from "./snapshot";

export interface SessionWorkflows extends SessionWorkflowSnapshot, SessionWorkflowActions {
  /** Whether the workspace's activity is known: without it nothing can be continued. */
  readonly activityStatus: WorkspaceWorkflowActivity["status"];
}

/** The workflow runs of a session, live while the view is mounted. The same record as long as nothing changes. */
export function useSessionWorkflows(directory: string, sessionID: string | undefined): SessionWorkflows {
  const { workflows: controller } = useRuntime();
  const { status: activityStatus } = useWorkspaceWorkflowActivity(directory);
  const adapter = useMemo(
    () => createSessionWorkflowAdapter(controller, directory, sessionID),
    [controller, directory, sessionID],
  );
  const snapshot = useStoreValue(adapter);
  // Views within may read as soon as they are shown.
  useLayoutEffect(() => adapter.acquire(), [adapter]);
  return useMemo(() => {
    const { command, retryCommand, readArtifact, readHistory } = adapter;
    const refresh = async () => {
      await Promise.all([adapter.refresh(), controller.refreshWorkspace(directory)]);
    };
    return { ...snapshot, activityStatus, refresh, command, retryCommand, readArtifact, readHistory };
  }, [adapter, controller, directory, snapshot, activityStatus]);
}
