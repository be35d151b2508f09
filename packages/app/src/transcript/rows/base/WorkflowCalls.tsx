import { WorkflowActivityGroup } from "../../../prompts/workflow-activity/WorkflowActivityGroup";
import type { RowWorkflowActivity } from "../../../thread/models/outputs/workflowRows";
import type { RowSurroundings } from "./surroundings";

/** Calls to workflows stand together below the row's own content. */
export function WorkflowCalls(props: {
  readonly activity: RowWorkflowActivity | undefined;
  readonly surroundings: RowSurroundings;
}) {
  const { activity, surroundings } = props;
  if (!activity || activity.groups.length === 0) return null;
  const { directory, sessionID, workspaceArtifacts, actions } = surroundings;
  return (
    <WorkflowActivityGroup
      groups={activity.groups}
      directory={directory}
      sessionID={sessionID}
      onWorkspacePreview={actions.previewWorkspaceTarget}
      onWorkspaceDownload={actions.downloadWorkspaceTarget}
      onWorkspaceContextMenu={actions.openWorkspaceContextMenu}
      workspaceArtifacts={workspaceArtifacts}
    />
  );
}
