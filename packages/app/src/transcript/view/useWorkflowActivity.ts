import { useState } from "react";
import { associateWorkflowRuns } from "../../thread/models/outputs/workflowOwners";
import { createWorkflowActivityGrouper, type RowWorkflowActivity } from "../../thread/models/outputs/workflowRows";
import { useKeyed } from "../../ui/useKeyed";
import type { ThreadModel } from "./useThreadModel";

/** By row: the agent's calls to its workflows, which stand together in place of the single calls. */
export function useWorkflowActivity(
  model: ThreadModel,
  directory: string,
  sessionID: string,
  isMain: boolean,
): ReadonlyMap<string, RowWorkflowActivity> {
  const [group] = useState(createWorkflowActivityGrouper);
  const { structureKey, contentEpoch, rowIDByMessageID, workflowMessages: messages, viewParts: parts } = model;
  const { runs } = model.background.workflowData;
  return useKeyed([structureKey, rowIDByMessageID, runs, isMain], () => {
    if (!isMain) return new Map();
    const conversation = { directory, sessionID, messages, parts, runs };
    return group({
      ...conversation,
      owners: associateWorkflowRuns(conversation),
      rowByMessageID: rowIDByMessageID,
      contentEpoch,
      messageRevision: model.messageRevision,
    });
  });
}
