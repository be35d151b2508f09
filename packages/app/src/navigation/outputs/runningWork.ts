import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { isTerminalWorkflowStatus } from "@ostrel/protocol/workflow";
import { useCallback, useEffect, useSyncExternalStore } from "react";
import { groupShellRuns, type ShellRunGroup } from "../../activity/model/shellRuns";
import { useChildBackgroundTasks, useRuntime } from "../../runtime/provider/hooks";
import { isBackgroundTaskWithdrawn, type PresentationMarker } from "../../session/lifecycle/withdrawnTasks";
import type { SessionOutputsProjection } from "../../thread/models/outputs/projection";
import type { SubagentOutputItem } from "../../thread/models/outputs/subagentItems";
import { latestSessionWorkflowRuns } from "../../thread/models/outputs/workflowRuns";
import { type BackgroundTaskRecord, isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";

/** The runs that haven't ended, the newest last. */
function useOpenWorkflows(directory: string, sessionID: string): readonly WorkflowRun[] {
  const { workflows } = useRuntime();
  useEffect(() => workflows.acquireSession(directory, sessionID), [workflows, directory, sessionID]);
  const { runs } = useSyncExternalStore(
    workflows.subscribe,
    useCallback(() => workflows.getSessionSnapshot(directory, sessionID), [workflows, directory, sessionID]),
  );
  return latestSessionWorkflowRuns(runs, directory, sessionID)
    .filter(({ status }) => !isTerminalWorkflowStatus(status))
    .reverse();
}

export interface RunningWork {
  readonly workflows: readonly WorkflowRun[];
  readonly processes: readonly ShellRunGroup[];
  readonly subagents: readonly SubagentOutputItem[];
  readonly backgroundAgents: readonly SubagentOutputItem[];
  /** Background tasks that aren't listed as subagents. */
  readonly otherTasks: readonly BackgroundTaskRecord[];
  readonly backgroundCount: number;
}

/** What still goes on for the session. */
export function useRunningWork(
  directory: string,
  sessionID: string,
  { processes, subagents: { items } }: SessionOutputsProjection,
  markers: readonly PresentationMarker[],
): RunningWork {
  const workflows = useOpenWorkflows(directory, sessionID);
  const shells = processes.flatMap((process) => ("historical" in process ? [] : [process]));
  const tasks = useChildBackgroundTasks(sessionID, directory).filter(
    (task) =>
      task.mode === "background" && !isWorkflowBackgroundTask(task) && !isBackgroundTaskWithdrawn(task, markers),
  );
  const backgroundAgents = items.filter(({ background, workflow }) => background && !workflow);
  const known = new Set(backgroundAgents.map(({ taskID }) => taskID));
  return {
    workflows,
    processes: groupShellRuns(shells, directory, { normalizeDynamicE2EPorts: true }).filter(
      ({ displayOutcome }) => displayOutcome === "running",
    ),
    subagents: items.filter(
      ({ background, status }) => !background && ["running", "warning", "unknown"].includes(status),
    ),
    backgroundAgents,
    otherTasks: tasks.filter(({ taskId }) => !known.has(taskId)),
    backgroundCount: Math.max(backgroundAgents.length, tasks.length),
  };
}
