import { BackgroundActivityStrip } from "../../prompts/background-strip/BackgroundActivityStrip";
import {
  buildBackgroundProgressExcerpt,
  findBackgroundProgressMessage,
} from "../../prompts/background-strip/progressExcerpt";
import type { ThreadModel } from "./useThreadModel";

export interface BackgroundStripProps {
  readonly model: ThreadModel;
  readonly directory: string;
  readonly sessionID: string;
  readonly statusInFooter: boolean;
}

/** What goes on in the background of the conversation, with the latest words about it. */
export function BackgroundStrip({ model, directory, sessionID, statusInFooter }: BackgroundStripProps) {
  const { background, viewParts } = model;
  const { backgroundStripActivity: activity, backgroundTaskTargets, workflowData } = background;
  if (background.backgroundActivity.state === undefined) return null;
  const message = findBackgroundProgressMessage({
    timeline: model,
    sessionID,
    pendingTurnIDs: background.pendingResultTurns,
    activeTurnID: background.logicalActiveTurnID,
  });
  const taskID = activity.taskIDs.find((id) => backgroundTaskTargets.has(id));
  return (
    <BackgroundActivityStrip
      activity={activity}
      directory={directory}
      sessionID={sessionID}
      connection={workflowData.connection}
      taskTarget={taskID === undefined ? undefined : backgroundTaskTargets.get(taskID)}
      progress={buildBackgroundProgressExcerpt(message, viewParts)}
      statusInFooter={statusInFooter}
    />
  );
}
