import { WorkflowActivityGroup } from "../../../prompts/workflow-activity/WorkflowActivityGroup";
import type { ThreadPartItem } from "../../../thread/models/displayItems";
import { messagePartKey, type RowWorkflowActivity } from "../../../thread/models/outputs/workflowParts";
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

export function withoutWorkflowCalls(
  views: readonly ThreadPartItem[],
  activity: RowWorkflowActivity | undefined,
): readonly ThreadPartItem[] {
  if (!activity || activity.hiddenPartKeys.size === 0) return views;
  return views.filter((view) => view.type !== "tool" || !activity.hiddenPartKeys.has(messagePartKey(view.part)));
}
